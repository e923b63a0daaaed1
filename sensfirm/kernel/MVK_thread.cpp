#include "sensfirm/kernel/MVK_thread.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "sensfirm/kernel/MVK_crashlog.h"
#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_pointer_table.h"
#include "sensfirm/kernel/MVK_scheduler.h"
#include "sensfirm/kernel/MVK_stack.h"
#include "sensfirm/kernel/MVK_tag.h"
#include "sensfirm/kernel/MVK_thread_dump.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/MVK_trace.h"

MVK_lock _mvk_thread_list_lock;

namespace {

constexpr std::size_t kStackAlignment = 16;
constexpr std::size_t kMinStackBytes = 128;  // exclusive

_mvk_thread_queue wait_list;  // threads that wait for an object
_mvk_pointer_table threads;

bool is_priority(std::uint64_t priority) {
  return priority >= MVK_THREAD_MIN_PRIORITY && priority <= MVK_THREAD_MAX_PRIORITY;
}

MVK_thread* self_if_null(MVK_thread* thread) {
  if (!thread) thread = _mvk_current_thread;
  MVK_assert(thread != MVK_THREAD_INIT_THREAD, "thread != MVK_THREAD_INIT_THREAD");
  return thread;
}

bool take_stack(MVK_thread* thread, void* stack, std::size_t size) {
  if (!size) {
    thread->stack = _mvk_init_stack;
    thread->stack_size = MVK_INIT_STACK_BYTES;
    _mvk_stack_paint(_mvk_init_stack, kStackAlignment);  // the image painted the rest, and some is in use
    return true;
  }
  if (!stack) {
    stack = MVK_memalign(kStackAlignment, size);
    thread->options |= _MVK_OPTION_OWNS_STACK;
  }
  if (!stack) return false;
  thread->stack = stack;
  thread->stack_size = size;
  _mvk_stack_paint(stack, size);
  return true;
}

bool enter_in_table(MVK_thread* thread) {
  const MVK_lock_guard guard(&_mvk_thread_list_lock);
  std::uint32_t index;
  if (!threads.add(thread, &index)) return false;
  thread->index = index;
  return true;
}

void discard(MVK_thread* thread) {
  if (thread->options & _MVK_OPTION_OWNS_STACK) MVK_free(thread->stack);
  MVK_arch_context_free(thread->context);
  MVK_free(thread->capsule);
  MVK_free(thread);
}

void start(MVK_thread* thread) {
  const _mvk_critical_section section;
  _mvk_make_runnable(thread);
}

void adopt(MVK_thread* thread) {
  const MVK_interrupt_guard masked;
  _mvk_make_runnable(thread);
  _mvk_current_thread = thread;
  MVK_arch_set_current_context(thread->context);
}

void suspend(MVK_thread* thread) {
  MVK_assert(thread->state == MVK_THRSTATE_RUNNABLE, "MVK_THRSTATE_RUNNABLE == thread->rt_state");
  _mvk_leave_run_queue(thread, MVK_THRSTATE_SUSPENDED);
}

void wait(MVK_thread* thread) {
  MVK_assert(thread == _mvk_current_thread, "thread == _mvk_current_thread");
  if (!thread->wait_object) return;
  _mvk_leave_run_queue(thread, MVK_THRSTATE_WAITING);
  wait_list.append(thread);
}

MVK_status resume(MVK_thread* thread) {
  if (thread->state == MVK_THRSTATE_WAITING)
    wait_list.remove(thread);
  else if (thread->state != MVK_THRSTATE_SUSPENDED)
    return MVK_ST_BAD_ARGUMENT;
  _mvk_make_runnable(thread);
  return MVK_ST_OK;
}

MVK_status set_state(MVK_thread* thread, std::uint64_t state) {
  const _mvk_critical_section section;
  if (state == thread->state) return MVK_ST_OK;
  switch (state) {
    case MVK_THRSTATE_RUNNABLE:
      return resume(thread);
    case MVK_THRSTATE_SUSPENDED:
      suspend(thread);
      return MVK_ST_OK;
    case MVK_THRSTATE_WAITING:
      wait(thread);
      return MVK_ST_OK;
    default:
      return MVK_ST_BAD_ARGUMENT;
  }
}

MVK_status set_user_value(MVK_thread* thread, const void* value) {
  if (!value) return MVK_ST_BAD_ARGUMENT;
  std::memcpy(thread->user_value, value, sizeof thread->user_value);
  MVK_thread_reschedule();
  return MVK_ST_OK;
}

void set_option(MVK_thread* thread, bool on) {
  MVK_assert(thread == _mvk_current_thread, "false");
  thread->options = (thread->options & ~_MVK_OPTION_SETTABLE) | (on ? _MVK_OPTION_SETTABLE : 0);
}

}  // namespace

MVK_thread* MVK_thread_create(const char* name, MVK_thread_entry entry, void* context, void* stack,
                              std::size_t stack_size, std::uint32_t priority) {
  if (!is_priority(priority)) return MVK_THREAD_NONE;
  if ((reinterpret_cast<std::uintptr_t>(stack) | stack_size) % kStackAlignment) return MVK_THREAD_NONE;
  MVK_assert(entry, "entrypoint != NULL");
  const bool adopts = !stack_size;
  if (adopts && _mvk_current_thread != MVK_THREAD_INIT_THREAD) return MVK_THREAD_NONE;
  MVK_assert(adopts || stack_size > kMinStackBytes, "stack_size > 128");

  auto* thread = static_cast<MVK_thread*>(MVK_calloc(1, sizeof(MVK_thread)));
  if (!thread) return MVK_THREAD_NONE;
  thread->name = name;
  thread->base_priority = thread->effective_priority = priority;
  thread->thread_class = 1;
  thread->capsule = MVK_trace_capsule_new();
  if (take_stack(thread, stack, stack_size))
    thread->context = adopts ? MVK_arch_context_adopt()
                             : MVK_arch_context_new(static_cast<char*>(thread->stack) + stack_size, entry, context);
  if (!thread->context || !enter_in_table(thread)) {
    discard(thread);
    return MVK_THREAD_NONE;
  }
  if (!thread->index) MVK_crashlog_register(MVK_tag("Cmvk"), _MVK_THREAD_DUMP_VERSION, _mvk_thread_dump, nullptr);
  adopts ? adopt(thread) : start(thread);
  return thread;
}

void MVK_thread_start(MVK_thread_entry entry, void* argument) {
  entry(argument);
  MVK_panic("ThEx:%u", static_cast<unsigned>(_mvk_current_thread->index));
}

MVK_status MVK_thread_control(MVK_thread* thread, std::uint32_t item, MVK_argument value) {
  thread = self_if_null(thread);
  const auto number = value.as<std::uint64_t>();
  switch (item) {
    case MVK_THREAD_BASE_PRIORITY:
      if (!is_priority(number)) return MVK_ST_BAD_ARGUMENT;
      MVK_thread_set_priority(thread, number);
      return MVK_ST_OK;
    case MVK_THREAD_STATE:
      return set_state(thread, number);
    case MVK_THREAD_WAIT_OBJECT:
      thread->wait_object = value.as<const void*>();
      return MVK_ST_OK;
    case MVK_THREAD_CLASS:
      if (number != 1 && number != 2) return MVK_ST_BAD_ARGUMENT;
      thread->thread_class = number;
      return MVK_ST_OK;
    case MVK_THREAD_USER_VALUE:
      return set_user_value(thread, value.as<const void*>());
    case MVK_THREAD_OPTION:
      set_option(thread, number);
      return MVK_ST_OK;
    default:
      return MVK_ST_BAD_ARGUMENT;
  }
}

MVK_status MVK_thread_get_info(MVK_thread* thread, std::uint32_t item, void* out) {
  thread = self_if_null(thread);
  const auto answer = [out](MVK_argument value) {
    const auto number = value.as<std::uint64_t>();
    std::memcpy(out, &number, sizeof number);
    return MVK_ST_OK;
  };
  switch (item) {
    case MVK_THREAD_HANDLE:
      return answer(thread);
    case MVK_THREAD_STACK_SIZE:
      return answer(thread->stack_size);
    case MVK_THREAD_STACK_USED:
      return answer(MVK_stack_used(thread->stack, thread->stack_size));
    case MVK_THREAD_BASE_PRIORITY:
      return answer(thread->base_priority);
    case MVK_THREAD_EFFECTIVE_PRIORITY:
      return answer(thread->effective_priority);
    case MVK_THREAD_STATE:
      return answer(thread->state);
    case MVK_THREAD_WAIT_OBJECT:
      return answer(thread->wait_object);
    case MVK_THREAD_NAME:
      return answer(thread->name);
    case MVK_THREAD_CLASS:
      return answer(thread->thread_class);
    case MVK_THREAD_USER_VALUE:
      std::memcpy(out, thread->user_value, sizeof thread->user_value);
      return MVK_ST_OK;
    case MVK_THREAD_OPTION:
      return answer(thread->options & _MVK_OPTION_SETTABLE);
    case MVK_THREAD_ON_SEMAPHORE:
      return answer(thread->state == MVK_THRSTATE_SEMAPHORE_BLOCKED);
    default:
      return MVK_ST_BAD_ARGUMENT;
  }
}

void MVK_thread_set_priority(MVK_thread* thread, std::uint32_t priority) {
  thread = self_if_null(thread);
  const _mvk_critical_section section;
  if (thread->base_priority == priority) return;
  thread->base_priority = priority;
  _mvk_update_priority(thread);
}

MVK_status MVK_thread_wake(const void* wait_object) {
  MVK_assert(wait_object, "wait_obj != 0");
  const _mvk_critical_section section;
  bool woken = _mvk_disarm(wait_object);
  for (MVK_thread *thread = wait_list.first, *next; thread; thread = next) {
    next = thread->next;
    if (thread->wait_object != wait_object) continue;
    wait_list.remove(thread);
    thread->wait_object = nullptr;
    _mvk_make_runnable(thread);
    woken = true;
  }
  return woken ? MVK_ST_OK : MVK_ST_NOBODY_WAITED;
}

void MVK_thread_sleep(std::int64_t microseconds) {
  if (microseconds <= 0) return;
  MVK_timer timer;
  timer.callback = [](void* wait_object) { MVK_thread_wake(wait_object); };
  timer.context = &timer;
  MVK_thread_control(nullptr, MVK_THREAD_WAIT_OBJECT, &timer);
  MVK_timer_start(&timer, microseconds);
  MVK_thread_control(nullptr, MVK_THREAD_STATE, MVK_THRSTATE_WAITING);
  MVK_timer_cancel(&timer);  // somebody else may have ended the sleep
  MVK_thread_control(nullptr, MVK_THREAD_WAIT_OBJECT, nullptr);
}

MVK_thread* MVK_thread_lookup(std::uint32_t index) {
  MVK_assert(MVK_lock_owner(&_mvk_thread_list_lock) == _mvk_current_thread || !MVK_are_interrupts_enabled(),
             "MVK_lock_owner(&_mvk_thread_list_lock) == _mvk_current_thread || !MVK_are_interrupts_enabled()");
  return index < threads.capacity ? static_cast<MVK_thread*>(threads.entries[index]) : MVK_THREAD_NONE;
}
