#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_semaphore.h"
#include "sensfirm/kernel/MVK_thread.h"

// Waiters of semaphores. A semaphore with one waiter that waits for nothing else names its thread. Otherwise it has a
// list of nubs, the most urgent thread first, and a thread has a nub at each semaphore it waits for. Interrupts are
// masked.

struct _mvk_nub {
  MVK_thread* thread;
  _mvk_nub* previous;  // at the semaphore
  _mvk_nub* next;
  _mvk_nub* sibling;  // of the same thread, at its next semaphore
};

// The wait object of a thread that is blocked on semaphores, on its stack.
struct _mvk_semaphore_wait {
  _mvk_semaphore* const* semaphores;  // ends with null
  _mvk_nub* nubs;                     // one for each; null for a sole waiter
  _mvk_semaphore* signalled;          // the one that ended the wait
};

inline constexpr std::uint64_t _MVK_SEMAPHORE_EMPTY = 0;
inline constexpr std::uint64_t _MVK_SEMAPHORE_SIGNALLED = 1;
inline constexpr std::uint64_t _MVK_SEMAPHORE_NUB = 2;  // flag of a word that names a nub

MVK_thread* _mvk_first_waiter(const _mvk_semaphore* semaphore);  // null when there is none

bool _mvk_nubs_grow();  // false when memory is short; interrupts must be enabled
std::uint32_t _mvk_nubs_free();

// Enough nubs must be free: two for each semaphore.
void _mvk_nubs_add(MVK_thread* thread, _mvk_semaphore_wait* wait);
void _mvk_nubs_remove(_mvk_semaphore_wait* wait);
void _mvk_nubs_sort(MVK_thread* thread);  // after a change of its priority
