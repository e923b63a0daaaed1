// The sections that every crash record has: the message, the version, the time, the registers and the stack.

#include <algorithm>
#include <cstring>

#include "sensfirm/kernel/MVK_crashlog_parts.h"
#include "sensfirm/kernel/MVK_exception.h"
#include "sensfirm/kernel/MVK_image.h"
#include "sensfirm/kernel/MVK_printf.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/MVK_timebase.h"

namespace {

const _mvk_crash* crash_of(void* context) { return static_cast<const _mvk_crash*>(context); }

template <typename Value>
void* store(void* destination, const Value& value) {
  std::memcpy(destination, &value, sizeof value);
  return static_cast<std::uint8_t*>(destination) + sizeof value;
}

std::size_t write_message(void* context, void* destination, std::size_t room) {
  constexpr std::uint32_t kText = 1;
  const _mvk_crash* crash = crash_of(context);
  if (!crash->format) return 0;
  if (room <= sizeof kText) return MVK_CRASHLOG_NO_ROOM;
  auto* text = static_cast<char*>(store(destination, kText));
  return sizeof kText + 1 + MVK_vsnprintf(text, room - sizeof kText, crash->format, *crash->arguments);
}

std::size_t write_version(void*, void* destination, std::size_t room) {
  constexpr std::size_t kUuidBytes = sizeof _mvk_image_header.uuid;
  if (room <= kUuidBytes) return MVK_CRASHLOG_NO_ROOM;
  auto* text = static_cast<char*>(store(destination, _mvk_image_header.uuid));
  return kUuidBytes + 1 +
         MVK_snprintf(text, room - kUuidBytes, "Mervo: %s - Client: %s", _mvk_kernel_version, _mvk_build);
}

std::size_t write_time(void*, void* destination, std::size_t room) {
  const std::uint64_t now = MVK_now();
  if (room < sizeof now) return MVK_CRASHLOG_NO_ROOM;
  store(destination, now);
  return sizeof now;
}

struct RegistersHeader {
  std::uint32_t type;
  std::uint32_t length;
};

std::size_t write_registers(void* context, void* destination, std::size_t room) {
  constexpr std::uint32_t kNoRegisters = 0x10000;
  constexpr std::size_t kBytes = sizeof(RegistersHeader) + sizeof(mvk_exception_frame);
  const _mvk_crash* crash = crash_of(context);
  if (room < kBytes) return MVK_CRASHLOG_NO_ROOM;
  if (!crash->frame) {
    store(destination, RegistersHeader{crash->type | kNoRegisters, 0});
    return sizeof(RegistersHeader);
  }
  store(store(destination, RegistersHeader{crash->type, sizeof(mvk_exception_frame)}), *crash->frame);
  return kBytes;
}

std::size_t write_stack(void* context, void* destination, std::size_t room) {
  constexpr std::uint32_t kBacktrace = 0x80000000;
  constexpr std::uint32_t kOfKernel = 0x40000000;
  constexpr std::uint64_t kLevel = 3 << 2;  // of SPSR
  constexpr std::uint64_t kOwnStack = 1;
  const mvk_exception_frame* frame = crash_of(context)->frame;
  if (room < sizeof(std::uint64_t)) return MVK_CRASHLOG_NO_ROOM;
  const bool is_kernel = frame && frame->spsr & kLevel && frame->spsr & kOwnStack;
  const std::uint32_t header[] = {0, kBacktrace | (is_kernel ? kOfKernel : 0)};
  auto* words = static_cast<std::uint64_t*>(store(destination, header));
  return sizeof header + sizeof *words * MVK_backtrace(frame, words, (room - sizeof header) / sizeof *words);
}

}  // namespace

const _mvk_crash_section _mvk_crash_sections[_MVK_CRASH_SECTIONS] = {
    {MVK_tag("Cstr"), 0x101, write_message}, {MVK_tag("Cver"), 0x200, write_version},
    {MVK_tag("Ctim"), 0x100, write_time},    {MVK_tag("Crg8"), 0x400, write_registers},
    {MVK_tag("Ccst"), 0x400, write_stack},
};
