#pragma once

#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/AlgoControl/params/Topic.h"

namespace algoctl {

// Resamples `gains`, whose 256 steps span the half diagonal of the image, to steps of 2^radiusScale pixels. It
// interpolates linearly, and continues the last step beyond the corner.
inline void RadialGainsResample(const Curve& gains, Size16 image, std::uint32_t radiusScale, Curve& out) {
  const float x = image.width / 2, y = image.height / 2;
  const std::int64_t corner = std::sqrt(x * x + y * y);
  for (std::uint32_t j = 0; j < out.size(); ++j) {
    const std::int64_t radius = ShiftLeft(j, radiusScale);
    const std::int64_t i = std::min<std::int64_t>(Quotient(radius << 8, corner), 255);
    const std::int64_t from = i * corner >> 8, to = (i + 1) * corner >> 8;
    out[j] = Saturate<std::uint16_t>(gains[i] + Quotient((gains[i + 1] - gains[i]) * (radius - from), to - from));
  }
}

}  // namespace algoctl
