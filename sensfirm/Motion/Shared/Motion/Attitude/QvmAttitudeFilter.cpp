/*
 * Keeps the attitude quaternion and the covariance of its error, and changes the two in step. A
 * start goes through initializeState(), which chooses the gravity and lets triad() turn a north
 * and that gravity into an attitude with a covariance. From then on propagate() carries both
 * through a turn, and vectorUpdate() pulls the tilt towards a measured direction and hands the
 * result to applyCorrection(). The tracker is only read, so its windows must be fed from outside.
 */
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmAttitudeFilter.h"

#include <algorithm>
#include <cmath>

#include "sensfirm/Motion/Shared/QvmLogRing.h"

using namespace QvmVector3;

void QvmAttitudeFilter::restart() {
  initialized_ = false;
  q_ = QvmQuaternion::kIdentity;
  setDefaultCovariance();
  averages_ = {};
}

void QvmAttitudeFilter::setDefaultCovariance() {
  QvmUDFactor3::factor(QvmMatrix3::diagonal({0.0109f, 0.0109f, 0.0005f}), covariance_);
}

// The default covariance gives 2 * sqrt(0.0109 + 0.0109 + 0.0005), about 0.3 rad or 17°.
float QvmAttitudeFilter::uncertainty() const { return 2 * std::sqrt(QvmUDFactor3::trace(covariance_)); }

bool QvmAttitudeFilter::usesStoredGravity() const {
  const auto& window = tracker_.accelerations();
  // A window that averages close to 1 g and hardly varies is better evidence than a stored
  // gravity. The window must not be empty, since its mean divides by the count.
  const bool isStill =
      std::fabs(norm(QvmRingBuffer3::mean(window)) - 1) < 0.05f && norm(QvmRingBuffer3::variance(window)) < 0.01f;
  return tracker_.storedGravity && !isStill;
}

QvmVector3f QvmAttitudeFilter::initialGravity() const {
  return usesStoredGravity() ? *tracker_.storedGravity : QvmRingBuffer3::mean(tracker_.accelerations());
}

void QvmAttitudeFilter::initializeDown() {
  constexpr float kCos45Degrees = 0.70710678f;
  if (!tracker_.accelerations().full()) return;
  const QvmVector3f gravity = initialGravity();
  // The body's x axis serves as north unless gravity lies within 45° of it, where triad() could
  // find the two too close. The cross product is then (-y, x, 0) of the unit gravity, which is
  // level and cannot vanish while x is steep. As the same vector is the reference north, a device
  // lying face up starts at the identity.
  const bool xIsSteep = std::fabs(gravity.x) > kCos45Degrees * norm(gravity);
  const QvmVector3f level = xIsSteep ? cross(normalized(gravity), QvmQuaternion::kDown) : QvmVector3f{1, 0, 0};
  initialized_ = initializeState(level, level, kLeastNorthVariance);
  QVM_LOG("initialized down,%u,q.x,%f,q.y,%f,q.z,%f,q.w,%f, withAvgGrav, %d", initialized_, q_.x, q_.y, q_.z, q_.w,
          usesStoredGravity());
}

bool QvmAttitudeFilter::initializeState(QvmVector3f north, QvmVector3f referenceNorth, float northVariance) {
  // Once initialised, the filter's own down is used, so a new north changes the heading and keeps
  // the tilt.
  const QvmVector3f gravity = initialized_ ? down() : initialGravity();
  const float error = std::fabs(norm(gravity) - 1);
  // Refuses gravity longer than 2 g. A zero vector passes this test, but triad() rejects it.
  if (error > 1) return false;
  // A length of 1.2 g gives (0.2 / 1.2)² = 0.028, while 1.1 g gives 0.008 and is raised to the
  // floor.
  const float gravityVariance = std::max(QvmSquare(error / norm(gravity)), kLeastGravityVariance);
  const auto solution =
      triad(north, referenceNorth, 1 / std::max(northVariance, kLeastNorthVariance), gravity, 1 / gravityVariance);
  if (!solution) {
    QVM_LOG("initializeState failed");
    return false;
  }
  q_ = solution->attitude;
  if (!QvmUDFactor3::factor(solution->covariance, covariance_)) {
    QVM_LOG("invalid initial covariance !(P > 0), using default");
    setDefaultCovariance();
  }
  // This is the limit at which tryWeakUpdate() still refuses, so weak updates wait until the share
  // has fallen below it.
  averages_.strongShare.initWithState(0.1f);
  // It will be compared with the average acceleration, so it begins with the same past.
  if (!initialized_) averages_.down.initWithState(tracker_.slowAcceleration());
  return true;
}

// Two TRIAD solutions, one exact in north and one in gravity, are blended by their weights. Only the level part of the
// measured north is used, so the field's inclination doesn't matter.
std::optional<QvmAttitudeFilter::Solution> QvmAttitudeFilter::triad(QvmVector3f north, QvmVector3f referenceNorth,
                                                                    float northWeight, QvmVector3f gravity,
                                                                    float gravityWeight) {
  using namespace QvmMatrix3;
  constexpr QvmVector3f kDown = QvmQuaternion::kDown;
  const auto hasDirection = [](QvmVector3f v) { return norm(v) > 0 && std::isfinite(norm(v)); };
  if (!hasDirection(north) || !hasDirection(gravity)) return std::nullopt;
  gravity = normalized(gravity);
  const QvmVector3f side = cross(normalized(north), gravity);
  // The length of side is the sine of the angle between north and gravity; below 10° the level
  // part of north is mostly error.
  if (norm(side) < kQvmSin10Degrees) {
    QVM_LOG("n and g are too close %f", norm(side));
    return std::nullopt;
  }
  const QvmVector3f levelNorth = normalized(cross(gravity, normalized(side)));
  referenceNorth = normalized(referenceNorth);

  // The axis common to both solutions. exactIn() adds the given direction and the third axis,
  // whose sign the minus restores, as skew(reference) is applied from the right.
  const QvmMatrix3f t = outer(normalized(side), normalized(cross(referenceNorth, kDown)));
  const auto exactIn = [&](QvmVector3f body, QvmVector3f reference) {
    return outer(body, reference) - skew(body) * t * skew(reference);
  };
  const float weight = northWeight + gravityWeight;
  const QvmMatrix3f toBody = t + exactIn(levelNorth, referenceNorth) * (northWeight / weight) +
                             exactIn(gravity, kDown) * (gravityWeight / weight);

  const QvmMatrix3f b = outer(levelNorth, referenceNorth) * northWeight + outer(gravity, kDown) * gravityWeight;
  const QvmMatrix3f bSquared = b * transposed(b);
  // For perpendicular unit directions this is the product of the two weights. With variances 0.04
  // for north and 0.0109 for gravity, the covariance below is 0.04 about gravity, 0.0109 about
  // north and 1 / (25 + 91.7) = 0.0086 about the side.
  const float kappa = (weight * weight - trace(bSquared)) / 2;
  if (kappa == 0) {
    QVM_LOG("kappa zero!");
    return std::nullopt;
  }
  // The matrix leads from the reference to the body, and an attitude the other way.
  return Solution{QvmQuaternion::fromMatrix(transposed(toBody)),
                  identity() * (1 / weight) + bSquared * (1 / (weight * kappa))};
}

void QvmAttitudeFilter::propagate(QvmVector3f turn, QvmVector3f noise) {
  // The error is in body coordinates, so it turns backwards as the body turns forwards.
  QvmUDFactor3::timeUpdate(covariance_, QvmMatrix3::fromRotationVector(-turn), noise);
  q_ = QvmQuaternion::advance(q_, turn);
}

void QvmAttitudeFilter::vectorUpdate(QvmVector3f measured, QvmVector3f predicted, Correction correction,
                                     float variance) {
  const QvmVector3f estimate =
      QvmUDFactor3::measurementUpdate(covariance_, QvmMatrix3::skew(predicted), all(variance), measured - predicted);
  // A turn about down would change the heading, of which gravity says nothing, so that part is
  // dropped.
  applyCorrection(perpendicularPart(estimate, down()),
                  correction == kWithMinimum ? QvmClampedAcos(dot(down(), measured)) : 0);
}

void QvmAttitudeFilter::catchUp() {
  constexpr float kVarianceInMotion = 0.08f;  // (16°)²: a hand also accelerates what it turns
  if (!isReady() || tracker_.accelerations().empty()) return;
  const QvmVector3f felt = tracker_.accelerations().newest();
  if (norm(felt) == 0) return;  // in free fall
  const QvmVector3f measured = normalized(felt);
  const QvmVector3f predicted = down();
  const float angle = QvmClampedAcos(dot(predicted, measured));
  // Only the covariance grows here. If it was small, a 0.1 rad turn adds 0.01 against the
  // measurement's 0.08 and is followed slightly, while 1 rad adds 1 and is followed almost fully.
  propagate({}, all(QvmSquare(angle)));

  // The turn may be large, so the difference is as long as the arc.
  const QvmVector3f towards = perpendicularPart(measured, predicted);
  // At 0° or 180° there is no direction to turn in; the added uncertainty remains.
  if (norm(towards) < kQvmEpsilon) return;
  vectorUpdate(predicted + normalized(towards) * angle, predicted, kAsEstimated, kVarianceInMotion);
}

void QvmAttitudeFilter::applyCorrection(QvmVector3f correction, float errorAngle) {
  // For an error of 0.2 rad the least turn is 0.002, so a correction of 0.0005 is made four times
  // longer. This keeps the tilt converging when a small covariance makes the gain tiny. An angle
  // of 0 switches the minimum off.
  const float least = 0.01f * errorAngle;
  const float angle = norm(correction);
  if (angle > kQvmEpsilon && angle < least) correction = correction * (least / angle);
  q_ = QvmQuaternion::advance(q_, correction);
}
