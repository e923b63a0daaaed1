#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/misc/Rectangles.h"

namespace algoctl {

// A table of static defects is sorted by row and column. An entry has 13 bits of column and 11 of row, and the entries
// after the marker lie 2048 rows further down.
constexpr std::uint32_t kDefectRowMarker = 0xFF'FFFF;

// Writes the defects that lie in `window` to `out`, relative to the window, and returns the number of entries. `out`
// needs room for as many as `table` has.
std::uint32_t StaticDefectsCrop(std::span<const std::uint32_t> table, const sBTRect& window, std::uint32_t* out);

}  // namespace algoctl
