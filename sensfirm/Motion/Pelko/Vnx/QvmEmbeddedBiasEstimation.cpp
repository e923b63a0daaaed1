/*
 * Feeds gyroscope samples to a bias estimator and publishes the bias together with the direction
 * of gravity. The gyroscope is asked for while someone demands the bias or a proactive run is on,
 * and updateGyroDemand joins the two. The accelerometer runs only on demand, and its samples then
 * drive the publishing. Each gyroscope sample rearms a one-second timer, whose action reports the
 * run. Charger events decide whether a published record is also stored, and bring the stored one
 * back when the disturbance ends.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmEmbeddedBiasEstimation.h"

#include <algorithm>
#include <utility>

#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

void QvmEmbeddedBiasEstimation::start(RunLoop* runLoop, QvmVnxService* service) {
  using Self = QvmEmbeddedBiasEstimation;
  service_ = service;
  estimator_.start([](void* self) { static_cast<Self*>(self)->publish(); }, this);
  accel_.attach<&Self::onAccel>(runLoop, this);
  reportTimer_.init(methodAction<&Self::onReportTimer>, this);
  reportTimer_.interval = kQvmSecond;
  runLoop->addEventSource(&reportTimer_);
  gyro_.attach<&Self::onGyro>(runLoop, this);
  // Passive, so that samples others have asked for reach the estimator too, without this module
  // keeping the gyroscope on.
  gyro_.setPassive();
  newGyroRate_.attach<&Self::onGyroInterval>(runLoop, this);
  newGyroRate_.setDemanding();
  activity_.attach<&Self::runProactiveBiasEstimator>(runLoop, this);
  // Demanding even while nobody wants the bias, because a proactive run can start only from a
  // record that says the device is static.
  activity_.setDemanding();
  charger_.attach<&Self::onChargeStatus>(runLoop, this);
  charger_.setDemanding();
  demand_.attach<&Self::onDemandChanged>(runLoop, this);
}

void QvmEmbeddedBiasEstimation::onCommand(const QvmCommand& command) {
  if (command.code() == QvmCommand::kBatteryStatus) takeBatteryStatus(command.as<QvmBatteryStatusCommand>());
  if (command.code() == QvmCommand::kConfigure) configure(command.as<QvmConfigureCommand>());
}

void QvmEmbeddedBiasEstimation::configure(const QvmConfigureCommand& configuration) {
  // A request stays pending until onReportTimer takes it; a later configuration without one does
  // not cancel it.
  summaryRequested_ |= configuration.hostRequest != 0;
  estimator_.setDynamicDisabled(configuration.disableDynamicBias);
  const std::uint16_t seconds = configuration.proactiveInterval;
  proactiveInterval_ = seconds == QvmConfigureCommand::kNoProactiveRuns ? kQvmNever : seconds * kQvmSecond;
}

void QvmEmbeddedBiasEstimation::onGyro() {
  while (const auto sample = gyro_.next()) takeSample(*sample);
}

void QvmEmbeddedBiasEstimation::takeSample(const QvmGyroSample& sample) {
  reportTimer_.arm();
  // A gap of more than a second starts a new run: samples at 5.0 s and 6.5 s belong to different
  // runs. The very first sample is measured against zero and so normally starts one as well.
  if (const std::uint64_t pause = sample.time - std::exchange(lastSampleTime_, sample.time); pause > kQvmSecond) {
    runStart_ = sample.time;
    notReadySince_ = 0;
    notReadyWarned_ = false;
    estimator_.reset(pause);
    // Read after the reset, so that the change reported at the end counts only what this run has
    // contributed.
    correctionAtRunStart_ = estimator_.correction();
  }
  temperatures_ = {std::min(temperatures_.min, sample.temperature), std::max(temperatures_.max, sample.temperature)};
  temperature_ = sample.temperature;
  // Must come before addSample, so that the estimator has the model's bias for the temperature at
  // which this sample was taken.
  onTemperature(sample.temperature);

  // Gathers over samples until publish() sends it, so an update between two records is not lost.
  updated_ |= estimator_.addSample(sample.rate * kQvmRadiansPerDegree, sample.time);
  if (!estimator_.isReady()) warnWhenNotReady(sample.time);
}

void QvmEmbeddedBiasEstimation::warnWhenNotReady(std::uint64_t time) {
  constexpr std::uint64_t kPatience = 3 * kQvmSecond;
  // Zero means that no wait has begun. If the first unready sample comes at 10 s, the warning
  // follows with the first unready one after 13 s, once per run.
  if (!notReadySince_) notReadySince_ = time;
  if (notReadyWarned_ || time - notReadySince_ <= kPatience) return;
  QVM_LOG("QvmEmbeddedBiasEstimation failed to be ready in %llu (us)", kPatience);
  notReadyWarned_ = true;
}

void QvmEmbeddedBiasEstimation::onAccel() {
  constexpr std::uint32_t kSettlingSamples = 100;
  while (const auto sample = accel_.next()) {
    accelFilter_.feed(sample->acceleration);
    // The count stops at 100, so it cannot overflow. The first 99 samples only feed the filter;
    // the hundredth is the first to give a gravity.
    accelCount_ = std::min(accelCount_ + 1, kSettlingSamples);
    if (accelCount_ < kSettlingSamples) continue;
    // A vector of almost no length, as in free fall, cannot be normalized. Gravity is then zero
    // and this sample publishes nothing.
    const bool hasDirection = QvmVector3::norm(accelFilter_.state()) >= 1e-6f;
    gravity_ = hasDirection ? QvmVector3::normalized(accelFilter_.state()) : QvmVector3::zero();
    if (hasDirection && demanded_) publish();
  }
}

void QvmEmbeddedBiasEstimation::publish() {
  if (!estimator_.isReady() || !gravity_) return;
  QvmGyroBiasRecord record = estimator_.record();
  record.temperature = lastTemperature();
  record.updated = std::exchange(updated_, false);
  record.gravity = *gravity_;
  // Stored only while the charger is absent or quiet, so fallBackToStoredRecord finds an estimate
  // made without its influence.
  if (!coexPossible_ || coexCloaked_) storedRecord_ = record;
  qvmEvents.gyroBias.publish(record);
}

void QvmEmbeddedBiasEstimation::onDemandChanged() {
  const bool wasDemanded = std::exchange(demanded_, demand_.isDemanded());
  updateGyroDemand();
  if (demanded_ == wasDemanded) return;
  if (demanded_) {
    // The device may have been turned since the last demand, so the old gravity is dropped and
    // publishing waits until the filter has settled again.
    accelFilter_.reset();
    accelCount_ = 0;
    gravity_.reset();
    accel_.rewind();  // what the history holds lets the filter settle at once
  }
  accel_.setEnabled(demanded_);
}

void QvmEmbeddedBiasEstimation::updateGyroDemand() {
  proactiveOn_ || demanded_ ? gyro_.setDemanding() : gyro_.setPassive();
}

// Starts a run only when the device is static and nobody demands the bias, since demand keeps the
// gyroscope on anyway. With the default interval, a run that began at 1000 s and did not converge
// lets the next begin after 1900 s; the very first does not wait.
void QvmEmbeddedBiasEstimation::runProactiveBiasEstimator() {
  const QvmActivityClassRecord activity = activity_.read().activity;
  const bool isStatic = activity.code == QvmActivity::kStatic;
  // A run that converged counts from the clock's time, which may be later than the next record's.
  const std::uint64_t elapsed = activity.time - std::min(activity.time, proactiveStart_);
  if (proactiveOn_) {
    continueProactiveRun(activity.code, elapsed);
  } else if (!demand_.isDemanded() && (elapsed > proactiveInterval_ || !proactiveStart_) && isStatic) {
    QVM_LOG("[GBE] runProactiveBiasEstimator(), Off->Enable (%llu)", elapsed);
    proactiveOn_ = true;
    proactiveStart_ = activity.time;
    updateGyroDemand();
  }
  estimator_.followActivity(isStatic, activity.time);
}

// The order of the tests decides the reason: a run that has converged but is seen only after 11 s
// counts as timed out, and its start is not moved. If no test applies, the run goes on.
void QvmEmbeddedBiasEstimation::continueProactiveRun(std::uint32_t activity, std::uint64_t elapsed) {
  constexpr std::uint64_t kLongestRun = 10 * kQvmSecond;
  QVM_LOG("[GBE] runProactiveBiasEstimator(): Enable->Off (0x%x,%u,%llu)", activity, estimator_.isConverged(), elapsed);
  if (elapsed > kLongestRun) {
    stopReason_ = kProactiveTimedOut;
  } else if (activity != QvmActivity::kStatic) {
    stopReason_ = kProactiveMoved;
  } else if (estimator_.isConverged()) {
    stopReason_ = kProactiveConverged;
    proactiveStart_ = Vnx_get_current_timestamp();
  } else {
    return;
  }
  proactiveOn_ = false;
  updateGyroDemand();
}

void QvmEmbeddedBiasEstimation::takeBatteryStatus(const QvmBatteryStatusCommand& status) {
  batteryFlag_ = status.charging;
  QVM_LOG_DETAIL("SENSOR,GBE,battery status %u,%u", batteryFlag_, status.chargerType);
  const bool possible = batteryFlag_ && !status.chargerType;
  // Only a change acts, as falling back also resets the estimator. When the charger appears, the
  // last stored record is simply left as it is.
  if (std::exchange(coexPossible_, possible) == possible) return;
  QVM_LOG("[GBE] coex possible %d", possible);
  if (!possible) fallBackToStoredRecord();
  updateGyroDemand();
}

void QvmEmbeddedBiasEstimation::onChargeStatus() {
  constexpr std::uint8_t kCharging = 2;
  const QvmChargerStatus status = charger_.read();
  QVM_LOG_DETAIL("SENSOR,[GBE],charge status %u,%u,%u", batteryFlag_, status.state, status.value > 0);
  const bool cloaked = !(batteryFlag_ && status.state == kCharging && status.value > 0);
  if (std::exchange(coexCloaked_, cloaked) == cloaked) return;
  QVM_LOG("[GBE] coex cloaked %d", cloaked);
  if (cloaked) fallBackToStoredRecord();
  updateGyroDemand();
}

// An estimation that never had a model has nothing to fall back to, and must not replace the other one's record.
void QvmEmbeddedBiasEstimation::fallBackToStoredRecord() {
  if (storedRecord_.ready) qvmEvents.gyroBias.publish(storedRecord_);
  // The samples behind this flag are dropped with the reset, so the next record must not announce
  // them as an update.
  updated_ = false;
  estimator_.coldReset();
}

void QvmEmbeddedBiasEstimation::onGyroInterval() {
  // A rate of zero is passed over, so the report keeps the last rate at which the gyroscope really
  // ran.
  if (const std::uint32_t rate = newGyroRate_.read()) gyroRate_ = rate;
}

void QvmEmbeddedBiasEstimation::onReportTimer() {
  // A proactive run has left its reason here when it stopped; any other run is judged by whether
  // the estimator has converged by now.
  StopReason reason = std::exchange(stopReason_, kNone);
  if (reason == kNone) reason = estimator_.isConverged() ? kConverged : kNotConverged;
  service_->postMessage(QvmMessage::BiasRunSummary{
      .reason = reason,
      .requested = std::exchange(summaryRequested_, false),
      .runLength = lastSampleTime_ - runStart_,
      .minTemperature = temperatures_.min,
      .maxTemperature = temperatures_.max,
      .largestChange = QvmVector3::maxAbs(estimator_.correction() - correctionAtRunStart_),
  });
  temperatures_ = {};
  if (!service_->isLogSent()) return;
  // Relies on the order of StopReason: the proactive reasons must stay together at its end, from
  // kProactiveConverged on.
  service_->postMessage(QvmMessage::BiasStatus{
      .wasProactive = reason >= kProactiveConverged,
      .reason = reason,
      .gyroRate = static_cast<std::uint16_t>(gyroRate_),
      .correction = estimator_.correction(),
      .variance = estimator_.variance(),
      .temperature = lastTemperature(),
  });
}
