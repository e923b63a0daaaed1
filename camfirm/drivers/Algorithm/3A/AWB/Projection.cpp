#include "camfirm/drivers/Algorithm/3A/AWB/Projection.h"

#include <algorithm>

#include "camfirm/common/math/Lookup.h"

namespace awb {
namespace {

constexpr float kBin = 256;

int XOnEdge(Vertex from, Vertex to, int y) { return LineAt<int, int>(y, from.y, to.y, from.x, to.x); }
int YOnEdge(Vertex from, Vertex to, int x) { return LineAt<int, int>(x, from.x, to.x, from.y, to.y); }

}  // namespace

LuxNodes::Segment LuxNodes::Find(int level) const {
  if (level < lux[0]) return {0, 0, 0};
  if (level >= FromLast(0)) return {count - 1, count - 1, 0};
  int lower = 0;
  while (level >= lux[lower + 1]) ++lower;
  return {lower, lower + 1, (level - lux[lower]) * static_cast<int>(kUnity) / (lux[lower + 1] - lux[lower])};
}

Polygon PolygonAt(const Polygons& polygons, const LuxNodes& nodes, int lux) {
  const LuxNodes::Segment segment = nodes.Find(lux);
  const auto between = [&](std::uint32_t lower, std::uint32_t upper) {
    return static_cast<std::uint16_t>((segment.share * upper + (kUnity - segment.share) * lower) / kUnity);
  };
  Polygon polygon;
  for (int corner = 0; corner < kCorners; ++corner) {
    const Vertex lower = polygons[segment.lower * kCorners + corner];
    const Vertex upper = polygons[segment.upper * kCorners + corner];
    polygon[corner] = {between(lower.x, upper.x), between(lower.y, upper.y)};
  }
  return polygon;
}

Projection Project(const Polygon& polygon, Point point) {
  const Vertex topLeft = polygon[kTopLeft], topRight = polygon[kTopRight], right = polygon[kRight];
  const Vertex bottom = polygon[kBottom], bottomLeft = polygon[kBottomLeft];
  const auto boundary = [&](int y) {
    return (y < bottomLeft.y ? XOnEdge(bottomLeft, bottom, y) : bottomLeft.x) / kBin;
  };
  const auto moved = [&](int x, int y) { return Projection{{x / kBin, y / kBin}, boundary(y)}; };
  const int x = Rounded(point.x * kBin), y = Rounded(point.y * kBin);

  if (y >= topLeft.y) return moved(Clamp<int>(x, topLeft.x, topRight.x), topLeft.y);
  if (x >= std::min(topRight.x, right.x) && y >= right.y) return moved(std::min(x, XOnEdge(topRight, right, y)), y);
  if (x >= bottom.x && y < right.y)
    return x < right.x ? moved(x, std::max(y, YOnEdge(bottom, right, x))) : moved(right.x, right.y);
  if (x < bottom.x && y < bottomLeft.y)
    return x > bottomLeft.x ? moved(x, std::max(y, YOnEdge(bottom, bottomLeft, x))) : moved(bottomLeft.x, bottomLeft.y);
  if (x > std::max(topLeft.x, bottomLeft.x) || y < bottomLeft.y) return {point, boundary(y)};
  return moved(std::max(x, XOnEdge(topLeft, bottomLeft, y)), y);
}

}  // namespace awb
