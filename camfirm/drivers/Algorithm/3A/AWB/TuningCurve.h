#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/drivers/Algorithm/3A/AWB/Chroma.h"

// A piecewise-linear curve of two to eight points that is level beyond its ends. The y values are in 1/256.
struct sTuningCurvePoint {
  static constexpr std::uint32_t kPointsMin = 2;
  static constexpr std::uint32_t kPointsMax = 8;

  std::uint32_t count;
  std::uint32_t x[kPointsMax];
  std::uint32_t y[kPointsMax];
};

inline float calculateWeightFromTuningTable(const sTuningCurvePoint& curve, std::uint32_t value) {
  std::uint32_t end = 1;
  while (end < curve.count - 1 && curve.x[end] <= value) ++end;
  const std::uint32_t from = curve.x[end - 1], to = curve.x[end];
  const float share = value >= to ? 1 : value <= from ? 0 : static_cast<float>(value - from) / (to - from);
  return awb::Mix(curve.y[end - 1], curve.y[end], share) / 256;
}

namespace awb {

// A weight from 0 to 1, linear between three points and level beyond them.
struct ThreePointCurve {
  constexpr float At(float value) const {
    const int end = value < points[1].x ? 1 : 2;
    const Point from = points[end - 1], to = points[end];
    if (from.x == to.x) return Clamp(to.y, 0, 1);
    return Clamp(Mix(from.y, to.y, Clamp((value - from.x) / (to.x - from.x), 0, 1)), 0, 1);
  }

  Point points[3];
};

}  // namespace awb
