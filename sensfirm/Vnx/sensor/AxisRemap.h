#pragma once

#include <array>
#include <cstdint>

// Numbers wrap around.
struct AxisVector {
  bool operator==(const AxisVector&) const = default;
  AxisVector operator+(const AxisVector& other) const;
  AxisVector operator-(const AxisVector& other) const;
  AxisVector scaled(std::uint32_t numerator, std::uint32_t denominator) const;

  std::int32_t x = 0;
  std::int32_t y = 0;
  std::int32_t z = 0;
};

// Turns a chip's axes into the device's.
struct AxisRemap {
  static constexpr std::uint32_t kApply = 2;  // a mode, PelkoSensor::kCalibrated; others leave the values alone

  void init(std::int32_t scale);
  AxisVector apply(const AxisVector& values) const;

  std::array<std::int32_t, 9> matrix = {};  // row by row
  AxisVector offsets;                       // subtracted first
  std::uint32_t mode = kApply;
};
