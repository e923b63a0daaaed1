#include "sensfirm/Motion/Shared/Math/QvmMatrix3.h"

#include <cmath>

QvmMatrix3f operator+(QvmMatrix3f a, const QvmMatrix3f& b) {
  for (std::size_t i = 0; i < a.elements.size(); ++i) a.elements[i] += b.elements[i];
  return a;
}

QvmMatrix3f operator-(const QvmMatrix3f& a, const QvmMatrix3f& b) { return a + b * -1.0f; }

QvmMatrix3f operator*(QvmMatrix3f m, float s) {
  for (float& element : m.elements) element *= s;
  return m;
}

QvmMatrix3f operator*(const QvmMatrix3f& a, const QvmMatrix3f& b) {
  QvmMatrix3f product;
  for (std::size_t i = 0; i < 3; ++i)
    for (std::size_t j = 0; j < 3; ++j)
      for (std::size_t k = 0; k < 3; ++k) product(i, j) += a(i, k) * b(k, j);
  return product;
}

QvmVector3f operator*(const QvmMatrix3f& m, QvmVector3f v) {
  using QvmMatrix3::row;
  using QvmVector3::dot;
  return {dot(row(m, 0), v), dot(row(m, 1), v), dot(row(m, 2), v)};
}

QvmMatrix3f QvmMatrix3::transposed(const QvmMatrix3f& m) {
  return {{m(0, 0), m(0, 1), m(0, 2), m(1, 0), m(1, 1), m(1, 2), m(2, 0), m(2, 1), m(2, 2)}};
}

QvmMatrix3f QvmMatrix3::outer(QvmVector3f a, QvmVector3f b) {
  QvmMatrix3f product;
  for (std::size_t i = 0; i < 3; ++i)
    for (std::size_t j = 0; j < 3; ++j) product(i, j) = a[i] * b[j];
  return product;
}

// Rodrigues' formula.
QvmMatrix3f QvmMatrix3::fromRotationVector(QvmVector3f v) {
  const float angle = QvmVector3::norm(v);
  if (angle * angle == 0) return identity();
  const QvmMatrix3f s = skew(v);
  return identity() + s * (std::sin(angle) / angle) + s * s * ((1 - std::cos(angle)) / (angle * angle));
}
