#pragma once

#include <atomic>

#include "sensfirm/kernel/MVK_power.h"
#include "sensfirm/kernel/MVK_thread.h"

// What the power thread acts on. Others write the wanted states and then wake the thread, which waits for the record.
struct _mvk_power_state {
  bool retains_context = true;          // the processor keeps its registers, or restores them itself, in the idle sleep
  std::atomic<std::uint32_t> holds{1};  // the start's own, which the application gives back
  MVK_thread* thread = nullptr;
  std::uint32_t system = MVK_POWER_OFF;
  std::uint32_t wanted_system = MVK_POWER_OFF;
  std::uint32_t host = MVK_POWER_OFF;
  std::uint32_t wanted_host = MVK_POWER_OFF;
};
extern _mvk_power_state _mvk_power_states;

// While a change of the host's state is pending, the thread runs before all others.
inline constexpr std::uint32_t _MVK_POWER_URGENT = 63;
