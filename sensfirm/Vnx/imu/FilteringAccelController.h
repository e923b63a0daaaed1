#pragma once

#include "sensfirm/Vnx/imu/LowPassFilter.h"
#include "sensfirm/Vnx/sensor/SensorController.h"

// The accelerometer runs fast, whatever its clients ask for, so that its samples can be filtered before they are
// thinned. Clients within the firmware may take the unfiltered copy.
class FilteringAccelController final : public SensorController {
 public:
  static constexpr std::uint32_t kFastInterval = 1'250;  // microseconds

  explicit FilteringAccelController(PelkoSensor* accel)
      : SensorController(accel, kFilterEnabled | kFastSampling | kDecimation) {}

  std::uint32_t currentSampleInterval() override;
  void send(const VnxPacketHeader& header, VnxBuffers payload, bool forced, std::uint32_t flags) override;

 private:
  bool filter(Packet& packet);

  LowPassFilter filters_[3];
  std::uint64_t lastTime_ = 0;  // of a filtered sample
};
