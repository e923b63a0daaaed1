#pragma once

#include <cstdint>

// A Butterworth filter of the second order: 50 Hz, for values that come 800 times a second.
class LowPassFilter {
 public:
  static constexpr std::uint32_t kSettlingSamples = 8;  // their results mean nothing

  void reset() { *this = {}; }
  // Goes on as if the value had been this for long.
  void settleAt(float value) { inputs_[0] = inputs_[1] = outputs_[0] = outputs_[1] = value; }
  float apply(float value);
  bool hasSettled() const { return samples_ > kSettlingSamples; }

 private:
  std::uint32_t samples_ = 0;
  float inputs_[2] = {};  // the last one first
  float outputs_[2] = {};
};
