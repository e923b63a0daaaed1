// The windows and regions of the statistics are asked for at full resolution. They are programmed anew whenever the
// crop or the decimation in front of the block changes.

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/stats/StatUnit.h"
#include "camfirm/service/CTuningParamService.h"

using namespace algoctl;

namespace {

constexpr std::uint16_t kFixedAwbWindows[] = {0, 1, 4, 5, 6, 7};  // the other two follow faces

// Returns false if the tiles have no size.
bool TilesProgram(const StatUnit& unit, const sBTRect& rect) {
  const StatInstance& stat = unit.stat;
  if (!stat.tileIntervalH || !stat.tileIntervalV) return false;
  const Cells x = unit.X().Divide(rect.x, rect.width, stat.tileIntervalH, kStatPixelMultiple);
  const Cells y = unit.Y().Divide(rect.y, rect.height, stat.tileIntervalV, kStatPixelMultiple);
  unit.drv.TileRegisonSet(x.start, y.start, x.End(), y.End());
  unit.drv.TileIntervalSet(y.size, x.size);
  return true;
}

void LocalHistogramProgram(const StatUnit& unit, const sBTRect& rect) {
  const StatInstance& stat = unit.stat;
  if (!stat.localHistBlockW || !stat.localHistBlockH) return;
  const Cells x = unit.X().Divide(rect.x, rect.width, stat.localHistBlockW, 1);
  const Cells y = unit.Y().Divide(rect.y, rect.height, stat.localHistBlockH, 1);
  unit.drv.LocalHistRegionSet(x.start, y.start, x.End(), y.End());
  unit.drv.LocalHistogramBlockSizeSet(x.size, y.size);
  unit.header.localHistRegion = sFEStatsSize::Of(x.Length(), y.Length());
  unit.header.localHistBlockWidth = x.size;
  unit.header.localHistBlockHeight = y.size;
}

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
  stat.hShift = stat.decimationH;
  stat.vShift = stat.decimationV;
  InputDescribe(stat);
  if (!StatUnit::Exists(ch, instance)) return;

  const StatUnit unit(ch, instance);
  unit.drv.DecimationConfig(stat.hShift, stat.vShift);
  for (std::uint16_t window : kFixedAwbWindows)
    if (HasArea(stat.aeAwbWindow[window])) ConfigAWBWindow(unit, window, stat.aeAwbWindow[window]);
  for (std::uint16_t window = 0; window < kFEStatsAFWindows; ++window)
    if (HasArea(stat.afWindow[window])) ConfigAFWindow(unit, window, stat.afWindow[window]);

  for (std::uint32_t component = CFESTAT_COMPONENT_BLC; component < kFEStatComponents; ++component) {
    const sBTRect& rect = stat.componentRegion[component];
    if (!HasArea(rect)) continue;
    const Extent x = unit.X().Map(rect.x, rect.width), y = unit.Y().Map(rect.y, rect.height);
    switch (component) {
      case CFESTAT_COMPONENT_TILES:
        if (TilesProgram(unit, rect)) StatHdrTileOffsetUpdate(ch, instance);
        break;
      case CFESTAT_COMPONENT_THUMBNAIL:
        if (stat.thumbnailDsH && stat.thumbnailDsV) unit.ThumbnailProgram(x, y);
        break;
      case CFESTAT_COMPONENT_LOCAL_HIST:
        LocalHistogramProgram(unit, rect);
        break;
      case CFESTAT_COMPONENT_AF_TILES:
        DenseGridUpdate(unit, {x.start, y.start, x.end, y.end});
        break;
      default:
        unit.RegionProgram(component, {x.start, y.start, x.end, y.end});
    }
  }
  if (stat.lscGridCopy.intervalH && stat.lscGridCopy.intervalV) unit.ShadingGridProgram();
  unit.FixedPatternProgram();
  StatHdrBufferFill(ch, instance);
  unit.drv.SDECRegionSet(0, 0, stat.cropWidth, stat.cropHeight);
}
