// The grid of AF tiles, and the regions of interest on it. All coordinates are statistics pixels.

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/stats/DenseGrid.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControlTq11";
constexpr eAFTileOutSelMode kAllOutputs{0};

void TilesProgram(const StatUnit& unit, const Corners& region, const Cells& x, const Cells& y, bool integral) {
  _FE_3A_Stats_Tq11& header = unit.header;
  header.afTileCols = x.count;
  header.afTileRows = y.count;
  header.afTileOutSelect = kAllOutputs;
  header.denseAfOffset = RoundUp(header.endOffset + header.fpnsSize, kFEStatsAlignment);
  header.denseAfSize = x.count * y.count * kFEStatsDenseTileBytes;
  unit.drv.AFTileRegisonSet(region.x0, region.y0, region.x1, region.y1);
  unit.drv.AFTileIntervalSet(y.size, x.size);
  unit.drv.AFTileOutSelectSet(kAllOutputs);
  unit.drv.AFTileIntegralModeSet(kAllOutputs, integral);
}

Cells PlainTiles(std::uint32_t start, std::uint32_t length, std::uint32_t countMax) {
  const std::uint32_t count = std::min(length / kAfTileSizeMin, countMax);
  return {start, count, AlignedDown(Quotient(length, count))};
}

// The cells are numbered row by row, in the arrays of columns as in those of rows.
void CellsDescribe(_FE_3A_Stats_Tq11& header, std::uint32_t roi, const TileSpan& x, const TileSpan& y) {
  for (auto* cols : {header.subTopLeftCol, header.subTopRightCol, header.subBottomLeftCol, header.subBottomRightCol,
                     header.subWidth})
    std::ranges::fill(cols[roi], 0);
  for (auto* rows : {header.subTopLeftRow, header.subTopRightRow, header.subBottomLeftRow, header.subBottomRightRow,
                     header.subHeight})
    std::ranges::fill(rows[roi], 0);

  for (std::uint32_t cell = 0; cell < x.cells * y.cells; ++cell) {
    const TileRange cols = x.Cell(cell % x.cells), rows = y.Cell(cell / x.cells);
    header.subTopLeftCol[roi][cell] = header.subBottomLeftCol[roi][cell] = cols.first;
    header.subTopRightCol[roi][cell] = header.subBottomRightCol[roi][cell] = cols.last;
    header.subTopLeftRow[roi][cell] = header.subTopRightRow[roi][cell] = rows.first;
    header.subBottomLeftRow[roi][cell] = header.subBottomRightRow[roi][cell] = rows.last;
    header.subWidth[roi][cell] = cols.Count() * header.denseTileWidth;
    header.subHeight[roi][cell] = rows.Count() * header.denseTileHeight;
  }
  header.roiSubCols[roi] = x.cells;
  header.roiSubRows[roi] = y.cells;
  header.roiStartCol[roi] = x.first;
  header.roiStartRow[roi] = y.first;
  header.roiEndCol[roi] = x.last;
  header.roiEndRow[roi] = y.last;
  header.roiTileCols[roi] = header.roiTileCols2[roi] = x.Count();
  header.roiTileRows[roi] = header.roiTileRows2[roi] = y.Count();
  header.roiSubCount[roi] = x.cells * y.cells;
}

}  // namespace

void CAlgoControlTq11::ConfigAFTile(const StatUnit& unit, const Corners& region, bool integral) {
  _FE_3A_Stats_Tq11& header = unit.header;
  header.afTileX = AlignedDown(region.x0);
  header.afTileY = AlignedDown(region.y0);
  header.afTileWidth = AlignedUp(region.x1) - header.afTileX;
  header.afTileHeight = AlignedUp(region.y1) - header.afTileY;
  header.reserved532 = 0;
  const Cells x = PlainTiles(header.afTileX, header.afTileWidth, kFEStatsDenseColsMax);
  const Cells y = PlainTiles(header.afTileY, header.afTileHeight, kFEStatsDenseRowsMax);
  TilesProgram(unit, {x.start, y.start, x.End(), y.End()}, x, y, integral);
}

void CAlgoControlTq11::ConfigDenseAFTile(const StatUnit& unit, const Corners& region, std::uint32_t bottomLimit) {
  constexpr bool kIntegral = true;
  const Corners bounds = GetAdjustedPreISPCropInput(unit.stat);
  const DenseAxis x = DenseAxisFit({region.x0, region.x1}, {bounds.x0, bounds.x1}, kFEStatsDenseColsMax);
  const DenseAxis y = DenseAxisFit({region.y0, region.y1}, {bounds.y0, bounds.y1}, kFEStatsDenseRowsMax, bottomLimit);
  _FE_3A_Stats_Tq11& header = unit.header;
  header.denseX0 = x.start;
  header.denseY0 = y.start;
  header.denseX1 = x.end;
  header.denseY1 = y.end;
  header.denseTileWidth = x.size;
  header.denseTileHeight = y.size;
  header.denseCols = x.count;
  header.denseRows = y.count;
  TilesProgram(unit, {x.start, y.start, x.end, y.end}, x, y, kIntegral);
}

void CAlgoControlTq11::MapAFRoi2DenseAFTileGrid(const StatUnit& unit, std::uint32_t roi, const Corners& region,
                                                std::uint32_t columns, std::uint32_t rows) {
  if (roi >= kFEStatsDenseRois || columns * rows > kFEStatsDenseColsMax) return;
  const Corners bounds = GetAdjustedPreISPCropInput(unit.stat);
  const Corners inside = {std::max(region.x0, bounds.x0), std::max(region.y0, bounds.y0),
                          std::min(region.x1, bounds.x1), std::min(region.y1, bounds.y1)};
  if (!HasArea(inside) && LogsWarnings())
    CLogger::Error("WRN: ", kLogSource, __LINE__, "invalid af tile region startX %d startY %d endX %d endY %d",
                   inside.x0, inside.y0, inside.x1, inside.y1);

  const _FE_3A_Stats_Tq11& grid = unit.header;
  CellsDescribe(unit.header, roi,
                TileSpanFit({inside.x0, inside.x1}, {bounds.x0, grid.denseCols, grid.denseTileWidth}, columns),
                TileSpanFit({inside.y0, inside.y1}, {bounds.y0, grid.denseRows, grid.denseTileHeight}, rows));
}

void CAlgoControlTq11::ValidateFloatingWindow(const StatUnit& unit) {
  using Drv = CISPFEStatsDrv;
  const auto validate = [&](std::uint32_t windows, auto isEnabled, auto get, auto set) {
    for (std::uint32_t window = 0; window < windows; ++window) {
      if (!(unit.drv.*isEnabled)(window)) continue;
      sBTRect rect;
      (unit.drv.*get)(window, &rect);
      const sBTRect cut = CutToFrame(unit.stat, rect);
      if (cut != rect) (unit.drv.*set)(window, cut.x, cut.y, cut.x + cut.width, cut.y + cut.height);
    }
  };
  validate(kFEStatsAEAWBWindows, &Drv::IsAWBAEWindowEnable, &Drv::AWBAEWindowGet, &Drv::AWBAEWindowCongfig);
  validate(kFEStatsAFWindows, &Drv::IsAFWindowEnable, &Drv::AFWindowGet, &Drv::AFWindowCongfig);
}
