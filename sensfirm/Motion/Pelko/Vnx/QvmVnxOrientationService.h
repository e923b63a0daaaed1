#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/Vnx/QvmEvents.h"
#include "sensfirm/Motion/Shared/Motion/Orientation/QvmOrientationDetector.h"
#include "sensfirm/Vnx/service/VnxService.h"

// The service "orientation". It reports each change to the host, to the motion service and to the touch controller's
// service, whether or not the host has enabled it: that only allows the gyroscope while the device moves. Everything
// runs on the main run loop.
class QvmVnxOrientationService final : public VnxService {
 public:
  void ready(RunLoop* runLoop) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  VnxStatus processCommand(std::uint32_t code, const void* input, std::uint32_t inputLength, void* out,
                           std::uint32_t* length) override;
  void setEndpointEnabled(HostEndpoint* endpoint, bool enabled) override;

 private:
  struct [[gnu::packed]] Report {
    std::uint8_t id = 2;
    std::uint8_t code = 0;
    std::uint64_t time = 0;  // of the deciding sample
  };
  struct TouchRecord {
    std::uint8_t face;
    std::uint8_t vertical;
    std::uint8_t gross;  // 2 while the device lies still
  };

  void onAccel();
  void onGyro();
  void onActivity();
  void switchGyro(std::uint64_t time);
  void stopGyro();
  void report(std::uint8_t code, std::uint64_t time);
  void postReport();
  void notifyTTW();
  VnxStatus sendCached(void* out, std::uint32_t* length);

  QvmOrientationDetector detector_;
  bool seenCover_ = false;
  bool enabled_ = false;
  std::uint64_t lastMotionTime_ = 0;
  Report cached_;
  TouchRecord touchRecord_{};
  VnxServiceRow* motion_ = nullptr;  // these two are null when missing
  VnxServiceRow* touch_ = nullptr;
  QvmSubscriber<QvmActivityRecord> activity_{qvmEvents.activity};
  QvmAccelSubscriber accel_{qvmHistories.accel};
  QvmFastGyroSubscriber gyro_{qvmHistories.fastGyro};
};
