#pragma once

#include <atomic>
#include <cstdint>

#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"

class SystickClient;
struct VnxServiceRow;

// What the service "systick" holds for a client. Times in microseconds.
struct SystickSlot {
  static constexpr std::uint32_t kUnknownInterval = 0xffffffff;

  bool isWatched() const { return watched && watchdogEnabled && active; }
  void pet() {
    if (isWatched()) watchdog.arm();
  }

  SystickClient* client = nullptr;            // null: free
  VnxServiceRow* source = nullptr;            // whose samples may tick; null when there is no accelerometer
  std::uint32_t interval = kUnknownInterval;  // of the samples
  std::uint64_t period = 0;
  std::uint64_t deadline = 0;
  std::uint64_t earlyDeadline = 0;  // a sample from then on ticks
  std::atomic<bool> active = false;
  bool repeat = false;
  TimerRunLoopEventSource timer;

  bool watched = false;
  std::atomic<bool> watchdogEnabled = true;
  TimerRunLoopEventSource watchdog;
};
