#include "sensfirm/Vnx/service/VnxRequest.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

void completedAgain(void*, VnxRequest*, VnxStatus, VnxBuffers) { MVK_panic("command already completed"); }

std::uint32_t copyToReply(VnxRequest* request, VnxBuffers buffers) {
  auto* reply = static_cast<std::uint8_t*>(request->reply);
  std::uint32_t copied = 0;
  for (const VnxBuffer& buffer : buffers) {
    const std::uint32_t length = std::min(buffer.length, request->replyLength - copied);
    if (length) std::memcpy(reply + copied, buffer.data, length);
    copied += length;
  }
  return copied;
}

std::uint32_t takeReply(VnxRequest* request, VnxStatus status, VnxBuffers buffers) {
  if (status != VNX_ST_OK || buffers.empty() || !request->reply) return 0;
  const bool inPlace = buffers[0].data == request->reply;
  return inPlace ? buffers[0].length : copyToReply(request, buffers);
}

}  // namespace

void Vnx_request_complete(VnxRequest* request, VnxStatus status, const void* data, std::uint32_t length) {
  const VnxBuffer buffer{data, length};
  Vnx_request_complete_list(request, status, {&buffer, data ? 1u : 0u});
}

void Vnx_request_complete_list(VnxRequest* request, VnxStatus status, VnxBuffers buffers) {
  if (!request) Vnx_panic_assert("VnxService", 0, "no request");
  request->replyLength = takeReply(request, status, buffers);
  // The completion may end the request's life.
  const auto completion = std::exchange(request->completion, completedAgain);
  completion(std::exchange(request->context, nullptr), request, status, buffers);
}
