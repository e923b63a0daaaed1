/*
 * Holds the wanted power states and the count of holds, which callers change before they wake the
 * power thread to act on them.
 */
#include "sensfirm/kernel/MVK_power.h"

#include "sensfirm/kernel/MVK_power_state.h"

_mvk_power_state _mvk_power_states;

void MVK_power_keep_awake(bool hold) {
  std::atomic<std::uint32_t>& count = _mvk_power_states.holds;
  std::uint32_t holds = count;
  // A failed exchange loads the current count into holds and tries again. Releasing at 0 leaves 0
  // instead of wrapping around.
  while (!count.compare_exchange_weak(holds, hold ? holds + 1 : holds - (holds > 0))) {
  }
  MVK_thread_wake(&_mvk_power_states);
}

std::uint32_t MVK_power_system_state() { return _mvk_power_states.system; }
std::uint32_t MVK_power_host_target() { return _mvk_power_states.wanted_host; }

void MVK_power_request_system_state(std::uint32_t state) {
  _mvk_power_states.wanted_system = state;
  MVK_thread_wake(&_mvk_power_states);
}

void MVK_power_set_host_target(std::uint32_t state) {
  // Written before the priority is raised: _mvk_power_calm_down then either sees the change or
  // lowers the priority before it is raised here.
  _mvk_power_states.wanted_host = state;
  if (_mvk_power_states.thread) MVK_thread_set_priority(_mvk_power_states.thread, _MVK_POWER_URGENT);
  MVK_thread_wake(&_mvk_power_states);
}
