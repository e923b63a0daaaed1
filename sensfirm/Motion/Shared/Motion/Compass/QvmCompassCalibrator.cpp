/*
 * Calibrates the compass by fitting a sphere to field samples and steering the results through a
 * state machine. feedField keeps samples that differ enough, and once there are enough of them
 * each new one triggers a fit, whose scored record goes to the machine as an event. Guards decide
 * between accepting it, treating it as planar and entering it in the history; actions publish the
 * result to the listener. feedAccel runs beside this and supplies gravity and stillness, which
 * affect whether samples are kept and whether a fit is planar.
 */
#include "sensfirm/Motion/Shared/Motion/Compass/QvmCompassCalibrator.h"

#include <algorithm>
#include <cmath>

#include "sensfirm/Motion/Shared/Math/QvmStats.h"
#include "sensfirm/Motion/Shared/QvmLogRing.h"

using namespace QvmVector3;

namespace {

using Record = QvmCompassCalibrationRecord;
using Samples = QvmSphereFit::Samples;

constexpr float kFittingResidual = 0.2f;
constexpr float kLargestMagnitudeError = 0.2f;
constexpr float kLeastUsefulQuality = 0.05f;

struct Spread {
  float mean;
  float variance;
};

Spread spreadAlong(QvmVector3f direction, const Samples& vectors) {
  QvmWindowStats<Samples::kCapacity> stats;
  for (const QvmVector3f& v : vectors) stats.push(dot(direction, v));
  return {stats.mean(), stats.variance()};
}

}  // namespace

std::span<const QvmCompassCalibrator::Fsm::Row> QvmCompassCalibrator::rows() {
  using C = QvmCompassCalibrator;
  // A row reads: state, event, next state, guard, action. kElection is dispatched from
  // addToHistory, itself an action, and has a row in kCalibrated alone. In that state a planar fit
  // goes to the history like any other.
  static constexpr Fsm::Row kRows[] = {
      {kUncalibrated, kFit, kProvisional, Fsm::alwaysTrue, &C::accept},
      {kUncalibrated, kHostCalibration, kProvisional, Fsm::alwaysTrue, &C::setHostCalibration},
      {kProvisional, kFit, kCalibrated, &C::recentlyGood, &C::tightenAndAdd},
      {kProvisional, kFit, kCalibrated, &C::goodScore, &C::tightenAndAdd},
      {kProvisional, kFit, kPlanar, &C::planarGood, &C::takePlanar},
      {kProvisional, kFit, kProvisional, &C::better, &C::accept},
      {kCalibrated, kVehicleChange, kProvisional, &C::enteredVehicle, &C::restart},
      {kCalibrated, kFit, kCalibrated, Fsm::alwaysTrue, &C::addToHistory},
      {kCalibrated, kElection, kCalibrated, Fsm::alwaysTrue, &C::takeElected},
      {kPlanar, kFit, kCalibrated, &C::goodScore, &C::tightenAndAdd},
      {kPlanar, kFit, kCalibrated, &C::recentlyGood, &C::tightenAndAdd},
      {kPlanar, kFit, kCalibrated, &C::recentlyGoodSolid, &C::tightenAndAdd},
      {kPlanar, kFit, kCalibrated, &C::longSolid, &C::tightenAndAdd},
      {kPlanar, kFit, kCalibrated, &C::shortSolid, &C::tightenAndAdd},
      {kPlanar, kFit, kPlanar, &C::tiltChanged, &C::takePlanar},
      {kPlanar, kFit, kPlanar, &C::planarBetter, &C::takePlanar},
      {kProvisional, kSaturation, kUncalibrated, Fsm::alwaysTrue, &C::resetAndPublish},
      {kCalibrated, kSaturation, kUncalibrated, Fsm::alwaysTrue, &C::resetAndPublish},
      {kPlanar, kSaturation, kUncalibrated, Fsm::alwaysTrue, &C::resetAndPublish},
      {kUncalibrated, kSaturation, kUncalibrated, Fsm::alwaysTrue, &C::reset},
      {kUncalibrated, kResetCommand, kUncalibrated, Fsm::alwaysTrue, &C::reset},
      {kPlanar, kResetCommand, kUncalibrated, Fsm::alwaysTrue, &C::resetAndPublish},
      {kProvisional, kResetCommand, kUncalibrated, Fsm::alwaysTrue, &C::resetAndPublish},
      {kCalibrated, kResetCommand, kUncalibrated, Fsm::alwaysTrue, &C::resetAndPublish},
  };
  return kRows;
}

QvmCompassCalibrator::QvmCompassCalibrator(Listener& listener) : listener_(listener), fsm_(rows()) {}

void QvmCompassCalibrator::feedField(QvmVector3f field, std::uint64_t time) {
  // Saturation is tested first, so its window keeps moving during the pause after a reset.
  if (testSaturation(field, time) || time < ignoreUntil_) return;
  fieldFilter_.feed(field);
  if (keep(fieldFilter_.state()) && samples_.count() >= demands_.minSamples) fit(time);
}

// A field that saturates the sensor may have magnetised the device.
bool QvmCompassCalibrator::testSaturation(QvmVector3f field, std::uint64_t time) {
  const auto isSaturated = [&](float value) { return std::fabs(value) >= range_; };
  saturatedAxes_.push(isSaturated(field.x) + isSaturated(field.y) + isSaturated(field.z));
  unsigned total = 0;
  for (const std::uint8_t axes : saturatedAxes_) total += axes;
  if (!saturatedAxes_.full() || !total) return false;
  // mild means at most one saturated axis per sample on average. The window has to be full, but a
  // single saturated axis anywhere in it is enough, so the event repeats until that sample has
  // left.
  fsm_.dispatch(*this, kSaturation, {.time = time, .mild = total <= saturatedAxes_.count()});
  return true;
}

bool QvmCompassCalibrator::keep(QvmVector3f field) {
  constexpr float kLeastDistance = 4;  // µT
  if (squaredNorm(field) == 0 || squaredNorm(field) > QvmSquare(rangeLimit()) || still_) return false;
  // Samples within 4 µT of a kept one add little to the shape of the sphere and would crowd out
  // the others.
  for (std::size_t back = 0; back < samples_.count(); ++back)
    if (squaredNorm(samples_.newest(back) - field) <= QvmSquare(kLeastDistance)) return false;
  samples_.push(field);
  const QvmVector3f acceleration = accelFilter_.state();
  // A gravity goes in for each field, zero when unknown, so the two buffers stay in step.
  gravities_.push(norm(acceleration) == 0 ? zero() : normalized(acceleration));
  return true;
}

bool QvmCompassCalibrator::isPlanar() const {
  constexpr std::size_t kLeastSamples = 16;
  if (gravities_.count() < kLeastSamples || gravity_ == zero()) return false;
  const Spread tilt = spreadAlong(gravity_, gravities_);
  // The tilt must have stayed near gravity_ with little variation, and the field's deviation along
  // it must be below about 7 µT (the root of 50): the samples then lie near a plane.
  return tilt.mean > 0.92f && tilt.variance < 0.001f && spreadAlong(gravity_, samples_).variance < 50;
}

bool QvmCompassCalibrator::checkRadius(const std::optional<QvmSphereFit::Sphere>& sphere) {
  if (sphere && sphere->radius > 0) return true;
  QVM_LOG("invalid radius, bailing!");
  return false;
}

void QvmCompassCalibrator::fit(std::uint64_t time) {
  constexpr float kWeakestField = 8;  // µT
  constexpr float kStrongestField = 90;
  const std::optional<QvmSphereFit::Sphere> sphere = QvmSphereFit::fit(samples_);
  if (!checkRadius(sphere)) return;
  Record record;
  record.rms = std::sqrt(QvmSphereFit::radiusError(samples_, *sphere) / samples_.count());
  // The samples don't lie closely enough on one sphere, so they are all dropped and collecting
  // begins anew.
  if (record.rms >= demands_.rmsLimit) return clearSamples();
  record.matrix = Record::matrixOf(sphere->centre, all(1 / sphere->radius));
  record.gravity = gravity_;
  QvmSphereFit::measure(samples_, record);

  // These times are set before the strength is checked, so a fit that is turned away below still
  // counts as the last one of its kind.
  const bool planar = isPlanar();
  (planar ? lastPlanarFitTime_ : lastSolidFitTime_) = time;
  if (inVehicle_) vehicleFitTime_ = time;
  if (sphere->radius >= kWeakestField && sphere->radius <= kStrongestField && maxAbs(sphere->centre) <= rangeLimit())
    fsm_.dispatch(*this, kFit,
                  {.record = score(record, Record::kFreshFit, expectedMagnitude_), .time = time, .planar = planar});
}

void QvmCompassCalibrator::clearSamples() {
  samples_.clear();
  gravities_.clear();
}

void QvmCompassCalibrator::feedAccel(const QvmAccelSample& sample) {
  constexpr std::uint64_t kGravityLifetime = 80 * kQvmSecond;
  if (!accelFilter_.feed(sample.acceleration)) return;
  if (gravityTime_ && sample.time - gravityTime_ > kGravityLifetime) {
    gravity_ = zero();
    gravityTime_ = 0;
  }
  accelWindow_.push(accelFilter_.state());
  if (!accelWindow_.full()) return;

  const QvmVector3f mean = QvmRingBuffer3::mean(accelWindow_);
  const float variance = QvmRingBuffer3::peakVariance(accelWindow_);
  const bool isOneG = std::fabs(norm(mean) - 1) < 0.06f;
  // Stillness is much stricter than what gravity needs: a deviation of 0.001 g against 0.015 g.
  // While still_ is set, keep takes no samples.
  still_ = isOneG && variance < 1e-6f && norm(sample.acceleration) < 1.1f;
  if (isOneG && variance < 2.25e-4f) {
    gravity_ = normalized(mean);
    gravityTime_ = sample.time;
  }
}

void QvmCompassCalibrator::feedActivity(bool inVehicle, bool stable) {
  if (inVehicle != inVehicle_) fsm_.dispatch(*this, kVehicleChange, {.inVehicle = inVehicle});
  inVehicle_ = inVehicle;
  stable_ = stable;
}

void QvmCompassCalibrator::takeHostCalibration(QvmVector3f centre, QvmVector3f scale, float quality) {
  fsm_.dispatch(
      *this, kHostCalibration,
      {.record = {.quality = quality, .source = Record::kAccepted, .matrix = Record::matrixOf(centre, scale)}});
}

void QvmCompassCalibrator::takeReset(std::uint64_t time) { fsm_.dispatch(*this, kResetCommand, {.time = time}); }

Record QvmCompassCalibrator::score(Record record, Record::Source source, float expectedMagnitude) {
  record.source = source;
  if (expectedMagnitude != 0) {
    record.magnitudeError = std::min(std::fabs(record.radius() - expectedMagnitude) / expectedMagnitude, 1.0f);
    // With coverage 0.8, spread 0 and rms 0.5 the sum is 4.10 and the score 0.98. An error of 0.25
    // makes it 0.51, below the 0.52 that a history entry needs.
    record.score = QvmSigmoid(0.6325f - 6.7581f * record.elevationSpread + 4.9363f * record.solidAngleCoverage -
                              0.9593f * record.rms);
    if (record.magnitudeError >= kLargestMagnitudeError) record.score *= 0.52f;
  } else {
    record.magnitudeError = -1;
    record.score = (record.solidAngleCoverage + 1 - std::min(record.rms * 0.25f, 1.0f)) / 2;
  }
  record.quality = record.score;
  if (source != Record::kPlanar) return record;

  const float roughness = std::min(record.rms / 10, 1.0f);
  // A planar fit is rated by its horizontal coverage: 0.6 with an rms of 2 µT gives (0.6 + 1 -
  // 0.2) / 2 = 0.7. Coverage up to 0.15 or an rms over 5 µT gives 0. The score stays as it was.
  record.quality =
      record.horizontalCoverage > 0.15f && roughness <= 0.5f ? (record.horizontalCoverage + 1 - roughness) / 2 : 0;
  return record;
}

bool QvmCompassCalibrator::bestFitsNewestSamples() const {
  constexpr std::size_t kNewest = 40;
  return !isMounted() && QvmSphereFit::normalisedResidual(samples_, history_.best().matrix, kNewest) < kFittingResidual;
}

bool QvmCompassCalibrator::recentlyGood(const Occasion& fit) const {
  return vehicleFitTime_ && fit.time - *vehicleFitTime_ <= 3600 * kQvmSecond && bestFitsNewestSamples();
}

bool QvmCompassCalibrator::recentlyGoodSolid(const Occasion& fit) const {
  return !fit.planar && bestFitsNewestSamples();
}

bool QvmCompassCalibrator::goodScore(const Occasion& fit) const {
  const Record& r = fit.record;
  if (isMounted() || fit.planar) return false;
  // A magnitudeError of -1, for no expected field, passes the limit here too.
  return r.score >= 0.95f ||
         (r.score > history_.best().quality && r.magnitudeError < kLargestMagnitudeError && r.score >= 0.52f);
}

bool QvmCompassCalibrator::planarGood(const Occasion& fit) const {
  return fit.planar && isMounted() &&
         QvmSphereFit::normalisedResidual(samples_, history_.best().matrix) >= kFittingResidual;
}

bool QvmCompassCalibrator::better(const Occasion& fit) const {
  // The cap lets a fit of 0.95 replace a current one of 0.98.
  return scoreForHistory(fit.record).quality >= std::min(0.95f, currentQuality_);
}

bool QvmCompassCalibrator::isSolidFor(const Occasion& fit, std::uint64_t duration) const {
  // Planar fits must have ceased for the whole duration, and the last fit in a vehicle must lie
  // more than 30 s back.
  return !fit.planar && fit.time - lastPlanarFitTime_ > duration &&
         fit.time - vehicleFitTime_.value_or(0) > 30 * kQvmSecond;
}

bool QvmCompassCalibrator::longSolid(const Occasion& fit) const { return isSolidFor(fit, 90 * kQvmSecond); }

bool QvmCompassCalibrator::shortSolid(const Occasion& fit) const {
  return history_.best().quality < kLeastUsefulQuality && isSolidFor(fit, 20 * kQvmSecond);
}

bool QvmCompassCalibrator::tiltChanged(const Occasion& fit) const {
  constexpr float kCos20Degrees = 0.9396926f;
  // fabs treats an upside-down device as having the same tilt, since it turns in the same plane.
  return fit.planar && std::fabs(dot(current_.gravity, fit.record.gravity)) < kCos20Degrees;  // also when it is unknown
}

bool QvmCompassCalibrator::planarBetter(const Occasion& fit) const {
  // This asks for half the variance that isPlanar allows. 0.825 is also the quality that the
  // attitude filter wants a planar calibration to exceed.
  return gravity_ != zero() && spreadAlong(gravity_, samples_).variance <= 25 &&
         scorePlanar(fit.record).quality >= std::min(0.825f, currentQuality_);
}

void QvmCompassCalibrator::setCalibration(const Record& record) {
  current_ = record;
  currentQuality_ = record.quality;
  listener_.publish(record);
}

void QvmCompassCalibrator::accept(const Occasion& fit) {
  setCalibration(score(fit.record, Record::kAccepted, expectedMagnitude_));
}

void QvmCompassCalibrator::tightenAndAdd(const Occasion& fit) {
  // The fit in hand was made under the old demands; these hold from the next one until restart or
  // reset.
  demands_ = {.rmsLimit = 2, .minSamples = 32};
  addToHistory(fit);
}

void QvmCompassCalibrator::addToHistory(const Occasion& fit) {
  // When the history elects nothing new, its present best is published again, unless that is too
  // poor to use.
  if (history_.add(scoreForHistory(fit.record), fit.time))
    fsm_.dispatch(*this, kElection, {.record = history_.best(), .time = fit.time});
  else if (history_.best().quality >= kLeastUsefulQuality)
    setCalibration(history_.best());
}

void QvmCompassCalibrator::restart(const Occasion&) {
  demands_ = {};
  clearSamples();
  // The published calibration stays in force, but with a quality of 0 here the guard better lets
  // the next fit replace it.
  currentQuality_ = 0;
}

void QvmCompassCalibrator::reset(const Occasion& cause) {
  cause.mild ? history_.demoteBest() : history_.clear();
  demands_ = {};
  clearSamples();
  ignoreUntil_ = cause.time + 5 * kQvmSecond;
}

void QvmCompassCalibrator::resetAndPublish(const Occasion& cause) {
  reset(cause);
  // The listener hears of the reset before it gets the empty record, which also clears current_
  // and its quality.
  listener_.countReset();
  setCalibration({});
}
