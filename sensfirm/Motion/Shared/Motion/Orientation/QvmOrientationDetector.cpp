/*
 * Turns filtered accelerometer and gyroscope samples into an orientation code. Each decimated
 * accelerometer sample enters a window of five, from which the code picks a gravity vector, judges
 * stillness and, when calm or steady enough, looks for an edge and then for a face. Gyroscope
 * samples go to the rotation tracker, whose state the next accelerometer evaluation reads; they
 * never change the code directly. Both paths share the steady count, which evaluations build up
 * and fast turning wears down. Gyroscope samples reach the tracker only between startGyro() and
 * stopGyro().
 */
#include "sensfirm/Motion/Shared/Motion/Orientation/QvmOrientationDetector.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "sensfirm/Motion/Shared/QvmLogRing.h"
#include "sensfirm/Motion/Shared/QvmProfile.h"

using QvmVector3::maxAbs;

namespace {

constexpr float kStillVariance = 0.008f;
constexpr float kSlowVariance = 0.0325f;
constexpr std::uint32_t kSteadyEnough = 4;

}  // namespace

// Returns the gap if one is found. A time that runs backwards wraps to a huge unsigned difference
// and so is reported as well. Clearing the stored time makes the next sample count as a first one,
// which has no gap.
std::optional<std::uint64_t> QvmOrientationDetector::Timing::gapBefore(std::uint64_t time, std::uint64_t longest) {
  constexpr std::uint32_t kProfileGap = 0x400;
  const std::uint64_t previous = std::exchange(last, time);
  if (!previous || time - previous <= longest) return std::nullopt;
  last = 0;
  QvmProfile(kProfileGap, time - previous);
  return time - previous;
}

bool QvmOrientationDetector::feedAccel(const QvmAccelSample& sample) {
  if (!accelFilter_.feed(sample.acceleration)) return false;
  ++accelTiming_.count;
  if (const auto gap = accelTiming_.gapBefore(sample.time, 80 * kQvmMillisecond)) {
    QVM_LOG("[Orientation] Accelerometer gap or out of order! seq %u, deltaInterval=%llu", accelTiming_.count, *gap);
    // Means and variances must not span the gap, so the window starts over and this sample is left
    // out.
    accel_.clear();
    return false;
  }
  accel_.push(accelFilter_.state());

  const QvmVector3f gravity = gyroOn_ ? followRotation() : accel_.mean();
  judgeStillness();
  if (moving_) fromMotion_ = true;
  // A moving device is still decided on after enough steady evaluations; otherwise the candidate
  // is kNone.
  const Code candidate = !moving_ || steadyCount_ >= kSteadyEnough ? decide(gravity) : kNone;
  if (candidate != kNone) landscapeCount_ = 0;
  // kNone normally leaves the code as it was. Only before the first result is it adopted, so that
  // kNothingYet gives way even when no orientation is clear.
  if (candidate == kNone ? code_ == kNothingYet : candidate != code_) adopt(candidate);
  return true;
}

void QvmOrientationDetector::feedGyro(const QvmGyroSample& sample) {
  constexpr float kUnsettlingRate = 195;
  if (!gyroFilter_.feed(sample.rate)) return;
  ++gyroTiming_.count;
  if (!gyroOn_) return;
  if (const auto gap = gyroTiming_.gapBefore(sample.time, 125 * kQvmMillisecond)) {
    QVM_LOG("[Orientation] Gyro gap or out of order! seq %u, deltaInterval=%llu", gyroTiming_.count, *gap);
    return rotation_.restartRates();
  }
  rotation_.feed(gyroFilter_.state(), verticalHold_, accel_.mean());
  // The count is unsigned, hence the check for zero before it is lowered.
  if (maxAbs(gyroFilter_.state()) > kUnsettlingRate && steadyCount_) --steadyCount_;
}

void QvmOrientationDetector::startGyro() {
  // Without this the time spent switched off would look like a gap.
  gyroTiming_.last = 0;
  gyroOn_ = true;
}

void QvmOrientationDetector::stopGyro() {
  // judgeStillness() reads whether a rotation was seen without checking gyroOn_, so a stale one
  // would keep the device from becoming still.
  rotation_.reset();
  gyroOn_ = false;
}

float QvmOrientationDetector::largestVariance() const {
  // An unfilled window counts as the strongest motion, so no test for calm can pass on too few
  // samples.
  return accel_.full() ? maxAbs(accel_.variance()) : kQvmLargest;
}

// Works on the squared norm: a mean of 1.1 g gives 0.21, not 0.1.
float QvmOrientationDetector::nonUnit() const { return std::fabs(QvmVector3::squaredNorm(accel_.mean()) - 1); }

// Returns the gravity to decide on: during a rotation the mean lags too much.
QvmVector3f QvmOrientationDetector::followRotation() {
  const QvmVector3f mean = accel_.mean();
  if (!rotation_.isRotatingAboutZ()) {
    // Between 0.85 and 0.9 the hold keeps its value, so a device near the limit does not flip it
    // back and forth.
    if (largestVariance() < kSlowVariance && std::fabs(mean.z) < 0.85f) verticalHold_ = true;
    if (largestVariance() < kSlowVariance && std::fabs(mean.z) > 0.9f) verticalHold_ = false;
    return mean;
  }
  const bool isDisturbed =
      largestVariance() > 3.5f * kSlowVariance || nonUnit() > (std::fabs(rotation_.angle()) > 80 ? 0.4f : 0.3f);
  if (std::fabs(mean.z) > 0.925f || (isDisturbed && rotation_.newestDominance() < 90)) rotation_.doubt();

  // In a fast turn the newest sample replaces the mean, and the level returns to rest so that the
  // new edge is accepted early.
  if (std::fabs(rotation_.rates().newest().z) <= 30 || std::fabs(accel_.newest().z) >= 0.9f) return mean;
  fromMotion_ = false;
  adaptiveLevel_ = kRestingLevel;
  return accel_.newest();
}

// Without the gyroscope to help, the limits are wider.
void QvmOrientationDetector::judgeStillness() {
  if (!accel_.full()) {
    moving_ = true;
    return;
  }
  // Without the gyroscope the still limits become 0.225 for the norm and 0.018 for the variance,
  // as the latter is divided by 1.5 squared.
  const float tolerance = gyroOn_ ? 1 : 1.5f;
  const float off = nonUnit() / tolerance;
  const float variance = largestVariance() / QvmSquare(tolerance);
  const bool rotationSeen = rotation_.hasSeenRotation();
  const QvmVector3f mean = accel_.mean();

  bool disturbed = false;
  // A turn about z passes as still however much it shakes, but moving_ is cleared only if no fast
  // rotation was seen.
  if (isRotating() || (off < 0.15f && variance <= kStillVariance)) {
    if (!rotationSeen) {
      moving_ = false;
      steadyCount_ = 0;
    }
  } else {
    moving_ = true;
    const bool isOnEdge = std::fabs(mean.z) < 0.95f && std::max(std::fabs(mean.x), std::fabs(mean.y)) > 0.45f;
    if (off < 0.3f && variance < kSlowVariance)
      steadyCount_ += !rotationSeen;
    else if (off < 0.3f && isOnEdge && variance < 4 * kSlowVariance)
      ++steadyCount_;
    else
      disturbed = true;
  }

  if (moving_ && steadyCount_ < kSteadyEnough && isGyroCalm(variance)) {
    // Adding two lets a calm gyroscope reach the limit of 4 in two evaluations from zero. Taking
    // this branch also spares the count from the reset for disturbed samples.
    if (!rotationSeen || maxAbs(rotation_.rates().newest()) < 175) steadyCount_ += 2;
  } else if (disturbed) {
    steadyCount_ = 0;
  }
}

// A device that is shaken but hardly turns, as in a vehicle, has an orientation all the same.
bool QvmOrientationDetector::isGyroCalm(float variance) const {
  const auto& means = rotation_.meanRates();
  if (!gyroOn_ || !rotation_.rates().full() || !means.full() || nonUnit() >= 0.45f || variance > 4 * kSlowVariance)
    return false;
  const float rate = maxAbs(means.mean());
  const float spread = maxAbs(means.variance());
  return (rate < 30 && spread < 2000) || (rate < 60 && spread < 800);
}

QvmOrientationDetector::Code QvmOrientationDetector::decide(QvmVector3f gravity) {
  Code candidate = decideEdge(gravity);
  if (candidate == kNone) candidate = decideFace(gravity);
  if (!moving_) settle(candidate);
  return candidate;
}

QvmOrientationDetector::Thresholds QvmOrientationDetector::adaptThresholds() {
  if (isSmall()) return {};
  const float wanted = fromMotion_ ? 0.5f : kRestingLevel;
  // Rises at once but falls by halves: from 0.5 toward 0.45 it goes to 0.475, then 0.4625.
  adaptiveLevel_ = adaptiveLevel_ > wanted ? (adaptiveLevel_ + wanted) / 2 : wanted;
  return {.margin = 0.35f, .level = adaptiveLevel_};
}

QvmOrientationDetector::Code QvmOrientationDetector::decideEdge(QvmVector3f gravity) {
  constexpr float kReluctance = 0.15f;
  constexpr std::uint32_t kLandscapeDelay = 6;  // evaluations
  Thresholds thresholds = adaptThresholds();
  const bool isPortrait = std::fabs(gravity.y) > std::fabs(gravity.x);
  const float leading = std::fabs(isPortrait ? gravity.y : gravity.x);
  float competing = std::fabs(isPortrait ? gravity.x : gravity.y);

  const bool completesTurn = isRotating() && !moving_ && competing < 0.5f && -gravity.z < 0.85f;
  if (completesTurn) thresholds = {};
  // A small competing part is ignored: 0.54 against 0.15 would miss a margin of 0.4, but against 0
  // it passes.
  if (completesTurn || (competing <= 0.15f && -gravity.z <= 0.8f)) competing = 0;
  // On larger devices upside down is harder to reach; at rest it needs a level of 0.6 and a margin
  // of 0.5.
  if (isPortrait && !completesTurn && !isSmall() && gravity.y >= 0)
    thresholds = {thresholds.margin + kReluctance, thresholds.level + kReluctance};
  if (leading <= thresholds.level || leading - competing <= thresholds.margin) return kNone;

  if (isPortrait) return gravity.y < 0 ? kPortrait : kPortraitUpsideDown;
  // On small devices landscape must lead by more than the reluctance for seven evaluations, as the
  // first six are refused. Weaker ones do not advance the count, and feedAccel() clears it when
  // any orientation is found.
  if (isSmall() && (leading - thresholds.level <= kReluctance || landscapeCount_++ < kLandscapeDelay)) return kNone;
  return gravity.x < 0 ? kLandscapeLeft : kLandscapeRight;
}

QvmOrientationDetector::Code QvmOrientationDetector::decideFace(QvmVector3f gravity) const {
  if (isRotating() && std::fabs(rotation_.rates().newest().z) > 60) return kNone;
  const float leading = std::fabs(gravity.z);
  if (leading <= 0.5f || leading - std::max(std::fabs(gravity.x), std::fabs(gravity.y)) <= 0.4f) return kNone;
  return gravity.z < 0 ? kFaceUp : kFaceDown;
}

void QvmOrientationDetector::settle(Code candidate) {
  fromMotion_ = false;
  // After two or more rotations a candidate that differs from the code keeps the rotation open,
  // since the turn may not have been reported yet.
  if (!gyroOn_ || largestVariance() >= kStillVariance || (rotation_.count() >= 2 && candidate != code_)) return;
  if (std::fabs(accel_.mean().z) > 0.85f || maxAbs(rotation_.meanRates().mean()) < 30) rotation_.endRotation();
}

void QvmOrientationDetector::adopt(Code code) {
  QVM_LOG("[Orientation] Notify from, %u -> %u ", code_, code);
  code_ = code;
  adaptiveLevel_ = kRestingLevel;
  fromMotion_ = false;
  rotation_.endRotation();
  // Relies on the order of the codes: the four edges lie between kNone and kFaceUp.
  verticalHold_ = code != kNone && code < kFaceUp;
}
