#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmVector3.h"

// The gyroscope's bias over its temperature, as the host knows it. The host sends these records as they stand.

struct QvmGyroBiasLine {
  // Whether the bias stays within the gyroscope's range at every temperature. Check each line that the host sends: one
  // bias that isn't a number would stay in the estimate and in every attitude for good.
  bool isPlausible() const;
  QvmVector3f biasAt(float celsius) const;  // rad/s
  bool operator==(const QvmGyroBiasLine&) const = default;

  QvmVector3f slope;      // degrees per second and °C
  QvmVector3f intercept;  // degrees per second
};

// Lines that are blended into each other around the breakpoints.
struct QvmGyroPiecewiseModel {
  bool isPlausible() const;
  QvmVector3f biasAt(float celsius) const;  // rad/s
  float errorAt(float celsius) const;       // rad/s
  bool operator==(const QvmGyroPiecewiseModel&) const = default;

  std::array<QvmGyroBiasLine, 8> segments;
  std::array<float, 7> breakpoints;     // °C, ascending
  float blendHalfWidth;                 // °C
  std::array<std::uint8_t, 18> errors;  // hundredths of a degree per second, at 2 °C and every 4 °C above
};
