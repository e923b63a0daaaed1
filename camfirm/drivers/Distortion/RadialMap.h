#pragma once

#include <cstddef>

// A lens's distortion as two tables of radii that belong together. Lengths are mm on the image plane, from its centre.
struct RadialMap {
  struct Point {
    float x, y;
  };

  // Moves a point along its radius, from a radius of `from` to that of `to`, which it interpolates. Points beyond
  // `limit` move by the ratio at the limit, so that a limit of 0 leaves every point where it is. A tilt of the image
  // plane, in radians about x and y, turns the point before and after.
  Point Distort(Point point, float limit, const float (&tilt)[2], float focalLength) const;

  static constexpr std::size_t kEntries = 256;
  const float* from;
  const float* to;
};
