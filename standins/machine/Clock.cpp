/*
 * Keeps alarms sorted by time, then by order of setting, and runs the due ones as the time is
 * moved forward.
 */
#include "standins/machine/Clock.h"

#include <algorithm>

namespace machine {

Clock::Key Clock::at(std::uint64_t when, std::function<void()> action) {
  // A time already past becomes now, so the alarm runs at the next advance.
  Key key{std::max(when, now_), ++order_};
  alarms_.emplace(key, std::move(action));
  return key;
}

void Clock::advanceTo(std::uint64_t when) {
  while (next() <= when) {
    // Taken out before it runs, so the action may set or cancel alarms freely. One that it sets
    // for no later than `when` still runs in this loop.
    auto alarm = alarms_.extract(alarms_.begin());
    now_ = std::max(now_, alarm.key().first);
    alarm.mapped()();
  }
  now_ = std::max(now_, when);
}

}  // namespace machine
