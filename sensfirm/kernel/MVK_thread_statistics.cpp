#include "sensfirm/kernel/MVK_thread_statistics.h"

#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_scheduler.h"
#include "sensfirm/kernel/MVK_stack.h"
#include "sensfirm/kernel/MVK_timebase.h"
#include "sensfirm/kernel/MVK_trace.h"

namespace {

constexpr std::uint32_t kInterruptChannel = _MVK_THREAD_CHANNELS - 1;
constexpr std::uint32_t kSchedulerChannel = _MVK_THREAD_CHANNELS - 2;

bool is_time(_mvk_thread_figure figure) { return figure >= _MVK_FIGURE_TIME; }

const MVK_thread* thread_of(std::uint32_t channel) {
  const MVK_interrupt_guard masked;
  return MVK_thread_lookup(channel);
}

const MVK_trace_capsule* capsule_of(std::uint32_t channel) {
  if (channel == kInterruptChannel) return &MVK_trace_capsule_of(MVK_TRACE_INTERRUPT);
  if (channel == kSchedulerChannel) return &MVK_trace_capsule_of(MVK_TRACE_SCHEDULER);
  const MVK_thread* thread = thread_of(channel);
  return thread ? thread->capsule : nullptr;
}

std::uint64_t time(_mvk_thread_figure figure, std::uint32_t channel, std::uint64_t* entries) {
  const MVK_trace_capsule* capsule = capsule_of(channel);
  if (!capsule) return 0;
  const MVK_trace_timer& timer = figure == _MVK_FIGURE_TIME ? capsule->running : capsule->masked;
  *entries = timer.entries;
  return MVK_dev_call(MVK_timebase, MVK_TIMEBASE_TO_US, timer.total);
}

}  // namespace

const char* _mvk_thread_channel_name(_mvk_thread_figure figure, std::uint32_t channel) {
  if (channel == kInterruptChannel) return "IRQ";
  if (channel == kSchedulerChannel && is_time(figure)) return "SVC";
  const MVK_thread* thread = thread_of(channel);
  return thread ? thread->name : nullptr;
}

std::uint64_t _mvk_thread_channel_value(_mvk_thread_figure figure, std::uint32_t channel, std::uint64_t* second) {
  *second = 0;
  if (is_time(figure)) return time(figure, channel, second);

  const MVK_thread* thread = channel == kInterruptChannel ? nullptr : thread_of(channel);
  if (!thread && channel != kInterruptChannel) return 0;
  const void* stack = thread ? thread->stack : _mvk_irq_stack;
  const std::uint64_t size = thread ? thread->stack_size : sizeof _mvk_irq_stack;
  return figure == _MVK_FIGURE_STACK_SIZE ? size : MVK_stack_used(stack, size);
}
