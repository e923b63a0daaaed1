#pragma once

#include <array>
#include <cstdint>

#include "camfirm/drivers/Algorithm/3A/AWB/Chroma.h"

// The polygons that bound the plausible white points. The brighter a scene, the more surely it is lit by daylight, so
// there is one polygon for each of up to six light levels, and those between are interpolated.
namespace awb {

inline constexpr int kLuxNodesMax = 6;

// The light levels at which weight maps, polygons and tints are tuned.
struct LuxNodes {
  // Two neighbouring nodes, and the weight of the upper one in 4.12. Beyond the ends both are the same node.
  struct Segment {
    int lower;
    int upper;
    std::int32_t share;
  };

  Segment Find(int level) const;
  int FromLast(int back) const { return lux[count - 1 - back]; }

  std::array<std::int16_t, kLuxNodesMax> lux;  // Ascending.
  int count;                                   // At least 2.
};

using Vertex = sCIspCmdVorteChAWBProjectionPointEntry;
enum Corner { kTopLeft, kTopRight, kRight, kBottom, kBottomLeft, kCorners };
using Polygon = std::array<Vertex, kCorners>;  // The top corners have the same, and greatest, y.
using Polygons = std::array<Vertex, kLuxNodesMax * kCorners>;

Polygon PolygonAt(const Polygons& polygons, const LuxNodes& nodes, int lux);

struct Projection {
  Point point;
  float leftBoundary;  // The x of the polygon's lower left boundary at the point's y.
};

// Moves a point that lies outside the polygon onto it: sideways onto the left and right edges, so that the tint is
// kept, and vertically onto the others, so that the colour temperature is kept.
Projection Project(const Polygon& polygon, Point point);

}  // namespace awb
