#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"
#include "sensfirm/Motion/Shared/Motion/Compass/QvmCompassCalibrator.h"

// Feeds the calibrator, for as long as somebody else keeps the compass on, and publishes its calibrations.
class QvmCompassCalibration final : public QvmServiceModule, QvmCompassCalibrator::Listener {
 public:
  // The compass's range in µT. It is asked once.
  static float queryRange();

  void start(RunLoop* runLoop, QvmVnxService* service) override;
  void onCommand(const QvmCommand& command) override;

 private:
  void onCompassSample();
  void onAccel();
  void onActivity();
  void publish(const QvmCompassCalibrationRecord& record) override;
  void countReset() override { ++status_.resetCount; }

  QvmVnxService* service_ = nullptr;
  QvmCompassSubscriber compass_{qvmHistories.compass};
  QvmAccelSubscriber accel_{qvmHistories.accel};
  QvmSubscriber<QvmActivityRecord> activity_{qvmEvents.activity};
  QvmCompassCalibrator calibrator_{*this};
  QvmCompassCalibrationStatus status_;
  std::uint64_t auxiliaryCount_ = 0;
};
