#include "sensfirm/Motion/Pelko/Vnx/QvmCompassCalibration.h"

#include <algorithm>

#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

float QvmCompassCalibration::queryRange() {
  constexpr std::uint32_t kHasWideRange = 216;
  static float range = 0;
  if (range == 0) {
    QvmVnxServiceInterface compass;
    range = compass.findByUsage(kQvmCompass) && compass.getByteProperty(kHasWideRange) ? 4800 : 2400;
  }
  return range;
}

void QvmCompassCalibration::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  if (!QvmVnxServiceInterface().findByUsage(kQvmCompass)) return;
  calibrator_.setRange(queryRange());
  compass_.attach<&QvmCompassCalibration::onCompassSample>(runLoop, this);
  compass_.setPassive();
  accel_.attach<&QvmCompassCalibration::onAccel>(runLoop, this);
  accel_.setDemanding();
  activity_.attach<&QvmCompassCalibration::onActivity>(runLoop, this);
  activity_.setDemanding();
}

void QvmCompassCalibration::onCommand(const QvmCommand& command) {
  if (command.code() == QvmCommand::kGeomagneticModel) {
    const float magnitude = command.as<QvmGeomagneticModelCommand>().magnitude;
    QVM_LOG("fGeomagneticModelDataDispatcher,fMagnitude,%f", magnitude);
    status_.magnitudeReceived = true;
    calibrator_.setExpectedMagnitude(magnitude);
  } else if (command.code() == QvmCommand::kResetCompassCalibration) {
    QVM_LOG("Received command to reset compass calibration");
    calibrator_.takeReset(Vnx_get_current_timestamp());
  } else if (command.code() == QvmCommand::kCompassCalibration) {
    const auto given = command.as<QvmCompassCalibrationCommand>();
    calibrator_.takeHostCalibration(given.centre, given.scale, given.quality);
  }
}

void QvmCompassCalibration::onCompassSample() {
  while (const auto sample = compass_.next()) {
    calibrator_.feedField(sample->field, sample->time);
    status_.lastSampleTime = sample->time;
    QvmCompassCalibrationStatus::Auxiliary& auxiliary = status_.auxiliary;
    auxiliary.last = sample->auxiliary;
    auxiliary.min = std::min(auxiliary.min, auxiliary.last);
    auxiliary.max = std::max(auxiliary.max, auxiliary.last);
    auxiliary.mean += (auxiliary.last - auxiliary.mean) / ++auxiliaryCount_;
  }
}

void QvmCompassCalibration::onAccel() {
  while (const auto sample = accel_.next()) calibrator_.feedAccel(*sample);
}

void QvmCompassCalibration::onActivity() {
  const QvmActivityClassRecord activity = activity_.read().activity;
  calibrator_.feedActivity(activity.inVehicle, activity.stable);
}

void QvmCompassCalibration::publish(const QvmCompassCalibrationRecord& record) {
  status_.calibration = record;
  status_.hostAwake = service_->isHostAwake();
  qvmEvents.compassCalibration.publish(status_);
  status_.resetCount = 0;
  status_.auxiliary = {.last = status_.auxiliary.last};
  auxiliaryCount_ = 0;
}
