#pragma once

#include <cstdint>

// The types that phase detection shares with focus and with the block drivers.
namespace PDAF {

// In full-resolution sensor pixels unless its user says otherwise.
struct Rect {
  std::int32_t x = 0;
  std::int32_t y = 0;
  std::int32_t w = 0;
  std::int32_t h = 0;

  bool operator==(const Rect&) const = default;
};

struct Vector2 {
  std::int32_t x = 0;
  std::int32_t y = 0;

  bool operator==(const Vector2&) const = default;
};

struct CurvePoint {
  float x = 0;
  float y = 0;
};

// Looks x up on the curve through `count` points, at least two. The curve is level beyond its ends.
inline float EstimateCurve(const CurvePoint* points, std::uint32_t count, float x) {
  std::uint32_t next = 1;
  while (next + 1 < count && !(points[next].x > x)) ++next;
  const CurvePoint &from = points[next - 1], &to = points[next];
  if (from.x == to.x) return from.y;
  const float fraction = (x - from.x) / (to.x - from.x);
  return from.y + (to.y - from.y) * (fraction < 0 ? 0 : fraction > 1 ? 1 : fraction);
}

// Only kTracking and kPending ask the lens to move.
enum class Status : std::uint32_t { kNotAvailable = 0, kNoData = 1, kTracking = 2, kPending = 3, kLocked = 4 };

// The regions on which focus is measured, in thousandths of the read-out area.
struct FocusRegion {
  std::uint8_t type = 0;
  std::int32_t index = 0;
  Rect rects[3];
};

}  // namespace PDAF
