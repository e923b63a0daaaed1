#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"
#include "sensfirm/kernel/MVK_workloop.h"

// A thread of the upper layers. Interrupts, timers and other threads never call services: they signal an event source,
// whose action then runs here.
class RunLoop : public MVK_workloop {
 public:
  // Stack size 0 makes the calling boot code the thread, which then serves the run loop with runUntil.
  RunLoop(const char* name, void* stack, std::size_t stackSize, std::uint32_t priority);
  static RunLoop* create(const char* name, void* stack, std::size_t stackSize, std::uint32_t priority);

  static RunLoop* current();  // the calling thread's, or null
  void setCurrent();

  void addEventSource(RunLoopEventSource* source);
  void removeEventSource(RunLoopEventSource* source);

  // Makes the calling thread serve the run loop, also from within an action. Another thread that sets the flag must
  // call wake afterwards.
  void runUntil(const std::atomic<bool>& flag);
  void wake() { MVK_workloop_wake(this); }

  // A watched run loop that doesn't turn for 100 ms stops the system. Pause that for long work.
  void addPulseMonitor();
  static void pausePulseMonitor();
  static void resumePulseMonitor();
  static inline bool (*pulseExcuse)() = nullptr;  // true: a silent run loop is all right
};
