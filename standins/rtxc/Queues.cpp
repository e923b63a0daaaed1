// Queues copy entries of a fixed width. Tasks may wait for an entry or for room.

#include <cstring>

#include "standins/rtxc/Kernel.h"

using namespace rtxc;

namespace {

// The same value as kTooLate, so callers see a refusal and a time-out alike.
constexpr KSRC kRefused = -1;

// The caller has made sure of room. The storage is a ring: with depth 4, oldest 3 and count 2,
// place 5 wraps to 1. One subtraction is enough, because oldest stays below depth.
void push(Queue& queue, const void* entry) {
  std::uint64_t place = queue.oldest + queue.count;
  if (place >= queue.depth) place -= queue.depth;
  std::memcpy(queue.storage + place * queue.width, entry, queue.width);
  ++queue.count;
}

// The caller has made sure that there is an entry.
void pop(Queue& queue, void* entry) {
  std::memcpy(entry, queue.storage + queue.oldest * queue.width, queue.width);
  if (++queue.oldest == queue.depth) queue.oldest = 0;
  --queue.count;
}

void announce(const Queue& queue) {
  if (queue.notEmpty && queue.count > 0) kernel.signal(queue.notEmpty);
  if (queue.full && queue.count == queue.depth) kernel.signal(queue.full);
}

// The other side copies directly from or to `entry` while this task sleeps, so the buffer has to
// stay valid until the wait ends.
KSRC waitIn(TaskList& list, void* entry, Ticks ticks) {
  if (ticks == 0) return kRefused;
  kernel.current->queueEntry = entry;
  kernel.park(*kernel.current, &list, ticks);
  return static_cast<KSRC>(kernel.sleep());
}

}  // namespace

void KS_defqueue(long number, std::uint64_t width, std::uint64_t depth, void* storage) {
  if (number == 0) return;
  Masked masked;
  Queue& queue = kernel.queues[number];
  queue.storage = static_cast<std::byte*>(storage);
  queue.width = width;
  queue.depth = depth;
  queue.count = queue.oldest = 0;
  // Defining a queue drops its semaphores, so KS_defqsema() has to come afterwards.
  queue.notEmpty = queue.full = 0;
}

void KS_defqsema(long number, SemaphoreId semaphore, int condition) {
  if (number == 0) return;
  Masked masked;
  Queue& queue = kernel.queues[number];
  (condition == QF ? queue.full : queue.notEmpty) = semaphore;
  // The condition may hold already, and then signals at once.
  announce(queue);
  kernel.schedule();
}

KSRC KS_enqueuet(long number, const void* entry, Ticks ticks) {
  if (number == 0) return kRefused;
  Masked masked;
  Queue& queue = kernel.queues[number];
  // Readers wait only while the queue is empty, so copying into the first one's buffer keeps the
  // order of entries. The count stays 0 and no semaphore is signalled.
  if (Task* reader = queue.readers.first()) {
    std::memcpy(reader->queueEntry, entry, queue.width);
    kernel.wake(*reader, RC_GOOD);
  } else if (queue.count == queue.depth) {
    // The cast only lets readers and writers share one field; a writer's entry is read by push()
    // and not written.
    return waitIn(queue.writers, const_cast<void*>(entry), ticks);
  } else {
    push(queue, entry);
    announce(queue);
  }
  kernel.schedule();
  return RC_GOOD;
}

KSRC KS_dequeuet(long number, void* entry, Ticks ticks) {
  if (number == 0) return kRefused;
  Masked masked;
  Queue& queue = kernel.queues[number];
  if (queue.count == 0) return waitIn(queue.readers, entry, ticks);
  pop(queue, entry);
  // The room just made goes to the first waiting writer before anybody else can take it. With A
  // and B in a queue of depth 2 and a writer waiting with C, the reader gets A and the queue holds
  // B and C.
  if (Task* writer = queue.writers.first()) {
    push(queue, writer->queueEntry);
    kernel.wake(*writer, RC_GOOD);
  }
  // After a refill the queue is full again, so both semaphores may be signalled here.
  announce(queue);
  kernel.schedule();
  return RC_GOOD;
}

KSRC KS_enqueue(QueueId queue, const void* entry) { return KS_enqueuet(queue, entry, 0); }
KSRC KS_enqueuew(QueueId queue, const void* entry) { return KS_enqueuet(queue, entry, kForEver); }
KSRC KS_dequeue(QueueId queue, void* entry) { return KS_dequeuet(queue, entry, 0); }
KSRC KS_dequeuew(QueueId queue, void* entry) { return KS_dequeuet(queue, entry, kForEver); }

std::uint64_t KS_inqqueue(QueueId queue) {
  Masked masked;
  return kernel.queues[queue].count;
}
