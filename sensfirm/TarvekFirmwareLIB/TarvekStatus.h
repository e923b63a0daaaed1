/*
 * Collects the radar's error flags and counters. Each change goes through update(), which runs a
 * small lambda under the lock, so that simultaneous changes don't get lost. counters() copies its
 * struct under the same lock, while flags() and errors() read a single 16-bit field without it.
 */
#pragma once

#include <cstdint>

#include "sensfirm/Vnx/util/ScopedLock.h"

// What went wrong with the radar so far, for the host.
class TarvekStatus {
 public:
  enum Flag : std::uint16_t {
    kNotFound = 1 << 0,
    kNotReady = 1 << 1,
    kBadCalibration = 1 << 2,
    kUncalibrated = 1 << 3,  // the chip works, but nobody has told how it measures
    kBadChecksum = 1 << 5,
    kTrimFailed = 1 << 6,
    kPowerDownFailed = 1 << 7,
  };
  struct Counters {
    std::uint16_t badStatus;
    std::uint16_t readFailures;
    std::uint16_t unused[2];
  };
  static_assert(sizeof(Counters) == 8);

  void set(Flag flag) {
    update([=](TarvekStatus& s) { s.flags_ |= flag; });
  }
  void clear(std::uint16_t flags) {
    // Takes a mask, so several flags can go at once. ~ works on an int, hence the cast: 0x0008
    // becomes 0xFFF7, which clears kUncalibrated and keeps the rest.
    update([=](TarvekStatus& s) { s.flags_ &= static_cast<std::uint16_t>(~flags); });
  }
  void countError() {
    update([](TarvekStatus& s) { ++s.errors_; });
  }
  void countBadStatus() {
    update([](TarvekStatus& s) { ++s.counters_.badStatus; });
  }
  void countReadFailure() {
    update([](TarvekStatus& s) { ++s.counters_.readFailures; });
  }

  std::uint16_t flags() const { return flags_; }
  std::uint16_t errors() const { return errors_; }
  Counters counters() {
    const ScopedLock guard(&lock_);
    return counters_;
  }

 private:
  template <typename Change>
  void update(Change change) {
    const ScopedLock guard(&lock_);
    change(*this);
  }

  MVK_lock lock_;
  std::uint16_t flags_ = 0;
  std::uint16_t errors_ = 0;
  Counters counters_ = {};
};
