#pragma once

#include <array>
#include <cstdint>

#include "camfirm/common/math/Arithmetic.h"

namespace ic {

// Scales a level of `bits` bits to 16 bits.
constexpr std::uint32_t To16Bits(std::uint32_t level, std::uint32_t bits) { return ShiftLeft(level, 16 - bits); }

// Returns the gain, 8.8, that expands the range above a 16-bit black level to the pipeline's white level.
constexpr std::uint16_t RangeExpansionGain(std::uint32_t blackLevel) {
  constexpr std::uint32_t kWhiteLevel = 0xdeff;
  return static_cast<std::uint16_t>(Quotient(kWhiteLevel << 8, 0xffff - blackLevel));
}

// Returns the gain, 8.8, that expands the range above a pedestal to the full scale of `bits` bits.
constexpr std::uint16_t FullScaleGain(std::uint32_t pedestal, std::uint32_t bits) {
  const std::uint32_t scale = ShiftLeft(1u, bits);
  return static_cast<std::uint16_t>(Quotient(scale << 8, scale - pedestal));
}

// Estimates the black level as the moving average of the sensor's measurements of its optical-black pixels, over the
// last 1 to 64 frames. The level depends on the gain, so the average starts anew when the gain changes by more than a
// factor of 1.5.
class BlackLevelHistory {
 public:
  static constexpr std::uint32_t kLengthMax = 64;

  // The levels of the four colour channels, and their common level.
  using Levels = std::array<std::int32_t, 5>;
  static constexpr std::size_t kCommon = 4;

  // Adds a frame's measurement, taken at an analog gain of `gain` (8.8).
  void Add(const Levels& measured, std::uint16_t gain);
  // Returns the average multiplied by 2 to the power of `shift`, rounded to nearest; zeros if there is no measurement.
  Levels Average(int shift) const;

  void LengthSet(std::uint32_t length);  // Clamped to 1 to kLengthMax.
  std::uint32_t Length() const { return length_; }
  void MeasurementsClear();  // They still count, as zeros.
  void Restart();

 private:
  Levels entries_[kLengthMax] = {};
  std::uint32_t length_ = kLengthMax;
  std::uint32_t next_ = 0;
  std::uint32_t count_ = 0;
  std::uint16_t lastGain_ = 0x100;
};

}  // namespace ic
