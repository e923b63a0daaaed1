// The windows and regions of the statistics are asked for at full resolution. They are programmed anew whenever the
// crop or the decimation in front of the block changes.

#include "camfirm/IspEngine/driver/CISPFEStatsDrv.h"
#include "camfirm/IspEngine/driver/CISPGOCDrv.h"
#include "camfirm/IspEngine/driver/CISPLSCDrv.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/stats/DecimatedAxis.h"
#include "camfirm/service/CTuningParamService.h"

using namespace algoctl;

namespace {

constexpr std::uint16_t kFixedAwbWindows[] = {0, 1, 4, 5, 6, 7};  // the other two follow faces

bool HasArea(const sBTRect& rect) { return rect.width && rect.height; }

// Programs the parts of one instance, and describes them in its header.
class DecimatedInstance {
 public:
  DecimatedInstance(sAlgoControlChDescr& ch, std::uint8_t instance)
      : drivers_(ch.drv),
        instance_(instance),
        drv_(*drivers_.feStatsDrv[instance]),
        stat_(ch.stat[instance]),
        header_(stat_.statHeader),
        x_(DecimatedAxis::Horizontal(stat_)),
        y_(DecimatedAxis::Vertical(stat_)) {}

  Corners Map(const sBTRect& rect) const {
    const Extent x = x_.Map(rect.x, rect.width), y = y_.Map(rect.y, rect.height);
    return {x.start, y.start, x.end, y.end};
  }

  // For every component but the two kinds of tiles.
  void RegionProgram(std::uint32_t component, const sBTRect& rect) {
    const auto [x0, y0, x1, y1] = Map(rect);
    switch (component) {
      case CFESTAT_COMPONENT_BLC:
        return drivers_.feStatBlcDrv[instance_]->RegionSet(x0, y0, x1, y1);
      case CFESTAT_COMPONENT_IBLC:
        drivers_.feStatIblcDrv[instance_]->RegionSet(x0, y0, x1, y1);
        return drivers_.feStatAfIblcDrv[instance_]->RegionSet(x0, y0, x1, y1);
      case CFESTAT_COMPONENT_COLOR_HIST:
        return drv_.ColorHistogramRegionSet(x0, y0, x1, y1);
      case CFESTAT_COMPONENT_LUMA_SUMS:
        header_.rowSumSize = y1 - y0;
        header_.colSumSize = x1 - x0;
        return drv_.LumaRowSumRegionSet(x0, y0, x1, y1);
      case CFESTAT_COMPONENT_HIST0:
        return drv_.HistogramRegionSet(x0, y0, x1, y1);
      case CFESTAT_COMPONENT_HIST1:
        return drv_.Histogram1RegionSet(x0, y0, x1, y1);
      case CFESTAT_COMPONENT_LSC:
        return drivers_.feStatLscDrv[instance_]->RegionSet(x0, y0, x1, y1);
      case CFESTAT_COMPONENT_THUMBNAIL:
        return ThumbnailProgram(rect);
      case CFESTAT_COMPONENT_LOCAL_HIST:
        return LocalHistogramProgram(rect);
      case CFESTAT_COMPONENT_FPNS:
        header_.fpnsRegion = sFEStatsSize::Of(x1 - x0, y1 - y0);
        return drv_.FPNSRegionSet(x0, y0, x1, y1);
      case CFESTAT_COMPONENT_HIST0B:
        return drv_.Histogram0BRegionSet(x0, y0, x1, y1);
    }
  }

  // Returns false if the tiles have no size.
  bool TilesProgram(const sBTRect& rect) {
    constexpr std::uint32_t kTileMultiple = 4;
    if (!stat_.tileIntervalH || !stat_.tileIntervalV) return false;
    const Cells x = x_.Divide(rect.x, rect.width, stat_.tileIntervalH, kTileMultiple);
    const Cells y = y_.Divide(rect.y, rect.height, stat_.tileIntervalV, kTileMultiple);
    drv_.TileRegisonSet(x.start, y.start, x.End(), y.End());
    drv_.TileIntervalSet(y.size, x.size);
    return true;
  }

  void ShadingGridProgram() {
    const StatLscGrid& grid = stat_.lscGridCopy;
    if (!grid.intervalH || !grid.intervalV) return;
    CISPLSCDrv& shading = *drivers_.feStatLscDrv[instance_];
    shading.GridIntervalSet(x_.GridStep(grid.intervalH), y_.GridStep(grid.intervalV));
    shading.GridOffsetSet(x_.GridOffset(grid.offsetX, grid.intervalH), y_.GridOffset(grid.offsetY, grid.intervalV));
    shading.GridSpacingSet(grid.spacingX >> x_.shift, grid.spacingY >> y_.shift);
  }

  void FixedPatternProgram() {
    sCFEStatFPNSConfig config = stat_.fpnsConfig;
    for (std::uint32_t& x : config.x) x >>= x_.shift;
    for (std::uint32_t& y : config.y) y >>= y_.shift;
    drv_.FPNSConfigSet(&config);
  }

 private:
  void ThumbnailProgram(const sBTRect& rect) {
    constexpr std::uint32_t kStepMinX = 16, kStepMinY = 2;
    if (!stat_.thumbnailDsH || !stat_.thumbnailDsV) return;
    const Cells x = x_.Thumbnail(rect.x, rect.width, stat_.thumbnailDsH, kStepMinX);
    const Cells y = y_.Thumbnail(rect.y, rect.height, stat_.thumbnailDsV, kStepMinY);
    drv_.ThumbnailRegionSet(x.start, y.start, std::min(x.End(), x_.Limit()), std::min(y.End(), y_.Limit()));
    drv_.ThumbnailDownsampleFactorSet(x.size, y.size);
    header_.thumbnailX = x.start;
    header_.thumbnailY = y.start;
    header_.thumbnailStepX = x.size;
    header_.thumbnailStepY = y.size;
    header_.thumbnailRegion = sFEStatsSize::Of(x.Length(), y.Length());
  }

  void LocalHistogramProgram(const sBTRect& rect) {
    if (!stat_.localHistBlockW || !stat_.localHistBlockH) return;
    const Cells x = x_.Divide(rect.x, rect.width, stat_.localHistBlockW, 1);
    const Cells y = y_.Divide(rect.y, rect.height, stat_.localHistBlockH, 1);
    drv_.LocalHistRegionSet(x.start, y.start, x.End(), y.End());
    drv_.LocalHistogramBlockSizeSet(x.size, y.size);
    header_.localHistRegion = sFEStatsSize::Of(x.Length(), y.Length());
    header_.localHistBlockWidth = x.size;
    header_.localHistBlockHeight = y.size;
  }

  const Drivers& drivers_;
  const std::uint8_t instance_;
  CISPFEStatsDrv& drv_;
  StatInstance& stat_;
  _FE_3A_Stats_Tq11& header_;
  const DecimatedAxis x_, y_;
};

}  // namespace

void CAlgoControlTq11::StatDecimationProcess(Channel& ch, std::uint8_t instance, const sMetaData& meta) {
  StatInstance& stat = ch.stat[instance];
  const CTuningParamService* tunings = CTuningParamService::instance;
  if (CSensorTuningParam* tuning = tunings ? tunings->TuningParamsByID(meta.sensorId) : nullptr) {
    std::uint8_t horizontal = 0, vertical = 0;
    tuning->StatDecimationGet(meta.configIndex, meta.frameRate, &horizontal, &vertical, true);
    stat.decimationChanged |= std::exchange(stat.decimationH, horizontal) != horizontal;
    stat.decimationChanged |= std::exchange(stat.decimationV, vertical) != vertical;
  }

  const sBTRect input = {meta.inputRect.x + meta.activeRect.x, meta.inputRect.y + meta.activeRect.y,
                         meta.inputRect.width, meta.inputRect.height};
  if (!stat.decimationChanged && input == sBTRect{stat.cropOffsetX, stat.cropOffsetY, stat.cropWidth, stat.cropHeight})
    return;
  stat.cropOffsetX = input.x;
  stat.cropOffsetY = input.y;
  stat.cropWidth = input.width;
  stat.cropHeight = input.height;
  DecimationAndCropUpdate(ch, instance);
  stat.decimationChanged = false;
}

void CAlgoControlTq11::DecimationAndCropUpdate(Channel& ch, std::uint8_t instance) {
  StatInstance& stat = ch.stat[instance];
  _FE_3A_Stats_Tq11& header = stat.statHeader;
  header.decimationShiftX = stat.hShift = stat.decimationH;
  header.decimationShiftY = stat.vShift = stat.decimationV;
  header.statsInputWidth = stat.cropScaleWindow.width >> stat.hShift;
  header.statsInputHeight = stat.cropScaleWindow.height >> stat.vShift;
  header.scaleX = header.scaleY = kUnityQ16;

  CISPFEStatsDrv* drv = ch.drv.feStatsDrv[instance];
  if (!drv) return;
  drv->DecimationConfig(stat.hShift, stat.vShift);
  for (std::uint16_t window : kFixedAwbWindows)
    if (HasArea(stat.aeAwbWindow[window])) ConfigAWBWindow(ch, instance, window, stat.aeAwbWindow[window]);
  for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window)
    if (HasArea(stat.afWindow[window])) ConfigAFWindow(ch, instance, window, stat.afWindow[window]);

  DecimatedInstance decimated(ch, instance);
  for (std::uint32_t component = CFESTAT_COMPONENT_BLC; component < kFEStatComponents; ++component) {
    const sBTRect& rect = stat.componentRegion[component];
    if (!HasArea(rect)) continue;
    if (component == CFESTAT_COMPONENT_AF_TILES)
      DenseGridUpdate(ch, instance, decimated.Map(rect));
    else if (component != CFESTAT_COMPONENT_TILES)
      decimated.RegionProgram(component, rect);
    else if (decimated.TilesProgram(rect))
      StatHdrTileOffsetUpdate(ch, instance);
  }
  decimated.ShadingGridProgram();
  decimated.FixedPatternProgram();
  StatHdrBufferFill(ch, instance);
  drv->SDECRegionSet(0, 0, stat.cropWidth, stat.cropHeight);
}

// The first region of interest is the centre half of the grid, and the only one until focus asks for others.
void CAlgoControlTq11::DenseGridUpdate(Channel& ch, std::uint8_t instance, Corners region) {
  constexpr std::uint32_t kCentreColumns = 5, kCentreRows = 3;
  if (ch.channel > kTeleChannel) return;
  const std::uint32_t width = region.x1 - region.x0, height = region.y1 - region.y0;
  const Corners centre = {region.x0 + width / 4, region.y0 + height / 4, region.x0 + 3 * width / 4,
                          region.y0 + 3 * height / 4};
  ConfigDenseAFTile(ch, instance, region);
  MapAFRoi2DenseAFTileGrid(ch, instance, 0, centre, kCentreColumns, kCentreRows);
  auto& valid = ch.stat[instance].statHeader.denseRoiValid;
  std::ranges::fill(valid, 0);
  valid[0] = 1;
}
