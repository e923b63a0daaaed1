// A slave camera is tone-mapped with its master's grid. These operations find where that grid lies in the slave's
// image. A grid's offset counts the cells from the grid's origin to the first pixel of its region.

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/service/CProcWindowService.h"

using namespace algoctl;

namespace {

// Returns the field of view of `of` in fractions of that of `in`.
sFloatRect RelativeFov(const sAlgoControlChDescr& of, const sAlgoControlChDescr& in, float zoom) {
  enum { kTopLeft, kTopRight, kBottomLeft };
  float corners[4][2] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}};
  if (const CProcWindowService* windows = CProcWindowService::instance)
    windows->GetRelativeFOV(of.channel, in.channel, PROC_CROP_FES, of.frame.frameNumber, in.frame.frameNumber, zoom,
                            corners);
  const auto [x, y] = corners[kTopLeft];
  return {x, y, corners[kTopRight][0] - x, corners[kBottomLeft][1] - y};
}

// One direction of a grid and its region.
struct Axis {
  std::uint32_t& start;
  std::uint32_t& length;
  std::int32_t& offset;
  std::uint16_t& cell;
};
Axis Across(sBTRect& rect, LtmGrid& grid) { return {rect.x, rect.width, grid.offsetX, grid.cellWidth}; }
Axis Down(sBTRect& rect, LtmGrid& grid) { return {rect.y, rect.height, grid.offsetY, grid.cellHeight}; }

// Stretches the region over a whole image, and leaves the grid where it is. Returns true if the grid does not begin
// before the image, whose border must then repeat the first cell.
bool Extend(const Axis& axis, std::uint32_t imageLength) {
  const auto pixels = static_cast<std::int16_t>((std::int64_t{axis.offset} * axis.cell >> 16) - axis.start);
  axis.start = 0;
  axis.length = imageLength;
  axis.offset = FloatToFixed<16>(Quotient<float>(pixels, axis.cell));
  return pixels < 1;
}

void ExtendTo(sAlgoControlChDescr& ch, sBTRect& rect, LtmGrid& grid, sRectSize image) {
  const bool left = Extend(Across(rect, grid), image.width), top = Extend(Down(rect, grid), image.height);
  ch.ltm.ltmBorderReplication = left || top;
}

// A stretch of one camera's image, in fractions of another's.
struct Span {
  float start;
  float length;
};

// `axis` comes with the master's offset and cell.
void PreviewAxisPlace(const Axis& axis, Span masterInSlave, Span slaveInMaster, std::uint32_t slavePixels,
                      std::uint32_t masterPixels, float scalerRatio) {
  axis.start = std::min(Saturate<std::uint32_t>(masterInSlave.start * slavePixels), slavePixels);
  axis.length = std::min(Saturate<std::uint32_t>(masterInSlave.length * slavePixels), slavePixels - axis.start);
  if (slaveInMaster.length <= 1.0f) {
    const float skipped = std::trunc(slaveInMaster.start * masterPixels);
    axis.offset = FloatToFixed<16>(Quotient(skipped, axis.cell) + FixedToFloat<16>(axis.offset));
  }
  axis.cell = Saturate<std::int16_t>(scalerRatio * masterInSlave.length * axis.cell);
}

struct StillAxis {
  std::uint32_t cropStart, cropLength, masterPixels;   // the master's
  std::uint32_t inputStart, inputLength, slavePixels;  // the slave's
};

// The slave sees the centred fraction `zoom` of the master's frame.
void StillAxisPlace(const Axis& axis, const StillAxis& in, const sLTMBlockAxis& blocks, float zoom,
                    std::uint32_t shift) {
  const auto fraction = [&](std::uint32_t pixels) { return Quotient<float>(pixels, in.masterPixels); };
  const float margin = (1.0f - zoom) / 2;
  const std::int64_t start =
      Saturate<std::int32_t>(in.slavePixels * Quotient(fraction(in.cropStart) - margin, zoom)) >> shift;
  const std::uint32_t length =
      Saturate<std::uint32_t>(Quotient(fraction(in.cropLength), zoom) * in.slavePixels) >> shift;
  const std::int64_t inputStart = in.inputStart >> shift;
  axis.cell = Saturate<std::int16_t>(fraction(in.slavePixels) * Quotient<float>(blocks.blockSize, zoom));
  axis.offset = blocks.phase;
  if (in.inputLength >> shift < length) {
    axis.start = 0;
    axis.offset = Saturate<std::int32_t>(axis.offset + Quotient((inputStart - start) * kFixedOne<16>, axis.cell));
  } else {
    axis.start = std::max<std::int64_t>(start - inputStart, 0);
  }
}

}  // namespace

void CAlgoControl::ComputeSlavePreviewLTMSizeGridInfo(const Channel& master, Channel& slave, const sMetaData& meta) {
  const float zoom = FovZoomBetween(master.channel, slave.channel, meta.fovRatios);
  const sFloatRect slaveFov = RelativeFov(slave, master, zoom);
  const sFloatRect masterFov = RelativeFov(master, slave, Quotient(1.0f, zoom));
  const auto &own = slave.sizes, &masters = master.sizes;
  slave.ltm.ltmSharePreview = Saturate<std::int32_t>(masterFov.width * own.rgbWidth) &&
                              Saturate<std::int32_t>(masterFov.height * own.rgbHeight) && masters.imageSizeValid;
  if (!slave.ltm.ltmSharePreview) return;

  auto& [rect, grid] = slave.ltm.slavePreviewGrid;
  grid = master.ltm.ltmGrid;
  PreviewAxisPlace(Across(rect, grid), {masterFov.x, masterFov.width}, {slaveFov.x, slaveFov.width}, own.rgbWidth,
                   masters.rgbWidth, Quotient<float>(own.fsclOutputSize.width, masters.fsclOutputSize.width));
  PreviewAxisPlace(Down(rect, grid), {masterFov.y, masterFov.height}, {slaveFov.y, slaveFov.height}, own.rgbHeight,
                   masters.rgbHeight, Quotient<float>(own.fsclOutputSize.height, masters.fsclOutputSize.height));
}

void CAlgoControlTq11::AdjustSlavePreviewLTMSizeAndGrid(Channel& ch, const sMetaData&) {
  auto& [rect, grid] = ch.ltm.slavePreviewGrid;
  const Size16 image = ch.sizes.rgbSize;
  if (rect.width < image.width || rect.height < image.height) ExtendTo(ch, rect, grid, {image.width, image.height});
}

void CAlgoControlTq11::AdjustMasterStillLTMSizeAndGrid(Channel& ch, const sMetaData&, sBTRect& rect) {
  ExtendTo(ch, rect, ch.ltm.ltmGridActive.grid, {ch.sizes.rgbWidth, ch.sizes.rgbHeight});
}

// All columns here are those that leave the raw scaler, which may have halved them. The crop of the front scaler counts
// them already.
void CAlgoControlTq11::ComputeSlaveStillLTMSizeGridInfo(const Channel& master, Channel& slave, const sMetaData& meta,
                                                        sBTRect& rect, LtmGrid& grid) {
  const float zoom = meta.fovRatios[master.channel == kWideChannel ? kTeleFromWide : kWideFromTele];
  const std::uint32_t shift = slave.frame.sbsActive;
  const std::uint32_t masterHalved = master.raw.dualRsclEnable, halved = slave.raw.dualRsclEnable;
  const auto& [active, input, crop] = master.pair.groupCrops;
  const Size16 masters = master.sizes.procImageSize, own = slave.sizes.procImageSize;
  const auto& sizes = slave.sizes;
  const sBTRect window = {(sizes.activeRect.x + sizes.zoomCropOriginX) >> halved,
                          sizes.activeRect.y + sizes.zoomCropOriginY, sizes.rsclInWidth, sizes.rsclInHeight};
  const sLTMBlockGeometry blocks = CLTMCoreLTM51::GetLTMBlockSize(crop.width >> shift, crop.height >> shift);
  slave.ltm.ltmShareStill = true;
  StillAxisPlace(
      Across(rect, grid),
      {((active.x + input.x) >> masterHalved) + crop.x, crop.width, std::uint32_t{masters.width} >> masterHalved,
       window.x, window.width, std::uint32_t{own.width} >> halved},
      blocks.x, zoom, shift);
  StillAxisPlace(Down(rect, grid),
                 {active.y + input.y + crop.y, crop.height, masters.height, window.y, window.height, own.height},
                 blocks.y, zoom, shift);
  ExtendTo(slave, rect, grid, {window.width >> shift, window.height >> shift});
}
