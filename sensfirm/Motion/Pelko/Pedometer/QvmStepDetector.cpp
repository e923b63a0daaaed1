/*
 * Each sample is low-passed and compared with the running mean, and a fall that is large and
 * timely enough becomes a candidate, which is checked against the tracker's step period before it
 * is turned into steps. A run goes from kIdle through kConfirming to kConfirmed and kWalking, and
 * examine() returns 0 unless a candidate is credited. In each window tuneToTracker() has to come
 * before examine(), because it sets the period and the filter that the checks rely on.
 */
#include "sensfirm/Motion/Pelko/Pedometer/QvmStepDetector.h"

#include <algorithm>
#include <cmath>
#include <utility>

void QvmStepDetector::reset() {
  threshold_ = kUsualThreshold;
  armed_ = false;
  firstStepTime_ = lastStepTime_ = 0;
  abandonRun();
  frequencies_.clear();
}

void QvmStepDetector::setMode(const Mode& mode) {
  mode_ = mode;
  armed_ = false;
  lastCrossingTime_ = lastCandidateTime_ = 0;
  abandonRun();
}

void QvmStepDetector::abandonRun() {
  low_ = high_ = carry_ = 0;
  wasLate_ = false;
  run_ = 0;
  phase_ = kIdle;
}

void QvmStepDetector::clearSamples() { samples_.clear(); }

void QvmStepDetector::prime(float sample) { samples_.push(sample); }

void QvmStepDetector::openWindow() {
  if (run_ == mode_.needRun - 1) firstStepTime_ = lastStepTime_;
}

void QvmStepDetector::tuneToTracker() {
  period_ = 1 / tracker_.frequency();
  isSlowGait_ = tracker_.frequency() < 1.2f && tracker_.harmonicsAgree();
  threshold_ = leastThreshold_ = mode_.prompt && tracker_.harmonicsAgree() ? 0.1f : kUsualThreshold;
  frequencies_.push(tracker_.frequency());
  // A filter is left only when the mean is 0.5 Hz off its nominal frequency. At a mean of 2.4 Hz
  // either the 2 Hz or the 2.5 Hz filter stays in use, which keeps a wavering cadence from
  // switching them to and fro.
  if (std::fabs(frequencies_.mean() - filter_->nominalFrequency) >= 0.5f)
    filter_ = &QvmStepFilter::select(frequencies_.mean());
}

float QvmStepDetector::filtered() const {
  const auto& values = samples_.values();
  float sum = 0;
  for (std::size_t i = 0; i < filter_->half.size(); ++i) sum += filter_->half[i] * (values.at(i) + values.newest(i));
  return sum;
}

float QvmStepDetector::longestGap() const {
  return std::min(isSlowGait_ ? 4.5f : 3, 3.5f * std::max(period_, 1 / std::max(tracker_.stepRateLow(), 0.8f)));
}

int QvmStepDetector::examine(float sample, std::uint64_t time) {
  constexpr float kHysteresis = 0.05f;  // g
  samples_.push(sample);
  if (!samples_.full()) return 0;
  if (phase_ != kIdle && time > lastCandidateTime_ && QvmSeconds(time - lastCandidateTime_) > longestGap()) {
    abandonRun();
    return 0;
  }
  const float value = filtered();
  low_ = std::min(low_, value);
  high_ = std::max(high_, value);
  // The value must rise more than 0.05 g above the mean before a fall to 0.05 g below it counts,
  // so ripple about the mean makes no crossings.
  if (armed_) return value <= samples_.mean() - kHysteresis ? takeCrossing(value, time) : 0;
  armed_ = value > samples_.mean() + kHysteresis;
  return 0;
}

int QvmStepDetector::takeCrossing(float value, std::uint64_t time) {
  const std::uint64_t interval = time - std::exchange(lastCrossingTime_, time);
  const float amplitude = std::exchange(high_, value) - std::exchange(low_, value);
  armed_ = false;
  const bool isTimely = interval > 200 * kQvmMillisecond && interval < (isSlowGait_ ? 4500 : 2500) * kQvmMillisecond;
  if (!isTimely || amplitude <= threshold_) {
    rejectCrossing();
    return 0;
  }
  if (!mode_.prompt) threshold_ = 0.8f * threshold_ + 0.2f * std::max(amplitude / 4, leastThreshold_);
  const int steps = takeCandidate(time, amplitude);
  if (steps) amplitudes_.push(std::sqrt(std::sqrt(threshold_)));
  return steps;
}

// A walk is forgiven one stray crossing, or any number while the spectrum is clearly periodic.
void QvmStepDetector::rejectCrossing() {
  if (tracker_.isPeriodic()) return;
  if (phase_ == kWalking) {
    phase_ = kConfirmed;
    return;
  }
  run_ = 0;
  threshold_ = leastThreshold_;
}

int QvmStepDetector::takeCandidate(std::uint64_t time, float amplitude) {
  const float sinceStep = QvmSeconds(time - std::exchange(lastCandidateTime_, time));
  const Interval interval = run_ ? checkInterval(sinceStep, amplitude) : kRegular;
  if (interval == kTooLate && phase_ == kConfirming) --run_;
  if (interval == kEarly || interval == kTooLate) return 0;

  // With needRun at 8 the first seven candidates only raise run_, which then stays at 7, and the
  // eighth goes on to confirm().
  if (run_ < mode_.needRun - 1) {
    if (!run_++) runStart_ = time;
    phase_ = kConfirming;
    return 0;
  }
  // A weak cadence withholds the steps but keeps the run, so that a later candidate can still
  // confirm it.
  if (tracker_.cadence() == QvmStepFrequencyTracker::kWeak && !(mode_.prompt && tracker_.acceptEarlyWalk(peaks_)))
    return 0;
  return phase_ == kConfirming ? confirm(time) : creditWalking(time, sinceStep, interval);
}

// Early candidates are merged until they add up to a step.
QvmStepDetector::Interval QvmStepDetector::checkInterval(float sinceStep, float amplitude) {
  const float carried = std::exchange(wasLate_, sinceStep > period_) ? 0 : carry_;
  carry_ = 0;
  // At a period of 0.5 s a candidate after 0.25 s is early and its time is carried; another 0.25 s
  // later makes 0.5 s, which is over 0.4 s, and passes as regular.
  if (sinceStep <= 0.8f * period_) {
    if (carried + sinceStep > 0.8f * period_) return kRegular;
    carry_ = carried + sinceStep;
    return kEarly;
  }
  if (sinceStep >= 2.4f * period_ && (sinceStep > 3 * period_ || amplitude < 0.45f)) return kTooLate;
  // At a period of 0.5 s a gap of 0.95 s leaves 0.45 s over, between 0.4 and 0.6 s, so one step
  // was missed.
  const float excess = wasLate_ ? sinceStep - period_ + carried : 0;
  return excess >= 0.8f * period_ && excess < 1.2f * period_ ? kAfterMissedStep : kRegular;
}

int QvmStepDetector::confirm(std::uint64_t time) {
  if (tracker_.peak().frequency <= 0) return 0;
  firstStepTime_ = runStart_;
  lastStepTime_ = time;
  phase_ = kConfirmed;
  // At a stride ratio of 1 or more each candidate is taken for a stride of two steps, so a run of
  // 8 is credited as 16.
  return tracker_.strideRatio() >= 1 ? 2 * mode_.needRun : mode_.needRun;
}

int QvmStepDetector::creditWalking(std::uint64_t time, float sinceStep, Interval interval) {
  constexpr float kDistinct = 0.55f;
  const float sinceCredit = QvmSeconds(time - std::exchange(lastStepTime_, time));
  phase_ = kWalking;

  const float periods = sinceStep / period_;
  const auto fitsGap = [&](const QvmPeak& peak) {
    return peak.prominence > kDistinct &&
           std::fabs(peak.frequency - 1 / sinceStep) <= QvmStepFrequencyTracker::kTwoBins;
  };
  const bool spansTwo =
      periods > 1.5f && (periods <= 2.5f || (periods < 3.5f && std::ranges::any_of(tracker_.axisPeaks(), fitsGap)));
  if (spansTwo && tracker_.peak().prominence >= kDistinct) return 2;

  const bool isStride = tracker_.strideRatio() >= 0.3f && sinceCredit >= 0.65f * period_ &&
                        tracker_.frequency() <= 1.15f * tracker_.stepRateLow();
  // A stride that also makes up for a missed one gives 2 * 2 = 4 steps.
  return (interval == kAfterMissedStep ? 2 : 1) * (isStride ? 2 : 1);
}
