// The way of the host's packets to the services, and of the answers back to the host.

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/endpoint/ServiceAdapter.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/kernel/MVK_heap.h"

namespace {

constexpr std::uint32_t kReserved = 4;  // bytes in front of a request's input

struct [[gnu::packed]] BufferRequest {
  std::uint32_t reserved;
  std::uint64_t output;  // addresses
  std::uint64_t input;
  std::uint32_t outputSize;
  std::uint32_t inputSize;
};
static_assert(sizeof(BufferRequest) == 28);

struct BufferReply {
  std::uint64_t output;  // 0 when nothing was written
  std::uint64_t zero;
  std::uint32_t length;
  std::uint32_t zero2;
};
static_assert(sizeof(BufferReply) == 24);

VnxStatus mapBuffers(HostRequest& request, const BufferRequest& buffers) {
  VnxStatus status = VNX_ST_OK;
  if (buffers.inputSize) status = request.inputBuffer.map(buffers.input, buffers.inputSize);
  if (status != VNX_ST_OK || !buffers.outputSize) return status;
  request.outputAddress = buffers.output;
  return request.outputBuffer.map(buffers.output, buffers.outputSize);
}

// The host may change its memory between two looks at it, so services get a copy. Bulk data stay where they are, for
// services that copy them as a whole.
VnxStatus copyInput(const HostBuffer& buffer, std::uint32_t size, void** copy) {
  constexpr std::uint32_t kMostCopied = 0x1000;
  if (!size || size > kMostCopied) return VNX_ST_OK;
  *copy = MVK_malloc(size);
  if (!*copy) return VNX_ST_NO_MEMORY;
  std::memcpy(*copy, buffer.data(), size);
  return VNX_ST_OK;
}

}  // namespace

// Other processors than the host don't know keys; their endpoints have one service.
ServiceBinding* ServiceAdapter::find(std::uint32_t key) const {
  if (endpoint_->kind != HostEndpoint::kHost) return count_ ? &bindings_[0] : nullptr;
  const auto binding = std::ranges::find(bound(), key, &ServiceBinding::key);
  return binding == bound().end() ? nullptr : &*binding;
}

template <typename Action>
void ServiceAdapter::forEachPacket(std::uint32_t key, const void* buffer, std::uint32_t length, Action action) {
  const auto* bytes = static_cast<const std::uint8_t*>(buffer);
  ServiceBinding* binding = find(key);
  if (!binding) return Vnx_log_failure("EndpointAdapter", 99, key);
  if (length < sizeof(VnxMessagePrefix) + sizeof(VnxPacketHeader))
    return Vnx_log_failure("EndpointAdapter", 103, length);
  if (bytes[0] != VNX_PACKET_VERSION) return Vnx_log(1, "EndpointAdapter", 0, "Cannot handle version=%d", bytes[0]);

  Packet packet;
  std::uint32_t offset = sizeof(VnxMessagePrefix);
  while (Vnx_read(bytes, length, &packet.header, offset)) {
    packet.start = bytes + offset;
    offset += sizeof packet.header;
    if (packet.header.length > length - offset) return refuse(*binding, packet, VNX_ST_BAD_ARGUMENT);
    action(*binding, packet);
    offset += packet.header.length;
  }
}

void ServiceAdapter::parseRequests(std::uint32_t key, const void* buffer, std::uint32_t length,
                                   std::uint32_t argument) {
  forEachPacket(key, buffer, length,
                [&](ServiceBinding& binding, const Packet& packet) { handle(binding, packet, argument); });
}

void ServiceAdapter::refuseRequests(std::uint32_t key, const void* buffer, std::uint32_t length) {
  forEachPacket(key, buffer, length,
                [&](ServiceBinding& binding, const Packet& packet) { refuse(binding, packet, VNX_ST_NO_MEMORY); });
}

void ServiceAdapter::handle(ServiceBinding& binding, const Packet& packet, std::uint32_t argument) {
  const auto forward = [&](VnxCommand command) {
    Vnx_service_internal_command(binding.row, command, packet.start, argument, {}, {}, endpoint_);
  };
  switch (packet.header.kind()) {
    case VNX_KIND_REQUEST:
      return execute(binding, packet);
    case VNX_KIND_BUFFER_REQUEST:
      return executeWithBuffers(binding, packet);
    case VNX_KIND_RESPONSE:
      return forward(VNX_COMMAND_HOST_RESPONSE);
    case VNX_KIND_REPORT:
    case VNX_KIND_CONFIRMED:
      return forward(VNX_COMMAND_HOST_PACKET);
    case VNX_KIND_CONFIRMATION:
      return;
  }
}

void ServiceAdapter::refuse(const ServiceBinding& binding, const Packet& packet, VnxStatus status) {
  const VnxPacketKind kind = packet.header.kind();
  if (kind != VNX_KIND_REQUEST && kind != VNX_KIND_BUFFER_REQUEST) return;
  const BufferReply nothing{};
  const VnxBuffer reply{&nothing, sizeof nothing};
  _sendResponse(binding.key, packet.header.code, packet.header.index, status,
                {&reply, kind == VNX_KIND_BUFFER_REQUEST ? 1u : 0u});
}

// Until it is completed the request is the service's.
VnxStatus ServiceAdapter::begin(ServiceBinding& binding, const Packet& packet, VnxRequest::Completion completion) {
  if (packet.header.code >= VNX_COMMAND_INTERNAL) return VNX_ST_UNSUPPORTED;
  HostRequest& request = binding.request;
  if (request.busy.exchange(true)) return VNX_ST_BUSY;
  static_cast<VnxRequest&>(request) = {.completion = completion, .context = this, .code = packet.header.code};
  request.key = binding.key;
  request.index = packet.header.index;
  return VNX_ST_OK;
}

void ServiceAdapter::execute(ServiceBinding& binding, const Packet& packet) {
  const std::uint32_t length = packet.header.length;
  const VnxStatus status = length < kReserved ? VNX_ST_BAD_ARGUMENT : begin(binding, packet, completed);
  if (status != VNX_ST_OK) return refuse(binding, packet, status);
  binding.row->entry(binding.row->service, packet.payload() + kReserved, length - kReserved, {}, {}, &binding.request,
                     endpoint_);
}

void ServiceAdapter::completed(void* adapter, VnxRequest* request, VnxStatus status, VnxBuffers reply) {
  static_cast<ServiceAdapter*>(adapter)->finish(static_cast<HostRequest*>(request), status, reply);
}

// The host may send the next request as soon as it has the response, so the old one is over before.
void ServiceAdapter::finish(HostRequest* request, VnxStatus status, VnxBuffers reply) {
  const std::uint32_t key = request->key;
  const std::uint32_t code = request->code;
  const std::uint16_t index = request->index;
  request->busy = false;
  _sendResponse(key, code, index, status, reply);
}

void ServiceAdapter::executeWithBuffers(ServiceBinding& binding, const Packet& packet) {
  BufferRequest buffers;
  const bool complete = Vnx_read(packet.payload(), packet.header.length, &buffers);
  VnxStatus status = complete ? begin(binding, packet, completedWithBuffers) : VNX_ST_BAD_ARGUMENT;
  if (status != VNX_ST_OK) return refuse(binding, packet, status);

  HostRequest& request = binding.request;
  status = mapBuffers(request, buffers);
  void* copy = nullptr;
  if (status == VNX_ST_OK) status = copyInput(request.inputBuffer, buffers.inputSize, &copy);
  if (status != VNX_ST_OK) return Vnx_request_complete(&request, status);
  request.reply = request.outputBuffer.data();
  request.replyLength = buffers.outputSize;
  const void* input = copy ? copy : request.inputBuffer.data();
  binding.row->entry(binding.row->service, input, buffers.inputSize, request.reply, &request.replyLength, &request,
                     endpoint_);
  MVK_free(copy);
}

void ServiceAdapter::completedWithBuffers(void* adapter, VnxRequest* request, VnxStatus status, VnxBuffers) {
  auto* host = static_cast<HostRequest*>(request);
  BufferReply block{};
  if (status == VNX_ST_OK && host->outputBuffer.data()) {
    block.output = host->outputAddress;
    block.length = host->replyLength;
  }
  host->inputBuffer.release(false);
  host->outputBuffer.release(true);
  const VnxBuffer reply{&block, sizeof block};
  static_cast<ServiceAdapter*>(adapter)->finish(host, status, {&reply, 1});
}
