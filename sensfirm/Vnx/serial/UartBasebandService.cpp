#include "sensfirm/Vnx/serial/UartBasebandService.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "sensfirm/Vnx/app/Services.h"
#include "sensfirm/Vnx/runloop/MethodAction.h"
#include "sensfirm/Vnx/serial/BasebandLinkTransport.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_patchbay.h"

namespace {

constexpr char kSource[] = "Baseband";
constexpr std::uint32_t kKeyFlag = 4;  // of sent data, and bit 0 of a message's flags

constexpr std::uint8_t flagOf(std::uint32_t key) { return key & kKeyFlag ? 1 : 0; }
constexpr std::uint32_t keyOf(std::uint8_t flags) { return flags & 1 ? kKeyFlag : 0; }

void count(BasebandStatistics::Events& events) {
  ++events.count;
  events.last = static_cast<std::uint32_t>(Vnx_get_current_timestamp() / 1000);
}

}  // namespace

TransportController* Vnx_baseband_link() {
  static BasebandLinkTransport transport({.secondPin = 3, .attentionPin = 4, .powerDomain = 1, .port = &_mvk_uart_0},
                                         {&_mvk_shim, &_mvk_shim_serial_tx, &_mvk_shim_serial_rx});
  static TransportController link(0, &transport, TransportController::kStartsHeld, 1'500'000);
  return &link;
}

VnxService* Services::baseband() {
  static UartBasebandService service(Vnx_baseband_link());
  return &service;
}

UartBasebandService::UartBasebandService(TransportController* link, std::uint16_t attentionPin)
    : link_(link), attentionPin_(attentionPin) {}

VnxStatus UartBasebandService::init(RunLoop* runLoop) {
  constexpr std::uint32_t kBothEdges = 0x806;
  if (const VnxStatus status = VnxService::init(runLoop)) {
    Vnx_log_failure(kSource, 39, status);
    return status;
  }
  if (attentionPin_ == kNoPin) return VNX_ST_OK;
  pinSource_.init(methodAction<&UartBasebandService::followPin>, this);
  pinSource_.setPin(attentionPin_);
  pinSource_.triggerMode = kBothEdges;
  runLoop->addEventSource(&pinSource_);
  pinSource_.enable();
  return VNX_ST_OK;
}

VnxStatus UartBasebandService::start(RunLoop*) {
  const bool present = MVK_patchbay_get<std::uint32_t>("bbOn");
  if (!present) {
    pinSource_.disable();
    link_->holdInReset(true);
  }
  Vnx_log(1, kSource, 80, "UartBasebandService start: baseband %s present", present ? "is" : "isn't");
  return present ? VNX_ST_OK : VNX_ST_NO_DEVICE;
}

void UartBasebandService::ready(RunLoop*) {
  constexpr std::uint32_t kParameterWord = 4700;
  receivePacket_.context = this;
  receivePacket_.completion = [](void* self, VnxStatus status, TransportRequest* packet) {
    static_cast<UartBasebandService*>(self)->received(status, *static_cast<BasebandPacket*>(packet));
  };
  link_->receivePacket = &receivePacket_;
  link_->controlPacket = &controlPacket_;
  link_->parameterWord = kParameterWord;
  if (endpoint()) Vnx_service_remove_endpoint_callback(record(), endpoint());

  Vnx_service_find_by_name("qvma", &motion_);
  if (const VnxStatus status = Vnx_service_register_data_callback(motion_, onMotionData, this, this))
    Vnx_panic_assert(kSource, 100, status);
  Vnx_log(1, kSource, 103, "%s ready!!", "UartBasebandService");
}

void UartBasebandService::followPin() {
  std::uint8_t level = 0;
  MVK_dev_call(MVK_gpio, MVK_GPIO_GET_LEVEL, attentionPin_, &level);
  hold(!level);
}

void UartBasebandService::hold(bool on) {
  if (on) count(statistics_.resets);
  link_->holdInReset(on);
  if (on && isReplyDue_) completeRequest({}, 0);  // no answer will come
}

// Several threads send.
BasebandPacket* UartBasebandService::claimPacket() {
  auto* free =
      std::ranges::find_if(transmitPackets_, [](BasebandPacket& packet) { return !packet.busy.exchange(true); });
  return free == std::end(transmitPackets_) ? nullptr : free;
}

VnxStatus UartBasebandService::send(MessageType type, std::uint8_t flags, VnxBuffers buffers,
                                    TransportRequest::Completion sent) {
  BasebandPacket* packet = claimPacket();
  if (!packet) return VNX_ST_BUSY;
  packet->init(0, type, flags);
  for (const VnxBuffer& buffer : buffers) {
    const VnxStatus status = packet->append(buffer.data, buffer.length);
    if (!status) continue;
    packet->busy = false;
    return status;
  }
  count(statistics_.sent[BasebandStatistics::classOf(type)]);
  packet->sequence = ++sequence_;
  packet->completion = sent;
  packet->context = this;
  packet->finish();
  link_->submit(packet);
  return VNX_ST_OK;
}

VnxStatus UartBasebandService::sendData(std::uint32_t key, const void* data, std::uint32_t length, void*,
                                        const VnxSendCompletion* completion) {
  const VnxBuffer buffer{data, length};
  const auto sent = [](void* self, VnxStatus status, TransportRequest*) {
    static_cast<UartBasebandService*>(self)->requestSent(status);
  };
  if (!expectReply(completion)) return VNX_ST_BUSY;
  const VnxStatus status = send(kRequest, flagOf(key), VnxBuffers(&buffer, 1), sent);
  if (status) takeReply();
  return status;
}

// Answers come on the link's run loop, whichever thread has asked.
bool UartBasebandService::expectReply(const VnxSendCompletion* completion) {
  const MVK_interrupt_guard masked;
  if (reply_.function) return false;
  if (completion) reply_ = *completion;
  isReplyDue_ = false;
  return true;
}

VnxSendCompletion UartBasebandService::takeReply() {
  const MVK_interrupt_guard masked;
  isReplyDue_ = false;
  return std::exchange(reply_, {});
}

void UartBasebandService::requestSent(VnxStatus status) {
  if (status) return completeRequest({}, 0);
  isReplyDue_ = true;
}

void UartBasebandService::completeRequest(std::span<const std::uint8_t> payload, std::uint32_t key) {
  const VnxSendCompletion reply = takeReply();
  if (reply.function)
    reply.function(reply.object, reply.word, payload.data(), static_cast<std::uint32_t>(payload.size()), key);
}

VnxStatus UartBasebandService::processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength,
                                              void* out, std::uint32_t* length) {
  enum Command : std::uint32_t { kSendPing = 0, kNothing = 29, kTakeMessage = 33 };
  const VnxBuffer buffer{input, inputLength};
  const std::uint32_t room = std::exchange(*length, 0);
  switch (code) {
    case kSendPing:
      return link_->isHeldInReset() ? VNX_ST_NOT_OPEN : send(kPing, 0, VnxBuffers(&buffer, 1));
    case kNothing:
      return VNX_ST_OK;
    case kTakeMessage:
      if (!messageLength_) return VNX_ST_NOT_READY;
      if (room < messageLength_) return VNX_ST_NO_ROOM;
      std::memcpy(out, message_, messageLength_);
      *length = static_cast<std::uint32_t>(std::exchange(messageLength_, 0));
      return VNX_ST_OK;
    default:
      *length = room;
      return VnxService::processCommand(code, input, inputLength, out, length);
  }
}

void UartBasebandService::onMotionData(void* service, VnxServiceRow*, const VnxPacketHeader* header,
                                       std::uint32_t headerLength, const void* data, std::uint32_t length,
                                       std::uint32_t) {
  if (header->code != VNX_REPORT_INTERNAL) return;
  const VnxBuffer buffers[] = {{header + 1, headerLength - std::uint32_t{sizeof *header}}, {data, length}};
  static_cast<UartBasebandService*>(service)->send(kReport, 0, buffers);
}

void UartBasebandService::received(VnxStatus status, const BasebandPacket& packet) {
  if (status) {
    ++statistics_.badPackets;
    return;
  }
  const std::span<const std::uint8_t> payload = packet.payload();
  count(statistics_.received[BasebandStatistics::classOf(packet.packetClass)]);
  switch (packet.packetClass) {
    case kPing:
      return answerPing(payload);
    case kRequest:
      return forwardRequest(packet);
    case kMessage:
      return keepMessage(payload);
    case kReply:
      return completeRequest(payload, keyOf(packet.flags));
    case kReport:
      return Vnx_service_post_data(record(), VNX_REPORT_INTERNAL, 0, Vnx_get_current_timestamp(), payload.data(),
                                   static_cast<std::uint32_t>(payload.size()));
    case kErrorReport:
      statistics_.errorReports += !payload.empty() && payload.front();
      return;
    default:
      return;
  }
}

void UartBasebandService::answerPing(std::span<const std::uint8_t> payload) {
  constexpr std::uint32_t kZero = 0;
  std::uint8_t inverted[kPacketBytes];
  std::ranges::transform(payload, inverted, [](std::uint8_t byte) { return ~byte; });
  const VnxBuffer buffers[] = {{&kZero, sizeof kZero}, {inverted, static_cast<std::uint32_t>(payload.size())}};
  send(kPong, 0, buffers);
}

void UartBasebandService::forwardRequest(const BasebandPacket& packet) {
  const auto answered = [](void* self, std::uintptr_t, const void* data, std::uint32_t length, std::uint32_t key) {
    const VnxBuffer buffer{data, length};
    static_cast<UartBasebandService*>(self)->send(kReply, flagOf(key), VnxBuffers(&buffer, 1));
  };
  Vnx_service_send_data_async(motion_, keyOf(packet.flags), packet.payload().data(),
                              static_cast<std::uint32_t>(packet.payload().size()), nullptr, answered, this);
}

void UartBasebandService::keepMessage(std::span<const std::uint8_t> payload) {
  messageLength_ = std::min(payload.size(), sizeof message_);
  std::copy_n(payload.begin(), messageLength_, message_);
}
