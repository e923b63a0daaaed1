#pragma once

#include <cstdint>

struct VnxServiceRow;

// With this command a service asks "prox" for its events, which then come as VNX_COMMAND_SEND_DATA. The answer is the
// latest event.
struct [[gnu::packed]] ProximitySubscription {
  static constexpr std::uint32_t kCommand = 32;
  enum Event : std::uint8_t { kState = 0, kMode = 1 };

  Event event;
  VnxServiceRow* client;
  std::uint8_t isWanted;  // 0 ends it
};
static_assert(sizeof(ProximitySubscription) == 10);

// The event kState: one of the radar's reports, of which its clients read what has a name here.
struct [[gnu::packed]] ProximityState {
  static constexpr std::uint16_t kNear = 0x10;

  ProximitySubscription::Event event;
  std::uint8_t head[8];
  std::uint64_t time;   // microseconds
  std::uint16_t state;  // bits
  std::uint8_t rest[30];
};
static_assert(sizeof(ProximityState) == 49);
