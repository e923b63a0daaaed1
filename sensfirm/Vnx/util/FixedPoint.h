#pragma once

#include <algorithm>
#include <cstdint>

// Values of sensors, with 16 bits behind the point.
inline constexpr std::int32_t VNX_FIXED_ONE = 0x10000;

constexpr float Vnx_fixed_to_float(std::int32_t value) { return static_cast<float>(value) / VNX_FIXED_ONE; }

// Truncates, and saturates.
constexpr std::int32_t Vnx_float_to_fixed(float value) {
  constexpr float kLowest = -2147483648.0f;
  constexpr float kHighest = 2147483520.0f;  // the largest below 2^31
  return static_cast<std::int32_t>(std::clamp(value * VNX_FIXED_ONE, kLowest, kHighest));
}
