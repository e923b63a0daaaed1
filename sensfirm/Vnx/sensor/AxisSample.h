#pragma once

#include <cstdint>

#include "sensfirm/Vnx/sensor/AxisRemap.h"

// A sample with three axes as it lies in its report, at any address, behind the 16 bits of its number.
struct [[gnu::packed]] AxisSample {
  static constexpr std::uint32_t kOffset = 2;  // in the payload

  AxisVector values() const { return {x, y, z}; }
  void setValues(const AxisVector& v) {
    x = v.x;
    y = v.y;
    z = v.z;
  }

  std::uint32_t stream;
  std::int32_t x;
  std::int32_t y;
  std::int32_t z;
  std::uint32_t auxiliary;
};
static_assert(sizeof(AxisSample) == 20);
