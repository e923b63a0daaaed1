#include "sensfirm/Vnx/profile/HostProfileRing.h"

#include <cstddef>
#include <cstring>

#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kSource[] = "profile_queue";

void check(MVK_status status, int line) {
  if (status != MVK_ST_OK) Vnx_panic_assert(kSource, line, status);
}

}  // namespace

VnxStatus HostProfileRing::attach(std::uint64_t address, std::uint32_t size) {
  detach();
  if (const VnxStatus status = memory_.map(address, size)) {
    Vnx_log_failure(kSource, 26, status);
    return VNX_ST_ERROR;
  }
  const MVK_status status = MVK_mc_invalidate(memory_.cookie(), 0, sizeof(Header));
  const std::uint32_t area = status == MVK_ST_OK ? header()->areaBytes : 0;
  const bool fits = size >= sizeof(Header) && area <= size - sizeof(Header);
  if (!fits || !area || area % sizeof(ProfileRecord)) {
    Vnx_log_failure(kSource, 29, status);
    detach();
    return VNX_ST_ERROR;
  }
  areaBytes_ = area;
  return VNX_ST_OK;
}

void HostProfileRing::detach() {
  memory_.release(true);
  areaBytes_ = 0;
}

std::size_t HostProfileRing::write(std::span<const ProfileRecord> records) {
  check(MVK_mc_invalidate(memory_.cookie(), 0, sizeof(Header)), 74);
  const std::uint32_t end = header()->readOffset;
  std::uint32_t at = header()->writeOffset;
  if (!isRecord(end) || !isRecord(at)) return 0;

  std::uint8_t* const area = memory_.data() + sizeof(Header);
  std::size_t written = 0;
  for (const ProfileRecord& record : records) {
    const std::uint32_t next = (at + sizeof record) % areaBytes_;
    if (next == end) break;
    std::memcpy(area + at, &record, sizeof record);
    at = next;
    ++written;
  }
  if (!written) return 0;
  const std::uint32_t lines = (areaBytes_ + kCacheLine - 1) & ~(kCacheLine - 1);
  check(MVK_mc_flush(memory_.cookie(), sizeof(Header), lines), 103);
  header()->writeOffset = at;
  check(MVK_mc_flush(memory_.cookie(), offsetof(Header, writeOffset), kCacheLine), 108);
  return written;
}
