#pragma once

#include <cstdint>

#include "sensfirm/Vnx/imu/InertialSensor.h"

// The gyroscope, in degrees per second.
class Gyro : public InertialSensor {
 public:
  Gyro();

  void processSample(std::uint64_t time, std::int32_t temperature, const AxisVector& counts);

  VnxStatus getRange(std::uint32_t* range) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 protected:
  VnxStatus checkLocked(std::uint32_t key) const override;
};
