#include "camfirm/drivers/Distortion/RadialMap.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Lookup.h"

RadialMap::Point RadialMap::Distort(Point point, float limit, const float (&tilt)[2], float focalLength) const {
  const auto turn = [&](float position, float angle) {
    return std::tan(std::atan(Quotient(position, focalLength)) + angle) * focalLength;
  };
  const bool tilted = tilt[0] > 0 || tilt[1] > 0;
  if (tilted) point = {turn(point.x, tilt[1]), turn(point.y, tilt[0])};

  const float radius = std::min(std::hypot(point.x, point.y), limit);
  std::size_t j = 1;
  while (j < kEntries - 1 && from[j] < radius) ++j;
  const float moved = LineAt(radius, from[j - 1], from[j], to[j - 1], to[j]);
  const float scale = radius == 0 ? 1 : moved / radius;
  point = {point.x * scale, point.y * scale};
  return tilted ? Point{turn(point.x, tilt[1]), turn(point.y, tilt[0])} : point;
}
