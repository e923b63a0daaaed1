#include "sensfirm/Vnx/camera/Wexol.h"

#include <algorithm>
#include <array>

#include "sensfirm/Vnx/endpoint/EndpointStore.h"
#include "sensfirm/Vnx/endpoint/InterruptSharedMemoryEndpoint.h"
#include "sensfirm/Vnx/service/Subscribers.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/ScopedLock.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_timebase.h"

namespace {

// The low half of the microseconds that a motion record carries. Whatever else is sent has some bytes there too.
std::uint32_t timeIn(VnxBuffers data) {
  constexpr std::uint32_t kOffset = 2;
  std::uint8_t start[kOffset + sizeof(std::uint32_t)] = {};
  std::uint32_t count = 0;
  for (const VnxBuffer& buffer : data) {
    const std::uint32_t part = std::min<std::uint32_t>(buffer.length, sizeof start - count);
    if (part) std::memcpy(start + count, buffer.data, part);
    count += part;
  }
  std::uint32_t time;
  std::memcpy(&time, start + kOffset, sizeof time);
  return time;
}

}  // namespace

VnxServiceRow* Wexol::findIspService(std::uint32_t type) {
  constexpr const char* kNames[] = {"wexol", "ispcontrol", "isptolvin"};
  VnxServiceRow* row = nullptr;
  if (type < std::size(kNames)) Vnx_service_find_by_name(kNames[type], &row);
  return row;
}

VnxStatus Wexol::start(RunLoop*) {
  doorbell_.open();
  return VNX_ST_OK;
}

void Wexol::ready(RunLoop* runLoop) {
  HostEndpoint* found = EndpointStore::findEndpoint(HostEndpoint::kCameraFirmware, record()->name);
  link_ = static_cast<InterruptSharedMemoryEndpoint*>(found);
  runLoop_ = runLoop;
}

VnxStatus Wexol::sendData(std::uint32_t, const void* data, std::uint32_t length, void*,
                          const VnxSendCompletion* completion) {
  const VnxBuffer buffer{data, length};
  return sendReport({VNX_REPORT_MOTION, VNX_KIND_REPORT, takeMotionIndex(), {&buffer, 1}}, completion);
}

VnxStatus Wexol::sendReport(const Message& message, const VnxSendCompletion* completion) {
  if (!link_) return VNX_ST_NOT_OPEN;
  const ScopedLock guard(&link_->lock);
  if (!isOpen_) return VNX_ST_NOT_OPEN;

  VnxMessagePrefix prefix;
  Vnx_request_prefix_init(&prefix, messageCounter_++);
  std::uint32_t length = 0;
  for (const VnxBuffer& buffer : message.data) length += buffer.length;
  VnxPacketHeader header;
  Vnx_packet_header_init(&header, message.code, length, message.kind, message.index);

  std::array<VnxBuffer, 4> buffers{{{&prefix, sizeof prefix}, {&header, sizeof header}}};
  const auto* end = std::ranges::copy(message.data, buffers.begin() + 2).out;
  const bool queued = link_->enqueueReport(record()->id, {buffers.data(), end}, 0, 0);
  countSent(message.data);
  if (!queued) return VNX_ST_NO_ROOM;
  if (completion && completion->function) completion->function(completion->object, completion->word, nullptr, 0, 0);
  return VNX_ST_OK;
}

void Wexol::countSent(VnxBuffers data) {
  const std::uint32_t latency = static_cast<std::uint32_t>(MVK_now() - Vnx_us_to_ticks(timeIn(data)));
  const bool isFirst = !statistics_.sendCount++;
  statistics_.minLatency = isFirst ? latency : std::min(statistics_.minLatency, latency);
  statistics_.maxLatency = isFirst ? latency : std::max(statistics_.maxLatency, latency);
}

// The link may be closed while the endpoint still has something to tell.
void Wexol::ring() {
  const ScopedLock guard(&link_->lock);
  if (isOpen_) doorbell_.ring();
}

VnxStatus Wexol::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                                std::uint32_t* length) {
  if (code == kReadPing) return readPing(out, length);
  if (code != kPing && code != kEcho) return VnxService::processCommand(code, input, inputLength, out, length);
  *length = 0;
  if (code == kPing) return ping(input, inputLength);
  takeEcho(input, inputLength);
  return VNX_ST_OK;
}

VnxStatus Wexol::ping(const void* input, std::uint32_t length) {
  constexpr std::uint32_t kReserved = 0;
  ping_.sent = MVK_now();
  ping_.isFresh = false;
  const VnxBuffer data[] = {{&kReserved, sizeof kReserved}, {input, length}};
  return sendReport({kPing, VNX_KIND_REQUEST, pingIndex_++, data});
}

VnxStatus Wexol::readPing(void* out, std::uint32_t* length) {
  if (!ping_.isFresh) {
    *length = 0;
    return VNX_ST_NOT_READY;
  }
  ping_.isFresh = false;
  return Vnx_answer(out, length, ping_);
}

// Only data that begins with a zero word comes back.
void Wexol::takeEcho(const void* input, std::uint32_t length) {
  ping_.peerTime = lastResponseTime_;
  ping_.received = MVK_now();
  ping_.isFresh = true;
  lastResponseTime_ = 0;
  std::uint32_t first = 0;
  const bool hasFirst = Vnx_read(input, length, &first);
  if (first) return;
  const std::uint32_t rest = hasFirst ? length - sizeof first : 0;
  ping_.length = static_cast<std::uint8_t>(std::min<std::uint32_t>(rest, sizeof ping_.data));
  if (ping_.length) std::memcpy(ping_.data, static_cast<const std::uint8_t*>(input) + sizeof first, ping_.length);
}

// Whoever is attached to the link's endpoint isn't a subscriber.
void Wexol::endpointEvent(HostEndpoint* endpoint, std::uint32_t type, MVK_argument argument) {
  if (type != kSubscribe) VnxService::endpointEvent(endpoint, type, argument);
}

void Wexol::dispatchCommand(MVK_argument input, MVK_argument inputLength, MVK_argument out, MVK_argument outLength,
                            VnxRequest* request, void* extra) {
  const auto* packet = input.as<const VnxPacketHeader*>();
  switch (request->code) {
    case VNX_COMMAND_HOST_PACKET:
      deliverToSubscribers(*packet);
      return Vnx_request_complete(request, VNX_ST_OK);
    case VNX_COMMAND_HOST_RESPONSE:
      return Vnx_request_complete(request, packet ? takeResponse(*packet) : VNX_ST_OK);
    default:
      VnxService::dispatchCommand(input, inputLength, out, outLength, request, extra);
  }
}

void Wexol::deliverToSubscribers(const VnxPacketHeader& packet) {
  Subscribers::deliver(record(), nullptr, &packet + 1, packet.length, 0);
}

// A response is executed as a command of its code.
VnxStatus Wexol::takeResponse(const VnxPacketHeader& packet) {
  std::uint32_t status;
  const auto* payload = reinterpret_cast<const std::uint8_t*>(&packet + 1);
  if (!Vnx_read(payload, packet.length, &status)) return VNX_ST_BAD_ARGUMENT;
  if (packet.code >= VNX_COMMAND_INTERNAL) return VNX_ST_UNSUPPORTED;
  lastResponseTime_ = packet.time;
  return Vnx_service_command(record(), packet.code, payload + sizeof status, packet.length - sizeof status);
}
