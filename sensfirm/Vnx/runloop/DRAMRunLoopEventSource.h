#pragma once

#include <atomic>
#include <cstdint>

#include "sensfirm/Vnx/runloop/RunLoopEventSource.h"
#include "sensfirm/Vnx/service/Vnx_status.h"
#include "sensfirm/Vnx/util/ScopedLock.h"
#include "sensfirm/kernel/MVK_timer.h"
#include "sensfirm/kernel/drivers/MVK_force_wakeup.h"

// Runs its action while the host's memory is awake and the start-up code in it can be reached.
struct DRAMRunLoopEventSource : RunLoopEventSource {
  using MemoryAction = VnxStatus (*)(void* context);  // anything but 0 stops the system

  void init(MemoryAction memoryAction, void* memoryContext);
  void request();  // from any thread; while the action runs or memory is held, it runs again after the release
  bool release();  // true: the action still waited for memory, and won't run

  // For a debugger.
  static inline std::atomic<std::uint32_t> users = 0;
  static inline std::atomic<std::uint32_t> timeouts = 0;

  bool releaseAfterRun = true;  // otherwise memory is held until release

 private:
  enum class State : std::uint32_t { kIdle, kRequested, kRunning };

  static void awake(void* source);
  bool begin();
  void run();

  MVK_lock lock_;  // of the state and what is held in it
  MVK_force_wakeup_request readiness_{};
  MVK_timer timeout_;
  MemoryAction action_ = nullptr;
  void* actionContext_ = nullptr;
  State state_ = State::kIdle;
  bool again_ = false;
};
