#pragma once

#include "sensfirm/Vnx/runloop/GpioRunLoopEventSource.h"
#include "sensfirm/Vnx/serial/BasebandPacket.h"
#include "sensfirm/Vnx/serial/BasebandStatistics.h"
#include "sensfirm/Vnx/serial/TransportController.h"
#include "sensfirm/Vnx/service/VnxPacket.h"
#include "sensfirm/Vnx/service/VnxService.h"

// The service "baseband": exchanges messages with the baseband processor, for the motion library, the host and other
// services.
class UartBasebandService : public VnxService {
 public:
  static constexpr std::uint16_t kNoPin = 0xffff;

  // The pin tells whether the baseband runs. Without one, the host does.
  explicit UartBasebandService(TransportController* link, std::uint16_t attentionPin = kNoPin);

  VnxStatus init(RunLoop* runLoop) override;
  VnxStatus start(RunLoop* runLoop) override;
  void ready(RunLoop* runLoop) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  // One request at a time. Its completion gets the answer, or nothing when the link fails or is reset.
  VnxStatus sendData(std::uint32_t key, const void* data, std::uint32_t length, void* extra,
                     const VnxSendCompletion* completion) override;

 private:
  enum MessageType : std::uint8_t {
    kPing = 0,
    kRequest = 32,
    kPong = 0x80,
    kMessage = 128,  // of the other side, for the host
    kReply = 160,
    kReport = 196,
    kErrorReport = 226,
  };

  VnxStatus send(MessageType type, std::uint8_t flags, VnxBuffers buffers, TransportRequest::Completion sent = nullptr);
  BasebandPacket* claimPacket();

  void received(VnxStatus status, const BasebandPacket& packet);
  void answerPing(std::span<const std::uint8_t> payload);
  void forwardRequest(const BasebandPacket& packet);
  void keepMessage(std::span<const std::uint8_t> payload);
  bool expectReply(const VnxSendCompletion* completion);  // false while another request is under way
  VnxSendCompletion takeReply();
  void requestSent(VnxStatus status);
  void completeRequest(std::span<const std::uint8_t> payload, std::uint32_t key);
  static void onMotionData(void* service, VnxServiceRow* row, const VnxPacketHeader* header, std::uint32_t headerLength,
                           const void* data, std::uint32_t length, std::uint32_t flags);

  void followPin();
  void hold(bool on);
  VnxStatus answerStatistics(void* out, std::uint32_t* length);
  VnxStatus clearStatistics();
  VnxStatus answerParameter(std::uint32_t parameter, void* out, std::uint32_t* length);
  VnxStatus setParameter(std::uint32_t parameter, const void* data, std::uint32_t length, int line);

  TransportController* const link_;
  const std::uint16_t attentionPin_;
  GpioRunLoopEventSource pinSource_;
  VnxServiceRow* motion_ = nullptr;

  static constexpr std::size_t kPacketBytes = 256;
  std::uint8_t buffers_[3][kPacketBytes];
  std::uint8_t controlBuffer_[BasebandPacket::kOverhead + 1 + BasebandPacket::kLongestPrefix];
  BasebandPacket receivePacket_{buffers_[0]};
  BasebandPacket transmitPackets_[2]{BasebandPacket(buffers_[1]), BasebandPacket(buffers_[2])};
  BasebandPacket controlPacket_{controlBuffer_};
  std::atomic<std::uint8_t> sequence_ = 0;

  VnxSendCompletion reply_ = {};  // of the request under way
  bool isReplyDue_ = false;       // the baseband has the request
  std::uint8_t message_[16];
  std::size_t messageLength_ = 0;
  BasebandStatistics statistics_ = {};
};

// Of the board. It must be started before the service.
TransportController* Vnx_baseband_link();
