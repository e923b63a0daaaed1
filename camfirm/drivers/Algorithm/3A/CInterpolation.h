#pragma once

#include <cstdint>

// The values at the corners of a rectangle.
struct _BIDataPoints {
  std::int32_t P0;  // at (x1, y2)
  std::int32_t P1;  // at (x1, y1)
  std::int32_t P2;  // at (x2, y2)
  std::int32_t P3;  // at (x2, y1)
};

struct _BIDataPointsCoord {
  std::int32_t x1;
  std::int32_t y1;
  std::int32_t x2;
  std::int32_t y2;
};

class CInterpolation {
 public:
  virtual ~CInterpolation() = default;

  // Weights each corner by the point's distance from the opposite one, first along x and then along y, truncating after
  // each pass. The point is not limited to the rectangle. The result is 0 if both distances of a direction are 0.
  std::int64_t BilinearInterpolate(const _BIDataPoints* values, const _BIDataPointsCoord* corners, int x, int y) const;
};
