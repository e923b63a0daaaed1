#pragma once

#include <cstdint>

#include "sensfirm/Vnx/sensor/VorteAxisSensor.h"

// One half of an inertial chip. A calibration holds for the range that it was made with; samples of other ranges are
// brought to the same unit.
class InertialSensor : public VorteAxisSensor {
 public:
  void applyDefaults();
  VnxStatus setRange(std::uint32_t range) override;
  std::uint32_t calibrationRange() const { return calibrationRange_; }

 protected:
  struct Defaults {
    std::uint32_t range;
    std::uint32_t settleDelay;  // microseconds
    std::int32_t perCount;      // what the remap makes of a count in that range
  };

  InertialSensor(std::uint8_t usage, const Defaults& defaults)
      : VorteAxisSensor(usage), defaults_(defaults), calibrationRange_(defaults.range) {}

  virtual VnxStatus applyRange(std::uint32_t range) = 0;  // keeps what the chip has then, which may be larger
  AxisVector adjustToRange(const AxisVector& values) const;

  std::uint32_t range_ = 0;  // the chip's

 private:
  const Defaults defaults_;
  std::uint32_t calibrationRange_;
};
