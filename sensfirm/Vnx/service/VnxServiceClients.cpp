// Opens and closes the clients that the host has at a service, some of them with a buffer in the host's memory.

#include <new>

#include "sensfirm/Vnx/service/PingPongBuffer.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_heap.h"

namespace {

struct [[gnu::packed]] OpenInput {
  std::uint64_t key;
  std::uint32_t kind;
  std::uint64_t bufferAddress;  // in host memory
  std::uint32_t bufferSize;
  std::uint32_t itemSize;
};
static_assert(sizeof(OpenInput) == 28);

void destroy(VnxClient* client) {
  if (client->buffer) client->buffer->destroy();
  MVK_free(client);
}

}  // namespace

VnxClient* VnxService::findClient(std::uint64_t key) const {
  VnxClient* client = clients_.first();
  while (client && client->key != key) client = client->next;
  return client;
}

VnxStatus VnxService::addClient(const VnxRequest& request) {
  OpenInput input;
  if (!Vnx_read(request.input, request.inputLength, &input)) return VNX_ST_BAD_ARGUMENT;
  void* memory = MVK_malloc(sizeof(VnxClient));
  if (!memory) {
    Vnx_log_failure("VnxService", 579);
    return VNX_ST_NO_MEMORY;
  }
  auto* client = new (memory)
      VnxClient{.next = nullptr, .key = input.key, .kind = input.kind, .buffer = nullptr, .service = record_};

  VnxStatus status = VNX_ST_OK;
  if (input.kind == VnxClient::kBuffered)
    status = PingPongBuffer::create(input.bufferAddress, input.bufferSize, input.itemSize, &client->buffer);
  if (status == VNX_ST_OK) {
    status = openClient(client);
    if (status != VNX_ST_OK) Vnx_log_failure("VnxService", 620, status);
  }
  if (status != VNX_ST_OK) {
    destroy(client);
    return status;
  }
  clients_.append(client);
  return VNX_ST_OK;
}

VnxStatus VnxService::removeClient(const VnxRequest& request) {
  std::uint64_t key = 0;
  if (!Vnx_read(request.input, request.inputLength, &key)) return VNX_ST_BAD_ARGUMENT;
  VnxClient* client = findClient(key);
  if (!client) {
    Vnx_log_failure("VnxService", 660);
    return VNX_ST_OK;
  }
  closeClient(client);
  clients_.remove(client);
  destroy(client);
  return VNX_ST_OK;
}
