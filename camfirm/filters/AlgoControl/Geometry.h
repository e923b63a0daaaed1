#pragma once

#include <algorithm>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/filters/AlgoControl/params/Topic.h"

namespace algoctl {

// Moves `a` into `b` and cuts it at b's right and bottom edges. A rectangle that starts left of or above `b` is moved,
// not shortened. Origins are compared as signed numbers.
constexpr sBTRect FindCommonRect(const sBTRect& a, const sBTRect& b) {
  const auto fit = [](std::uint32_t& start, std::uint32_t& length, std::uint32_t limitStart,
                      std::uint32_t limitLength) {
    start = std::max<std::int32_t>(start, limitStart);
    const std::uint32_t end = limitStart + limitLength;
    if (end < start + length) length = end > start ? end - start : 0;
  };
  sBTRect common = a;
  fit(common.x, common.width, b.x, b.width);
  fit(common.y, common.height, b.y, b.height);
  return common;
}

constexpr sBTRegion CornersOf(const sBTRect& rect) {
  return {rect.x, rect.y, rect.x + rect.width, rect.y + rect.height};
}

}  // namespace algoctl
