#pragma once

#include <cstdint>
#include <limits>
#include <optional>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"
#include "sensfirm/Motion/Shared/Math/QvmLowPassFilter.h"
#include "sensfirm/Motion/Shared/Motion/GyroBias/QvmGyroBiasEstimator.h"
#include "sensfirm/Vnx/runloop/TimerRunLoopEventSource.h"

// Runs a QvmGyroBiasEstimator and publishes its result while anybody demands it. Without demand it starts the gyroscope
// now and then when the device lies still, so that the estimate is fresh when it is needed. Nothing is published until
// the derived module has got its temperature model from the host.
class QvmEmbeddedBiasEstimation : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;
  void onCommand(const QvmCommand& command) override;

 protected:
  // Gives the estimator the model's bias at the gyroscope's temperature, if there is a model.
  virtual void onTemperature(float celsius) = 0;

  QvmGyroBiasEstimator estimator_;
  std::optional<float> temperature_;  // of the last sample

 private:
  enum StopReason : std::uint8_t {
    kNone,
    kConverged,
    kNotConverged,
    kProactiveConverged,
    kProactiveMoved,
    kProactiveTimedOut
  };

  struct TemperatureRange {
    float min = kQvmLargest;
    float max = std::numeric_limits<float>::min();
  };

  void onGyro();
  void onAccel();
  void onReportTimer();
  void onGyroInterval();
  void runProactiveBiasEstimator();
  void onChargeStatus();
  void onDemandChanged();

  void takeSample(const QvmGyroSample& sample);
  void warnWhenNotReady(std::uint64_t time);
  void continueProactiveRun(std::uint32_t activity, std::uint64_t elapsed);
  void updateGyroDemand();
  void publish();
  void takeBatteryStatus(const QvmBatteryStatusCommand& status);
  void configure(const QvmConfigureCommand& configuration);
  void fallBackToStoredRecord();
  float lastTemperature() const { return temperature_.value_or(kQvmLargest); }

  QvmVnxService* service_ = nullptr;
  std::uint64_t proactiveInterval_ = 900 * kQvmSecond;
  std::uint64_t proactiveStart_ = 0;  // 0: there was no run yet
  bool proactiveOn_ = false;
  bool demanded_ = false;

  // A charger may disturb the gyroscope. What is estimated meanwhile is published, but is dropped afterwards.
  bool batteryFlag_ = false;
  bool coexPossible_ = false;
  bool coexCloaked_ = false;  // the charger is there but quiet
  QvmGyroBiasRecord storedRecord_{};

  // A run of samples without a gap, as it is reported when it has ended.
  std::uint64_t runStart_ = 0;
  std::uint64_t lastSampleTime_ = 0;
  std::uint32_t gyroRate_ = 0;
  StopReason stopReason_ = kNone;
  bool summaryRequested_ = false;
  TemperatureRange temperatures_;
  QvmVector3f correctionAtRunStart_{};
  std::uint64_t notReadySince_ = 0;
  bool notReadyWarned_ = false;

  bool updated_ = false;
  QvmLowPassFilter3 accelFilter_{1, 0.01f};
  std::uint32_t accelCount_ = 0;
  std::optional<QvmVector3f> gravity_;

  TimerRunLoopEventSource reportTimer_;
  QvmAccelSubscriber accel_{qvmHistories.accel};
  QvmGyroSubscriber gyro_{qvmHistories.gyro};
  QvmSubscriber<std::uint32_t> newGyroRate_{qvmEvents.gyroRate};
  QvmSubscriber<QvmActivityRecord> activity_{qvmEvents.activity};
  QvmSubscriber<QvmChargerStatus> charger_{qvmEvents.charger};
  QvmEventDemandWatcher demand_{qvmEvents.gyroBias};
};
