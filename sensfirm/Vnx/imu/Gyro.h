#pragma once

#include <cstdint>

#include "sensfirm/Vnx/sensor/VorteAxisSensor.h"

// The gyroscope, in degrees per second.
class Gyro : public VorteAxisSensor {
 public:
  Gyro() : VorteAxisSensor(kUsage) {}

  void applyDefaults();
  void processSample(std::uint64_t time, std::int32_t temperature, const AxisVector& counts);

  VnxStatus setRange(std::uint32_t range) override;
  VnxStatus getRange(std::uint32_t* range) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 protected:
  virtual VnxStatus applyRange(std::uint32_t* range) = 0;  // the chip may take a larger one

  std::uint32_t range_ = 0;  // the chip's

 private:
  static constexpr std::uint8_t kUsage = 9;

  std::uint32_t calibrationRange_ = 2'000;
};
