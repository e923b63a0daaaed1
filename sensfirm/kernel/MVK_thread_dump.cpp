#include "sensfirm/kernel/MVK_thread_dump.h"

#include <cstring>

#include "sensfirm/kernel/MVK_exception.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_scheduler.h"
#include "sensfirm/kernel/MVK_stack.h"

namespace {

constexpr std::uint32_t kCurrent = 1u << 31;

// Followed by the backtrace, 64 bits each.
struct Record {
  std::uint32_t index;
  std::uint32_t base_priority;
  std::uint32_t effective_priority;
  std::uint32_t state;
  std::uint64_t wait_object;
  std::uint64_t stack_size;
  std::uint64_t stack_used;
  std::uint32_t backtrace_words;
  char name[28];
};
static_assert(sizeof(Record) == 72);

Record describe(const MVK_thread* thread) {
  Record record{};
  record.index = thread->index | (thread == _mvk_current_thread ? kCurrent : 0);
  record.base_priority = thread->base_priority;
  record.effective_priority = thread->effective_priority;
  record.state = thread->state;
  record.wait_object = reinterpret_cast<std::uintptr_t>(thread->wait_object);
  record.stack_size = thread->stack_size;
  record.stack_used = MVK_stack_used(thread->stack, thread->stack_size);
  if (thread->name) std::memcpy(record.name, thread->name, strnlen(thread->name, sizeof record.name));
  return record;
}

std::uint32_t copy_backtrace(const MVK_thread* thread, std::uint8_t* destination, std::size_t room) {
  const mvk_exception_frame* frame = MVK_arch_frame(thread->context);
  if (thread == _mvk_current_thread || !frame) return 0;
  return MVK_backtrace(frame, reinterpret_cast<std::uint64_t*>(destination), room / sizeof(std::uint64_t));
}

}  // namespace

std::size_t _mvk_thread_dump(void*, void* destination, std::size_t room) {
  const MVK_interrupt_guard masked;
  auto* out = static_cast<std::uint8_t*>(destination);
  const std::uint8_t* const end = out + room;
  for (std::uint32_t i = 0; const MVK_thread* thread = MVK_thread_lookup(i); ++i) {
    if (out + sizeof(Record) > end) break;
    Record record = describe(thread);
    std::uint8_t* words = out + sizeof record;
    record.backtrace_words = copy_backtrace(thread, words, end - words);
    std::memcpy(out, &record, sizeof record);
    out = words + record.backtrace_words * sizeof(std::uint64_t);
  }
  return out - static_cast<std::uint8_t*>(destination);
}
