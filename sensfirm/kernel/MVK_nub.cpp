#include "sensfirm/kernel/MVK_nub.h"

#include <cstddef>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_interrupt.h"
#include "sensfirm/kernel/MVK_panic.h"
#include "sensfirm/kernel/MVK_scheduler.h"

namespace {

constexpr std::uint32_t kNubsPerBlock = 8;

_mvk_nub* free_nubs = nullptr;
std::uint32_t free_count = 0;

_mvk_nub* take(MVK_thread* thread) {
  _mvk_nub* nub = free_nubs;
  free_nubs = nub->sibling;
  --free_count;
  *nub = {thread, nullptr, nullptr, nullptr};
  return nub;
}

void give_back(_mvk_nub* nub) {
  nub->sibling = free_nubs;
  free_nubs = nub;
  ++free_count;
}

_mvk_nub* first_nub(const _mvk_semaphore* semaphore) {
  const std::uint64_t word = semaphore->word;
  return word & _MVK_SEMAPHORE_NUB ? reinterpret_cast<_mvk_nub*>(word & ~_MVK_SEMAPHORE_NUB) : nullptr;
}

void set_first_nub(_mvk_semaphore* semaphore, _mvk_nub* nub) {
  semaphore->word = nub ? reinterpret_cast<std::uintptr_t>(nub) | _MVK_SEMAPHORE_NUB : _MVK_SEMAPHORE_EMPTY;
}

_mvk_semaphore_wait* wait_of(MVK_thread* thread) {
  return static_cast<_mvk_semaphore_wait*>(const_cast<void*>(thread->wait_object));
}

void link(_mvk_semaphore* semaphore, _mvk_nub* nub) {
  _mvk_nub* previous = nullptr;
  _mvk_nub* next = first_nub(semaphore);
  while (next && next->thread->effective_priority >= nub->thread->effective_priority) {
    previous = next;
    next = next->next;
  }
  nub->previous = previous;
  nub->next = next;
  if (next) next->previous = nub;
  if (previous)
    previous->next = nub;
  else
    set_first_nub(semaphore, nub);
}

void unlink(_mvk_semaphore* semaphore, _mvk_nub* nub) {
  if (nub->next) nub->next->previous = nub->previous;
  if (nub->previous)
    nub->previous->next = nub->next;
  else
    set_first_nub(semaphore, nub->next);
}

void give_nub_to_sole_waiter(_mvk_semaphore* semaphore) {
  MVK_thread* thread = _mvk_first_waiter(semaphore);
  if (!thread || first_nub(semaphore)) return;
  _mvk_nub* nub = take(thread);
  wait_of(thread)->nubs = nub;
  set_first_nub(semaphore, nub);
}

}  // namespace

MVK_thread* _mvk_first_waiter(const _mvk_semaphore* semaphore) {
  const std::uint64_t word = semaphore->word;
  if (word <= _MVK_SEMAPHORE_SIGNALLED) return nullptr;
  const _mvk_nub* nub = first_nub(semaphore);
  MVK_assert(!nub || !nub->previous, "NULL == top_waiter_nub->prev_waiter", "semaphore");
  return nub ? nub->thread : reinterpret_cast<MVK_thread*>(word);
}

bool _mvk_nubs_grow() {
  auto* block = static_cast<_mvk_nub*>(MVK_calloc(kNubsPerBlock, sizeof(_mvk_nub)));
  if (!block) return false;
  const MVK_interrupt_guard masked;
  for (std::uint32_t i = 0; i < kNubsPerBlock; ++i) give_back(&block[i]);
  return true;
}

std::uint32_t _mvk_nubs_free() { return free_count; }

void _mvk_nubs_add(MVK_thread* thread, _mvk_semaphore_wait* wait) {
  _mvk_nub** chain = &wait->nubs;
  for (_mvk_semaphore* const* semaphore = wait->semaphores; *semaphore; ++semaphore) {
    give_nub_to_sole_waiter(*semaphore);
    _mvk_nub* nub = take(thread);
    link(*semaphore, nub);
    *chain = nub;
    chain = &nub->sibling;
  }
}

void _mvk_nubs_remove(_mvk_semaphore_wait* wait) {
  _mvk_semaphore* const* semaphore = wait->semaphores;
  for (_mvk_nub *nub = wait->nubs, *sibling; nub; nub = sibling, ++semaphore) {
    sibling = nub->sibling;
    unlink(*semaphore, nub);
    give_back(nub);
  }
}

void _mvk_nubs_sort(MVK_thread* thread) {
  const _mvk_semaphore_wait* wait = wait_of(thread);
  _mvk_semaphore* const* semaphore = wait->semaphores;
  for (_mvk_nub* nub = wait->nubs; nub; nub = nub->sibling, ++semaphore) {
    unlink(*semaphore, nub);
    link(*semaphore, nub);
  }
}
