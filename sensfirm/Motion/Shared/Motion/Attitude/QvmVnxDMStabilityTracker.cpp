/*
 * Integrates the gyroscope's rate into a rotation and derives from it how still the device is,
 * next to short histories of acceleration and rate. feedGyro needs a bias from setBias first.
 * Between becomeQuiescent and the next sample, passQuiescentTime moves the clock on.
 */
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmVnxDMStabilityTracker.h"

#include <algorithm>
#include <utility>

void QvmVnxDMStabilityTracker::reset() {
  restart();
  hasBias_ = false;
  bias_ = {};
  biasVariance_ = kUnknownBiasVariance;
}

void QvmVnxDMStabilityTracker::restart() {
  accelerations_.clear();
  slowAcceleration_.reset();
  rateMagnitudes_.clear();
  lastTime_ = 0;
  quiescent_ = false;
  rate_ = previousRate_ = {};
  resetRotation();
}

void QvmVnxDMStabilityTracker::resetRotation() {
  rotation_ = QvmQuaternion::kIdentity;
  rotations_.clear();
  sinceKeptRotation_ = 0;
  stability_ = 1;
}

void QvmVnxDMStabilityTracker::setBias(QvmVector3f bias, QvmVector3f variance) {
  bias_ = bias;
  biasVariance_ = variance;
  hasBias_ = true;
}

void QvmVnxDMStabilityTracker::feedAccel(QvmVector3f acceleration) {
  accelerations_.push(acceleration);
  slowAcceleration_.feed(acceleration);
}

void QvmVnxDMStabilityTracker::feedGyro(QvmVector3f rate, std::uint64_t time) {
  if (!hasBias_) return;
  if (std::exchange(quiescent_, false)) {
    rateMagnitudes_.clear();
    resetRotation();
  }
  rate_ = rate - bias_;
  previousRate_ = rate;
  rateMagnitudes_.push(QvmVector3::norm(rate_));
  // This must precede the update of lastTime_, from which the step's length is taken.
  followRotation(time);
  lastTime_ = time;
}

void QvmVnxDMStabilityTracker::followRotation(std::uint64_t time) {
  using namespace QvmQuaternion;
  constexpr std::uint32_t kKeepEvery = 30 * kQvmMillisecond;
  if (lastTime_ && lastTime_ < time) rotation_ = advance(rotation_, rate_ * QvmSeconds(time - lastTime_));
  sinceKeptRotation_ += gyroInterval_;
  if (sinceKeptRotation_ >= kKeepEvery) {
    rotations_.push(rotation_);
    sinceKeptRotation_ = 0;
  }
  if (!rotations_.full()) return;
  const QvmQuaternionf back = conjugate(rotation_);
  stability_ = 1;
  // The w of the rotation between two attitudes is the cosine of half its angle, so the smallest
  // one marks the largest turn: 10 degrees give 0.9962.
  for (const QvmQuaternionf& earlier : rotations_) stability_ = std::min(stability_, multiply(earlier, back).w);
}

void QvmVnxDMStabilityTracker::becomeQuiescent() {
  rate_ = previousRate_ = {};
  resetRotation();
  quiescent_ = true;
}

void QvmVnxDMStabilityTracker::passQuiescentTime(std::uint64_t time) {
  quiescent_ = true;
  // Without this the first sample after a rest would be integrated over the whole rest.
  lastTime_ = time;
}
