/*
 * Interpolates linearly between four corner values, first along x and then along y.
 */
#include "camfirm/drivers/Algorithm/3A/CInterpolation.h"

#include <cstdlib>

#include "camfirm/common/math/Arithmetic.h"

namespace {

// Weights each value by the distance to the other: 100 at 0 and 200 at 10 give 130 at 3.
std::int32_t Between(std::int32_t first, std::int32_t second, std::int64_t firstAt, std::int64_t secondAt, int at) {
  const std::int64_t toFirst = std::abs(firstAt - at), toSecond = std::abs(secondAt - at);
  return static_cast<std::int32_t>(Quotient(first * toSecond + second * toFirst, toFirst + toSecond));
}

}  // namespace

std::int64_t CInterpolation::BilinearInterpolate(const _BIDataPoints* values, const _BIDataPointsCoord* corners, int x,
                                                 int y) const {
  // P1 and P3 lie at y1, P0 and P2 at y2.
  const std::int32_t atY1 = Between(values->P1, values->P3, corners->x1, corners->x2, x);
  const std::int32_t atY2 = Between(values->P0, values->P2, corners->x1, corners->x2, x);
  return Between(atY1, atY2, corners->y1, corners->y2, y);
}
