#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Vnx/sensor/AxisRemap.h"
#include "sensfirm/Vnx/util/FixedPoint.h"

using FixedMatrix = std::array<std::int32_t, 9>;  // 16.16, row by row
inline constexpr FixedMatrix kIdentityMatrix{VNX_FIXED_ONE, 0, 0, 0, VNX_FIXED_ONE, 0, 0, 0, VNX_FIXED_ONE};
AxisVector multiply(const FixedMatrix& matrix, const AxisVector& vector);

// A magnetic field or a part of one, in microtesla.
struct FieldVector {
  static FieldVector from(const AxisVector& vector, float unit);
  AxisVector toFixed() const;
  void add(float factor, const FieldVector& part);
  float dot(const FieldVector& other) const { return x * other.x + y * other.y + z * other.z; }
  float peak() const;  // of the axes

  float x, y, z;
};
