#include "sensfirm/kernel/MVK_queue.h"

#include <cstring>
#include <limits>

#include "sensfirm/kernel/MVK_heap.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

// Indices run freely and wrap at a multiple of the slot count, so that the slot of an index stays continuous.
std::uint32_t advance(const MVK_queue* queue, std::uint32_t index, std::uint32_t jump) {
  constexpr std::uint32_t kMax = std::numeric_limits<std::uint32_t>::max();
  const std::uint32_t wrap = kMax - kMax % queue->slots;
  MVK_assert(jump < wrap, "jump < (UINT_MAX - _fifo_idx_from_ptr(fifo, UINT_MAX))", "fifo");
  return (std::uint64_t{index} + jump) % wrap;
}

// A slot begins with a flag, which is set while it holds an element.
class Slot {
 public:
  Slot() = default;
  Slot(const MVK_queue* queue, std::uint32_t index)
      : bytes_(queue->storage + index % queue->slots * (1 + queue->element_size)) {}
  bool full() const { return std::atomic_ref(*bytes_).load(std::memory_order_acquire); }
  void setFull(bool full) { std::atomic_ref(*bytes_).store(full, std::memory_order_release); }
  std::uint8_t* element() { return bytes_ + 1; }

 private:
  std::uint8_t* bytes_ = nullptr;
};

}  // namespace

MVK_status MVK_queue_create(MVK_queue* queue, std::uint32_t capacity, std::size_t element_size) {
  MVK_assert(capacity > 0, "capacity > 0", "fifo");
  queue->slots = capacity + 1;
  queue->element_size = element_size;
  queue->read = queue->write = 0;
  queue->storage = static_cast<std::uint8_t*>(MVK_calloc(queue->slots, 1 + element_size));
  if (!queue->storage) return MVK_ST_NO_MEMORY;
  if (MVK_semaphore_init(&queue->not_empty) == MVK_ST_OK) {
    if (MVK_semaphore_init(&queue->space) == MVK_ST_OK) return MVK_ST_OK;
    MVK_semaphore_destroy(&queue->not_empty);
  }
  MVK_free(queue->storage);
  return MVK_ST_NO_MEMORY;
}

void MVK_queue_destroy(MVK_queue* queue) {
  MVK_semaphore_destroy(&queue->not_empty);
  MVK_semaphore_destroy(&queue->space);
  MVK_free(queue->storage);
  queue->storage = nullptr;
}

MVK_status MVK_queue_send(MVK_queue* queue, const void* element) {
  std::uint32_t index = queue->write;
  std::uint32_t next;
  Slot slot;
  do {
    next = advance(queue, index, 1);
    if (next == advance(queue, queue->read, queue->slots)) return MVK_ST_FULL;
    slot = Slot(queue, index);
    if (slot.full() && index == queue->write) return MVK_ST_FULL;  // a receiver is still copying
  } while (!queue->write.compare_exchange_weak(index, next));

  std::memcpy(slot.element(), element, queue->element_size);
  slot.setFull(true);
  MVK_semaphore_signal(&queue->not_empty);
  return MVK_ST_OK;
}

MVK_status MVK_queue_try_receive(MVK_queue* queue, void* element) {
  std::uint32_t index = queue->read;
  Slot slot;
  do {
    if (index == queue->write) return MVK_ST_EMPTY;
    slot = Slot(queue, index);
    if (!slot.full() && index == queue->read) return MVK_ST_EMPTY;  // a sender is still copying
  } while (!queue->read.compare_exchange_weak(index, advance(queue, index, 1)));

  if (element) std::memcpy(element, slot.element(), queue->element_size);
  slot.setFull(false);
  MVK_semaphore_signal(&queue->space);
  return MVK_ST_OK;
}

MVK_status MVK_queue_receive(MVK_queue* queue, void* element, const MVK_timeout& limit) {
  while (MVK_queue_try_receive(queue, element) != MVK_ST_OK) {
    const MVK_status status = limit.wait_for(&queue->not_empty);
    if (status != MVK_ST_OK) return status;
  }
  if (queue->read != queue->write) MVK_semaphore_signal(&queue->not_empty);  // it holds one signal only
  return MVK_ST_OK;
}

void MVK_queue_get_indices(const MVK_queue* queue, std::uint32_t* read, std::uint32_t* write) {
  do {
    *read = queue->read;
    *write = queue->write;
  } while (*read != queue->read);
}
