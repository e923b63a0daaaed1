// Keeps the last messages of chosen endpoints, for the crash log.

#include <algorithm>
#include <cstring>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_mbi_vector.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/drivers/MVK_mailbox.h"

namespace {

constexpr std::uint64_t kDirection = 3;

struct Header {
  std::uint32_t inbox_control;
  std::uint32_t inbox_mask;
  std::uint32_t outbox_control;
  std::uint32_t outbox_host_mask;
  std::uint32_t status;
  std::uint32_t traced;
  std::uint32_t mailbox;
};
static_assert(sizeof(Header) == 28);

std::uint32_t read(MVK_device* device, MVK_mailbox_register which, MVK_status* status) {
  std::uint32_t value = 0;
  *status = MVK_dev_control(device, MVK_MAILBOX_READ_REGISTER, which, &value);
  return value;
}

Header header_of(const _mvk_mbi_vector* vector) {
  MVK_status inbox, outbox, unused;
  Header header{read(vector->inbox, MVK_MAILBOX_CONTROL, &inbox),
                read(vector->inbox, MVK_MAILBOX_MASK, &unused),
                read(vector->outbox, MVK_MAILBOX_CONTROL, &unused),
                read(vector->outbox, MVK_MAILBOX_HOST_MASK, &outbox),
                0,
                vector->trace ? vector->trace->endpoints : 0,
                static_cast<std::uint32_t>(std::ranges::find(_mvk_mbi_vectors, vector) - _mvk_mbi_vectors)};
  if (inbox == MVK_ST_NOT_READY) header.status |= 1;
  if (outbox == MVK_ST_NOT_READY) header.status |= 2;
  if (outbox == MVK_ST_NO_DEVICE) header.status |= 4;
  return header;
}

}  // namespace

void _mvk_mbi_record(const _mvk_mbi_vector* vector, std::uint32_t endpoint, std::uint64_t payload,
                     _mvk_mbi_direction direction) {
  MVK_mbi_trace* trace = vector->trace;
  if (!trace || !(trace->endpoints >> endpoint % 32 & 1)) return;
  trace->entries[trace->written++ % trace->capacity] = {endpoint, payload, (MVK_now() & ~kDirection) | direction};
}

// The oldest messages come first.
std::size_t _mvk_mbi_write_crash_section(void* context, void* destination, std::size_t room) {
  const auto* vector = static_cast<const _mvk_mbi_vector*>(context);
  if (room < sizeof(Header)) return MVK_CRASHLOG_NO_ROOM;
  const Header header = header_of(vector);
  auto* out = static_cast<std::uint8_t*>(destination);
  std::memcpy(out, &header, sizeof header);
  if (!vector->trace) return sizeof header;

  const MVK_mbi_trace& trace = *vector->trace;
  const std::uint32_t written = trace.written;
  const std::uint32_t kept = std::min(written, trace.capacity);
  const std::size_t count = std::min<std::size_t>(kept, (room - sizeof header) / sizeof(MVK_mbi_trace_entry));
  std::size_t length = sizeof header;
  for (std::uint32_t i = 0; i < count; ++i, length += sizeof(MVK_mbi_trace_entry))
    std::memcpy(out + length, &trace.entries[(written - kept + i) % trace.capacity], sizeof(MVK_mbi_trace_entry));
  return length;
}
