#include "camfirm/filters/AlgoControl/stats/StatUnit.h"

namespace algoctl {

void StatUnit::RegionProgram(std::uint32_t component, const sBTRegion& region) const {
  const auto [x0, y0, x1, y1] = region;
  switch (component) {
    case CFESTAT_COMPONENT_BLC:
      return Blc().RegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_IBLC:
      Iblc().RegionSet(x0, y0, x1, y1);
      return AfIblc().RegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_LUMA_SUMS:
      header.rowSumSize = y1 - y0;
      header.colSumSize = x1 - x0;
      return drv.LumaRowSumRegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_LSC:
      return Lsc().RegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_FPNS:
      header.fpnsRegion = sFEStatsSize::Of(x1 - x0, y1 - y0);
      return drv.FPNSRegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_COLOR_HIST:
      return drv.ColorHistogramRegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_HIST0:
      return drv.HistogramRegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_HIST0B:
      return drv.Histogram0BRegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_HIST1:
      return drv.Histogram1RegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_TILES:
      return drv.TileRegisonSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_THUMBNAIL:
      return drv.ThumbnailRegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_LOCAL_HIST:
      return drv.LocalHistRegionSet(x0, y0, x1, y1);
    case CFESTAT_COMPONENT_SDEC:
      return drv.SDECRegionSet(x0, y0, x1, y1);
  }
}

void StatUnit::ThumbnailProgram(Extent horizontal, Extent vertical) const {
  constexpr std::uint32_t kStepMinX = 16, kStepMinY = 2;
  const sBTRect& rect = stat.componentRegion[CFESTAT_COMPONENT_THUMBNAIL];
  const Cells x = X().Thumbnail(horizontal, Quotient(rect.width, stat.thumbnailDsH), kStepMinX);
  const Cells y = Y().Thumbnail(vertical, Quotient(rect.height, stat.thumbnailDsV), kStepMinY);
  drv.ThumbnailRegionSet(x.start, y.start, std::min(x.End(), X().Limit()), std::min(y.End(), Y().Limit()));
  drv.ThumbnailDownsampleFactorSet(x.size, y.size);
  header.thumbnailX = x.start;
  header.thumbnailY = y.start;
  header.thumbnailStepX = x.size;
  header.thumbnailStepY = y.size;
  header.thumbnailRegion = sFEStatsSize::Of(x.Length(), y.Length());
}

void StatUnit::ShadingGridProgram() const {
  const StatLscGrid& grid = stat.lscGridCopy;
  const DecimatedAxis x = X(), y = Y();
  Lsc().GridIntervalSet(x.GridStep(grid.intervalH), y.GridStep(grid.intervalV));
  Lsc().GridOffsetSet(x.GridOffset(grid.offsetX, grid.intervalH), y.GridOffset(grid.offsetY, grid.intervalV));
  Lsc().GridSpacingSet(grid.spacingX >> x.shift, grid.spacingY >> y.shift);
}

void StatUnit::FixedPatternProgram() const {
  sCFEStatFPNSConfig config = stat.fpnsConfig;
  for (std::uint32_t& x : config.x) x >>= stat.hShift;
  for (std::uint32_t& y : config.y) y >>= stat.vShift;
  drv.FPNSConfigSet(&config);
}

void InputDescribe(StatInstance& stat) {
  _FE_3A_Stats_Tq11& header = stat.statHeader;
  header.decimationShiftX = stat.hShift;
  header.decimationShiftY = stat.vShift;
  header.statsInputWidth = stat.cropScaleWindow.width >> stat.hShift;
  header.statsInputHeight = stat.cropScaleWindow.height >> stat.vShift;
  header.scaleX = header.scaleY = kUnityQ16;
}

}  // namespace algoctl
