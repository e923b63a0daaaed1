// Turns each command into a call of the service's operation for it, and completes the request with the result.

#include <algorithm>

#include "sensfirm/Vnx/service/VnxCommand.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/VnxService.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

constexpr std::uint32_t kNameBytes = 64;  // with the terminator

// Takes the answer of `operation` into the caller's buffer, or into one of its own that the completion still sees.
template <typename Operation>
void reply(VnxRequest* request, void* out, std::uint32_t* outLength, Operation operation) {
  std::uint8_t own[VNX_REPLY_CAPACITY] = {};
  const bool given = out && outLength;
  const std::uint32_t capacity = given ? *outLength : sizeof own;
  request->reply = given ? out : own;
  request->replyLength = capacity;

  const VnxStatus status = operation();
  const std::uint32_t length = status == VNX_ST_OK ? std::min(request->replyLength, capacity) : 0;
  request->replyLength = length;
  if (outLength) *outLength = length;
  Vnx_request_complete(request, status, length ? request->reply : nullptr, length);
}

void copyName(char (&name)[kNameBytes], const void* text, std::uint32_t length) {
  const std::uint32_t count = std::min(length, kNameBytes - 1);
  if (count) std::memcpy(name, text, count);
  name[count] = 0;
}

}  // namespace

void VnxService::entry(VnxService* service, MVK_argument input, MVK_argument inputLength, MVK_argument out,
                       MVK_argument outLength, VnxRequest* request, void* extra) {
  if (!service) return Vnx_request_complete(request, VNX_ST_NO_SERVICE);
  service->dispatchCommand(input, inputLength, out, outLength, request, extra);
}

void VnxService::dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                                 VnxRequest* request, void* extra) {
  if (dispatchInternal(input, inputLength, out, outLength, request, extra)) return;
  auto* answer = out.as<void*>();
  auto* answerLength = outLength.as<std::uint32_t*>();
  request->input = input.as<const void*>();
  request->inputLength = inputLength.as<std::uint32_t>();
  if (request->code == VNX_COMMAND_READ_DATA)
    return readDataRequest(request->input, request->inputLength, answer, answerLength, request);
  if (request->code == VNX_COMMAND_WRITE_DATA)
    return writeDataRequest(request->input, request->inputLength, answer, answerLength, request);
  reply(request, answer, answerLength, [&] { return execute(request, extra); });
}

// False for other commands.
bool VnxService::dispatchInternal(MVK_argument input, MVK_argument inputLength, MVK_argument out,
                                  MVK_argument outLength, VnxRequest* request, void* extra) {
  auto* const runLoop = input.as<RunLoop*>();
  auto* const endpoint = input.as<HostEndpoint*>();
  VnxStatus status = VNX_ST_OK;
  switch (request->code) {
    case VNX_COMMAND_INIT:
      record_ = inputLength.as<VnxServiceRow*>();
      status = init(runLoop);
      break;
    case VNX_COMMAND_PROBE:
      status = probe(runLoop, inputLength.as<std::uint32_t*>());
      break;
    case VNX_COMMAND_START:
      status = start(runLoop);
      break;
    case VNX_COMMAND_READY:
      ready(runLoop);
      break;
    case VNX_COMMAND_ANNOUNCE:
      announce(runLoop);
      break;
    case VNX_COMMAND_BROADCAST:
      broadcast(input.as<std::uint32_t>(), inputLength, out, outLength, extra);
      break;
    case VNX_COMMAND_ATTACH_ENDPOINT:
      endpointEvent(endpoint, kAttached, inputLength);
      break;
    case VNX_COMMAND_SUBSCRIBE_ENDPOINT:
      endpointEvent(endpoint, kSubscribe, {});
      break;
    case VNX_COMMAND_ENABLE_ENDPOINT:
      endpointEvent(endpoint, kEnable, inputLength);
      break;
    case VNX_COMMAND_SEND_REPORT:
      sendReport({input.as<const VnxBuffer*>(), inputLength.as<std::size_t>()});
      break;
    case VNX_COMMAND_SEND_DATA:
    case VNX_COMMAND_SEND_DATA_ASYNC:
      status = sendData(input.as<std::uint32_t>(), inputLength.as<const void*>(), out.as<std::uint32_t>(), extra,
                        outLength.as<const VnxSendCompletion*>());
      break;
    default:
      return false;
  }
  Vnx_request_complete(request, status);
  return true;
}

// The request holds the input and the room for the answer.
VnxStatus VnxService::execute(VnxRequest* request, void* extra) {
  const auto* data = static_cast<const std::uint8_t*>(request->input);
  const std::uint32_t length = request->inputLength;
  std::uint32_t key = 0;
  switch (request->code) {
    case VNX_COMMAND_GET_DESCRIPTOR:
      return getDescriptor(request->reply, request->replyLength, &request->replyLength);
    case VNX_COMMAND_GET_PROPERTY:
      if (length != sizeof key || !Vnx_read(data, length, &key)) return VNX_ST_BAD_ARGUMENT;
      return getProperty(key, request->reply, &request->replyLength, extra);
    case VNX_COMMAND_GET_PROPERTY_BY_NAME:
      return getNamedProperty(request, extra);
    case VNX_COMMAND_SET_PROPERTY:
      request->replyLength = 0;
      if (length <= sizeof key || !Vnx_read(data, length, &key)) return VNX_ST_BAD_ARGUMENT;
      return setProperty(key, data + sizeof key, length - sizeof key, extra);
    case VNX_COMMAND_SET_PROPERTY_BY_NAME:
      request->replyLength = 0;
      return setNamedProperty(*request, extra);
    case VNX_COMMAND_OPEN_CLIENT:
      request->replyLength = 0;
      return addClient(*request);
    case VNX_COMMAND_CLOSE_CLIENT:
      request->replyLength = 0;
      return removeClient(*request);
    default:
      return processCommand(request->code, data, length, request->reply, &request->replyLength);
  }
}

// Input: the client's key, the name, which needs no terminator.
VnxStatus VnxService::getNamedProperty(VnxRequest* request, void* extra) {
  std::uint64_t client = 0;
  if (!Vnx_read(request->input, request->inputLength, &client)) return VNX_ST_BAD_ARGUMENT;
  char name[kNameBytes];
  copyName(name, static_cast<const char*>(request->input) + sizeof client, request->inputLength - sizeof client);
  return getPropertyByName(name, request->reply, &request->replyLength, client ? findClient(client) : extra);
}

// Input: the client's key, the name's length with its terminator, the name, the data.
VnxStatus VnxService::setNamedProperty(const VnxRequest& request, void* extra) {
  struct [[gnu::packed]] {
    std::uint64_t client;
    std::uint32_t nameLength;
  } start;
  if (!Vnx_read(request.input, request.inputLength, &start)) return VNX_ST_BAD_ARGUMENT;
  const std::uint32_t room = request.inputLength - sizeof start;
  if (start.nameLength > room) return VNX_ST_BAD_ARGUMENT;
  const char* text = static_cast<const char*>(request.input) + sizeof start;
  char name[kNameBytes];
  copyName(name, text, start.nameLength ? start.nameLength - 1 : 0);
  return setPropertyByName(name, text + start.nameLength, room - start.nameLength,
                           start.client ? findClient(start.client) : extra);
}

void VnxService::readDataRequest(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* outLength,
                                 VnxRequest* request) {
  reply(request, out, outLength,
        [&] { return readData(input, inputLength, request->reply, &request->replyLength, request); });
}

void VnxService::writeDataRequest(const void* input, std::uint32_t inputLength, void* out, std::uint32_t* outLength,
                                  VnxRequest* request) {
  reply(request, out, outLength,
        [&] { return writeData(input, inputLength, request->reply, &request->replyLength, request); });
}
