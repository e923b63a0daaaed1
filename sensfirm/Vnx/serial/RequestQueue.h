#pragma once

#include "sensfirm/Vnx/serial/TransportRequest.h"

// Requests in their order. Any context may use it.
class RequestQueue {
 public:
  constexpr RequestQueue() = default;
  RequestQueue(const RequestQueue&) = delete;
  RequestQueue& operator=(const RequestQueue&) = delete;

  void enqueue(TransportRequest* request);
  void enqueueFirst(TransportRequest* request);
  TransportRequest* dequeue();             // null when it is empty
  void remove(TransportRequest* request);  // if it is there
  bool isEmpty() const;

 private:
  TransportRequest* head_ = nullptr;
  TransportRequest** end_ = &head_;  // where the next one is linked
};
