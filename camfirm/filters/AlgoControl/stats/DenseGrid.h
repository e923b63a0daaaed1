#pragma once

#include "camfirm/filters/AlgoControl/stats/DecimatedAxis.h"

// The dense grid of AF tiles, one direction at a time, in statistics pixels.
namespace algoctl {

constexpr std::uint32_t kAfTileSizeMin = 8;

// The tiles need not reach `end`.
struct DenseAxis : Cells {
  std::uint32_t end = 0;
};

// Covers `region` with at most `countMax` tiles. The region first grows, a pixel on each side at a time and within
// `bounds`, until the tiles divide it. Then it is cut at `endLimit`, and its ends and the tile size are rounded to
// multiples of 4. If that makes too many tiles, they are enlarged.
DenseAxis DenseAxisFit(Extent region, Extent bounds, std::uint32_t countMax, std::uint32_t endLimit = ~0u);

// Tiles are numbered from 1, and both ends belong to the range.
struct TileRange {
  std::uint32_t Count() const { return first && last >= first ? last - first + 1 : 0; }

  std::uint32_t first = 0;
  std::uint32_t last = 0;
};

// The tiles of a region of interest, divided into cells.
struct TileSpan : TileRange {
  // The last cell also takes the whole steps that are left over. All cells are empty if there are too few tiles.
  TileRange Cell(std::uint32_t index) const;

  std::uint32_t cells = 0;
};

// Starts with the tiles under `region`, and adds tiles at the end and at the start in turn until each cell has the
// same number of them, at least three. It stops at the edges of the grid.
TileSpan TileSpanFit(Extent region, Cells grid, std::uint32_t cells);

}  // namespace algoctl
