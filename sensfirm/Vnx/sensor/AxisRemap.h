#pragma once

#include <array>
#include <cstdint>

struct AxisVector {
  bool operator==(const AxisVector&) const = default;

  std::int32_t x = 0;
  std::int32_t y = 0;
  std::int32_t z = 0;
};

// Turns a chip's axes into the device's. Numbers wrap around.
struct AxisRemap {
  static constexpr std::uint32_t kApply = 2;  // mode; others leave the values alone

  void init(std::int32_t scale);
  AxisVector apply(const AxisVector& values) const;

  std::array<std::int32_t, 9> matrix = {};  // row by row
  AxisVector offsets;                       // subtracted first
  std::uint32_t mode = 0;
};
