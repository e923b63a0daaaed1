#pragma once

#include <cstdint>
#include <span>

namespace AE {

// A piecewise-linear curve through at least one point, level beyond its ends. The position between two points is
// resolved to 1/256.
constexpr std::uint32_t OnQ8Curve(std::span<const std::uint16_t> xs, std::span<const std::uint16_t> ys,
                                  std::uint16_t x) {
  if (x <= xs.front()) return ys.front();
  if (x >= xs.back()) return ys[xs.size() - 1];
  std::size_t above = 1;
  while (xs[above] < x) ++above;
  const int fraction = ((x - xs[above - 1]) << 8) / (xs[above] - xs[above - 1]);
  return ys[above - 1] + ((ys[above] - ys[above - 1]) * fraction >> 8);
}

}  // namespace AE
