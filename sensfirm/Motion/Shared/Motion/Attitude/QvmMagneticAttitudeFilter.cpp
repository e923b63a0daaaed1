/*
 * Corrects the heading of an attitude with compass samples or a vehicle's course. Each
 * magnetometer sample enters through magnetometerUpdate, which repeats the course in course mode;
 * otherwise it first sets up north from the mean of the buffered fields and then applies one
 * filter step per sample. Both sources normally end in headingUpdate, which turns the attitude
 * about the vertical. While no calibration may be used, gravity alone starts the filter.
 */
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmMagneticAttitudeFilter.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "sensfirm/Motion/Shared/QvmLogRing.h"

using namespace QvmVector3;

namespace {

constexpr float kToleratedAnomaly = 0.2f;
constexpr float kCompassVariance = 0.0037184698f;  // (3.5°)²

}  // namespace

void QvmMagneticAttitudeFilter::reset() {
  QvmAttitudeFilter::reset();
  setReference(std::nullopt);
  course = {};
}

void QvmMagneticAttitudeFilter::restart() {
  QvmAttitudeFilter::restart();
  northInitialized_ = false;
  course.stationary = false;
}

QvmQuaternionf QvmMagneticAttitudeFilter::relativeAttitude() const {
  return QvmQuaternion::multiply(q_, QvmQuaternion::conjugate(reference_));
}

void QvmMagneticAttitudeFilter::setReference(std::optional<QvmQuaternionf> reference) {
  referenceValid_ = reference.has_value();
  reference_ = reference.value_or(QvmQuaternion::kIdentity);
}

float QvmMagneticAttitudeFilter::absoluteHeading() const {
  return QvmQuaternion::headingDeg(q_) * kQvmRadiansPerDegree;
}

// A calibration from a better source makes the heading start anew.
bool QvmMagneticAttitudeFilter::northAllowed() {
  using Record = QvmCompassCalibrationRecord;
  const Record& calibration = context_.calibration;
  // The exchange records the new source, so a change blocks the compass for this one call and the
  // next call judges the quality. The enum's values serve as ranks: going from kPlanar (2) to
  // kHistory (5) at quality 0.85 clears northInitialized_, going from kHistory to kAccepted (4)
  // doesn't.
  if (const Record::Source previous = std::exchange(lastSource_, calibration.source); previous != calibration.source) {
    if (calibration.quality >= 0.8f && previous < calibration.source) northInitialized_ = false;
    return false;
  }
  switch (calibration.source) {
    case Record::kPlanar:  // it holds only near the tilt at which it was made
      return calibration.quality > 0.825f && dot(calibration.gravity, down()) > 0.94f;
    case Record::kHistory:
      return calibration.confirmed || calibration.quality > 0.52f;
    case Record::kAccepted:
      return calibration.quality > 0.2704f;
    default:
      return false;
  }
}

float QvmMagneticAttitudeFilter::calibrationVariance() const {
  constexpr float kWorst = 0.61685026f;  // (45°)²
  // Up to quality 0.26 the worst case holds. At 0.86 the factor is exp(-3), about 0.05, which
  // leaves 0.031 rad², a deviation of about 10 degrees.
  return kWorst * std::exp(-5 * std::max(context_.calibration.quality - 0.26f, 0.0f));
}

float QvmMagneticAttitudeFilter::northNoise(float anomaly) const {
  // The clamp keeps the argument within asin's domain. An anomaly of 0.7 gives asin(0.5), or 30
  // degrees. northUpdate turns away anything beyond the tolerance, so this term matters only when
  // north is initialized.
  const float deflection = std::asin(std::clamp(std::fabs(anomaly) - kToleratedAnomaly, 0.0f, 1.0f));
  return QvmSquare(deflection) + calibrationVariance() + kCompassVariance;
}

void QvmMagneticAttitudeFilter::initializeNorth() {
  if (!context_.fields.full() || !northAllowed() || !tracker_.accelerations().full()) return;
  const QvmVector3f field =
      QvmAffine3x4::applyToPoint(context_.calibration.matrix, QvmRingBuffer3::mean(context_.fields));
  northInitialized_ = initializeState(field, {1, 0, 0}, northNoise(norm(field) - 1));
  initialized_ |= northInitialized_;
  QVM_LOG("initialize north,%u,q.x,%f,q.y,%f,q.z,%f,q.w,%f", northInitialized_, q_.x, q_.y, q_.z, q_.w);
  if (!initialized_) initializeDown();
}

bool QvmMagneticAttitudeFilter::magnetometerUpdate(QvmVector3f rawField, std::uint64_t time) {
  if (course.mode) return repeatCourse(time);
  if (!northAllowed()) {
    if (!initialized_) initializeDown();
    return false;
  }
  if (!northInitialized_) {
    initializeNorth();
    return false;
  }
  northUpdated_ = northUpdate(rawField);
  return northUpdated_;
}

bool QvmMagneticAttitudeFilter::northUpdate(QvmVector3f rawField) {
  constexpr float kLeastLevelField = 4;  // µT
  const QvmVector3f field = normalized(QvmAffine3x4::applyToPoint(context_.calibration.matrix, rawField));
  const QvmVector3f level = perpendicularPart(field, down());
  // The scale converts µT to calibrated units: with 0.02 per µT the level part must reach 0.08.
  // The test against zero protects the division in normalized when the scale is zero.
  const bool pointsSomewhere =
      norm(level) > 0 && norm(level) >= kLeastLevelField * maxAbs(context_.calibration.scale());
  if (!pointsSomewhere || std::fabs(context_.anomaly) > kToleratedAnomaly || !context_.fieldUsable) return false;

  const QvmVector3f measured = normalized(level);
  const QvmVector3f predicted = QvmQuaternion::northInBody(q_);
  headingUpdate(QvmMatrix3::skew(predicted), northNoise(context_.anomaly), measured - predicted,
                QvmClampedAcos(dot(measured, predicted)));
  return true;
}

void QvmMagneticAttitudeFilter::headingUpdate(const QvmMatrix3f& h, float variance, QvmVector3f residual,
                                              float errorAngle) {
  const QvmVector3f estimate = QvmUDFactor3::measurementUpdate(covariance_, h, all(variance), residual);
  // The estimate has three axes, but just its part along the vertical is applied, or an error of
  // the field would tilt the attitude.
  applyCorrection(down() * dot(estimate, down()), errorAngle);
}

bool QvmMagneticAttitudeFilter::repeatCourse(std::uint64_t time) {
  // Adding to course.time instead of subtracting keeps the unsigned arithmetic from wrapping when
  // the course is newer than the sample. A stationary course doesn't age.
  const bool isRecent = course.stationary || time < course.time + 999'999;
  return course.value >= 0 && context_.mountedInVehicle && isRecent && courseUpdate(course.value, course.uncertainty);
}

bool QvmMagneticAttitudeFilter::courseUpdate(float direction, float directionUncertainty) {
  constexpr float kLargeError = 0.6981317f;    // 40°
  constexpr float kStraightYawRate = 0.0873f;  // rad/s
  constexpr float kYawRateSpan = 0.7857f;
  constexpr float kLargestWidening = 400;
  // Clockwise angles get a negative sine: a course of 90 degrees gives (0, -1, 0), so east is the
  // negative y axis.
  const QvmVector3f wanted{std::cos(direction), -std::sin(direction), 0};
  float variance = QvmSquare(std::sin(directionUncertainty));
  if (!initialized_) initializeDown();
  if (!initialized_) return false;

  const QvmVector3f ahead = QvmQuaternion::headingAxis(q_);
  if (!northInitialized_) {
    northInitialized_ = initializeState(ahead, wanted, variance);
    QVM_LOG("initialize course,%u,q.x,%f,q.y,%f,q.z,%f,q.w,%f", northInitialized_, q_.x, q_.y, q_.z, q_.w);
    return false;
  }

  // In a bend the course lags behind.
  const float yawRate = dot(tracker_.rate(), down());
  variance *= std::clamp((yawRate - kStraightYawRate) / kYawRateSpan * kLargestWidening, 1.0f, kLargestWidening);

  const QvmVector3f predicted = QvmQuaternion::rotate(q_, ahead);
  const float error = QvmClampedAcos(dot(predicted, wanted));
  // The linear step suits small errors, so a larger one is solved from two pairs of directions at
  // once, and just once per permission. The lower bound on the variance keeps the weight finite at
  // an uncertainty of zero. If triad finds no solution, the ordinary step below still runs.
  if (error > kLargeError && course.largeCorrectionAllowed) {
    const float weight = 1 / std::max(variance, kLeastNorthVariance);
    if (const auto solution = triad(ahead, wanted, weight, down(), 1 / kLeastGravityVariance)) {
      q_ = solution->attitude;
      course.largeCorrectionAllowed = false;
      QVM_LOG("CourseCorrection, large correction, deltaH, %.3f", error * kQvmDegreesPerRadian);
      return true;
    }
  }
  headingUpdate(QvmQuaternion::toMatrix(q_) * QvmMatrix3::skew(-ahead), variance, wanted - predicted, error);
  return true;
}

QvmMagneticAttitudeFilter::Heading QvmMagneticAttitudeFilter::heading() {
  constexpr float kGainPerUpdate = 0.0017f;
  if (!initialized_) return {};
  Heading result{.valid = true, .degrees = QvmQuaternion::headingDeg(relativeAttitude())};
  if (!context_.headsForwards) result.degrees = QvmWrapDegrees360(result.degrees + 180);
  if (!northInitialized_) return result;

  // Calling this changes state: after a compass correction the extra 45 degrees shrink by 0.0017
  // rad per call and are gone after about 462 calls.
  if (northUpdated_) extraHeadingUncertainty_ = std::max(extraHeadingUncertainty_ - kGainPerUpdate, 0.0f);
  float accuracy = uncertainty();
  if (!course.mode)
    accuracy += std::sqrt(calibrationVariance()) + std::sqrt(kCompassVariance) + extraHeadingUncertainty_;
  result.accuracy = std::min(accuracy, kQvmPi) * kQvmDegreesPerRadian;
  return result;
}
