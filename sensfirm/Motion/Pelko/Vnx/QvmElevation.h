#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmServiceModule.h"
#include "sensfirm/Motion/Shared/Motion/Elevation/QvmAltitudeFilter.h"
#include "sensfirm/Motion/Shared/Motion/Elevation/QvmFloorTracker.h"

// Follows the altitude and counts floors, on demand, and publishes them after each step record once the host has
// enabled that. It lets the barometer stop when the device has lain still for a minute.
class QvmElevation final : public QvmServiceModule {
 public:
  void start(RunLoop* runLoop, QvmVnxService* service) override;
  void onCommand(const QvmCommand& command) override;

 private:
  void onDemand();
  void onPressure();
  void onActivity();
  void onSteps();
  void takePressure(const QvmPressureSample& sample);
  void setProcessing(bool on);
  void accountGain();
  void reportFloors(std::uint64_t time);
  void publish();

  QvmVnxService* service_ = nullptr;
  QvmPressureSubscriber pressure_{qvmHistories.pressure};
  QvmAltitudeSubscriber altitudes_{qvmHistories.altitude};  // read with each step record
  QvmSubscriber<QvmActivityRecord> activity_{qvmEvents.activity};
  QvmSubscriber<QvmStepRecord> steps_{qvmEvents.steps};
  QvmEventDemandWatcher demand_{qvmEvents.elevation};
  bool demanded_ = false;
  bool enabled_ = false;
  QvmVector3f correction_{};  // Pa/g: how the sensor's reading depends on its attitude
  std::uint32_t session_ = 0;

  QvmAltitudeFilter filter_;
  QvmFloorTracker floors_;
  std::optional<QvmAltitudeSample> altitude_;
  float verticalSpeed_ = 0;  // m/s
  std::optional<std::uint64_t> staticSince_;
  std::uint32_t vehicleHold_ = 0;  // step records for which the device still counts as in a vehicle

  // Since the last record.
  QvmElevationRecord record_;
  std::optional<float> accountedAltitude_;
  float ascent_ = 0;  // m
  float descent_ = 0;
  double pressureSum_ = 0;
  std::uint32_t pressureCount_ = 0;

  std::uint32_t messageIndex_ = 0;
  std::uint64_t lastWakeTime_ = 0;
};
