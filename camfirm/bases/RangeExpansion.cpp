/*
 * Samples a straight line that is held at zero up to the offset.
 */
#include "camfirm/bases/RangeExpansion.h"

#include "camfirm/common/math/Arithmetic.h"

void GenerateRangeExpansionCurve(std::uint32_t* curve, int count, std::uint32_t offset, float gain) {
  if (count <= 0) return;
  const std::uint32_t step = Quotient(0x10000, count - 1);
  for (int i = 0; i < count; ++i) {
    const std::uint32_t x = i * step;
    // The comparison keeps x - offset from wrapping to a huge unsigned value.
    curve[i] = Saturate<std::uint16_t>(gain * static_cast<float>(x > offset ? x - offset : 0));
  }
}
