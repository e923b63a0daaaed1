#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxServiceInterface.h"
#include "sensfirm/Motion/Shared/Motion/LiftToWake/QvmLiftToWakeDetector.h"
#include "sensfirm/Vnx/service/VnxService.h"

// The service "gesture", which carries lift-to-wake to the host. A lift wakes the host unless the smart cover is
// closed. Everything runs on the main run loop, as the sensors do, so nothing is locked.
class QvmVnxGestureService final : public VnxService {
 public:
  void ready(RunLoop* runLoop) override;
  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  void setEndpointEnabled(HostEndpoint*, bool enabled) override { hostEnabled_ = enabled; }

 private:
  struct TimedNotification {
    std::uint8_t kind;
    std::uint64_t deadline;
  };

  void onSensorSample(const QvmSensorReport& report);
  void onActivity() { detector_.feedActivity(activity_.read().activity); }
  void onGyroBias() { gyroBias_ = newGyroBias_.read(); }
  void handleNotification(const QvmGestureNotification& notification);
  void switchGyro(bool on);
  bool allowLift();
  void control(std::uint8_t mode, std::uint8_t options);
  bool queueNotification(std::uint8_t kind, std::uint64_t delay);
  void runQueue(std::uint64_t time);

  QvmVnxServiceInterface accelerometer_;
  QvmVnxServiceInterface gyroscope_;
  QvmVnxServiceInterface smartCover_;
  QvmSubscriber<QvmActivityRecord> activity_{qvmEvents.activity};
  QvmSubscriber<QvmGyroBiasRecord> newGyroBias_{qvmEvents.gyroBias};
  QvmRingBuffer<TimedNotification, 15> queue_;               // which the host has asked for, to test its own side
  std::uint8_t queuedKind_ = QvmGestureNotification::kNone;  // the last one taken from it
  QvmLiftToWakeDetector detector_;
  bool started_ = false;
  std::uint64_t lastAccelTime_ = 0;
  std::uint8_t lastKind_ = QvmGestureNotification::kNone;
  QvmGyroBiasRecord gyroBias_{};
  bool hostEnabled_ = true;
};
