#pragma once

#include <array>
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
  void startRange(std::uint32_t range);                   // the chip has it from now on
  AxisVector adjustToRange(const AxisVector& values, std::uint64_t time) const;

 private:
  struct Range {
    std::uint64_t start;  // microseconds
    std::uint32_t value;
  };

  const Defaults defaults_;
  std::uint32_t calibrationRange_;
  std::array<Range, 8> ranges_ = {};  // the newest first; samples of older ones may still wait in the chip
};
