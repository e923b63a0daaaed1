/*
 * Does integer arithmetic on rectangles whose right and bottom edges are exclusive, so that two
 * which merely touch don't intersect. A width or height below 1 makes a rectangle empty.
 */
#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/bases/PDAFTypes.h"

namespace PDAF {

constexpr int Right(const Rect& rect) { return rect.x + rect.w; }
constexpr int Bottom(const Rect& rect) { return rect.y + rect.h; }
constexpr bool IsEmpty(const Rect& rect) { return rect.w < 1 || rect.h < 1; }
// The product is taken in 64 bits, and the check keeps two negative sides from giving a positive
// area.
constexpr std::int64_t Area(const Rect& rect) { return IsEmpty(rect) ? 0 : std::int64_t{rect.w} * rect.h; }

// An empty result keeps its origin, and has neither width nor height.
constexpr Rect RectFromEdges(int left, int top, int right, int bottom) {
  return right > left && bottom > top ? Rect{left, top, right - left, bottom - top} : Rect{left, top, 0, 0};
}

constexpr Rect Intersection(const Rect& a, const Rect& b) {
  return RectFromEdges(std::max(a.x, b.x), std::max(a.y, b.y), std::min(Right(a), Right(b)),
                       std::min(Bottom(a), Bottom(b)));
}

// An empty rectangle adds nothing.
constexpr Rect BoundingBox(const Rect& a, const Rect& b) {
  // Without these checks the origin of an empty rectangle would stretch the box.
  if (IsEmpty(a)) return IsEmpty(b) ? Rect{} : b;
  if (IsEmpty(b)) return a;
  return RectFromEdges(std::min(a.x, b.x), std::min(a.y, b.y), std::max(Right(a), Right(b)),
                       std::max(Bottom(a), Bottom(b)));
}

// Changes the size about the centre.
constexpr Rect Resized(const Rect& rect, int w, int h) {
  // With x = 10 and a width of 100, a new width of 40 gives x = 10 + 50 - 20 = 40.
  return {rect.x + rect.w / 2 - w / 2, rect.y + rect.h / 2 - h / 2, w, h};
}

// A negative margin shrinks the rectangle.
constexpr Rect Grown(const Rect& rect, Vector2 margin) {
  return {rect.x - margin.x, rect.y - margin.y, rect.w + 2 * margin.x, rect.h + 2 * margin.y};
}

constexpr bool Contains(const Rect& outer, const Rect& inner) {
  return inner.x >= outer.x && inner.y >= outer.y && Right(inner) <= Right(outer) && Bottom(inner) <= Bottom(outer);
}

}  // namespace PDAF
