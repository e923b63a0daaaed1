/*
 * Sends each number to the target service as a command of its own, with an id and a value as
 * payload, or none for a flush. Failures are only logged, so callers never learn of them.
 */
#include "sensfirm/TarvekFirmwareLIB/TarvekStatistics.h"

#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/FixedPoint.h"

namespace {

constexpr char kSource[] = "TarvekStatistics";

enum Command : std::uint32_t { kFlush = 9, kCount = 23, kPush = 24 };

// Two 32-bit fields, sent as eight bytes without padding.
struct Entry {
  std::uint32_t id;
  std::uint32_t value;
};

}  // namespace

void TarvekStatistics::push(std::uint32_t id, float value) const {
  // The cast keeps the bits of a negative number: a raw -1 goes out as 0xFFFFFFFF.
  const Entry entry{id, static_cast<std::uint32_t>(Vnx_float_to_fixed(value))};
  if (const VnxStatus status = Vnx_service_command(target_, kPush, &entry, sizeof entry))
    tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Pelgar push distribution failed : 0x%X", status);
}

void TarvekStatistics::count(std::uint32_t id) const {
  const Entry entry{id, 1};
  if (const VnxStatus status = Vnx_service_command(target_, kCount, &entry, sizeof entry))
    tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Pelgar increment failed : 0x%X", status);
}

void TarvekStatistics::flush() const {
  if (const VnxStatus status = Vnx_service_command(target_, kFlush))
    tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Pelgar flush failed : 0x%X", status);
}
