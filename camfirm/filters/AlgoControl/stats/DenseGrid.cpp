/*
 * Fits tiles to a wanted region along one axis, and shares them out among the cells of a region of
 * interest. DenseAxisFit chooses the start, number and size of the tiles. TileSpanFit turns a
 * region on such a grid into a span of tile numbers, which TileSpan::Cell then splits.
 */
#include "camfirm/filters/AlgoControl/stats/DenseGrid.h"

#include "camfirm/filters/AlgoControl/stats/WindowGeometry.h"

namespace algoctl {
namespace {

constexpr int kGridStepsMax = 99;
constexpr int kSpanStepsMax = 100;
constexpr std::uint32_t kTilesPerCellMin = 3;

constexpr std::uint32_t AlignedNearest(std::uint32_t pixels) { return AlignedDown(pixels + kStatPixelMultiple / 2); }

// Both ends move by one pixel a step: a length of 100 reaches a multiple of 8 after two steps. At
// the bounds, or after the last step, the length may still not be a multiple.
void Widen(Extent& extent, Extent bounds, std::uint32_t multiple) {
  for (int step = 0; step < kGridStepsMax && extent.Length() % multiple; ++step) {
    extent.start = extent.start > bounds.start ? extent.start - 1 : bounds.start;
    extent.end = extent.end < bounds.end ? extent.end + 1 : bounds.end;
  }
}

}  // namespace

DenseAxis DenseAxisFit(Extent region, Extent bounds, std::uint32_t countMax, std::uint32_t endLimit) {
  Extent extent = {AlignedNearest(region.start), AlignedNearest(region.end)};
  Widen(extent, bounds, kAfTileSizeMin);
  std::uint32_t size = kAfTileSizeMin;
  if (extent.Length() / kAfTileSizeMin > countMax) {
    Widen(extent, bounds, countMax);
    size = extent.Length() / countMax;
  }

  extent.start = AlignedNearest(extent.start);
  extent.end = std::max(AlignedNearest(std::min(extent.end, endLimit)), extent.start);
  const auto count = [&] { return Quotient(extent.Length(), AlignedNearest(size)); };
  // Rounding the size to the nearest multiple can make it smaller and the count too large, so the
  // size grows until the count fits.
  for (int step = 0; step < kGridStepsMax && count() > countMax; ++step) ++size;
  return {{extent.start, std::min(count(), countMax), AlignedNearest(size)}, extent.end};
}

TileRange TileSpan::Cell(std::uint32_t index) const {
  const std::uint32_t step = Quotient(Count(), cells);
  if (!step) return {};
  // The last cell also takes whole steps left over: 5 tiles in 4 cells give 1, 2, 3 and 4 to 5.
  const std::uint32_t stepsToEnd = index + 1 == cells ? Count() / step : index + 1;
  return {first + index * step, first + stepsToEnd * step - 1};
}

TileSpan TileSpanFit(Extent region, Cells grid, std::uint32_t cells) {
  const auto tilesBefore = [&](std::uint32_t position) {
    return std::min(Quotient(std::max(position, grid.start) - grid.start, grid.size), grid.count);
  };
  // Tile numbers start at 1 and include the last: with tiles of 8 from 0, pixels 16 to 40 are
  // tiles 3 to 5. For two cells the loop widens that to 2 to 7.
  TileSpan span = {{tilesBefore(region.start) + 1, tilesBefore(region.end)}, cells};
  for (int step = 1; step <= kSpanStepsMax; ++step) {
    if (Quotient(span.Count(), cells) >= kTilesPerCellMin && span.Count() % cells == 0) break;
    if (step % 2)
      span.last = std::min(span.last + 1, grid.count);
    else
      span.first = std::max(span.first - 1, 1u);
  }
  return span;
}

}  // namespace algoctl
