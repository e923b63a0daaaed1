/*
 * Moves a sample from a chip's axes to the device's: apply subtracts the offsets, then multiplies
 * by the matrix. Sums are formed unsigned, because signed overflow would be undefined.
 */
#include "sensfirm/Vnx/sensor/AxisRemap.h"

namespace {

// The largest value plus 1 gives the smallest: 2147483647 + 1 is -2147483648.
std::int32_t add(std::int32_t a, std::int32_t b) {
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) + static_cast<std::uint32_t>(b));
}

std::int32_t subtract(std::int32_t a, std::int32_t b) {
  return static_cast<std::int32_t>(static_cast<std::uint32_t>(a) - static_cast<std::uint32_t>(b));
}

std::int32_t dot(const std::int32_t* row, const AxisVector& v) {
  // Multiplied in 64 bits, of which the low 32 are kept.
  const auto product = [](std::int32_t a, std::int32_t b) { return static_cast<std::int32_t>(std::int64_t{a} * b); };
  return add(add(product(row[0], v.x), product(row[1], v.y)), product(row[2], v.z));
}

}  // namespace

AxisVector AxisVector::operator+(const AxisVector& other) const {
  return {add(x, other.x), add(y, other.y), add(z, other.z)};
}

AxisVector AxisVector::operator-(const AxisVector& other) const {
  return {subtract(x, other.x), subtract(y, other.y), subtract(z, other.z)};
}

AxisVector AxisVector::scaled(std::uint32_t numerator, std::uint32_t denominator) const {
  const auto scale = [=](std::int64_t value) {
    // The 64-bit product can't overflow. Division cuts toward zero, so -7 scaled by 1/2 gives -3;
    // the denominator must not be 0.
    return static_cast<std::int32_t>(value * numerator / std::int64_t{denominator});
  };
  return {scale(x), scale(y), scale(z)};
}

void AxisRemap::init(std::int32_t scale) {
  // Nothing divides by the scale afterwards: with 1000, an x of 5 comes out as 5000.
  matrix = {scale, 0, 0, 0, scale, 0, 0, 0, scale};
  offsets = {};
  mode = kApply;
}

AxisVector AxisRemap::apply(const AxisVector& values) const {
  if (mode != kApply) return values;
  const AxisVector difference = values - offsets;
  return {dot(&matrix[0], difference), dot(&matrix[3], difference), dot(&matrix[6], difference)};
}
