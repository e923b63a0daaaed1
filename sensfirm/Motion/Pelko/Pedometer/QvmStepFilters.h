#pragma once

#include <array>
#include <cstddef>

// A symmetric low-pass filter for the 50 Hz samples, for steps near its nominal frequency.
struct QvmStepFilter {
  static constexpr std::size_t kTaps = 64;

  static const QvmStepFilter& select(float frequency);

  float nominalFrequency;             // Hz
  std::array<float, kTaps / 2> half;  // from the outside in
};
