#pragma once

#include <cstdint>

// One moment in the always-on processor's time and in the ISP's.
struct sClockPair {
  std::uint64_t remoteMicroseconds;
  std::uint64_t timeCode;
};

// The newest pair, and the one before it: a reader may still be at that.
class CClockPairs {
 public:
  void Add(const sClockPair& pair) {
    const std::uint8_t slot = next_ == kNone ? 0 : next_;
    pairs_[slot] = pair;
    latest_ = slot;
    next_ = 1 - slot;
  }
  void Clear() { next_ = latest_ = kNone; }
  const sClockPair* Latest() const { return latest_ == kNone ? nullptr : &pairs_[latest_]; }

  std::uint32_t locked = 0;  // not 0: pairs from the host are ignored

 private:
  static constexpr std::uint8_t kNone = 0xff;
  std::uint8_t next_ = kNone;
  std::uint8_t latest_ = kNone;
  sClockPair pairs_[2] = {};
};
