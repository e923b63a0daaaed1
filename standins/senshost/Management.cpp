/*
 * Speaks the host's part of the management protocol on endpoint 0. Each message has its type above
 * bit 52 and its payload below. Incoming messages are answered at once or stored in a public
 * field, and the other methods send a single message without waiting for the reply. The exchange
 * runs from the hello through the endpoint map to the host's power state.
 */
#include "standins/senshost/Management.h"

namespace senshost {
namespace {

constexpr std::uint32_t kEndpoint = 0;
constexpr unsigned kTypeShift = 52;
constexpr std::uint64_t kPayload = (std::uint64_t{1} << kTypeShift) - 1;

enum Type : std::uint64_t {
  kHello = 1,
  kHostHello = 2,
  kPing = 3,
  kPingReply = 4,
  kOpenEndpoint = 5,
  kRequestPower = 6,
  kPowerReport = 7,
  kEndpointMap = 8,
  kKeepAwake = 10,
  kHostPower = 11,
};

}  // namespace

Management::Management(HostMessages& messages) : messages_(messages) {
  messages.serve(kEndpoint, [this](std::uint64_t message) { take(message); });
}

void Management::send(std::uint64_t type, std::uint64_t payload) {
  messages_.send(kEndpoint, type << kTypeShift | payload);
}

void Management::take(std::uint64_t message) {
  const std::uint64_t payload = message & kPayload;
  // Messages of other types are ignored.
  switch (message >> kTypeShift) {
    case kHello:
      // The hello's payload goes back unchanged.
      return send(kHostHello, payload);
    case kPingReply:
      pinged = payload;
      return;
    case kPowerReport:
      reported = payload;
      if (onReport) onReport(reported);
      return;
    case kEndpointMap:
      return connect(payload);
    case kHostPower:
      acknowledged = payload;
      return;
  }
}

void Management::connect(std::uint64_t map) {
  endpoints = map;
  // The answer holds only endpoints that both sides have: a map of 0b1011 with 0b0011 served gives
  // 0b0011. The whole map stays in endpoints.
  send(kEndpointMap, map & served);
  // told_ starts at 0, so the first map makes the host report kAwake. A later map sends the state
  // only if the field was changed without setState().
  if (told_ != state) setState(state);
}

void Management::setState(std::uint32_t code) {
  state = told_ = code;
  send(kHostPower, code);
}

void Management::requestState(std::uint32_t code) { send(kRequestPower, code); }

// The sense is reversed on the wire: 0 holds the firmware awake and 1 lets go.
void Management::keepAwake(bool hold) { send(kKeepAwake, hold ? 0 : 1); }

void Management::openEndpoint(std::uint32_t number, bool open) {
  // Opening endpoint 0x20 gives the payload 0x20'0000'0002.
  send(kOpenEndpoint, std::uint64_t{number} << 32 | (open ? 2 : 1));
}

void Management::ping(std::uint32_t value) { send(kPing, value); }

}  // namespace senshost
