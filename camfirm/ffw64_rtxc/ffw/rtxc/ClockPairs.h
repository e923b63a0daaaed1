#pragma once

#include <cstdint>
#include <optional>
#include <utility>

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

  // While recorded frames are processed only the pairs that came with them count, and new ones of the host are ignored.
  bool IsLocked() const { return locked_; }
  void Lock() {
    if (!std::exchange(locked_, true)) hosts_ = Latest() ? std::optional(*Latest()) : std::nullopt;
    Clear();
  }
  void Unlock() {
    if (!std::exchange(locked_, false)) return;
    Clear();
    if (hosts_) Add(*hosts_);
  }

 private:
  static constexpr std::uint8_t kNone = 0xff;
  bool locked_ = false;
  std::optional<sClockPair> hosts_;  // the newest from before the lock
  std::uint8_t next_ = kNone;
  std::uint8_t latest_ = kNone;
  sClockPair pairs_[2] = {};
};
