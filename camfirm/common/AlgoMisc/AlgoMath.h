#pragma once

#include <cstdint>

// Small matrices and resampling, for the calculators. Matrices are row-major.

// A singular matrix gives infinities or NaN.
template <typename T>
void Get3x3MatrixInverse(const T* m, T* inverse) {
  const auto at = [m](int row, int column) { return m[row % 3 * 3 + column % 3]; };
  const auto cofactor = [&](int row, int column) {
    return at(row + 1, column + 1) * at(row + 2, column + 2) - at(row + 1, column + 2) * at(row + 2, column + 1);
  };
  const T determinant = m[0] * cofactor(0, 0) + m[1] * cofactor(0, 1) + m[2] * cofactor(0, 2);
  for (int i = 0; i < 9; ++i) inverse[i] = cofactor(i % 3, i / 3) / determinant;
}

template <typename T>
void MatrixDiag(const T* diagonal, int size, T* out) {
  for (int i = 0; i < size * size; ++i) out[i] = i / size == i % size ? diagonal[i / size] : 0;
}

template <typename T>
void MatrixMultiply(const T* a, int rowsA, int columnsA, const T* b, int rowsB, int columnsB, T* product) {
  for (int i = 0; i < rowsA * columnsB; ++i) {
    product[i] = 0;
    for (int k = 0; k < rowsB; ++k) product[i] += a[i / columnsB * columnsA + k] * b[k * columnsB + i % columnsB];
  }
}

// The line through two points at x, truncated towards zero. Between the points it is a weighted mean.
inline std::int64_t SegmentAt(std::int64_t x, std::int64_t x0, std::int64_t x1, std::int64_t y0, std::int64_t y1) {
  if (x0 == x1) return y0;
  if (x < x0 || x > x1) return y0 + (y1 - y0) * (x - x0) / (x1 - x0);
  return ((x1 - x) * y0 + (x - x0) * y1) / (x1 - x0);
}

// Resamples `count` points at increasing positions. The first and last segments extend beyond the points.
template <typename X, typename Y>
void LinearInterpolate(int count, const X* xs, const Y* ys, int queries, const X* positions, Y* out) {
  int left = 0;
  for (int i = 0; i < queries; ++i) {
    while (left + 2 < count && positions[i] > xs[left + 1]) ++left;
    const int right = left + 1 < count ? left + 1 : left;
    out[i] = static_cast<Y>(SegmentAt(positions[i], xs[left], xs[right], ys[left], ys[right]));
  }
}

// The value at x of at least two samples at first, first + step, ..., last.
template <typename Y>
std::int64_t UniformAt(int first, int step, int last, const Y* ys, std::int64_t x) {
  const std::int64_t segments = (last - first) / step, below = (x - first) / step;
  const std::int64_t left = below < 0 ? 0 : below < segments ? below : segments - 1;
  return SegmentAt(x, first + left * step, first + (left + 1) * step, ys[left], ys[left + 1]);
}

// Resamples from one uniform grid onto another.
template <typename Y, typename Out>
void LinearInterpolate(int first, int step, int last, const Y* ys, int firstQuery, int queryStep, int lastQuery,
                       Out* out) {
  for (int x = firstQuery; x <= lastQuery; x += queryStep)
    *out++ = static_cast<Out>(UniformAt(first, step, last, ys, x));
}

// The same in single precision, for `count` samples at 0, step, 2 step and so on.
template <typename Y>
float SampledAt(const Y* ys, int count, float step, float x) {
  const float position = x / step;
  const int left = position >= count - 2 ? count - 2 : position > 0 ? static_cast<int>(position) : 0;
  const auto y0 = static_cast<float>(ys[left]), y1 = static_cast<float>(ys[left + 1]);
  return y0 + (y1 - y0) * (x - left * step) / step;
}
