#include "sensfirm/kernel/MVK_scheduler.h"

#include <algorithm>
#include <bit>

#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_nub.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_trace.h"

MVK_thread* _mvk_current_thread = MVK_THREAD_INIT_THREAD;
constinit _mvk_thread_queue _mvk_lock_waiters;
bool _mvk_reschedule_pending = false;

namespace {

constexpr unsigned kPriorities = 64;

struct RunQueues {
  _mvk_thread_queue queues[kPriorities];
  std::uint64_t bitmap = 0;  // a bit for each queue that isn't empty
  std::uint32_t count = 0;
};
constinit RunQueues runnable;  // static constructors create threads

bool preemption_held = false;
bool reschedule_deferred = false;  // asked for while preemption was held

MVK_thread* most_urgent() {
  return runnable.bitmap ? runnable.queues[kPriorities - 1 - std::countl_zero(runnable.bitmap)].first : nullptr;
}

bool is_blocked(const MVK_thread* thread) { return thread->state != MVK_THRSTATE_RUNNABLE; }

// The blocked thread keeps the processor while nobody else can use it.
[[gnu::noinline]] void idle(const MVK_thread* self) {
  while (is_blocked(self)) {
    MVK_trace_switch(MVK_TRACE_IDLE, MVK_TRACE_COUNT | MVK_TRACE_MASKED);
    MVK_cpu_wait();
    MVK_trace_switch(MVK_TRACE_THREAD);
    MVK_interrupts_restore(true);
    MVK_interrupts_disable();
  }
}

void check_yield(const MVK_thread* self, bool masked) {
  const bool blocked = is_blocked(self);
  const bool held = preemption_held;
  if (held ? !blocked : !masked) return;
  MVK_panic("ThIntr:%u,%u,%u,%u", static_cast<unsigned>(self->index), masked, held, blocked);
}

// Interrupts are masked here; `enabled` tells whether the caller had them enabled.
void reschedule(bool enabled) {
  MVK_thread* const self = _mvk_current_thread;
  if (self == MVK_THREAD_INIT_THREAD) return;
  const bool in_thread = MVK_arch_in_thread_context();
  if (in_thread) check_yield(self, !enabled);
  reschedule_deferred = preemption_held;
  if (preemption_held) return;
  _mvk_reschedule_pending = true;
  if (!in_thread) return;
  MVK_arch_yield();
  if (is_blocked(self)) idle(self);
}

}  // namespace

void _mvk_thread_queue::append(MVK_thread* thread) {
  thread->next = nullptr;
  thread->previous = last;
  (last ? last->next : first) = thread;
  last = thread;
}

void _mvk_thread_queue::remove(MVK_thread* thread) {
  (thread->previous ? thread->previous->next : first) = thread->next;
  (thread->next ? thread->next->previous : last) = thread->previous;
}

void _mvk_make_runnable(MVK_thread* thread) {
  thread->state = MVK_THRSTATE_RUNNABLE;
  runnable.queues[thread->effective_priority].append(thread);
  runnable.bitmap |= std::uint64_t{1} << thread->effective_priority;
  ++runnable.count;
}

void _mvk_leave_run_queue(MVK_thread* thread, MVK_thread_state state) {
  _mvk_thread_queue& queue = runnable.queues[thread->effective_priority];
  queue.remove(thread);
  if (!queue.first) runnable.bitmap &= ~(std::uint64_t{1} << thread->effective_priority);
  --runnable.count;
  thread->state = state;
}

void _mvk_update_priority(MVK_thread* thread) {
  std::uint8_t priority = thread->base_priority;
  for (const MVK_thread* waiter = _mvk_lock_waiters.first; waiter; waiter = waiter->next)
    if (MVK_lock_owner(static_cast<const MVK_lock*>(waiter->wait_object)) == thread)
      priority = std::max(priority, waiter->effective_priority);
  if (priority == thread->effective_priority) return;

  const bool runnable = !is_blocked(thread);
  if (runnable) _mvk_leave_run_queue(thread, MVK_THRSTATE_RUNNABLE);
  thread->effective_priority = priority;
  if (runnable) _mvk_make_runnable(thread);
  if (thread->state == MVK_THRSTATE_SEMAPHORE_BLOCKED) _mvk_nubs_sort(thread);
}

void _mvk_end_section(bool interrupts) {
  if (most_urgent() != _mvk_current_thread) reschedule(interrupts);
  MVK_interrupts_restore(interrupts);
}

bool _mvk_disarm(const void* wait_object) {
  bool found = false;
  for (std::uint64_t queues = runnable.bitmap; queues; queues &= queues - 1)
    for (MVK_thread* thread = runnable.queues[std::countr_zero(queues)].first; thread; thread = thread->next) {
      if (thread->wait_object != wait_object) continue;
      thread->wait_object = nullptr;
      found = true;
    }
  return found;
}

bool MVK_schedule() {
  MVK_trace_switch(MVK_TRACE_SCHEDULER);
  MVK_arch_open_system_errors();
  const MVK_thread* previous = _mvk_current_thread;
  if (_mvk_reschedule_pending) {
    _mvk_reschedule_pending = false;
    MVK_assert(previous != MVK_THREAD_INIT_THREAD, "_mvk_current_thread != MVK_THREAD_INIT_THREAD", "thread", 1274);
    MVK_thread* best = most_urgent();
    MVK_assert(best || is_blocked(previous), "runnable_bitmap", "thread");
    MVK_assert(!best || !is_blocked(best), "MVK_THRSTATE_RUNNABLE == best->rt_state", "thread");
    if (best && best != previous) {
      _mvk_current_thread = best;
      MVK_arch_set_current_context(best->context);
    }
  }
  MVK_trace_switch(MVK_TRACE_THREAD, MVK_TRACE_COUNT);
  return _mvk_current_thread != previous;
}

void MVK_thread_reschedule() {
  const bool enabled = MVK_interrupts_disable();
  reschedule(enabled);
  MVK_interrupts_restore(enabled);
}

bool MVK_preempt_hold() {
  const bool previous = preemption_held;
  preemption_held = true;
  return previous;
}

void MVK_preempt_release(bool previous) {
  preemption_held = previous;
  if (!previous && reschedule_deferred) MVK_thread_reschedule();
}

std::uint32_t MVK_thread_runnable_count() { return runnable.count; }
