#pragma once

#include <atomic>

#include "sensfirm/Vnx/service/Vnx_status.h"

// What a link has to do for somebody, who owns it and hears of its end.
struct TransportRequest {
  using Completion = void (*)(void* context, VnxStatus status, TransportRequest* request);

  void complete(VnxStatus status);

  TransportRequest* next = nullptr;
  std::atomic<bool> busy = false;  // it is the link's until it is completed
  Completion completion = nullptr;
  void* context = nullptr;
};
