// Switches the components of the statistics unit, and places the regions that they measure.

#include "camfirm/filters/AlgoControl/Geometry.h"
#include "camfirm/filters/AlgoControl/commands/StatCommand.h"

using namespace algoctl;

namespace {

// Switches one component on or off. Where the statistics header has a flag for a component, the
// flag is written along with the block itself, so that the header agrees with what the hardware
// delivers. A component without a case here is ignored, and the caller gets no sign of it.
void ComponentSwitch(const StatUnit& unit, eCFEStatComponent component, bool on) {
  CISPFEStatsDrv& drv = unit.drv;
  switch (component) {
    case CFESTAT_COMPONENT_DPR:
      return drv.DPREnable(on);
    case CFESTAT_COMPONENT_BLC:
      // This flag is kept in the instance's state and not in the header, unlike those of the
      // histograms and row sums.
      unit.stat.blackLevelOn = on;
      return unit.Blc().Enable(on);
    case CFESTAT_COMPONENT_IBLC:
      // One component stands for two blocks here, which are switched together so that they cannot
      // disagree.
      unit.Iblc().Enable(on);
      return unit.AfIblc().Enable(on);
    case CFESTAT_COMPONENT_COLOR_HIST:
      unit.header.colourHistOn = on;
      return drv.ColorHistogramEnable(on);
    case CFESTAT_COMPONENT_LUMA_SUMS:
      unit.header.rowSumOn = on;
      return drv.LumaRowSumEnable(on);
    case CFESTAT_COMPONENT_HIST0:
      unit.header.hist0On = on;
      return drv.HistogramEnable(on);
    case CFESTAT_COMPONENT_HIST1:
      unit.header.hist1On = on;
      return drv.Histogram1Enable(on);
    case CFESTAT_COMPONENT_LSC:
      return unit.Lsc().Enable(on);
    case CFESTAT_COMPONENT_LOCAL_HIST:
      unit.header.localHistOn = on;
      return drv.LocalHistogramEnable(on);
    case CFESTAT_COMPONENT_SLIN:
      return drv.SlinEnable(on);
    default:
      return;
  }
}

// Keeps the interval in undecimated pixels and gives the driver the decimated one. With hShift 1,
// a width of 32 is stored as 32 and programmed as 16. The shift drops the remainder, and unlike
// ZoomTiles nothing is aligned here.
void TileIntervalApply(const StatUnit& unit, std::uint16_t width, std::uint16_t height) {
  unit.stat.tileIntervalH = width;
  unit.stat.tileIntervalV = height;
  // The driver takes the vertical interval first, the reverse of this function's own order.
  unit.drv.TileIntervalSet(height >> unit.stat.vShift, width >> unit.stat.hShift);
}

// Only records the crop and raises its change flag; no driver call is made here. InputDescribe
// gets nothing but `stat`, so it has to run after the new values are stored.
void CropScaleApply(StatInstance& stat, std::uint16_t width, std::uint16_t height, const sBTRect& window) {
  stat.cropScaleParam = {width, height};
  stat.cropScaleWindow = window;
  stat.cropScaleChanged = true;
  InputDescribe(stat);
}

// Records a component's region, and returns it in statistics pixels with an aligned origin.
sBTRegion ZoomRegion(const StatUnit& unit, eCFEStatComponent component, const sBTRect& rect) {
  // The rectangle is stored as the caller gave it, before the crop and decimation are applied, so
  // that it can be converted again later.
  unit.stat.componentRegion[component] = rect;
  const auto [x0, y0, x1, y1] = ComponentCorners(unit.stat, rect);
  // Only the origin is aligned. The far corner stays where it is, so the region can grow towards
  // the origin but does not lose requested pixels.
  return {AlignedDown(x0), AlignedDown(y0), x1, y1};
}

// Lays out a whole number of tiles inside the rectangle and programs their size and their region
// together. The end of the region comes from the start, count and size of the cells, not from the
// converted far corner, because rounding the tile size would otherwise leave a part of a tile at
// the edge.
void ZoomTiles(const StatUnit& unit, const sBTRect& rect, std::uint16_t width, std::uint16_t height) {
  unit.stat.tileIntervalH = width;
  unit.stat.tileIntervalV = height;
  const sBTRegion region = ZoomRegion(unit, CFESTAT_COMPONENT_TILES, rect);
  // The count is taken from undecimated sizes, so decimation does not change it. A width of 640
  // with tiles of 32 gives 20 tiles; with hShift 1 each is 16 wide, if alignment leaves 16 as it
  // is, and the row spans 320 statistics pixels.
  const Cells x = {region.x0, Quotient(rect.width, width), AlignedDown(width >> unit.stat.hShift)};
  const Cells y = {region.y0, Quotient(rect.height, height), AlignedDown(height >> unit.stat.vShift)};
  unit.drv.TileIntervalSet(y.size, x.size);
  unit.drv.TileRegisonSet(x.start, y.start, x.End(), y.End());
}

// Differs from ComponentRegionApply in that the origin is aligned before the region is programmed.
void ZoomHistogram(const StatUnit& unit, const sBTRect& rect) {
  unit.RegionProgram(CFESTAT_COMPONENT_HIST0, ZoomRegion(unit, CFESTAT_COMPONENT_HIST0, rect));
}

// The steps are stored first, since ThumbnailProgram is passed the spans of the region but not the
// steps.
void ZoomThumbnail(const StatUnit& unit, const sBTRect& rect, std::uint16_t stepX, std::uint16_t stepY) {
  unit.stat.thumbnailDsH = stepX;
  unit.stat.thumbnailDsV = stepY;
  const sBTRegion region = ZoomRegion(unit, CFESTAT_COMPONENT_THUMBNAIL, rect);
  unit.ThumbnailProgram({region.x0, region.x1}, {region.y0, region.y1});
}

}  // namespace

// Common path of the commands that place a region: it records the rectangle, converts it to
// statistics pixels, programs the hardware, and then brings the header or the dense grid into line
// with it.
void CAlgoControl::ComponentRegionApply(const StatUnit& unit, eCFEStatComponent component, const sBTRect& rect) {
  // The upper bound also protects the index into componentRegion below. The two named components
  // are refused although they are in range.
  if (component == CFESTAT_COMPONENT_DPR || component == CFESTAT_COMPONENT_HIST0B || component >= kFEStatComponents)
    return;
  // This component is programmed in the caller's coordinates, without crop or decimation, and its
  // rectangle is not recorded. StatComponentRegionGet makes the matching exception when it reads
  // back.
  if (component == CFESTAT_COMPONENT_SDEC) return unit.RegionProgram(component, CornersOf(rect));

  unit.stat.componentRegion[component] = rect;
  const sBTRegion region = ComponentCorners(unit.stat, rect);
  unit.RegionProgram(component, region);
  _FE_3A_Stats_Tq11& header = unit.header;
  switch (component) {
    case CFESTAT_COMPONENT_TILES:
      // Runs after the new rectangle is stored, since it is given only the channel and instance
      // and has to find the rest in their state.
      return StatHdrTileOffsetUpdate(unit.ch, unit.instance);
    case CFESTAT_COMPONENT_THUMBNAIL:
      header.thumbnailX = region.x0;
      header.thumbnailY = region.y0;
      header.thumbnailRegion = DecimatedSize(unit.stat, rect);
      return;
    case CFESTAT_COMPONENT_LOCAL_HIST:
      header.localHistRegion = DecimatedSize(unit.stat, rect);
      return;
    case CFESTAT_COMPONENT_FPNS:
      header.fpnsRegion = DecimatedSize(unit.stat, rect);
      return;
    case CFESTAT_COMPONENT_AF_TILES:
      // The dense grid is built from the converted region, whereas StatZoomUpdate builds it from
      // the adjusted crop input.
      return DenseGridUpdate(unit, region);
    default:
      return;
  }
}

// `region` must not be null. A component that ComponentRegionApply refuses does not alter the
// return value, because the work passed to StatExecute returns nothing.
int CAlgoControl::StatComponentRegionSet(std::uint64_t channel, std::uint8_t instance, eCFEStatComponent component,
                                         const sBTRect* region, bool) {
  return StatExecute(eAlgoControlCmd::StatComponentRegionSet, channel, instance,
                     [&](const StatUnit& unit) { ComponentRegionApply(unit, component, *region); });
}

// Reads the region back from the driver and not from componentRegion, so the result shows what was
// programmed, including what decimation rounded off.
int CAlgoControl::StatComponentRegionGet(std::uint64_t channel, std::uint8_t instance, eCFEStatComponent component,
                                         sBTRect* region) {
  return StatExecute(eAlgoControlCmd::StatComponentRegionGet, channel, instance, [&](const StatUnit& unit) {
    // Leaves `*region` untouched, so the caller should not rely on it after asking for a component
    // out of range.
    if (component >= kFEStatComponents) return;
    sBTRect rect;
    unit.drv.RegionGet(component, &rect);
    // Undoes the crop alone: with cropOffsetX 100, a programmed x of 20 is returned as 120. The
    // size needs no change.
    const sBTRect undecimated = {rect.x + unit.stat.cropOffsetX, rect.y + unit.stat.cropOffsetY, rect.width,
                                 rect.height};
    *region = component == CFESTAT_COMPONENT_SDEC ? undecimated : FullResolution(unit.stat, rect);
  });
}

int CAlgoControl::StatComponentEnable(std::uint64_t channel, std::uint8_t instance, eCFEStatComponent component,
                                      bool enable, bool) {
  return StatExecute(eAlgoControlCmd::StatComponentEnable, channel, instance,
                     [&](const StatUnit& unit) { ComponentSwitch(unit, component, enable); });
}

int CAlgoControl::StatTileIntervalSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t width,
                                      std::uint16_t height, bool) {
  return StatExecute(eAlgoControlCmd::StatTileIntervalSet, channel, instance,
                     [&](const StatUnit& unit) { TileIntervalApply(unit, width, height); });
}

// The interval goes first, so that both the interval and the region are in place when
// ComponentRegionApply ends by updating the tile offsets in the header.
int CAlgoControl::StatTileSetup(std::uint64_t channel, std::uint8_t instance, std::uint16_t tileWidth,
                                std::uint16_t tileHeight, const sBTRect* region) {
  return StatExecute(eAlgoControlCmd::StatTileSetup, channel, instance, [&](const StatUnit& unit) {
    TileIntervalApply(unit, tileWidth, tileHeight);
    ComponentRegionApply(unit, CFESTAT_COMPONENT_TILES, *region);
  });
}

int CAlgoControl::StatAFTileSetup(std::uint64_t channel, std::uint8_t instance, const sBTRect* region) {
  return StatExecute(eAlgoControlCmd::StatAFTileSetup, channel, instance,
                     [&](const StatUnit& unit) { ComponentRegionApply(unit, CFESTAT_COMPONENT_AF_TILES, *region); });
}

// Makes the crop cover the whole input again and drops any earlier offset. Only the instance's
// state changes; regions that are already programmed are not converted anew here.
int CAlgoControl::StatInputSizeConfig(std::uint64_t channel, std::uint8_t instance, std::uint32_t width,
                                      std::uint32_t height) {
  return StatExecute(eAlgoControlCmd::StatInputSizeConfig, channel, instance, [&](StatInstance& stat) {
    stat.statInputWidth = stat.cropWidth = width;
    stat.statInputHeight = stat.cropHeight = height;
    stat.cropOffsetX = stat.cropOffsetY = 0;
  });
}

// Runs under the command StatRawOutputConfig, whose name differs from the method's. It takes the
// destination before the source.
int CAlgoControl::StatPixelOutputConfig(std::uint64_t channel, std::uint8_t instance,
                                        eFEStatsPixelOutputDest destination, eFEStatsPixelOutputSrc source) {
  return StatExecute(eAlgoControlCmd::StatRawOutputConfig, channel, instance, [&](StatInstance& stat) {
    stat.pixelOutputSrc = source;
    stat.pixelOutputDest = destination;
  });
}

int CAlgoControl::StatCropScaleWindowSet(std::uint64_t channel, std::uint8_t instance, std::uint16_t width,
                                         std::uint16_t height, const sBTRect* window, bool) {
  return StatExecute(eAlgoControlCmd::StatCropScaleWindowSet, channel, instance,
                     [&](StatInstance& stat) { CropScaleApply(stat, width, height, *window); });
}

// Moves everything that depends on the zoom within a single command. The crop goes first, so that
// InputDescribe has run before the regions are converted with the same `stat`. All the rectangles
// are dereferenced, so none may be null.
int CAlgoControl::StatZoomUpdate(std::uint64_t channel, std::uint8_t instance, std::uint16_t width,
                                 std::uint16_t height, const sBTRect* cropScale, std::uint16_t tileWidth,
                                 std::uint16_t tileHeight, const sBTRect* tiles, const sBTRect* afTiles,
                                 const sBTRect* histogram, const sBTRect* thumbnail, std::uint16_t thumbnailStepX,
                                 std::uint16_t thumbnailStepY) {
  return StatExecute(eAlgoControlCmd::StatZoomUpdate, channel, instance, [&](const StatUnit& unit) {
    CropScaleApply(unit.stat, width, height, *cropScale);
    ZoomTiles(unit, *tiles, tileWidth, tileHeight);
    // Follows ZoomTiles, which has just stored the interval and the rectangle.
    StatHdrTileOffsetUpdate(unit.ch, unit.instance);
    // The rectangle is only recorded here. The focus tiles are not programmed through
    // RegionProgram as in ComponentRegionApply; the dense grid is updated instead.
    unit.stat.componentRegion[CFESTAT_COMPONENT_AF_TILES] = *afTiles;
    DenseGridUpdate(unit, GetAdjustedPreISPCropInput(unit.stat));
    ZoomHistogram(unit, *histogram);
    ZoomThumbnail(unit, *thumbnail, thumbnailStepX, thumbnailStepY);
    unit.stat.decimationChanged = true;
  });
}

int CAlgoControl::FPNSSizeSet(std::uint64_t channel, std::uint8_t instance, const sBTRect* region,
                              const sCFEStatFPNSSize* size, bool) {
  return StatExecute(eAlgoControlCmd::FPNSSizeSet, channel, instance, [&](const StatUnit& unit) {
    ComponentRegionApply(unit, CFESTAT_COMPONENT_FPNS, *region);
    unit.drv.FPNSSizeSet(size);
  });
}

int CAlgoControl::RawAvgModeEnable(std::uint64_t channel, std::uint8_t instance, bool enable) {
  return StatExecute(eAlgoControlCmd::RawAvgModeEnable, channel, instance,
                     [&](StatInstance& stat) { stat.rawAvgMode = enable; });
}
