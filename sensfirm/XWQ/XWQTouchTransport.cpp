#include "sensfirm/XWQ/XWQTouchTransport.h"

#include <cstring>

namespace {

// The first byte of a message.
enum Message : std::uint8_t { kProximity = 2, kMotion = 3 };

struct [[gnu::packed]] Position {
  std::uint8_t kind;
  std::int16_t x;
  std::int16_t y;
};

constexpr struct {
  std::uint8_t channel;
  std::uint8_t length;
  std::uint8_t kind;
  XWQTouchTransport::Event event;
} kEvents[] = {
    {0, sizeof(Position), 1, XWQTouchTransport::kTap},
    {0, sizeof(Position), 4, XWQTouchTransport::kSecondGesture},
    {15, 1, 0, XWQTouchTransport::kFlush},
};

}  // namespace

bool XWQTouchTransport::init(RunLoop* runLoop, Handler* handler) {
  constexpr std::uint32_t kRetries = 5;
  handler_ = handler;
  uart_.setParameter(UartTransport::kMaximumRetries, kRetries);
  for (XWQCounters* counters : {&results_, &delivered_, &undelivered_})
    if (!counters->publish()) return false;
  uart_.listener = this;
  uart_.start(runLoop);
  return true;
}

void XWQTouchTransport::sendProximity(std::uint8_t state) {
  const std::uint8_t message[] = {kProximity, state};
  for (const std::uint8_t channel : {0, 1}) send(channel, message, sizeof message);
}

void XWQTouchTransport::sendMotion(std::uint8_t state) {
  const std::uint8_t message[] = {kMotion, state, 0};
  send(0, message, sizeof message);
}

void XWQTouchTransport::send(std::uint8_t channel, const void* message, std::uint32_t length) {
  enum Result : std::uint32_t { kSuccess, kFailure };
  results_.count(uart_.send(channel, 0, message, length) ? kFailure : kSuccess);
}

void XWQTouchTransport::sent(std::uint8_t channel, VnxStatus status) {
  if (channel < UartTransport::kChannels) (status ? undelivered_ : delivered_).count(channel);
}

void XWQTouchTransport::data(std::uint8_t channel, std::uint8_t, std::span<const std::uint8_t> payload) {
  if (payload.empty()) return;
  Position position{};
  std::memcpy(&position, payload.data(), std::min(payload.size(), sizeof position));
  for (const auto& known : kEvents)
    if (known.channel == channel && known.length == payload.size() && known.kind == position.kind)
      handler_->touchEvent(known.event, position.x, position.y);
}
