#include "sensfirm/Vnx/serial/RequestQueue.h"

#include "sensfirm/kernel/MVK_interrupt.h"

void RequestQueue::enqueue(TransportRequest* request) {
  const MVK_interrupt_guard masked;
  request->next = nullptr;
  *end_ = request;
  end_ = &request->next;
}

void RequestQueue::enqueueFirst(TransportRequest* request) {
  const MVK_interrupt_guard masked;
  request->next = head_;
  head_ = request;
  if (end_ == &head_) end_ = &request->next;
}

TransportRequest* RequestQueue::dequeue() {
  const MVK_interrupt_guard masked;
  TransportRequest* request = head_;
  if (request) remove(request);
  return request;
}

void RequestQueue::remove(TransportRequest* request) {
  const MVK_interrupt_guard masked;
  TransportRequest** link = &head_;
  while (*link && *link != request) link = &(*link)->next;
  if (!*link) return;
  *link = request->next;
  if (end_ == &request->next) end_ = link;
}

bool RequestQueue::isEmpty() const {
  const MVK_interrupt_guard masked;
  return !head_;
}
