#pragma once

#include <atomic>
#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

// A semaphore with two states: signalling one that is set leaves it set.
struct _mvk_semaphore {
  std::atomic<std::uint64_t> word{0};
};

MVK_status MVK_semaphore_init(_mvk_semaphore* semaphore);     // once; also enters it in the kernel's table
MVK_status MVK_semaphore_destroy(_mvk_semaphore* semaphore);  // nobody may wait for it

// MVK_ST_NOBODY_WAITED when no thread was woken: the next wait ends at once. From any context.
MVK_status MVK_semaphore_signal(_mvk_semaphore* semaphore);

MVK_status MVK_semaphore_wait(_mvk_semaphore* semaphore);
MVK_status MVK_semaphore_wait_timeout(_mvk_semaphore* semaphore, std::int64_t microseconds);  // MVK_ST_TIMED_OUT
// Waits for any one of a list that ends with null; tells which one ended the wait.
MVK_status MVK_semaphore_wait_multiple(_mvk_semaphore** signalled, _mvk_semaphore* const* semaphores,
                                       std::uint32_t count);
