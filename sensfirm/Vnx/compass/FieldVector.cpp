/*
 * Does the arithmetic on field vectors in both forms, 16.16 integers and floats, and converts
 * between them.
 */
#include "sensfirm/Vnx/compass/FieldVector.h"

#include <algorithm>
#include <cmath>

AxisVector multiply(const FixedMatrix& matrix, const AxisVector& vector) {
  // Multiplies in 64 bits and shifts back to 16.16: 98304 times 131072, or 1.5 times 2, gives
  // 196608, which is 3. The unsigned type lets the sum in row() wrap, where signed overflow would
  // be undefined.
  const auto product = [](std::int64_t a, std::int64_t b) { return static_cast<std::uint32_t>(a * b >> 16); };
  const auto row = [&](const std::int32_t* m) {
    return static_cast<std::int32_t>(product(m[0], vector.x) + product(m[1], vector.y) + product(m[2], vector.z));
  };
  return {row(&matrix[0]), row(&matrix[3]), row(&matrix[6])};
}

FieldVector FieldVector::from(const AxisVector& vector, float unit) {
  return {static_cast<float>(vector.x) * unit, static_cast<float>(vector.y) * unit,
          static_cast<float>(vector.z) * unit};
}

AxisVector FieldVector::toFixed() const {
  return {Vnx_float_to_fixed(x), Vnx_float_to_fixed(y), Vnx_float_to_fixed(z)};
}

void FieldVector::add(float factor, const FieldVector& part) {
  x += factor * part.x;
  y += factor * part.y;
  z += factor * part.z;
}

float FieldVector::peak() const { return std::max({std::abs(x), std::abs(y), std::abs(z)}); }
