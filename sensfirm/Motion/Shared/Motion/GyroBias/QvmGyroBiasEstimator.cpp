/*
 * Keeps a correction for each axis on top of a temperature-dependent bias and reports their sum. A
 * sample enters the running statistics, widens the variances by process noise and, if the axis is
 * still, is folded into the correction by zupt; feedGyro then updates the flags and calls the
 * owner back. The correction is relative to the temperature bias, so nothing is measured before
 * setTemperatureBias has been called. followActivity only moves the gate on the mean, and the
 * length of a gap decides in reset whether the correction survives.
 */
#include "sensfirm/Motion/Shared/Motion/GyroBias/QvmGyroBiasEstimator.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "sensfirm/Motion/Shared/QvmLogRing.h"

using QvmVector3::all;
using QvmVector3::maxAbs;

namespace {

constexpr float kStillVariance = 2.5e-6f;  // when all axes are below it; one alone needs half of it

}  // namespace

void QvmGyroBiasEstimator::start(Callback onUpdate, void* user) {
  onUpdate_ = onUpdate;
  user_ = user;
  QVM_LOG("QvmGyroBiasEstimator::QvmGyroBiasEstimator: cold start");
  QVM_LOG("QvmGyroBiasEstimator::QvmGyroBiasEstimator: dbias.x,%.2e,.y,%.2e,.z,%.2e,P.x,%.2e,.y,%.2e,.z,%.2e",
          correction_.x, correction_.y, correction_.z, variance_.x, variance_.y, variance_.z);
}

// The correction isn't touched, so a changed bias moves the sum of the two unless shiftCorrection
// makes up for it.
void QvmGyroBiasEstimator::setTemperatureBias(QvmVector3f bias, bool worstCase, float error) {
  hasTemperatureBias_ = true;
  worstCaseInput_ = worstCase;
  modelError_ = error;
  temperatureBias_ = bias;
  feedGyro(lastTimestamp_);
}

void QvmGyroBiasEstimator::forgetCorrection() {
  correction_ = {};
  variance_ = kColdVariance;
}

void QvmGyroBiasEstimator::biasFitReset() {
  QVM_LOG("QvmGyroBiasEstimator::QvmGyroBiasEstimator: biasFitReset");
  forgetCorrection();
  converged_ = false;
}

void QvmGyroBiasEstimator::setDynamicDisabled(bool disabled) {
  dynamicDisabled_ = disabled;
  if (!disabled) return;
  QVM_LOG("disabling dynamic bias estimation!");
  forgetCorrection();
}

void QvmGyroBiasEstimator::followActivity(bool isStatic, std::uint64_t time) {
  constexpr std::uint64_t kRelaxAfter = 900 * kQvmSecond;
  if (!isStatic) {
    if (std::exchange(relaxedMean_, false)) QVM_LOG_DETAIL("SENSOR,GyroBiasEstimator,exit relaxed mean mode");
  } else if (!wasStatic_) {
    // Only the first static report after a moving one sets the start, so a single moving report
    // restarts the 900 s.
    staticSince_ = time;
  } else if (time - staticSince_ >= kRelaxAfter) {
    if (!std::exchange(relaxedMean_, true)) QVM_LOG_DETAIL("SENSOR,GyroBiasEstimator,enter relaxed mean mode");
  }
  wasStatic_ = isStatic;
}

bool QvmGyroBiasEstimator::addSample(QvmVector3f rate, std::uint64_t time) {
  constexpr float kStillMean = 0.03f;
  // Comes before the early return, since the temperature bias alone is enough to be ready. After a
  // warm reset the next sample sets it again.
  ready_ |= hasTemperatureBias_;
  if (dynamicDisabled_) return false;
  stats_.push(rate);
  addProcessNoise(time);
  if (!hasTemperatureBias_) return false;

  const float largestVariance = maxAbs(stats_.variance());
  const float largestMean = maxAbs(stats_.mean() - temperatureBias_);
  const bool allStill = largestVariance < kStillVariance && largestMean < kStillMean;
  if (allStill)
    QVM_LOG_DETAIL("SENSOR,GyroBiasEstimator-stillOnAll,maxVariance,%20.20f, maxDeltaBias,%20.20f", largestVariance,
                   largestMean);
  bool updated = false;
  // `|=` doesn't short-circuit, so the other axes are still tried once one has updated.
  for (std::size_t axis = 0; axis < 3; ++axis) updated |= zupt(axis, allStill);
  if (updated) feedGyro(time);
  return updated;
}

void QvmGyroBiasEstimator::addProcessNoise(std::uint64_t time) {
  constexpr float kStep = 0.02f;  // seconds
  constexpr float kNoisePerStep = 5e-9f;
  // A gap of 0.1 s counts as 5 steps and adds 2.5e-8. The first sample after a reset, or one that
  // isn't later than the last, counts as one step.
  const float steps =
      lastTimestamp_ && lastTimestamp_ < time ? std::round(QvmSeconds(time - lastTimestamp_) / kStep) : 1;
  variance_ += all(steps * kNoisePerStep);
  lastTimestamp_ = time;
}

bool QvmGyroBiasEstimator::zupt(std::size_t axis, bool allStill) {
  const auto& stats = stats_.axes[axis];
  if (!stats.full()) return false;
  // A slow, steady rotation varies little too, so the mean must also lie near the temperature
  // bias.
  const float meanGate = relaxedMean_ ? 0.49f : 0.06f;
  const float mean = stats.mean() - temperatureBias_[axis];
  QVM_LOG_DETAIL(
      "SENSOR,GyroBiasEstimator,zupt,axis,%d,mean,%20.20f,variance,%20.20f,tbias,%20.20f,dbias,%20.20f,meancheck,%d,"
      "varcheck,%d,allowRelaxedMean,%d",
      static_cast<int>(axis), stats.mean(), stats.variance(), temperatureBias_[axis], correction_[axis],
      std::fabs(mean) >= meanGate, stats.variance() >= kStillVariance, relaxedMean_);
  // allStill keeps its own limit of 0.03 on the mean. After a long rest a mean of 0.2 therefore
  // fails there but can pass here, with the larger measurement variance.
  if (!allStill && !(std::fabs(mean) < meanGate && stats.variance() < kStillVariance / 2)) return false;

  const float measurementVariance = allStill ? 3.3333334e-5f : 1e-4f;
  const float gain = variance_[axis] / (variance_[axis] + measurementVariance);
  const float residual = mean - correction_[axis];
  correction_[axis] += gain * residual;
  // From the cold 0.004, one all-still update leaves about 3.3e-5 and five leave about 6.7e-6,
  // which feedGyro takes as converged.
  variance_[axis] *= 1 - gain;
  QVM_LOG_DETAIL("SENSOR,GyroBiasEstimator,axis,%d, variance,%20.20f, gain,%20.20f, residual, %20.20f, allStill, %d",
                 static_cast<int>(axis), stats.variance(), gain, residual, allStill);
  return true;
}

void QvmGyroBiasEstimator::feedGyro(std::uint64_t time) {
  constexpr float kConvergedVariance = 7e-6f;
  // The least certain axis decides. The flag then stays, even if noise widens the variances again,
  // until biasFitReset or reset clears it.
  if (!converged_ && maxAbs(variance_) < kConvergedVariance) {
    converged_ = true;
    QVM_LOG("QvmGyroBiasEstimator::feedGyro: converged!");
  }
  worstCase_ = worstCaseInput_ && !converged_;
  QVM_LOG_DETAIL(
      "SENSOR,GyroBiasEstimator,dbias.x,%.2e,.y,%.2e,.z,%.2e,tbias.x,%.2e,.y,%.2e,.z,%.2e,P.x,%.2e,.y,%.2e,.z,%.2e,"
      "converged,%u,ready,%u,worstcase,%u,timestamp,%lld",
      correction_.x, correction_.y, correction_.z, temperatureBias_.x, temperatureBias_.y, temperatureBias_.z,
      variance_.x, variance_.y, variance_.z, converged_, ready_, worstCase_, time);
  // Comes last, so that the callback can read a record that is up to date.
  if (onUpdate_) onUpdate_(user_);
}

void QvmGyroBiasEstimator::reset(std::uint64_t elapsed) {
  constexpr float kDriftVariance = 3.5e-6f;  // within kColdAfter
  stats_.clear();
  ready_ = converged_ = worstCase_ = false;
  // Makes the next sample count as one step of noise, as the gap itself is accounted for below.
  lastTimestamp_ = 0;
  if (elapsed >= kColdAfter) {
    QVM_LOG("QvmGyroBiasEstimator::reset: cold start");
    forgetCorrection();
    hasTemperatureBias_ = false;
  } else {
    QVM_LOG("QvmGyroBiasEstimator::reset: warm start [%f < %f]", QvmSeconds(elapsed), QvmSeconds(kColdAfter));
    // Multiplying first keeps this in floating point; elapsed / kColdAfter alone would be an
    // integer 0. A gap of 180 s adds 3.5e-7.
    variance_ += all(kDriftVariance * elapsed / kColdAfter);
  }
  QVM_LOG("QvmGyroBiasEstimator::reset: dbias.x,%.2e,.y,%.2e,.z,%.2e,P.x,%.2e,.y,%.2e,.z,%.2e", correction_.x,
          correction_.y, correction_.z, variance_.x, variance_.y, variance_.z);
}

// Runs from the sensor's own floor, for a filter that has settled, to the model's error, for one that knows nothing.
float QvmGyroBiasEstimator::uncertaintyDeg() const {
  constexpr float kFloor = 0.00174f;
  constexpr float kSpan = 0.01566f;
  // The cold variance of 0.004 has a root of 0.063, which is clamped to a share of 1. At 7e-6 the
  // root is 0.00265 and the share about 0.06.
  const float share = std::clamp((std::sqrt(maxAbs(variance_)) - kFloor) / kSpan, 0.0f, 1.0f);
  return (kFloor + share * (modelError_ - kFloor)) * kQvmDegreesPerRadian;
}

QvmGyroBiasRecord QvmGyroBiasEstimator::record() const {
  return {
      .bias = correction_ + temperatureBias_,
      .variance = variance_,
      .uncertainty = uncertaintyDeg(),
      .temperature = 0,
      .ready = ready_,
      .converged = converged_,
      .dynamicDisabled = dynamicDisabled_,
      .worstCase = worstCase_,
      .updated = false,
      .gravity = {},
  };
}
