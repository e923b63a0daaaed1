/*
 * Runs one timer for single and repeated measurements, and starting either replaces the one that
 * is pending. A period of 0 marks a single measurement.
 */
#include "standins/senshost/MeasuringChip.h"

namespace senshost {

void MeasuringChip::measureEvery(std::uint64_t microseconds) {
  // Writing the same period again must not put off the measurement that is due.
  if (microseconds == period_) return;
  measureOnce(microseconds);
  period_ = microseconds;
}

void MeasuringChip::measureOnce(std::uint64_t microseconds) {
  clock_.cancel(timer_);
  period_ = 0;
  if (!microseconds) return;
  timer_ = clock_.after(microseconds * machine::Clock::kTicksPerMicrosecond, [this] {
    // measureOnce() clears period_, so it is saved and put back. The next round is set up before
    // measure(), which can thus still change or stop it.
    const std::uint64_t period = period_;
    measureOnce(period);
    period_ = period;
    measure();
  });
}

}  // namespace senshost
