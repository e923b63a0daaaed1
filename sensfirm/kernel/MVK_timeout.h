#pragma once

#include <cstdint>

#include "sensfirm/kernel/MVK_semaphore.h"
#include "sensfirm/kernel/MVK_timebase.h"

// What is left of a time-out when several waits share it. In microseconds; 0 never waits, all ones waits for ever.
class MVK_timeout {
 public:
  static constexpr std::uint32_t kForever = 0xffffffff;

  explicit MVK_timeout(std::uint32_t us) : us_(us), start_(limited() ? MVK_timebase_get_us(MVK_timebase) : 0) {}

  bool limited() const { return us_ && us_ != kForever; }
  std::uint32_t left() const {
    if (!limited()) return us_;
    const std::uint64_t elapsed = MVK_timebase_get_us(MVK_timebase) - start_;
    return elapsed < us_ ? us_ - elapsed : 0;
  }
  MVK_status wait_for(_mvk_semaphore* semaphore) const {
    return us_ == kForever ? MVK_semaphore_wait(semaphore) : MVK_semaphore_wait_timeout(semaphore, left());
  }

 private:
  std::uint32_t us_;
  std::uint64_t start_;
};
