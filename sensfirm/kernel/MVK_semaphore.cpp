#include "sensfirm/kernel/MVK_semaphore.h"

#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_nub.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_pointer_table.h"
#include "sensfirm/kernel/MVK_scheduler.h"
#include "sensfirm/kernel/MVK_timer.h"

namespace {

MVK_lock table_lock;
_mvk_pointer_table table;

bool consume(_mvk_semaphore* semaphore) {
  std::uint64_t word = _MVK_SEMAPHORE_SIGNALLED;
  return semaphore->word.compare_exchange_strong(word, _MVK_SEMAPHORE_EMPTY);
}

_mvk_semaphore* consume_any(_mvk_semaphore* const* semaphores) {
  while (*semaphores && !consume(*semaphores)) ++semaphores;
  return *semaphores;
}

void wake(MVK_thread* thread, _mvk_semaphore* signalled) {
  auto* wait = static_cast<_mvk_semaphore_wait*>(const_cast<void*>(thread->wait_object));
  if (wait->nubs) {
    MVK_assert(thread == wait->nubs->thread, "thread == wait_obj->nub_list->thread");
    _mvk_nubs_remove(wait);
  } else {
    signalled->word = _MVK_SEMAPHORE_EMPTY;
  }
  wait->signalled = signalled;
  thread->wait_object = nullptr;
  _mvk_make_runnable(thread);
}

// False when nubs are missing.
bool block(_mvk_semaphore_wait* wait, std::uint32_t count) {
  MVK_thread* self = _mvk_current_thread;
  MVK_assert(self != MVK_THREAD_INIT_THREAD, "_mvk_current_thread != MVK_THREAD_INIT_THREAD");
  if (count == 1 && !_mvk_first_waiter(wait->semaphores[0])) {
    wait->semaphores[0]->word = reinterpret_cast<std::uintptr_t>(self);
  } else {
    if (_mvk_nubs_free() < 2 * count) return false;
    _mvk_nubs_add(self, wait);
  }
  _mvk_leave_run_queue(self, MVK_THRSTATE_SEMAPHORE_BLOCKED);
  self->wait_object = wait;
  return true;
}

// True when the wait is over, or has begun and is over.
bool consume_or_block(_mvk_semaphore_wait* wait, std::uint32_t count) {
  const _mvk_critical_section section;
  wait->signalled = consume_any(wait->semaphores);
  return wait->signalled || block(wait, count);
}

}  // namespace

MVK_status MVK_semaphore_init(_mvk_semaphore* semaphore) {
  const MVK_lock_guard guard(&table_lock);
  MVK_assert(table.find(semaphore) == table.capacity, "MVK_ST_NOT_FOUND == result");
  semaphore->word = _MVK_SEMAPHORE_EMPTY;
  std::uint32_t index;
  return table.add(semaphore, &index) ? MVK_ST_OK : MVK_ST_NO_MEMORY;
}

MVK_status MVK_semaphore_destroy(_mvk_semaphore* semaphore) {
  const MVK_lock_guard guard(&table_lock);
  const std::uint32_t index = table.find(semaphore);
  if (index == table.capacity) return MVK_ST_NOT_FOUND;
  MVK_assert(!_mvk_first_waiter(semaphore), "NULL == top_waiter");
  table.entries[index] = nullptr;
  return MVK_ST_OK;
}

MVK_status MVK_semaphore_signal(_mvk_semaphore* semaphore) {
  std::uint64_t word = _MVK_SEMAPHORE_EMPTY;
  if (semaphore->word.compare_exchange_strong(word, _MVK_SEMAPHORE_SIGNALLED)) return MVK_ST_NOBODY_WAITED;
  if (word == _MVK_SEMAPHORE_SIGNALLED) return MVK_ST_NOBODY_WAITED;

  const _mvk_critical_section section;
  MVK_thread* thread = _mvk_first_waiter(semaphore);
  if (!thread) {  // an interrupt handler has woken it meanwhile
    semaphore->word = _MVK_SEMAPHORE_SIGNALLED;
    return MVK_ST_NOBODY_WAITED;
  }
  wake(thread, semaphore);
  return MVK_ST_OK;
}

MVK_status MVK_semaphore_wait(_mvk_semaphore* semaphore) {
  _mvk_semaphore* const list[] = {semaphore, nullptr};
  _mvk_semaphore* signalled;
  return MVK_semaphore_wait_multiple(&signalled, list, 1);
}

MVK_status MVK_semaphore_wait_multiple(_mvk_semaphore** signalled, _mvk_semaphore* const* semaphores,
                                       std::uint32_t count) {
  MVK_assert(MVK_arch_in_thread_context(), "MVK_arch_in_thread_context()");
  *signalled = consume_any(semaphores);
  if (*signalled) return MVK_ST_OK;
  _mvk_semaphore_wait wait{semaphores, nullptr, nullptr};
  while (!consume_or_block(&wait, count))
    if (!_mvk_nubs_grow()) return MVK_ST_NO_MEMORY;
  *signalled = wait.signalled;
  return wait.signalled ? MVK_ST_OK : MVK_ST_ABORTED;
}

MVK_status MVK_semaphore_wait_timeout(_mvk_semaphore* semaphore, std::int64_t microseconds) {
  if (microseconds < 0) return MVK_ST_BAD_ARGUMENT;
  if (consume(semaphore)) return MVK_ST_OK;
  if (!microseconds) return MVK_ST_TIMED_OUT;

  _mvk_semaphore expired;
  MVK_timer timer;
  timer.callback = [](void* context) { MVK_semaphore_signal(static_cast<_mvk_semaphore*>(context)); };
  timer.context = &expired;
  MVK_timer_start(&timer, microseconds);
  _mvk_semaphore* const list[] = {semaphore, &expired, nullptr};
  _mvk_semaphore* signalled;
  const MVK_status status = MVK_semaphore_wait_multiple(&signalled, list, 2);
  MVK_timer_cancel(&timer);
  return status == MVK_ST_OK && signalled == &expired ? MVK_ST_TIMED_OUT : status;
}
