/*
 * Turns barometer samples into altitudes, floor counts and a summary record. Demand and activity
 * decide through setProcessing whether pressure and step records are asked for. Each pressure
 * sample is corrected, smoothed and pushed to the altitude history, from which onSteps later feeds
 * the floor tracker before it reports and publishes. record_ and the sums gather between
 * publications, and publish() starts most of them afresh.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmElevation.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "sensfirm/Motion/Pelko/Vnx/QvmActivityEngine.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmAlarms.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/service/Vnx_find.h"

void QvmElevation::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  // Without a barometer nothing gets attached, so none of the actions below ever runs.
  if (VnxServiceRow * barometer; !Vnx_service_find(kQvmBarometer.page, kQvmBarometer.usage, &barometer)) return;
  pressure_.attach<&QvmElevation::onPressure>(runLoop, this);
  activity_.attach<&QvmElevation::onActivity>(runLoop, this);
  activity_.setPassive();
  steps_.attach<&QvmElevation::onSteps>(runLoop, this);
  demand_.attach<&QvmElevation::onDemand>(runLoop, this);
}

void QvmElevation::onCommand(const QvmCommand& command) {
  if (command.code() == QvmCommand::kPressureCorrection)
    correction_ = command.as<QvmPressureCorrectionCommand>().coefficients;
  if (command.code() == QvmCommand::kActivitySessionOverride) session_ = command.as<QvmValueCommand>().value;
  if (command.code() == QvmCommand::kConfigure) enabled_ = command.as<QvmConfigureCommand>().enableElevation;
}

void QvmElevation::onDemand() {
  const bool demanded = demand_.isDemanded();
  // The watcher signals whenever a subscriber sets its flags, even if the overall demand stays the
  // same.
  if (std::exchange(demanded_, demanded) == demanded) return;
  staticSince_.reset();
  setProcessing(demanded);
}

void QvmElevation::setProcessing(bool on) {
  // onActivity calls this with record after record; without this check each call would clear the
  // filter.
  if (on == pressure_.isDemanding()) return;
  filter_.clear();
  // Forgetting both altitudes keeps a height change during the pause out of ascent and descent.
  altitude_.reset();
  accountedAltitude_.reset();
  record_.largestRange = -1;
  record_.flags |= on ? QvmElevationRecord::kDemandAppeared : QvmElevationRecord::kDemandGone;
  pressure_.skipStored();
  pressure_.setEnabled(on);
  steps_.setEnabled(on);
}

void QvmElevation::onActivity() {
  constexpr std::uint64_t kRestsAfter = 60 * kQvmSecond;
  constexpr std::uint32_t kVehicleHold = 123;
  const QvmActivityClassRecord activity = activity_.read().activity;
  // onSteps takes one off per step record, so the 124 records after the last vehicle activity
  // still count as in a vehicle.
  if (QvmActivity::isInVehicle(activity.code)) vehicleHold_ = kVehicleHold + 1;
  if (!(activity.code & QvmActivity::kStatic) || vehicleHold_) {
    staticSince_.reset();
    return setProcessing(demanded_);
  }
  // Keeps the time of the first static record: with 10 s stored, a record at 69 s changes nothing
  // and one at 70 s stops the barometer.
  if (!staticSince_) staticSince_ = activity.time;
  if (activity.time < *staticSince_ + kRestsAfter) return;
  record_.temperature = QvmElevationRecord::kNoTemperature;
  setProcessing(false);
}

void QvmElevation::onPressure() {
  while (const auto sample = pressure_.next()) takePressure(*sample);
}

void QvmElevation::takePressure(const QvmPressureSample& sample) {
  const std::optional<QvmVector3f> acceleration =
      service_->activityEngine ? service_->activityEngine->accelerationAt(sample.time) : std::nullopt;
  // Without an acceleration for this time the reading is used uncorrected. Coefficients (0, 0, 5)
  // with an acceleration of (0, 0, -1) g raise it by 5 Pa.
  const float pressure = sample.pressure - (acceleration ? QvmVector3::dot(correction_, *acceleration) : 0);
  record_.temperature = QvmTruncate<std::int16_t>(sample.temperature * 10);
  if (!std::isfinite(pressure)) return;  // from coefficients without sense
  const auto smoothed = filter_.feed(pressure, sample.time);
  if (!smoothed) return;

  const QvmAltitudeSample now{smoothed->time, QvmAltitudeFilter::altitudeOf(smoothed->pressure)};
  // The time check keeps the division from a step of zero or one backwards.
  if (altitude_ && now.time > altitude_->time)
    verticalSpeed_ = std::fabs(now.altitude - altitude_->altitude) / QvmSeconds(now.time - altitude_->time);
  altitude_ = now;
  record_.largestRange = std::max(record_.largestRange, smoothed->range);
  pressureSum_ += smoothed->pressure;
  ++pressureCount_;
  qvmHistories.altitude.push(now);
}

void QvmElevation::onSteps() {
  constexpr std::uint32_t kEverydaySessions[] = {0, 15, 17, 24};
  // altitudes_ is attached to no run loop; its cursor alone remembers which altitudes the tracker
  // has already had.
  const QvmStepRecord steps = steps_.read();
  while (const auto sample = altitudes_.next()) floors_.addAltitude(sample->altitude, sample->time);
  floors_.addSteps(steps);
  accountGain();
  if (!std::ranges::count(kEverydaySessions, session_)) record_.flags |= QvmElevationRecord::kOtherSession;
  if (vehicleHold_) {
    record_.flags |= QvmElevationRecord::kInVehicle;
    --vehicleHold_;
  }
  // Until the host enables this, flags, pressure sums and height gains go on gathering, and the
  // first published record covers them all.
  if (!enabled_) return;
  reportFloors(steps.time);
  publish();
}

void QvmElevation::accountGain() {
  if (!altitude_) return;
  // The first call after a restart compares the altitude with itself and adds nothing. Going from
  // 100 m to 103 m and then to 101 m adds 3 to the ascent and 2 to the descent.
  const float change = altitude_->altitude - accountedAltitude_.value_or(altitude_->altitude);
  accountedAltitude_ = altitude_->altitude;
  (change > 0 ? ascent_ : descent_) += std::fabs(change);
}

void QvmElevation::reportFloors(std::uint64_t time) {
  constexpr std::uint64_t kBetweenWakes = 180 * kQvmSecond;
  const bool ascended = std::exchange(record_.floorsAscended, floors_.floorsAscended()) != floors_.floorsAscended();
  const bool descended = std::exchange(record_.floorsDescended, floors_.floorsDescended()) != floors_.floorsDescended();
  if (!ascended && !descended) return;
  service_->postMessage(QvmMessage::Floors{.start = floors_.legStart(), .time = time, .index = messageIndex_++});
  if (ascended) service_->alarms().fireIfArmed(QvmAlarms::kFloorAscended);
  if (descended) service_->alarms().fireIfArmed(QvmAlarms::kFloorDescended);
  // The message is posted and the alarms are tried in any case; only waking the host is limited,
  // to once in three minutes.
  if (service_->isHostAwake() || time - lastWakeTime_ < kBetweenWakes) return;
  lastWakeTime_ = time;
  service_->wakeHost(QvmVnxService::kWakeForElevation);
}

void QvmElevation::publish() {
  record_.ascent = QvmTruncate<std::uint32_t>(std::exchange(ascent_, 0) * 100);
  record_.descent = QvmTruncate<std::uint32_t>(std::exchange(descent_, 0) * 100);
  record_.direction = floors_.direction();
  record_.meanPressure = pressureCount_ ? static_cast<float>(pressureSum_ / pressureCount_) : 0;
  qvmEvents.elevation.publish(record_);
  // Lies below any real range, so the next sample replaces it. The floor counts are not reset,
  // since reportFloors compares the tracker with them.
  record_.largestRange = -1;
  record_.flags = 0;
  pressureSum_ = 0;
  pressureCount_ = 0;
}
