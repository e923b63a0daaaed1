#include "camfirm/filters/FESTAT/DenseGrid.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"

namespace festat {
namespace {

constexpr int kLeastTile = 8;
constexpr int kSnapPasses = 99;
constexpr int kWideningPasses = 100;
constexpr int kLeastTilesPerSubWindow = 3;

int Snapped(float value) { return 4 * static_cast<int>((value + 2) / 4); }

struct GridAxis {
  GridAxis(int from, int to, int low, int high, int tilesMax) : start(Snapped(from)), end(Snapped(to)), most(tilesMax) {
    const auto widen = [&] {
      start = start <= low ? low : start - 1;
      end = end >= high ? high : end + 1;
    };
    for (int pass = 0; pass < kSnapPasses && Length() % kLeastTile != 0; ++pass) widen();
    if (Length() / kLeastTile <= most) return;
    for (int pass = 0; pass < kSnapPasses && Length() % most != 0; ++pass) widen();
    exactTile = std::max<float>(static_cast<float>(Length()) / most, kLeastTile);
  }

  void Snap() {
    start = Snapped(start);
    end = Snapped(end);
    for (int pass = 0; pass < kSnapPasses && Count() > most; ++pass) exactTile += 1;
  }
  int Length() const { return std::max(end - start, 0); }
  int Tile() const { return Snapped(exactTile); }
  int Count() const { return Length() / Tile(); }

  int start;
  int end;
  int most;
  float exactTile = kLeastTile;
};

// Tiles are numbered from 1.
struct TileRange {
  TileRange(int from, int to, int tile, int tiles, int subWindows)
      : first(Clamp(Quotient(from, tile) + 1, 1, std::max(tiles, 1))),
        last(std::min(Quotient(to, tile), tiles)),
        parts(subWindows) {
    for (int pass = 1; pass <= kWideningPasses && !DividesWell(); ++pass) {
      if (pass % 2)
        last = std::min(last + 1, tiles);
      else
        first = std::max(first - 1, 1);
    }
  }

  int Count() const { return std::max(last - first + 1, 0); }
  int Each() const { return Quotient(Count(), parts); }
  bool DividesWell() const { return Remainder(Count(), parts) == 0 && Each() >= kLeastTilesPerSubWindow; }
  int Start(int part) const { return first + part * Each(); }
  int End(int part) const { return std::max(Start(part + 1) - 1, Start(part)); }

  int first;
  int last;
  int parts;
};

}  // namespace

void DenseGridLayOut(_FE_3A_Stats_Tq11& header, const sBTRegion& region, const sBTRegion& bounds,
                     std::uint32_t bottomLimit) {
  GridAxis x(region.x0, region.x1, bounds.x0, bounds.x1, kFEStatsDenseColsMax);
  GridAxis y(region.y0, region.y1, bounds.y0, bounds.y1, kFEStatsDenseRowsMax);
  y.end = std::min<int>(y.end, bottomLimit);
  x.Snap();
  y.Snap();

  header.denseX0 = x.start;
  header.denseY0 = y.start;
  header.denseX1 = x.end;
  header.denseY1 = y.end;
  header.denseTileWidth = x.Tile();
  header.denseTileHeight = y.Tile();
  header.afTileCols = header.denseCols = x.Count();
  header.afTileRows = header.denseRows = y.Count();
  header.afTileOutSelect = 0;
  header.denseAfOffset = RoundUp(header.endOffset, kFEStatsAlignment);
  header.denseAfSize = header.denseCols * header.denseRows * kFEStatsDenseTileBytes;
}

void DenseRoiMap(_FE_3A_Stats_Tq11& header, std::uint32_t roi, const sBTRegion& region, const sBTRegion& bounds,
                 std::uint32_t across, std::uint32_t down) {
  const TileRange columns(region.x0 - bounds.x0, region.x1 - bounds.x0, header.denseTileWidth, header.denseCols,
                          across);
  const TileRange rows(region.y0 - bounds.y0, region.y1 - bounds.y0, header.denseTileHeight, header.denseRows, down);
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
    const int left = columns.Start(k % across), right = columns.End(k % across);
    const int top = rows.Start(k / across), bottom = rows.End(k / across);
    header.subTopLeftCol[roi][k] = header.subBottomLeftCol[roi][k] = left;
    header.subTopRightCol[roi][k] = header.subBottomRightCol[roi][k] = right;
    header.subTopLeftRow[roi][k] = header.subTopRightRow[roi][k] = top;
    header.subBottomLeftRow[roi][k] = header.subBottomRightRow[roi][k] = bottom;
    header.subWidth[roi][k] = (right - left + 1) * header.denseTileWidth;
    header.subHeight[roi][k] = (bottom - top + 1) * header.denseTileHeight;
  }
}

}  // namespace festat
