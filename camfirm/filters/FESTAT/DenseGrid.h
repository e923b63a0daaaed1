#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/FE/FEStats.h"

// The dense grid of focus tiles, as the statistics header describes it. Everything is in statistics pixels, and
// `bounds` is the region within which the grid may lie.
namespace festat {

// Covers `region`, down to `bottomLimit`, with at most 64 x 128 tiles of at least 8 x 8 pixels. The region grows a
// pixel on each side until it divides evenly; then edges and tile sizes snap to multiples of 4, and tiles grow until
// there are few enough.
void DenseGridLayOut(_FE_3A_Stats_Tq11& header, const sBTRegion& region, const sBTRegion& bounds,
                     std::uint32_t bottomLimit);

// Divides a region of interest into sub-windows of whole tiles. Its range of tiles grows on alternate sides until each
// sub-window has the same number, and at least three, in each direction.
void DenseRoiMap(_FE_3A_Stats_Tq11& header, std::uint32_t roi, const sBTRegion& region, const sBTRegion& bounds,
                 std::uint32_t across, std::uint32_t down);

}  // namespace festat
