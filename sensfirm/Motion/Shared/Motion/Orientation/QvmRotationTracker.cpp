/*
 * Follows turns about the z axis from gyroscope rates. Each rate goes into a short window, may
 * open or extend a rotation, and is then judged: the angle is summed up, and the rotation is
 * ended, weakened or confirmed. The two flags are worked out anew for each rate, though doubt()
 * can overrule them in between.
 */
#include "sensfirm/Motion/Shared/Motion/Orientation/QvmRotationTracker.h"

#include <algorithm>
#include <cmath>

#include "sensfirm/Motion/Shared/QvmLogRing.h"

void QvmRotationTracker::feed(QvmVector3f rate, bool mayStart, QvmVector3f gravity) {
  constexpr float kFast = 60;
  const bool continues = rates_.count();
  rates_.push(rate);
  if (continues) meanRates_.push(rates_.mean());
  if (rotation_.active || mayStart) track(rate);

  rotatingAboutZ_ = rotationSeen_ = false;
  if (rotation_.active) judge(gravity);
  if (QvmVector3::maxAbs(rate) <= kFast) return;
  rotationSeen_ = true;
  QVM_LOG_DETAIL("SENSOR,[Orientation],Rotating! Current max gyro rate %.3f", QvmVector3::maxAbs(rate));
}

void QvmRotationTracker::endRotation() { rotation_ = {}; }

void QvmRotationTracker::reset() { *this = {}; }

void QvmRotationTracker::doubt() {
  rotatingAboutZ_ = false;
  rotationSeen_ = true;
  --rotation_.count;
  rotation_.angle *= 0.8f;
  QVM_LOG("[Orientation] Nixed rotationAroundZ state.");
}

void QvmRotationTracker::track(QvmVector3f rate) {
  const QvmVector3f mean = rates_.mean();
  const float offAxis = std::max(std::fabs(mean.x), std::fabs(mean.y));
  if (!rotation_.active) {
    // Adding the newest rate to the mean lets a sudden turn open early. With 20 off axis the sum
    // must reach 62.5, so a mean of 40 and a newest rate of 80 pass.
    const bool dominates = offAxis < 90 && std::fabs(mean.z + rate.z) >= (offAxis + 30) * 1.25f;
    if (!dominates || !(std::fabs(mean.z) > 45 || std::fabs(rate.z) > 75)) return;
    rotation_.active = true;
    ++rotation_.count;
    rotation_.angle = 0;
    rotation_.steps = 0;
  }
  rotation_.rate.push(mean.z);
  rotation_.dominance.push(std::fabs(mean.z) - offAxis);
  rotation_.offAxis.push(offAxis);
}

void QvmRotationTracker::judge(QvmVector3f gravity) {
  constexpr float kSamplesPerSecond = 20;
  const bool liesFlat = std::fabs(QvmVector3::squaredNorm(gravity) - 1) < 0.3f && std::fabs(gravity.z) > 0.9f;
  if (liesFlat) return endRotation();

  const float rate = rates_.newest().z;
  // Each rate stands for a twentieth of a second, so a rate of 100 adds 5 to the angle.
  rotation_.angle += rate / kSamplesPerSecond;
  if (isReversed(rate)) {
    endRotation();
    rotationSeen_ = true;
    QVM_LOG("[Orientation] Transient!");
    return;
  }
  if (std::fabs(rotation_.angle) < 65 && rates_.count() >= 2) {
    const float previous = rates_.newest(1).z;
    if (previous * rate < 0) {
      endRotation();
      QVM_LOG("[Orientation] Likely transient.");
      return;
    }
    const float drop = std::fabs(previous) - std::fabs(rate);
    // Early in a turn a sharp slowdown is suspect. At an angle of 50, falling from 90 to 68 is a
    // drop of 22 and goes to takeDrop(), which leaves rotatingAboutZ_ false for this rate.
    if (drop > (std::fabs(rotation_.angle) > 45 ? 20 : 15)) return takeDrop(drop);
  }
  rotatingAboutZ_ = isSustained();
}

// At the end of a long turn the hand may swing back a little.
bool QvmRotationTracker::isReversed(float rate) const {
  const float tolerated = std::fabs(rotation_.angle) > 75 ? 15 : 2;
  const float sense = rotation_.rate.mean();
  return (sense < -30 && rate >= tolerated) || (sense > 30 && rate <= -tolerated);
}

void QvmRotationTracker::takeDrop(float drop) {
  // A large drop, or a fourth smaller one, discards the angle and count but leaves the rotation
  // open, so following rates are collected without meeting the opening test again.
  if (drop > 50 || rotation_.steps >= 3) {
    rotation_ = {};
    rotation_.active = true;
    return;
  }
  ++rotation_.steps;
  if (drop > 30 && rotation_.count >= 2) {
    rotation_.count -= 2;
    rotation_.angle *= 0.8f;
  } else if (rotation_.count > 0) {
    --rotation_.count;
  }
}

bool QvmRotationTracker::isSustained() const {
  if (!rotation_.dominance.full()) return false;
  // The newest value weighs 0.4, so a fading turn is noticed soon: a mean of 80 and a newest value
  // of 50 give 68, which still passes if the mean off-axis rate is below about 64.7.
  const float dominance = 0.6f * rotation_.dominance.mean() + 0.4f * newestDominance();
  return dominance > 60 && dominance > 1.05f * rotation_.offAxis.mean();
}
