#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/TarvekFirmwareLIB/TarvekCalibration.h"
#include "sensfirm/TarvekFirmwareLIB/VL62L0.h"

// What a scan's sums mean.
struct TarvekMeasurement {
  static constexpr float kFarthest = 300;

  static TarvekMeasurement from(const VL62L0& chip);

  // Signals grow with the chip's gain.
  void compensateGain(std::uint8_t gainCode, const TarvekCalibration& calibration);
  // Takes out what the device itself reflects, as TarvekSettings::option80 asks for.
  void setDistance(float offset, float gainFactor, std::uint8_t options, const TarvekCalibration& calibration);

  float signal() const { return signals[0]; }
  float reference() const { return signals[1]; }
  float level() const { return sum / temperature; }

  float range;                   // millimetres, without any correction
  float distance;                // 0 to kFarthest
  std::array<float, 4> signals;  // the first two relative to the temperature
  float sum;                     // of the last two
  float rate;
  float temperature;
  std::uint16_t duration;  // microseconds
  std::int8_t phase;
};

// Cuts what doesn't fit.
std::uint32_t toUnsigned(float value, std::uint32_t highest = 0xffffff00);
