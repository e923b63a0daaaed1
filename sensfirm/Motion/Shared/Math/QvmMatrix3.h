#pragma once

#include <array>
#include <cstddef>

#include "sensfirm/Motion/Shared/Math/QvmVector3.h"

// Column-major.
struct QvmMatrix3f {
  constexpr float operator()(std::size_t row, std::size_t column) const { return elements[row + 3 * column]; }
  constexpr float& operator()(std::size_t row, std::size_t column) { return elements[row + 3 * column]; }

  std::array<float, 9> elements{};
};

QvmMatrix3f operator+(QvmMatrix3f a, const QvmMatrix3f& b);
QvmMatrix3f operator-(const QvmMatrix3f& a, const QvmMatrix3f& b);
QvmMatrix3f operator*(QvmMatrix3f m, float s);
QvmMatrix3f operator*(const QvmMatrix3f& a, const QvmMatrix3f& b);
QvmVector3f operator*(const QvmMatrix3f& m, QvmVector3f v);

namespace QvmMatrix3 {

constexpr QvmMatrix3f diagonal(QvmVector3f d) { return {{d.x, 0, 0, 0, d.y, 0, 0, 0, d.z}}; }
constexpr QvmMatrix3f identity() { return diagonal({1, 1, 1}); }
constexpr QvmVector3f row(const QvmMatrix3f& m, std::size_t i) { return {m(i, 0), m(i, 1), m(i, 2)}; }
constexpr float trace(const QvmMatrix3f& m) { return m(0, 0) + m(1, 1) + m(2, 2); }
QvmMatrix3f transposed(const QvmMatrix3f& m);
QvmMatrix3f outer(QvmVector3f a, QvmVector3f b);

// The matrix for which skew(v) * w is the cross product of v and w.
constexpr QvmMatrix3f skew(QvmVector3f v) { return {{0, v.z, -v.y, -v.z, 0, v.x, v.y, -v.x, 0}}; }

// The rotation about a vector by its length, in radians.
QvmMatrix3f fromRotationVector(QvmVector3f v);

}  // namespace QvmMatrix3

struct QvmAffine3x4f {
  QvmMatrix3f linear;
  QvmVector3f offset{};
};

namespace QvmAffine3x4 {

inline QvmVector3f apply(const QvmAffine3x4f& m, QvmVector3f v, float w) { return m.linear * v + m.offset * w; }
inline QvmVector3f applyToPoint(const QvmAffine3x4f& m, QvmVector3f point) { return apply(m, point, 1); }

}  // namespace QvmAffine3x4
