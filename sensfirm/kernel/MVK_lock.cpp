/*
 * Implements a lock whose single word holds the owner's address and two flags. Without contention,
 * taking and releasing are one atomic exchange each. Otherwise a thread queues itself in a
 * critical section, and the releaser picks the most urgent waiter and, unless the lock forbids it,
 * makes it the owner directly. The flags use the two lowest bits, so threads must be aligned to at
 * least 4 bytes.
 */
#include "sensfirm/kernel/MVK_lock.h"

#include <utility>

#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_scheduler.h"

namespace {

constexpr std::uint64_t kWaiters = 1;
constexpr std::uint64_t kNoHandOff = 2;  // a released lock is free for whoever comes first
constexpr std::uint64_t kFlags = kWaiters | kNoHandOff;

std::uint64_t word_of(const MVK_thread* thread) { return reinterpret_cast<std::uintptr_t>(thread); }

void block(MVK_lock* lock) {
  MVK_thread* self = _mvk_current_thread;
  // From now on the owner's quick release fails, which sends it to look for waiters.
  lock->word |= kWaiters;
  _mvk_leave_run_queue(self, MVK_THRSTATE_LOCK_BLOCKED);
  self->wait_object = lock;
  _mvk_lock_waiters.append(self);
  // The owner may now have to run more urgently on behalf of this thread.
  _mvk_update_priority(MVK_lock_owner(lock));
}

// Makes the most urgent waiter runnable, the longest waiting among equals. `others` tells whether more remain.
MVK_thread* wake_next(const MVK_lock* lock, bool* others) {
  MVK_thread* chosen = nullptr;
  *others = false;
  for (MVK_thread* waiter = _mvk_lock_waiters.first; waiter; waiter = waiter->next) {
    // One list serves the waiters of all locks.
    if (waiter->wait_object != lock) continue;
    if (chosen) *others = true;
    if (!chosen || waiter->effective_priority > chosen->effective_priority) chosen = waiter;
  }
  if (!chosen) return nullptr;
  _mvk_lock_waiters.remove(chosen);
  chosen->wait_object = nullptr;
  _mvk_make_runnable(chosen);
  return chosen;
}

}  // namespace

MVK_thread* MVK_lock_owner(const MVK_lock* lock) {
  return reinterpret_cast<MVK_thread*>(static_cast<std::uintptr_t>(lock->word & ~kFlags));
}

MVK_status MVK_lock_try(MVK_lock* lock) {
  // A failed exchange reloads the word, so the owner is checked afresh each time round. The flags
  // survive, as only the owner's bits are added.
  const std::uint64_t self = word_of(_mvk_current_thread);
  std::uint64_t word = lock->word;
  do {
    if ((word & ~kFlags) == self) return MVK_ST_ALREADY_OWNED;
    if (word & ~kFlags) return MVK_ST_NOT_OWNER;
  } while (!lock->word.compare_exchange_weak(word, word | self));
  return MVK_ST_OK;
}

MVK_status MVK_lock_acquire(MVK_lock* lock) {
  MVK_assert(MVK_arch_in_thread_context(), "MVK_arch_in_thread_context()", "thread");
  MVK_thread* self = _mvk_current_thread;
  MVK_status status = MVK_lock_try(lock);
  while (status == MVK_ST_NOT_OWNER) {
    {
      const _mvk_critical_section section;
      // Tried again because the owner may have released the lock since the last try; blocking then
      // could mean waiting for a wake-up that never comes.
      status = MVK_lock_try(lock);
      if (status != MVK_ST_NOT_OWNER) return status;
      block(lock);
    }
    // Checked before the abort, since a thread that was made owner must not report failure. On a
    // lock without hand-off nobody was made owner, and the loop tries again.
    if (MVK_lock_owner(lock) == self) return MVK_ST_OK;  // handed over
    if (std::exchange(self->abort, false)) return MVK_ST_ABORTED;
  }
  return status;
}

MVK_status MVK_lock_release(MVK_lock* lock) {
  MVK_thread* self = _mvk_current_thread;
  const std::uint64_t free = lock->word & kNoHandOff;
  // Matches only if this thread is the owner and nobody waits.
  std::uint64_t uncontended = word_of(self) | free;
  if (lock->word.compare_exchange_strong(uncontended, free)) return MVK_ST_OK;

  const _mvk_critical_section section;
  if (MVK_lock_owner(lock) != self) return MVK_ST_NOT_OWNER;
  bool others;
  const MVK_thread* next = wake_next(lock, &others);
  // With threads at 0x2000 and 0x3000 waiting and the first one chosen, the word becomes 0x2001,
  // or 3 without hand-off. With no waiter left, the owner's bits are 0.
  lock->word = (free ? free : word_of(next)) | (others ? kWaiters : 0);
  // The waiters of this lock no longer lend the thread their urgency.
  _mvk_update_priority(self);
  return MVK_ST_OK;
}
