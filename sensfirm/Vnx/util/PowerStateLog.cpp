/*
 * Charges the time since the last change to the current state whenever a state is entered or
 * reported.
 */
#include "sensfirm/Vnx/util/PowerStateLog.h"

#include <algorithm>

#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

void PowerStateLog::reset() {
  if (states_.empty()) return;
  std::fill(states_.begin(), states_.end(), State{});
  changed_ = Vnx_get_current_timestamp();
  // The component is still in this state, so it counts as entered once.
  ++states_[current_].entries;
}

void PowerStateLog::enterState(std::uint32_t state) {
  if (state >= states_.size()) return;
  const std::uint64_t now = Vnx_get_current_timestamp();
  states_[current_].time += now - changed_;
  changed_ = now;
  if (state == current_) return;
  ++states_[state].entries;
  current_ = state;
}

void PowerStateLog::enterStateForLevel(std::uint32_t level) {
  if (!level || levels_.empty()) return enterState(defaultState_);
  const auto found = std::find_if(levels_.begin(), levels_.end(), [=](std::uint32_t each) { return each <= level; });
  const std::uint32_t state = found - levels_.begin();
  const std::uint32_t last = levels_.size() - 1;
  // With levels 300, 200, 100 and default state 0, level 250 enters state 1. Level 50 fits none
  // and enters the last, 2, as does 300, whose own state is the default.
  enterState(state > last || state == defaultState_ ? last : state);
}

std::uint64_t PowerStateLog::report(void* context, std::uint32_t state, std::uint64_t* entries) {
  auto* log = static_cast<PowerStateLog*>(context);
  if (log->states_.empty()) Vnx_panic_assert("powerlog", 59);
  // Entering the same state again brings its time up to now without counting an entry.
  log->enterState(log->current_);
  *entries = log->states_[state].entries;
  return log->states_[state].time;
}
