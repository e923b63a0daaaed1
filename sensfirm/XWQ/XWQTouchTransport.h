#pragma once

#include "sensfirm/Vnx/serial/TouchLinkTransport.h"
#include "sensfirm/Vnx/serial/UartTransport.h"
#include "sensfirm/XWQ/XWQCounters.h"

// The messages to and from the touch controller.
class XWQTouchTransport : UartTransport::Listener {
 public:
  enum Event : std::uint32_t { kFlush = 0, kPress = 1, kTap = 2, kSecondGesture = 3, kThirdGesture = 4 };
  class Handler {
   public:
    virtual void touchEvent(Event event, std::int16_t x, std::int16_t y) = 0;
  };

  bool init(RunLoop* runLoop, Handler* handler);
  void sendProximity(std::uint8_t state);
  void sendMotion(std::uint8_t state);

 private:
  void send(std::uint8_t channel, const void* message, std::uint32_t length);
  void data(std::uint8_t channel, std::uint8_t type, std::span<const std::uint8_t> payload) override;
  void sent(std::uint8_t channel, VnxStatus status) override;

  Handler* handler_ = nullptr;

  TouchLinkTransport link_{{.secondPin = 7, .attentionPin = 8, .powerDomain = 3, .port = &_mvk_uart_2}};
  TransportController controller_{2, &link_, 0, 1'000'000};
  std::uint8_t receiveBuffer_[24];
  std::uint8_t controlBuffer_[8];
  SyncFramedPacket receivePacket_{receiveBuffer_};
  SyncFramedPacket controlPacket_{controlBuffer_};
  UartTransport::Node nodes_[10];
  UartTransport uart_{&controller_, &receivePacket_, &controlPacket_, nodes_};

  XWQCounters results_{"20XWQTCH", "::send Result", "XWQTouchTransport", 2};
  XWQCounters delivered_{"30XWQTCH", "SendCmplt success", "XWQTouchTransport", UartTransport::kChannels};
  XWQCounters undelivered_{"40XWQTCH", "SendCmplt failure", "XWQTouchTransport", UartTransport::kChannels};
};
