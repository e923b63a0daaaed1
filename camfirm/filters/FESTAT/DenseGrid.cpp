#include "camfirm/filters/FESTAT/DenseGrid.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"

namespace festat {
namespace {

constexpr std::uint32_t kLeastTile = 8;
constexpr int kSnapPasses = 99;
constexpr int kWideningPasses = 100;
constexpr std::uint32_t kLeastTilesPerSubWindow = 3;

constexpr std::uint32_t Snapped(std::uint32_t pixels) { return RoundDown(pixels + 2, 4); }

struct GridAxis {
  GridAxis(std::uint32_t from, std::uint32_t to, std::uint32_t low, std::uint32_t high, std::uint32_t tilesMax,
           std::uint32_t endLimit)
      : start(Snapped(from)), end(Snapped(to)) {
    const auto widenToMultipleOf = [&](std::uint32_t multiple) {
      for (int pass = 0; pass < kSnapPasses && Length() % multiple != 0; ++pass) {
        start = start > low ? start - 1 : low;
        end = end < high ? end + 1 : high;
      }
    };
    widenToMultipleOf(kLeastTile);
    std::uint32_t exactTile = kLeastTile;
    if (Length() / kLeastTile > tilesMax) {
      widenToMultipleOf(tilesMax);
      exactTile = std::max(Length() / tilesMax, kLeastTile);
    }
    start = Snapped(start);
    end = std::max(Snapped(std::min(end, endLimit)), start);
    for (int pass = 0; pass < kSnapPasses && Length() / Snapped(exactTile) > tilesMax; ++pass) ++exactTile;
    tile = Snapped(exactTile);
    count = std::min(Length() / tile, tilesMax);
  }

  std::uint32_t Length() const { return end > start ? end - start : 0; }

  std::uint32_t start;
  std::uint32_t end;
  std::uint32_t tile;
  std::uint32_t count;
};

// Tiles are numbered from 1, and both ends belong to the range.
struct TileRange {
  std::uint32_t Count() const { return first && last >= first ? last - first + 1 : 0; }

  std::uint32_t first = 0;
  std::uint32_t last = 0;
};

// The grid begins at `origin`.
TileRange TilesFit(std::uint32_t from, std::uint32_t to, std::uint32_t origin, std::uint32_t tile, std::uint32_t tiles,
                   std::uint32_t parts) {
  const auto tilesBefore = [&](std::uint32_t position) {
    return std::min(Quotient(std::max(position, origin) - origin, tile), tiles);
  };
  TileRange range = {tilesBefore(from) + 1, tilesBefore(to)};
  for (int pass = 1; pass <= kWideningPasses; ++pass) {
    if (Quotient(range.Count(), parts) >= kLeastTilesPerSubWindow && range.Count() % parts == 0) break;
    if (pass % 2)
      range.last = std::min(range.last + 1, tiles);
    else
      range.first = std::max(range.first - 1, 1u);
  }
  return range;
}

// The last part also takes the whole steps that are left over. All parts are empty if there are too few tiles.
TileRange PartOf(TileRange range, std::uint32_t index, std::uint32_t parts) {
  const std::uint32_t step = Quotient(range.Count(), parts);
  if (!step) return {};
  const std::uint32_t stepsToEnd = index + 1 == parts ? range.Count() / step : index + 1;
  return {range.first + index * step, range.first + stepsToEnd * step - 1};
}

}  // namespace

void DenseGridLayOut(_FE_3A_Stats_Tq11& header, const sBTRegion& region, const sBTRegion& bounds,
                     std::uint32_t bottomLimit) {
  const GridAxis x(region.x0, region.x1, bounds.x0, bounds.x1, kFEStatsDenseColsMax, ~0u);
  const GridAxis y(region.y0, region.y1, bounds.y0, bounds.y1, kFEStatsDenseRowsMax, bottomLimit);
  header.denseX0 = x.start;
  header.denseY0 = y.start;
  header.denseX1 = x.end;
  header.denseY1 = y.end;
  header.denseTileWidth = x.tile;
  header.denseTileHeight = y.tile;
  header.afTileCols = header.denseCols = x.count;
  header.afTileRows = header.denseRows = y.count;
  header.afTileOutSelect = 0;
  header.denseAfOffset = RoundUp(header.endOffset + header.fpnsSize, kFEStatsAlignment);
  header.denseAfSize = header.denseCols * header.denseRows * kFEStatsDenseTileBytes;
}

void DenseRoiMap(_FE_3A_Stats_Tq11& header, std::uint32_t roi, const sBTRegion& region, const sBTRegion& bounds,
                 std::uint32_t across, std::uint32_t down) {
  const TileRange columns = TilesFit(region.x0, region.x1, bounds.x0, header.denseTileWidth, header.denseCols, across);
  const TileRange rows = TilesFit(region.y0, region.y1, bounds.y0, header.denseTileHeight, header.denseRows, down);
  header.roiSubCols[roi] = across;
  header.roiSubRows[roi] = down;
  header.roiStartCol[roi] = columns.first;
  header.roiStartRow[roi] = rows.first;
  header.roiEndCol[roi] = columns.last;
  header.roiEndRow[roi] = rows.last;
  header.roiTileCols[roi] = header.roiTileCols2[roi] = columns.Count();
  header.roiTileRows[roi] = header.roiTileRows2[roi] = rows.Count();
  header.roiSubCount[roi] = std::min(across * down, kFEStatsDenseColsMax);

  for (auto* table : {header.subTopLeftCol, header.subTopRightCol, header.subBottomLeftCol, header.subBottomRightCol,
                      header.subWidth})
    std::ranges::fill(table[roi], 0);
  for (auto* table : {header.subTopLeftRow, header.subTopRightRow, header.subBottomLeftRow, header.subBottomRightRow,
                      header.subHeight})
    std::ranges::fill(table[roi], 0);
  for (std::uint32_t k = 0; k < header.roiSubCount[roi]; ++k) {
    const TileRange x = PartOf(columns, k % across, across), y = PartOf(rows, k / across, down);
    header.subTopLeftCol[roi][k] = header.subBottomLeftCol[roi][k] = x.first;
    header.subTopRightCol[roi][k] = header.subBottomRightCol[roi][k] = x.last;
    header.subTopLeftRow[roi][k] = header.subTopRightRow[roi][k] = y.first;
    header.subBottomLeftRow[roi][k] = header.subBottomRightRow[roi][k] = y.last;
    header.subWidth[roi][k] = x.Count() * header.denseTileWidth;
    header.subHeight[roi][k] = y.Count() * header.denseTileHeight;
  }
}

}  // namespace festat
