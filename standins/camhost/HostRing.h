#pragma once

#include <optional>

#include "interproc/HostHandshake.h"

namespace camhost {

struct RingMessage {
  std::uint32_t address = 0;
  std::uint32_t first = 0;
  std::uint32_t second = 0;
  std::uint32_t entry = 0;  // its place in the ring
};

// One channel ring, as the host sees it. The host takes entries that the firmware has handed over and gives entries to
// the firmware, both in ring order: on a channel where it posts, giving is posting and taking is reading the answer.
class HostRing {
 public:
  HostRing() = default;
  HostRing(sRingEntry* entries, std::uint32_t count, std::uint32_t type);

  // The host has to initialise the entries of the channels that it posts on.
  void initialise();

  std::optional<RingMessage> take();
  bool give(const RingMessage& message);  // false when the host holds no entry
  bool give(const sRingEntry& entry);     // as it stands, whatever its owner bit says

  std::uint32_t size() const { return count_; }
  std::uint32_t taken() const { return taken_; }
  std::uint32_t given() const { return given_; }

 private:
  sRingEntry* entries_ = nullptr;
  std::uint32_t count_ = 0;
  std::uint32_t firmwareFlags_ = 0;  // of an entry that the firmware owns
  std::uint32_t held_ = 0;
  std::uint32_t taken_ = 0;
  std::uint32_t given_ = 0;
};

}  // namespace camhost
