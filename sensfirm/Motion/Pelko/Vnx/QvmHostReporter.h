#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"

class QvmVnxService;

// Turns the library's results into messages for the host, as far as it has asked for them, and repeats them when it
// asks for the state. Results arrive on the main run loop and commands on "qvma".
class QvmHostReporter {
 public:
  explicit QvmHostReporter(QvmVnxService& service) : service_(service) {}

  void start(RunLoop* mainRunLoop);
  void configure(const QvmConfigureCommand& previous, const QvmConfigureCommand& wanted);
  void sendState();
  void keepActivityParameters(const QvmActivityParametersCommand& parameters);
  void setOrientation(std::uint8_t code) { orientation_ = code; }

 private:
  void onActivity();
  void onStepCount();
  void onStillness();
  void onElevation();
  void onOnBody();
  void onAccelVariance();
  void onCompassCalibration();

  void sendVersion();
  void sendActivity(const QvmActivityRecord& record, std::uint64_t now);
  void followStaticInterval(bool isStatic, std::uint64_t now);
  void sendSteps(const QvmStepRecord& record);
  void sendStillness(QvmStillnessRecord record);
  void sendActivityParameters();
  void sendOnBody();

  QvmVnxService& service_;
  QvmSubscriber<QvmActivityRecord> activity_{qvmEvents.activityForHost};
  QvmSubscriber<QvmStepRecord> steps_{qvmEvents.stepsForHost};
  QvmSubscriber<QvmStillnessRecord> stillness_{qvmEvents.stillness};
  QvmSubscriber<QvmElevationRecord> elevation_{qvmEvents.elevation};
  QvmSubscriber<QvmOnBodyState> onBody_{qvmEvents.onBody};
  QvmSubscriber<QvmVector3f> accelVariance_{qvmEvents.accelVariance};
  QvmSubscriber<QvmCompassCalibrationStatus> compassCalibration_{qvmEvents.compassCalibration};
  std::atomic<std::uint8_t> orientation_ = 0;

  MVK_lock lock_;  // guards all that follows
  QvmElevationRecord elevationSnapshot_;
  std::optional<QvmActivityParametersCommand> activityParameters_;
  std::uint32_t activitySequence_ = 0;
  std::uint32_t stepSequence_ = 0;
  std::uint8_t lastStillness_ = 0;
  // Whether there is something to repeat since the feature was last turned on.
  bool activitySent_ = false;
  bool stepsSent_ = false;
  bool onBodySent_ = false;
  // The stretch of time in which the device has lain still.
  bool isStatic_ = false;
  std::uint64_t staticStart_ = 0;
  std::uint8_t staticOrientation_ = 0;
};
