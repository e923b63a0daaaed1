/*
 * Turns raw pressures into a smoothed one that is dated back by the filter's delay. After a start
 * or a gap the samples fill a ring while the low-pass filter gives the output; the full ring
 * yields the sample rate, and from then on the moving average takes over. Each output also feeds
 * the statistics of how steady the last ones were.
 */
#include "sensfirm/Motion/Shared/Motion/Elevation/QvmAltitudeFilter.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kTimeConstant = 1.5915495f;  // seconds
// The time constant in microseconds, by which the low-pass output is dated back.
constexpr std::uint64_t kLowPassDelay = 1'591'549;
constexpr float kLowRate = 22.5f;  // Hz

}  // namespace

// A negative pressure counts as 0, since its fractional power would be NaN.
float QvmAltitudeFilter::altitudeOf(float pressure) {
  return (1 - std::pow(std::max(pressure, 0.0f) / 101'325, 0.19026324f)) * 44'330.77f;
}

// The statistics stay until the next output, which clears them because there is no last one.
void QvmAltitudeFilter::clear() {
  lastTime_ = 0;
  last_.reset();
}

std::optional<QvmAltitudeFilter::Output> QvmAltitudeFilter::feed(float pressure, std::uint64_t time) {
  constexpr std::uint64_t kGap = 80 * kQvmMillisecond;
  // A time that runs backwards wraps to a huge difference and so starts over too.
  if (!lastTime_ || time - lastTime_ >= kGap) restart(pressure, time);
  lastTime_ = time;
  pressures_.push(withoutSpike(pressure));
  if (rate_ == 0 && pressures_.full()) chooseWindow(time);

  if (rate_ == 0) {
    lowPass_.feed(pressure);
    if (time - startTime_ <= kLowPassDelay) return std::nullopt;
  }
  const Output output = rate_ > 0 ? average(time) : Output{lowPass_.state(), time - kLowPassDelay, -1};
  // Must come before last_ is replaced, since it compares the two outputs' times.
  updateStatistics(output);
  return last_ = output;
}

void QvmAltitudeFilter::restart(float pressure, std::uint64_t time) {
  constexpr float kUsualPeriod = 0.04f;  // seconds
  pressures_.clear();
  newest_.clear();
  rate_ = 0;
  startTime_ = time;
  lowPass_.init(kTimeConstant, kUsualPeriod);
  // Starting from the last output lets the pressure carry on across a gap.
  lowPass_.initWithState(last_ ? last_->pressure : pressure);
}

void QvmAltitudeFilter::chooseWindow(std::uint64_t time) {
  // 164 samples span 163 periods: 6.52 s give 25 Hz, hence a window of 128 samples or 5.12 s, and
  // a delay of half that.
  rate_ = (pressures_.count() - 1) / QvmSeconds(time - startTime_);
  windowLength_ = rate_ > 28.5f ? 164 : rate_ > kLowRate ? 128 : 104;
  delay_ = QvmRound<std::uint64_t>(kQvmSecond / rate_ * windowLength_ / 2);
}

// The median of three, for the slow barometers, which have spikes.
float QvmAltitudeFilter::withoutSpike(float pressure) {
  // Pushed even while the rate is unknown, so that the median has its three values once it is
  // needed.
  newest_.push(pressure);
  if (rate_ == 0 || rate_ > kLowRate) return pressure;
  return std::max(std::min(newest_.at(0), newest_.at(1)),
                  std::min(std::max(newest_.at(0), newest_.at(1)), newest_.at(2)));
}

// Differences are summed, since a float has no room for the sum of the pressures themselves.
QvmAltitudeFilter::Output QvmAltitudeFilter::average(std::uint64_t time) const {
  constexpr std::size_t kRangeFrom = 142;
  float sum = 0;
  for (std::size_t back = 0; back < windowLength_; ++back) sum += pressures_.newest(back) - pressures_.newest();
  return {pressures_.newest() + sum / windowLength_, time - delay_,
          altitudeOf(pressures_.minFrom(kRangeFrom)) - altitudeOf(pressures_.maxFrom(kRangeFrom))};
}

void QvmAltitudeFilter::updateStatistics(const Output& output) {
  // The output after such a gap only clears the statistics and is not counted itself.
  if (!last_ || output.time - last_->time >= 500 * kQvmMillisecond) {
    smoothed_.clear();
    spread_.clear();
    return;
  }
  smoothed_.push(output.pressure);
  if (!smoothed_.full()) return;
  QvmRunningStats<5> differences;
  for (std::size_t i = 1; i < smoothed_.count(); ++i)
    differences.push(smoothed_.values().at(i) - smoothed_.values().at(i - 1));
  spread_.push(3 * differences.deviation());
}
