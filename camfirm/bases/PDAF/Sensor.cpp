/*
 * Maps a rectangle given in fractions of the read-out to sensor pixels, computing in 64 bits and
 * saturating before the clip.
 */
#include "camfirm/bases/PDAF/Sensor.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"

namespace PDAF {

Rect Sensor::normalizedConfigToAbsoluteSensor(const Rect& rect, int scale) const {
  const auto pixels = [scale](std::int64_t value, std::int32_t full) {
    return Quotient(value * full + scale / 2, scale);
  };
  const std::int64_t left = x + pixels(rect.x, width);
  const std::int64_t top = y + pixels(rect.y, height);
  // The edge counts from the unclipped top, so an overhang there shortens the result instead of
  // shifting it down.
  const std::int32_t right = std::min(Saturate<std::int32_t>(left + pixels(rect.w, width)), x + width);
  const std::int32_t bottom = std::min(Saturate<std::int32_t>(top + pixels(rect.h, height)), y + height);

  Rect result{std::max(Saturate<std::int32_t>(left), x), std::max(Saturate<std::int32_t>(top), y), 0, 0};
  if (right <= result.x || bottom <= result.y) return result;
  result.w = right - result.x;
  result.h = bottom - result.y;
  return result;
}

}  // namespace PDAF
