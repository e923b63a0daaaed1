// The regions of the unit's components, the geometry of its input, and their commands.

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/FESTAT/CFEStatTq6.h"
#include "camfirm/filters/FESTAT/Command.h"

using namespace festat;
using Driver = CFEStatsDrvTq11;

namespace {

// Where the input starts within the shading grid, in cells with 15 fraction bits.
std::uint32_t GridOffset(const Axis& axis, std::uint16_t offset, std::uint32_t interval) {
  const std::uint64_t start = axis.Scaled(axis.cropStart + offset);
  return static_cast<std::uint32_t>(((Quotient(start << 17, interval) >> 1) + 1) >> 1);
}

}  // namespace

void CFEStatTq6::ComponentRegionWrite(eCFEStatComponent component, const sBTRegion& region) {
  switch (component) {
    case CFESTAT_COMPONENT_BLC:
      return RegionWrite(*driver_->BLCDrvGet(), &CGOCDrv::RegionSet, region);
    case CFESTAT_COMPONENT_IBLC:
      RegionWrite(*driver_->IBLCDrvGet(), &CGOCDrv::RegionSet, region);
      return RegionWrite(*driver_->AFIBLCDrvGet(), &CGOCDrv::RegionSet, region);
    case CFESTAT_COMPONENT_COLOR_HIST:
      return RegionWrite(*driver_, &Driver::ColorHistogramRegionSet, region);
    case CFESTAT_COMPONENT_LUMA_SUMS:
      header_->rowSumSize = SizeOf(region).height;
      header_->colSumSize = SizeOf(region).width;
      return RegionWrite(*driver_, &Driver::LumaRowSumRegionSet, region);
    case CFESTAT_COMPONENT_HIST0:
      return RegionWrite(*driver_, &Driver::HistogramRegionSet, region);
    case CFESTAT_COMPONENT_HIST1:
      return RegionWrite(*driver_, &Driver::Histogram1RegionSet, region);
    case CFESTAT_COMPONENT_TILES:
      RegionWrite(*driver_, &Driver::TileRegisonSet, region);
      return StatHdrTileOffsetUpdate();
    case CFESTAT_COMPONENT_LSC:
      return RegionWrite(*driver_->LSCDrvGet(), &CLSCDrv::RegionSet, region);
    case CFESTAT_COMPONENT_THUMBNAIL:
      header_->thumbnailX = region.x0;
      header_->thumbnailY = region.y0;
      header_->thumbnailRegion = SizeOf(region);
      return RegionWrite(*driver_, &Driver::ThumbnailRegionSet, region);
    case CFESTAT_COMPONENT_LOCAL_HIST:
      header_->localHistRegion = SizeOf(region);
      return RegionWrite(*driver_, &Driver::LocalHistRegionSet, region);
    case CFESTAT_COMPONENT_FPNS:
      header_->fpnsRegion = SizeOf(region);
      return RegionWrite(*driver_, &Driver::FPNSRegionSet, region);
    case CFESTAT_COMPONENT_HIST0B:
      return RegionWrite(*driver_, &Driver::Histogram0BRegionSet, region);
    case CFESTAT_COMPONENT_AF_TILES:
      return DenseGridUpdate();
    default:
      return;
  }
}

void CFEStatTq6::CmdComponentRegionSet(eCFEStatComponent component, const sBTRect& request) {
  if (component == CFESTAT_COMPONENT_SDEC)
    return driver_->SDECRegionSet(request.x, request.y, request.x + request.width, request.y + request.height);
  requests_.regions[component] = request;
  ComponentRegionWrite(component, geometry_.Region(request));

  // The header describes these three as they were asked for, without the clipping.
  if (component == CFESTAT_COMPONENT_THUMBNAIL) header_->thumbnailRegion = geometry_.ScaledSize(request);
  if (component == CFESTAT_COMPONENT_LOCAL_HIST) header_->localHistRegion = geometry_.ScaledSize(request);
  if (component == CFESTAT_COMPONENT_FPNS) header_->fpnsRegion = geometry_.ScaledSize(request);
}

void CFEStatTq6::CmdComponentEnable(eCFEStatComponent component, bool on) {
  switch (component) {
    case CFESTAT_COMPONENT_DPR:
      return driver_->DPREnable(on);
    case CFESTAT_COMPONENT_BLC:
      stages_.blackLevel = on;
      return driver_->BLCDrvGet()->Enable(on);
    case CFESTAT_COMPONENT_IBLC:
      driver_->IBLCDrvGet()->Enable(on);
      return driver_->AFIBLCDrvGet()->Enable(on);
    case CFESTAT_COMPONENT_COLOR_HIST:
      header_->colourHistOn = on;
      return driver_->ColorHistogramEnable(on);
    case CFESTAT_COMPONENT_LUMA_SUMS:
      header_->rowSumOn = on;
      return driver_->LumaRowSumEnable(on);
    case CFESTAT_COMPONENT_HIST0:
      header_->hist0On = on;
      return driver_->HistogramEnable(on);
    case CFESTAT_COMPONENT_HIST1:
      header_->hist1On = on;
      return driver_->Histogram1Enable(on);
    case CFESTAT_COMPONENT_LSC:
      stages_.shading = on;
      return driver_->LSCDrvGet()->Enable(on);
    case CFESTAT_COMPONENT_LOCAL_HIST:
      header_->localHistOn = on;
      return driver_->LocalHistogramEnable(on);
    case CFESTAT_COMPONENT_FPNS:
      header_->fpnsOn = on;
      return driver_->FPNSEnable(on);
    case CFESTAT_COMPONENT_SLIN:
      return driver_->SlinEnable(on);
    case CFESTAT_COMPONENT_HIST0B:
      header_->hist0BOn = on;
      return driver_->Histogram0BEnable(on);
    default:
      return;
  }
}

void CFEStatTq6::StatHdrTileOffsetUpdate() {
  sBTRect tiles;
  driver_->RegionGet(CFESTAT_COMPONENT_TILES, &tiles);
  header_->tileRegionX = tiles.x;
  header_->tileRegionY = tiles.y;
}

void CFEStatTq6::CmdTileIntervalSet(sRectSize tile) {
  requests_.tile = tile;
  driver_->TileIntervalSet(RoundUp(geometry_.y.Scaled(tile.height), 4u), RoundUp(geometry_.x.Scaled(tile.width), 4u));
}

void CFEStatTq6::ThumbnailWrite(const sBTRect& request, sRectSize step) {
  const Cells thumbnail = geometry_.Thumbnail(request, step);
  ComponentRegionWrite(CFESTAT_COMPONENT_THUMBNAIL, thumbnail.region);
  header_->thumbnailStepX = thumbnail.cell.width;
  header_->thumbnailStepY = thumbnail.cell.height;
  driver_->ThumbnailDownsampleFactorSet(header_->thumbnailStepX, header_->thumbnailStepY);
}

void CFEStatTq6::ShadingGridWrite() {
  const sCLSCConfig& grid = requests_.shading;
  const std::uint32_t intervalX = geometry_.x.Scaled(grid.gridIntervalX),
                      intervalY = geometry_.y.Scaled(grid.gridIntervalY);
  const std::uint64_t cellArea = (std::uint64_t{intervalX} + 1) * (std::uint64_t{intervalY} + 1);
  CLSCDrv& block = *driver_->LSCDrvGet();
  block.GridIntervalSet(intervalX, intervalY, static_cast<std::uint32_t>(Quotient(std::uint64_t{1} << 32, cellArea)));
  block.GridOffsetSet(GridOffset(geometry_.x, grid.gridOffsetX, intervalX),
                      GridOffset(geometry_.y, grid.gridOffsetY, intervalY));
  block.GridSpacingSet(geometry_.x.Scaled(grid.gridSpacingX), geometry_.y.Scaled(grid.gridSpacingY));
}

void CFEStatTq6::ShadingWrite(const sCLSCConfig& config) {
  requests_.shading = config;
  ShadingGridWrite();
  CLSCDrv& block = *driver_->LSCDrvGet();
  block.ConfigPixelFormat(DMA_RAW16, FE_UNPACKED);
  block.ConfigFirstPix(eFEFirstPixelType{config.firstPixel});
  block.LSCTableSet(reinterpret_cast<const void*>(config.tableAddress), static_cast<std::uint32_t>(config.tableSize));
}

void CFEStatTq6::FPNSConfigWrite() {
  sCFEStatFPNSConfig scaled = requests_.fpns;
  for (std::uint32_t& x : scaled.x) x = geometry_.x.Scaled(x);
  for (std::uint32_t& y : scaled.y) y = geometry_.y.Scaled(y);
  driver_->FPNSConfigSet(&scaled);
}

void CFEStatTq6::GeometryReport() {
  header_->decimationShiftX = geometry_.x.shift;
  header_->decimationShiftY = geometry_.y.shift;
  header_->scaleX = geometry_.x.scale;
  header_->scaleY = geometry_.y.scale;
  header_->statsInputWidth = geometry_.x.Scaled(cropScale_.width);
  header_->statsInputHeight = geometry_.y.Scaled(cropScale_.height);
}

void CFEStatTq6::GeometryChanged() { programmed_.dirty = true; }

void CFEStatTq6::CmdCropScaleWindowSet(const sBTRect& window) {
  cropScale_ = window;
  cropScaleSet_ = true;
  GeometryReport();
}

// Commands.

int CFEStat::ComponentEnable(eCFEStatComponent component, bool enable, bool now) {
  return Write<eCmd::ComponentEnable>(now, [=](CFEStatTq6& f) { f.CmdComponentEnable(component, enable); });
}

int CFEStat::ComponentRegionSet(eCFEStatComponent component, const sBTRect* region, bool now) {
  if (!InRange("component", component, kFEStatComponents)) return kFailed;
  return Write<eCmd::ComponentRegionSet>(
      now, [component, request = *region](CFEStatTq6& f) { f.CmdComponentRegionSet(component, request); });
}

int CFEStat::ComponentRegionGet(eCFEStatComponent component, sBTRect* region) {
  return Immediate<eCmd::ComponentRegionGet>([=](CFEStatTq6& f) {
    sBTRect programmed;
    f.driver_->RegionGet(component, &programmed);
    if (component == CFESTAT_COMPONENT_SDEC)
      *region = {programmed.x + f.geometry_.x.cropStart, programmed.y + f.geometry_.y.cropStart, programmed.width,
                 programmed.height};
    else
      *region = f.geometry_.ToInput(programmed);
  });
}

int CFEStat::TileIntervalSet(std::uint16_t width, std::uint16_t height, bool now) {
  return Write<eCmd::TileIntervalSet>(now, [=](CFEStatTq6& f) { f.CmdTileIntervalSet({width, height}); });
}

int CFEStat::TileSetup(std::uint16_t tileWidth, std::uint16_t tileHeight, const sBTRect* region, bool now) {
  return Write<eCmd::TileSetup>(now, [=, request = *region](CFEStatTq6& f) {
    f.CmdTileIntervalSet({tileWidth, tileHeight});
    f.CmdComponentRegionSet(CFESTAT_COMPONENT_TILES, request);
  });
}

int CFEStat::AFTileSetup(const sBTRect* region, bool now) {
  return Write<eCmd::AFTileSetup>(
      now, [request = *region](CFEStatTq6& f) { f.CmdComponentRegionSet(CFESTAT_COMPONENT_AF_TILES, request); });
}

int CFEStat::LSCConfig(const sCLSCConfig* config, bool now) {
  return Write<eCmd::LSCConfig>(now, [copy = *config](CFEStatTq6& f) { f.ShadingWrite(copy); });
}

int CFEStat::InputSizeConfig(std::uint32_t width, std::uint32_t height) {
  return Write<eCmd::InputSizeConfig>(kAlwaysApplied, [=](CFEStatTq6& f) {
    f.geometry_.x.input = width;
    f.geometry_.y.input = height;
    f.SetDefaultPreISPCrop({0, 0, width, height});
  });
}

int CFEStat::CropScaleWindowSet(std::uint16_t, std::uint16_t, const sBTRect* window, bool now) {
  return Write<eCmd::CropScaleWindowSet>(now, [request = *window](CFEStatTq6& f) { f.CmdCropScaleWindowSet(request); });
}

int CFEStat::ThumbnailConfigSet(const sCFEStatThumbnailConfig* config, bool now) {
  if (!InRange("thumbnail", config->index, kFEStatsThumbnails)) return kFailed;
  return Write<eCmd::ThumbnailConfigSet>(now, [copy = *config](CFEStatTq6& f) {
    const bool on = copy.enable != 0;
    f.header_->thumbnailChannels += on - f.header_->thumbnailOn[copy.index];
    f.header_->thumbnailOn[copy.index] = on;
    f.driver_->ThumbnailEnable(copy.index, on);
    f.driver_->ThumbnailConfig(copy.index, copy.generator, copy.input);
  });
}

int CFEStat::ThumbnailDownsampleSet(std::uint16_t stepX, std::uint16_t stepY, bool now) {
  return Write<eCmd::ThumbnailDownsampleSet>(now, [=](CFEStatTq6& f) {
    f.requests_.thumbnailStep = {stepX, stepY};
    f.header_->thumbnailStepX = f.geometry_.x.Scaled(stepX);
    f.header_->thumbnailStepY = f.geometry_.y.Scaled(stepY);
    f.driver_->ThumbnailDownsampleFactorSet(f.header_->thumbnailStepX, f.header_->thumbnailStepY);
  });
}

int CFEStat::LocalhistConfigSet(const sCFEStatLocalhistConfig* config, bool now) {
  return Write<eCmd::LocalhistConfigSet>(now, [copy = *config](CFEStatTq6& f) {
    f.requests_.localHistBlock = {copy.blockWidth, copy.blockHeight};
    f.header_->localHistBlockWidth = f.geometry_.x.Scaled(copy.blockWidth);
    f.header_->localHistBlockHeight = f.geometry_.y.Scaled(copy.blockHeight);
    f.driver_->LocalHistogramConfig(copy.input);
    f.driver_->LocalHistogramBlockSizeSet(f.header_->localHistBlockWidth, f.header_->localHistBlockHeight);
  });
}

int CFEStat::FPNSConfigSet(const sCFEStatFPNSConfig* config, bool now) {
  return Write<eCmd::FPNSConfigSet>(now, [copy = *config](CFEStatTq6& f) {
    f.requests_.fpns = copy;
    f.FPNSConfigWrite();
  });
}

int CFEStat::FPNSSizeSet(const sBTRect* region, const sCFEStatFPNSSize* size, bool now) {
  return Write<eCmd::FPNSSizeSet>(now, [request = *region, copy = *size](CFEStatTq6& f) {
    f.CmdComponentRegionSet(CFESTAT_COMPONENT_FPNS, request);
    f.driver_->FPNSSizeSet(&copy);
  });
}

int CFEStat::DecimationConfig(std::uint8_t shiftX, std::uint8_t shiftY) {
  return Write<eCmd::DecimationConfig>(kAlwaysApplied, [=](CFEStatTq6& f) {
    f.pendingShiftX_ = shiftX;
    f.pendingShiftY_ = shiftY;
    f.shiftsChosen_ = true;
    f.GeometryChanged();
  });
}

int CFEStat::PreScaleSet(std::uint32_t scaleX, std::uint32_t scaleY, std::uint16_t maxWidth, std::uint16_t maxHeight) {
  return Write<eCmd::PreScaleSet>(kAlwaysApplied, [=](CFEStatTq6& f) {
    f.geometry_.x.scale = scaleX;
    f.geometry_.y.scale = scaleY;
    f.geometry_.x.maximum = maxWidth;
    f.geometry_.y.maximum = maxHeight;
    f.GeometryChanged();
  });
}

int CFEStat::StatZoomUpdate(std::uint16_t, std::uint16_t, const sBTRect* cropScale, std::uint16_t tileWidth,
                            std::uint16_t tileHeight, const sBTRect* tiles, const sBTRect* afTiles,
                            const sBTRect* histogram, const sBTRect* thumbnail, std::uint16_t thumbnailStepX,
                            std::uint16_t thumbnailStepY) {
  const struct {
    sRect16 cropScale, tiles, afTiles, histogram, thumbnail;
  } zoom = {sRect16::From(*cropScale), sRect16::From(*tiles), sRect16::From(*afTiles), sRect16::From(*histogram),
            sRect16::From(*thumbnail)};
  return Write<eCmd::StatZoomUpdate>(kAlwaysApplied, [=](CFEStatTq6& f) {
    f.CmdCropScaleWindowSet(zoom.cropScale.Wide());
    f.requests_.tile = {tileWidth, tileHeight};
    f.driver_->TileIntervalSet(f.geometry_.y.Scaled(tileHeight), f.geometry_.x.Scaled(tileWidth));
    f.CmdComponentRegionSet(CFESTAT_COMPONENT_TILES, zoom.tiles.Wide());
    f.CmdComponentRegionSet(CFESTAT_COMPONENT_AF_TILES, zoom.afTiles.Wide());
    f.CmdComponentRegionSet(CFESTAT_COMPONENT_HIST0, zoom.histogram.Wide());
    f.CmdComponentRegionSet(CFESTAT_COMPONENT_HIST0B, zoom.histogram.Wide());
    f.requests_.regions[CFESTAT_COMPONENT_THUMBNAIL] = zoom.thumbnail.Wide();
    f.requests_.thumbnailStep = {thumbnailStepX, thumbnailStepY};
    f.ThumbnailWrite(zoom.thumbnail.Wide(), f.requests_.thumbnailStep);
    f.GeometryChanged();
  });
}
