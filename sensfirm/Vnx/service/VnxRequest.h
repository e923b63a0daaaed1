#pragma once

#include <cstdint>

#include "sensfirm/Vnx/service/VnxBuffer.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

// One command on its way: whoever executes it completes it exactly once, at once or later from another thread.
struct VnxRequest {
  using Completion = void (*)(void* context, VnxRequest* request, VnxStatus status, VnxBuffers reply);

  Completion completion = nullptr;
  void* context = nullptr;
  std::uint32_t code = 0;
  const void* input = nullptr;
  std::uint32_t inputLength = 0;
  void* reply = nullptr;
  std::uint32_t replyLength = 0;  // the capacity, then what was produced
};

// An answer that doesn't lie in the request's reply buffer yet is copied there, as far as it fits. The request may be
// gone when these return.
void Vnx_request_complete(VnxRequest* request, VnxStatus status, const void* data = nullptr, std::uint32_t length = 0);
void Vnx_request_complete_list(VnxRequest* request, VnxStatus status, VnxBuffers buffers);
