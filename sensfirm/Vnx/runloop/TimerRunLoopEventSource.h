#pragma once

#include <cstdint>

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"
#include "sensfirm/kernel/MVK_timer.h"

// Runs its action after a while, once or again and again. Arming it anew restarts the time.
struct TimerRunLoopEventSource : RunLoopEventSource {
  constexpr TimerRunLoopEventSource() {
    timer.callback = signalSource;
    timer.context = this;
  }

  void arm();
  void start(std::uint64_t delay, std::uint64_t period);  // microseconds; with a period the delay doesn't count
  void disarm();                                          // an expiry that waits for the run loop is kept
  void cancel();                                          // ... and is forgotten

  static void signalSource(void* source);

  std::uint64_t interval = 0;  // microseconds
  bool periodic = false;
  MVK_timer timer;
};

// The same, but an interval of 0 runs the action in the run loop's next pass.
struct DelayedRunLoopEventSource : TimerRunLoopEventSource {
  void arm();
};
