// Adds the sequencer's registers to the crash log, and which sequence has failed.

#include <algorithm>
#include <cstring>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/drivers/MVK_instance_name.h"
#include "sensfirm/kernel/drivers/MVK_scm_parts.h"

namespace {

struct Header {
  char name[16];
  std::uint32_t sequences;  // that follow
  std::uint32_t global_bytes;
  std::uint32_t sequence_bytes;
  std::uint32_t failing;
  std::uint32_t status;
};
static_assert(sizeof(Header) == 36);
constexpr std::uint32_t kCut = 1;
constexpr std::uint32_t kFailingKnown = 2;

std::uint32_t dump_size(MVK_device* scm, std::uint32_t function) {
  std::uint32_t bytes = 0;
  MVK_dev_control(scm, function, nullptr, &bytes);
  return bytes;
}

}  // namespace

MVK_status MVK_scm_register_crashlog(MVK_device* scm) {
  constexpr std::uint32_t kVersion = 0x101;
  return MVK_crashlog_register(MVK_tag("Cscm"), kVersion, MVK_scm_crashlog_dump, scm);
}

std::size_t MVK_scm_crashlog_dump(void* context, void* destination, std::size_t room) {
  auto* scm = static_cast<MVK_device*>(context);
  const MVK_scm_device* self = _mvk_scm(scm);
  if (self->suspended) return 0;
  if (room < sizeof(Header)) return MVK_CRASHLOG_NO_ROOM;

  auto* const start = static_cast<std::uint8_t*>(destination);
  std::uint8_t* out = start + sizeof(Header);
  const auto left = [&] { return room - (out - start); };

  Header header{};
  _mvk_instance_name(header.name, self->config.name, self);
  header.sequence_bytes = dump_size(scm, MVK_SCM_SEQUENCE_DUMP_SIZE);
  const std::uint32_t wanted = dump_size(scm, MVK_SCM_GLOBAL_DUMP_SIZE);
  header.global_bytes = std::min<std::size_t>(wanted, left()) & ~3u;
  if (header.global_bytes < wanted) header.status |= kCut;
  if (_mvk_scm_failing_sequence(scm, &header.failing) == MVK_ST_OK) header.status |= kFailingKnown;

  std::size_t bytes = left();
  MVK_scm_read_registers(scm, 0, header.global_bytes, out, &bytes);
  out += header.global_bytes;
  for (; header.sequences < self->config.sequence_count; ++header.sequences) {
    bytes = left();
    const std::uint64_t offset = _mvk_scm_registers::offsetOf(header.sequences);
    if (MVK_scm_read_registers(scm, offset, header.sequence_bytes, out, &bytes) != MVK_ST_OK) {
      header.status |= kCut;
      break;
    }
    out += bytes;
  }
  std::memcpy(start, &header, sizeof header);
  return out - start;
}
