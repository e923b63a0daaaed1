// The grid of AF tiles, and the regions of interest on it. All coordinates are statistics pixels.

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"
#include "camfirm/filters/FESTAT/DenseGrid.h"

using namespace algoctl;

namespace {

constexpr char kLogSource[] = "filters/AlgoControl/CAlgoControlTq11";
constexpr eAFTileOutSelMode kAllOutputs{0};
constexpr std::uint32_t kAfTileSizeMin = 8;

void TilesProgram(CISPFEStatsDrv& drv, const sBTRegion& region, sRectSize tile, bool integral) {
  drv.AFTileRegisonSet(region.x0, region.y0, region.x1, region.y1);
  drv.AFTileIntervalSet(tile.height, tile.width);
  drv.AFTileOutSelectSet(kAllOutputs);
  drv.AFTileIntegralModeSet(kAllOutputs, integral);
}

// As many tiles as the smallest size allows, up to the maximum, and then as large as fits. A
// length of 100 gives 12 tiles of 8 before alignment, and the last 4 pixels stay outside the grid.
Cells PlainTiles(std::uint32_t start, std::uint32_t length, std::uint32_t countMax) {
  const std::uint32_t count = std::min(length / kAfTileSizeMin, countMax);
  return {start, count, AlignedDown(Quotient(length, count))};
}

}  // namespace

void CAlgoControlTq11::ConfigAFTile(const StatUnit& unit, const sBTRegion& region, bool integral) {
  _FE_3A_Stats_Tq11& header = unit.header;
  // The region grows to aligned edges, its start downwards and its end upwards. The widths are
  // measured from the aligned start, so the start has to be stored first.
  header.afTileX = AlignedDown(region.x0);
  header.afTileY = AlignedDown(region.y0);
  header.afTileWidth = AlignedUp(region.x1) - header.afTileX;
  header.afTileHeight = AlignedUp(region.y1) - header.afTileY;
  header.reserved532 = 0;
  const Cells x = PlainTiles(header.afTileX, header.afTileWidth, kFEStatsDenseColsMax);
  const Cells y = PlainTiles(header.afTileY, header.afTileHeight, kFEStatsDenseRowsMax);
  header.afTileCols = x.count;
  header.afTileRows = y.count;
  header.afTileOutSelect = kAllOutputs;
  // The tiles' data follow what the header already describes, so endOffset and fpnsSize must be
  // final before this call.
  header.denseAfOffset = RoundUp(header.endOffset + header.fpnsSize, kFEStatsAlignment);
  header.denseAfSize = x.count * y.count * kFEStatsDenseTileBytes;
  // The hardware gets the part covered by whole tiles, which can be smaller than the width and
  // height in the header.
  TilesProgram(unit.drv, {x.start, y.start, x.End(), y.End()}, {x.size, y.size}, integral);
}

void CAlgoControlTq11::ConfigDenseAFTile(const StatUnit& unit, const sBTRegion& region, std::uint32_t bottomLimit) {
  constexpr bool kIntegral = true;
  _FE_3A_Stats_Tq11& header = unit.header;
  // The layout is written into the header first, and the driver is then programmed from those
  // fields. Hardware and header therefore describe the same grid.
  festat::DenseGridLayOut(header, region, GetAdjustedPreISPCropInput(unit.stat), bottomLimit);
  TilesProgram(unit.drv, {header.denseX0, header.denseY0, header.denseX1, header.denseY1},
               {header.denseTileWidth, header.denseTileHeight}, kIntegral);
}

void CAlgoControlTq11::MapAFRoi2DenseAFTileGrid(const StatUnit& unit, std::uint32_t roi, const sBTRegion& region,
                                                std::uint32_t columns, std::uint32_t rows) {
  // An index beyond the last region, or more cells than the limit, leaves the header untouched.
  if (roi >= kFEStatsDenseRois || columns * rows > kFEStatsDenseColsMax) return;
  const sBTRegion bounds = GetAdjustedPreISPCropInput(unit.stat);
  const sBTRegion inside = {std::max(region.x0, bounds.x0), std::max(region.y0, bounds.y0),
                            std::min(region.x1, bounds.x1), std::min(region.y1, bounds.y1)};
  if (!HasArea(inside) && LogsWarnings())
    CLogger::Error("WRN: ", kLogSource, __LINE__, "invalid af tile region startX %d startY %d endX %d endY %d",
                   inside.x0, inside.y0, inside.x1, inside.y1);
  festat::DenseRoiMap(unit.header, roi, inside, bounds, columns, rows);
}

void CAlgoControlTq11::ValidateFloatingWindow(const StatUnit& unit) {
  using Drv = CISPFEStatsDrv;
  // The two kinds of window differ only in their driver methods, which are passed as member
  // pointers so that one loop serves both.
  const auto validate = [&](std::uint32_t windows, auto isEnabled, auto get, auto set) {
    for (std::uint32_t window = 0; window < windows; ++window) {
      if (!(unit.drv.*isEnabled)(window)) continue;
      sBTRect rect;
      (unit.drv.*get)(window, &rect);
      // The windows are read back from the driver, so they have to be programmed before this runs.
      // A window that already fits is not written again. Reading gives a position and a size, but
      // writing takes two corners, hence the sums.
      const sBTRect cut = CutToFrame(unit.stat, rect);
      if (cut != rect) (unit.drv.*set)(window, cut.x, cut.y, cut.x + cut.width, cut.y + cut.height);
    }
  };
  validate(kFEStatsAEAWBWindows, &Drv::IsAWBAEWindowEnable, &Drv::AWBAEWindowGet, &Drv::AWBAEWindowCongfig);
  validate(kFEStatsAFWindows, &Drv::IsAFWindowEnable, &Drv::AFWindowGet, &Drv::AFWindowCongfig);
}
