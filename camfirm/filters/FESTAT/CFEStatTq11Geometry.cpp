// Keeps windows and regions in place when the crop, the scale or the decimation changes.

#include <algorithm>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/FESTAT/CFEStatTq11.h"
#include "camfirm/filters/FESTAT/DenseGrid.h"
#include "camfirm/service/CTuningParamService.h"
#include "camfirm/service/RoiRecords.h"

constexpr char kLogSource[] = "filters/FESTAT/CFEStatTq11";

using namespace festat;

namespace {

constexpr std::uint32_t kGrain = 4;
constexpr eAFTileOutSelMode kAllTileOutputs{0};
// Windows 2 and 3 are left out, so a change of geometry does not write them again from the stored
// requests.
constexpr std::uint32_t kWindowsWithoutFace[] = {0, 1, 4, 5, 6, 7};

// Rounds down to a multiple of 4, so 13 becomes 12.
constexpr std::uint32_t Down(std::uint32_t pixels) { return pixels / kGrain * kGrain; }

// While a frame is read, all that is stored of it is measured; from memory, only what a preview shows.
sBTRect PreISPCropOf(const sMetaData& meta) {
  const sBTRect crop = meta.frontEndStatistics ? meta.zoomCrop.Wide() : meta.inputRect;
  // The crop is relative to the active area, so an area at 8 with a crop at 100 starts at 108.
  return {meta.activeRect.x + crop.x, meta.activeRect.y + crop.y, crop.width, crop.height};
}

}  // namespace

void CFEStatTq11::GeometryClear() {
  geometry_.x.shift = geometry_.y.shift = pendingShiftX_ = pendingShiftY_ = 0;
  tunedShifts_ = {};
  requests_ = {};
  SetDefaultPreISPCrop({});
  GeometryChanged();
  // Reads the input lengths that the empty crop has just produced, so it has to follow
  // SetDefaultPreISPCrop.
  cropScale_ = {0, 0, geometry_.x.input, geometry_.y.input};
}

void CFEStatTq11::SetDefaultPreISPCrop(const sBTRect& crop) {
  // Recording the crop here as well means that DecimationProcess does not take the same crop for a
  // change.
  programmed_.crop = crop;
  geometry_.CropSet(crop);
}

void CFEStatTq11::DecimationProcess(const FrameSlot& frame) {
  const sMetaData& meta = frame.Meta();
  const CTuningParamService* service = CTuningParamService::instance;
  if (CSensorTuningParam* tuning = service ? service->TuningParamsByID(meta.sensorId) : nullptr) {
    std::uint8_t shiftX = 0, shiftY = 0;
    tuning->StatDecimationGet(meta.configIndex, meta.frameRate, &shiftX, &shiftY, false);
    // The controller's choice may be the host's, and holds until a frame of another kind comes.
    const std::array shifts = {shiftX, shiftY};
    // The new pair is stored even if it is not applied below. If the tuning moves from 1, 1 to 2,
    // 2 while shiftsChosen_ is set, the next frame with 2, 2 shows no change, and the chosen
    // shifts stay until the tuning gives another pair.
    const bool changed = std::exchange(tunedShifts_, shifts) != shifts;
    if (!std::exchange(shiftsChosen_, false) && changed) {
      pendingShiftX_ = shiftX;
      pendingShiftY_ = shiftY;
      GeometryChanged();
    }
  }

  const sBTRect crop = PreISPCropOf(meta);
  // Must come before the update, which works out each window and region from geometry_.
  geometry_.CropSet(crop);
  if (programmed_.dirty || programmed_.crop != crop) DecimationAndCropUpdate();
  // Written after the update, so that the next frame with the same crop skips the rewriting.
  programmed_ = {crop, false};
}

void CFEStatTq11::DecimationAndCropUpdate() {
  Axis &x = geometry_.x, &y = geometry_.y;
  // The pending shifts take effect only here, together with everything that depends on them;
  // changing them alone would leave windows in the old scale.
  x.shift = pendingShiftX_;
  y.shift = pendingShiftY_;
  GeometryReport();
  header_->statsInputWidth = x.Limited(header_->statsInputWidth);
  header_->statsInputHeight = y.Limited(header_->statsInputHeight);
  driver_->DecimationConfig(x.shift, y.shift);

  // Each item is worked out anew from the stored request, not from its last scaled value, so
  // rounding does not build up over repeated changes. Entries without an area are skipped.
  for (std::uint32_t i : kWindowsWithoutFace)
    if (HasArea(requests_.aeawbWindows[i])) ConfigAWBWindow(i, requests_.aeawbWindows[i]);
  for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i)
    if (HasArea(requests_.afWindows[i])) ConfigAFWindow(i, requests_.afWindows[i]);
  for (std::uint32_t i = 0; i < kFEStatComponents; ++i)
    if (HasArea(requests_.regions[i])) RegionUpdate(static_cast<eCFEStatComponent>(i), requests_.regions[i]);
  if (requests_.shading.gridIntervalX && requests_.shading.gridIntervalY) ShadingGridWrite();
  FPNSConfigWrite();
  // Follows the window and region updates because the buffer layout and its size are derived from
  // the header they change.
  StatHdrBufferFill();
  // A maximum of 0 means none is set, and the crop length is used.
  driver_->SDECRegionSet(0, 0, x.maximum ? x.maximum : x.cropLength, y.maximum ? y.maximum : y.cropLength);
}

void CFEStatTq11::RegionUpdate(eCFEStatComponent component, const sBTRect& request) {
  if (component == CFESTAT_COMPONENT_TILES) {
    // The region and the tile size are both needed to lay out cells, so nothing is written while
    // the tile size has no area.
    if (!HasArea(requests_.tile)) return;
    const Cells tiles = geometry_.Tiles(request, requests_.tile);
    ComponentRegionWrite(component, tiles.region);
    driver_->TileIntervalSet(tiles.cell.height, tiles.cell.width);
  } else if (component == CFESTAT_COMPONENT_THUMBNAIL) {
    if (HasArea(requests_.thumbnailStep)) ThumbnailWrite(request, requests_.thumbnailStep);
  } else if (component == CFESTAT_COMPONENT_LOCAL_HIST) {
    if (!HasArea(requests_.localHistBlock)) return;
    const Cells blocks = geometry_.LocalHistogram(request, requests_.localHistBlock);
    ComponentRegionWrite(component, blocks.region);
    // The header gets the same adjusted cell size as the driver, so that the description in the
    // buffer matches what is measured.
    header_->localHistBlockWidth = blocks.cell.width;
    header_->localHistBlockHeight = blocks.cell.height;
    driver_->LocalHistogramBlockSizeSet(blocks.cell.width, blocks.cell.height);
  } else {
    ComponentRegionWrite(component, geometry_.Region(request));
  }
}

void CFEStatTq11::ConfigDenseAFTile(const sBTRegion& region, std::uint32_t bottomLimit) {
  _FE_3A_Stats_Tq11& header = *header_;
  // Fills the dense fields of the header, from which the driver is programmed below, so it has to
  // run first.
  DenseGridLayOut(header, region, GetAdjustedPreISPCropInput(), bottomLimit);
  driver_->AFTileRegisonSet(header.denseX0, header.denseY0, header.denseX1, header.denseY1);
  driver_->AFTileIntervalSet(header.denseTileHeight, header.denseTileWidth);
  driver_->AFTileOutSelectSet(kAllTileOutputs);
  driver_->AFTileIntegralModeSet(kAllTileOutputs, true);
}

void CFEStatTq11::MapAFRoi2DenseAFTileGrid(std::uint32_t roi, sBTRegion region, std::uint32_t across,
                                           std::uint32_t down) {
  const sBTRegion bounds = GetAdjustedPreISPCropInput();
  // Clips the region to the crop. A region that lies outside comes out with its end before its
  // start, which the area check catches.
  region = {std::max(region.x0, bounds.x0), std::max(region.y0, bounds.y0), std::min(region.x1, bounds.x1),
            std::min(region.y1, bounds.y1)};
  if (!HasArea(region)) {
    if (LogsWarnings())
      FFW_WARNING("invalid af tile region startX %d startY %d endX %d endY %d", region.x0, region.y0, region.x1,
                  region.y1);
    // With a crop from 100 to 500, a region from 20 to 60 is clipped to start at 100 and end at
    // 60; raising the end to 100 leaves it empty at the crop's edge. It is still passed to
    // DenseRoiMap.
    region.x1 = std::max(region.x1, bounds.x0);
    region.y1 = std::max(region.y1, bounds.y0);
  }
  DenseRoiMap(*header_, roi, region, bounds, across, down);
}

void CFEStatTq11::AFTileAreaSet(const sBTRect& area, sRectSize grid) {
  header_->afTileX = area.x;
  header_->afTileY = area.y;
  header_->afTileWidth = area.width;
  header_->afTileHeight = area.height;
  header_->afTileCols = grid.width;
  header_->afTileRows = grid.height;
  header_->afTileOutSelect = kAllTileOutputs;
  // Places the tile results behind the rest of the buffer at the next aligned offset, so endOffset
  // must be up to date when this is called.
  header_->denseAfOffset = RoundUp(header_->endOffset, kFEStatsAlignment);
  // An empty grid gives a size of 0, and StatInterruptSelect then does not wait for focus tiles.
  header_->denseAfSize = grid.width * grid.height * kFEStatsDenseTileBytes;
}

void CFEStatTq11::ConfigAFTile(const sMetaData& meta) {
  sBTRect face;
  // Without a valid face the rectangle stays empty, the crop adjustment is skipped and the
  // programmed area has no size.
  if (const sROIInfo* found = FacesFetch(meta.chIndex) ? MainFace() : nullptr; found && found->valid) {
    // Face positions are fractions of the input: 0.25 of 4000 pixels is 1000.
    const auto pixels = [](float fraction, const Axis& axis) { return Saturate<std::uint16_t>(fraction * axis.input); };
    const sFloatRect& rect = found->rawRect;
    face = {pixels(rect.x, geometry_.x), pixels(rect.y, geometry_.y), pixels(rect.width, geometry_.x),
            pixels(rect.height, geometry_.y)};
  }
  if (HasArea(face)) face = geometry_.AdjustWindowForPreISPCrop(face);
  const sBTRect area = {Down(geometry_.x.Scaled(face.x)), Down(geometry_.y.Scaled(face.y)),
                        Down(geometry_.x.Scaled(face.width)), Down(geometry_.y.Scaled(face.height))};
  driver_->AFTileRegisonSet(area.x, area.y, area.x + area.width, area.y + area.height);
  // The interval equals the whole area, which makes it a single tile.
  driver_->AFTileIntervalSet(area.height, area.width);
  AFTileAreaSet(area, {});
}

void CFEStatTq11::ConfigAFTile(const sBTRegion& region, bool integralMode) {
  constexpr std::uint32_t kLeastTile = 8;
  // Rounds outwards so that the region stays covered: from 13 to 50 becomes from 12 to 52, a width
  // of 40.
  const sBTRect area = {Down(region.x0), Down(region.y0), RoundUp(region.x1, kGrain) - Down(region.x0),
                        RoundUp(region.y1, kGrain) - Down(region.y0)};
  // As many tiles as fit at 8 pixels or more, up to the limits of the grid; a width of 40 allows 5
  // columns.
  const sRectSize grid = {std::min(area.width / kLeastTile, kFEStatsDenseColsMax),
                          std::min(area.height / kLeastTile, kFEStatsDenseRowsMax)};
  // Rounding to the grain can leave a remainder: a width of 108 in 13 columns gives tiles of 8
  // pixels.
  const sRectSize tile = {Down(Quotient(area.width, grid.width)), Down(Quotient(area.height, grid.height))};
  AFTileAreaSet(area, grid);
  // Ends the region after the last whole tile, at 104 of those 108 pixels, so that it is an exact
  // multiple of the interval.
  driver_->AFTileRegisonSet(area.x, area.y, area.x + tile.width * grid.width, area.y + tile.height * grid.height);
  driver_->AFTileIntervalSet(tile.height, tile.width);
  driver_->AFTileOutSelectSet(kAllTileOutputs);
  driver_->AFTileIntegralModeSet(kAllTileOutputs, integralMode);
}
