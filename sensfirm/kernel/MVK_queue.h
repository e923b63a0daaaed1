#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_semaphore.h"
#include "sensfirm/kernel/MVK_status.h"
#include "sensfirm/kernel/MVK_timeout.h"

// A first-in, first-out queue of elements of one size, which are copied. Sending never blocks and works in any context.
struct MVK_queue {
  std::uint32_t slots = 0;  // the capacity plus 1
  std::uint64_t element_size = 0;
  std::atomic<std::uint32_t> read{0};
  std::atomic<std::uint32_t> write{0};
  std::uint8_t* storage = nullptr;
  _mvk_semaphore not_empty;
  _mvk_semaphore space;  // tells that an element was taken; nobody waits for it yet
};

MVK_status MVK_queue_create(MVK_queue* queue, std::uint32_t capacity, std::size_t element_size);
void MVK_queue_destroy(MVK_queue* queue);
MVK_status MVK_queue_send(MVK_queue* queue, const void* element);                               // MVK_ST_FULL
MVK_status MVK_queue_try_receive(MVK_queue* queue, void* element);                              // MVK_ST_EMPTY
void MVK_queue_get_indices(const MVK_queue* queue, std::uint32_t* read, std::uint32_t* write);  // equal when empty

// Blocks while the queue is empty. MVK_ST_TIMED_OUT.
MVK_status MVK_queue_receive(MVK_queue* queue, void* element,
                             const MVK_timeout& limit = MVK_timeout(MVK_timeout::kForever));
