#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "camfirm/common/math/Arithmetic.h"

// Piecewise-linear and bilinear look-up. Floating-point tables are interpolated in their own precision; integer tables
// in 64 bits, truncating the step towards zero.

template <std::floating_point T>
constexpr T Lerp(T from, std::type_identity_t<T> to, std::type_identity_t<T> fraction) {
  return from + (to - from) * fraction;
}

// The value at x of the line through (x0, y0) and (x1, y1); y0 if the two points have the same x.
template <typename X, typename Y>
constexpr Y LineAt(X x, std::type_identity_t<X> x0, std::type_identity_t<X> x1, Y y0, std::type_identity_t<Y> y1) {
  if (x0 == x1) return y0;
  if constexpr (std::integral<X> && std::integral<Y>) {
    const auto wide = [](auto value) { return static_cast<std::int64_t>(value); };
    return static_cast<Y>(wide(y0) + (wide(y1) - wide(y0)) * (wide(x) - wide(x0)) / (wide(x1) - wide(x0)));
  } else {
    using Real = std::common_type_t<X, Y>;
    const auto real = [](auto value) { return static_cast<Real>(value); };
    const Real y = Lerp(real(y0), real(y1), (real(x) - real(x0)) / (real(x1) - real(x0)));
    if constexpr (std::integral<Y>) return Saturate<Y>(y);
    return static_cast<Y>(y);
  }
}

// The curve through the points (xs[i], ys[i]), level beyond its ends. The xs ascend, and both ranges have the same size
// of at least 1. NaN gives the first value.
template <typename Xs, typename Ys>
constexpr auto PiecewiseLinear(const Xs& xs, const Ys& ys, std::remove_cvref_t<decltype(xs[0])> x) {
  if (!(x > xs[0])) return ys[0];
  for (std::size_t i = 1; i < std::size(xs); ++i)
    if (x < xs[i]) return LineAt(x, xs[i - 1], xs[i], ys[i - 1], ys[i]);
  return ys[std::size(xs) - 1];
}

// Interpolates between the four corners of a cell, first across and then down. The fractions run from 0 to 1.
template <std::floating_point T>
constexpr T Bilinear(T topLeft, T topRight, T bottomLeft, T bottomRight, T across, T down) {
  return Lerp(Lerp(topLeft, topRight, across), Lerp(bottomLeft, bottomRight, across), down);
}

// Samples a row-major grid of at least one point at a position in grid units, which is limited to the grid.
template <typename T>
constexpr float BilinearAt(const T* grid, std::size_t columns, std::size_t rows, float x, float y) {
  x = x > 0 ? Clamp(x, 0, static_cast<float>(columns - 1)) : 0;
  y = y > 0 ? Clamp(y, 0, static_cast<float>(rows - 1)) : 0;
  const auto left = static_cast<std::size_t>(x), top = static_cast<std::size_t>(y);
  const std::size_t right = left + 1 < columns ? left + 1 : left, bottom = top + 1 < rows ? top + 1 : top;
  const auto at = [&](std::size_t column, std::size_t row) { return static_cast<float>(grid[row * columns + column]); };
  return Bilinear(at(left, top), at(right, top), at(left, bottom), at(right, bottom), x - left, y - top);
}
