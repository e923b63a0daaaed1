// Derives the sizes of a frame from the sensor to the back end, and gives each block the size that it works on.

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/BlockSizes.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/filters/AlgoControl/Geometry.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/ScalerReport.h"

using namespace algoctl;

namespace {

// Smaller previews keep the grid and the statistics that they had, and begin with those of this size.
constexpr Size16 kLtmSizeMin = {544, 416};

// Cuts each side to 16 bits without a check, so 65536 would become 0. Callers must pass sizes that
// fit.
constexpr Size16 Narrow(sRectSize size) {
  return {static_cast<std::uint16_t>(size.width), static_cast<std::uint16_t>(size.height)};
}

void CropsTake(sAlgoControlChDescr& ch, const sMetaData& meta) {
  auto& out = ch.out;
  ch.sizes.activeRect = meta.activeRect;
  ch.sizes.inputRect = meta.inputRect;
  ch.sizes.fsclInputCrop = meta.fsclCrop;
  ch.sizes.fsclOutputSize = Narrow(meta.fsclOutSize);
  ch.sizes.zoomCropOriginX = meta.zoomCrop.x;
  ch.sizes.zoomCropOriginY = meta.zoomCrop.y;
  // The scaler crop and the active crop start out equal for each frame. StillCropDerive reads the
  // active one later.
  std::ranges::copy(meta.scalerCrop, out.besScalerCrop.begin());
  std::ranges::copy(meta.scalerCrop, out.besCropActive.begin());
  std::ranges::copy(meta.outRect, out.besOutRect.begin());

  // The override concerns the size of the video output alone. Its extra lines are dropped then,
  // and also when the auxiliary scaler is cascaded.
  if (meta.out0SizeOverride) {
    out.besOutWidth[kOutVideo] = meta.outSize[kOutVideo].width;
    out.besOutHeight[kOutVideo] = meta.outSize[kOutVideo].height;
  }
  const bool cascaded =
      out.auxSclCascade == kCascadeAlways || (out.auxSclCascade == kCascadeWithGdc && ch.Warps(false));
  if (meta.out0SizeOverride || cascaded) out.besOutExtraLines[kOutVideo] = 0;
}

// A frame from the frame history's store comes with all that the sensor interface has kept.
Size16 InputSizeOf(const Frame& frame) {
  // Other frames take the size of the zoom crop, unless cropReportHold keeps them on the input
  // rectangle like live ones.
  if (!IsLive(frame) && !frame.ch.frame.cropReportHold) return {frame.meta.zoomCrop.width, frame.meta.zoomCrop.height};
  return Narrow({frame.meta.inputRect.width, frame.meta.inputRect.height});
}

void RawSizesDerive(sAlgoControlChDescr& ch, Size16 input) {
  auto& sizes = ch.sizes;
  const bool split = ch.frame.dualRsclSplit;
  sizes.rawInWidth = input.width;
  // With the split, an input 4000 wide gives two parts of 2000, and a segment is a part plus
  // kSplitOverlap. Without it, part and segment equal the whole width.
  sizes.rawPartWidth = split ? input.width / 2 : input.width;
  sizes.rawSegWidth = sizes.rawPartWidth + (split ? kSplitOverlap : 0);
  // The raw scaler halves columns and not lines: 4000x3000 leaves it as 2000x3000.
  sizes.rawOutWidth = sizes.rsclInWidth = input.width >> ch.raw.dualRsclEnable;
  sizes.rawInHeight = sizes.rawPartHeight = sizes.rawSegHeight = sizes.rawOutHeight = sizes.rsclInHeight = input.height;
}

// Steps 0 to 4 go down a pyramid, and steps 5 to 8 up again. Level 1 is padded to whole groups of pixels.
Size16 PyramidLevelOf(Size16 size, std::uint32_t step) {
  constexpr std::uint32_t kDeepest = 4, kLastStep = 8, kPixelGroup = 32;
  // Mirrors the way up onto the way down: step 5 is level 4 again, and step 8 is level 1.
  const std::uint32_t level = step <= kDeepest ? step : kLastStep + 1 - step;
  if (level == 0) return size;
  std::uint32_t width = size.width / 2;
  // For 4000x3000, step 1 pads 2000 columns to 2016, while the last step keeps 2000 to match the
  // unpadded image. Deeper levels halve the padded width: step 4 gives 2016 / 8 = 252 columns and
  // 3000 / 16 lines, rounded up to 188.
  if (step != kLastStep) width = QuotientUp(width, kPixelGroup) * kPixelGroup;
  return Narrow({width >> (level - 1), QuotientUp<std::uint32_t>(size.height, 1 << level)});
}

// Returns the size that leaves the front scaler. It scales only live frames.
Size16 RgbSizesDerive(const Frame& frame) {
  constexpr std::uint32_t kDownwardSteps = 4;
  sAlgoControlChDescr& ch = frame.ch;
  auto& sizes = ch.sizes;
  const Size16 rescaled = {sizes.rsclInWidth, sizes.rsclInHeight};
  // Without a size set for the front scaler, the size that leaves the raw scaler stands in. It
  // replaces what CropsTake has just copied from the metadata.
  if (!sizes.fsclOutputSizeSet) sizes.fsclOutputSize = rescaled;
  Size16 scaled = ch.frame.stillInProgress || HasOwnSettings(frame) ? rescaled : sizes.fsclOutputSize;
  // sbsActive serves as a shift of 0 or 1, so it halves both sides.
  const std::uint32_t shift = ch.frame.sbsActive;
  Size16 rgb = Narrow({std::uint32_t{scaled.width} >> shift, std::uint32_t{scaled.height} >> shift});

  if (ch.frame.multiStepActive && ch.msInfo.mode == kStepsPyramidLevels) {
    scaled = PyramidLevelOf(rescaled, ch.msInfo.step);
    sizes.rawOutWidth = scaled.width;
    sizes.rawOutHeight = scaled.height;
    // The first four steps also halve their level: step 1 of 4000x3000 works on 2016x1500 and
    // gives 1008x750. Odd heights round up. From step 4 on the size stays that of the level.
    rgb = ch.msInfo.step < kDownwardSteps ? Narrow({scaled.width / 2u, (scaled.height + 1u) / 2}) : scaled;
  }

  sizes.rgbSize = rgb;
  sizes.rgbWidth = rgb.width;
  sizes.rgbHeight = rgb.height;
  // Undoes the halving, but a column or line lost to it does not come back: 1921 becomes 960 and
  // then 1920.
  sizes.beifSrcWidth = rgb.width << shift;
  sizes.beifSrcHeight = rgb.height << shift;
  // Must be compared before the next line stores the new size. Stills do not update the stored
  // size, so the first preview after a still does not count as a change. Frame number 0 never
  // counts as one.
  sizes.rgbSizeChanged = rgb != sizes.lastVideoRgbSize && frame.meta.frameNumber != 0;
  if (!ch.frame.stillInProgress) sizes.lastVideoRgbSize = rgb;
  return scaled;
}

Size16 BackEndInputOf(const Frame& frame) {
  const sAlgoControlChDescr& ch = frame.ch;
  // In replay the input already has the size of the output. The video output is preferred, and the
  // auxiliary one is taken if video is off.
  if (ch.out.vioReplayEnable) {
    const eBackEndOutput output = ch.out.besOutEnable[kOutVideo] ? kOutVideo : kOutAux;
    return {ch.out.besOutWidth[output], ch.out.besOutHeight[output]};
  }
  // The width is lowered to a multiple of 4, so 1922 becomes 1920.
  if (frame.IsYuvFromHost()) return Narrow({frame.extra.width & ~3u, frame.extra.height});
  return {ch.sizes.beifSrcWidth, ch.sizes.beifSrcHeight};
}

LtmGrid GridOf(const sLTMBlockGeometry& blocks) {
  return {blocks.x.phase, blocks.y.phase, static_cast<std::uint16_t>(blocks.x.blockSize),
          static_cast<std::uint16_t>(blocks.y.blockSize)};
}

void LtmStatisticsDerive(Topic<HithFields>& hith, const sLTMBlockGeometry& blocks) {
  const auto u16 = [](std::uint32_t value) { return static_cast<std::uint16_t>(value); };
  const sLTMBlockAxis &x = blocks.x, &y = blocks.y;
  // The block geometry gives a start and a size on each axis, while the statistics want corners. A
  // margin of 8 and an area of 640 become 8 and 648.
  hith.hithRect[HithFields::kThumbnail] = CornersOf({x.margin, y.margin, x.AreaSize(), y.AreaSize()});
  hith.thumbnailSize = Narrow({x.ThumbnailSize(), y.ThumbnailSize()});
  hith.thumbnailDownsample = {u16(x.ThumbnailStep()), u16(y.ThumbnailStep())};
  hith.hithRect[HithFields::kLocalHistogram] =
      CornersOf({x.halfGridStart, y.halfGridStart, x.HalfGridSize(), y.HalfGridSize()});
  hith.localHistConfig = {u16(x.HistogramBlockSize()), u16(y.HistogramBlockSize()), u16(x.blockSize), u16(y.blockSize)};
  hith.localHistShift = blocks.shift;
}

bool IsRearSlave(const Frame& frame) { return frame.FollowsMaster() && IsRear(frame.ch.channel); }

// The steps of a still before its last one are treated like a preview, unless it runs at full size.
bool UsesPreviewGrid(const sAlgoControlChDescr& ch) {
  if (!ch.frame.stillInProgress) return true;
  // A still at full size uses the still grid in all of its steps, and so does a still that takes a
  // single step.
  return !ch.sizes.stillFullRes && ch.frame.multiStepActive && !IsLastStep(ch.msInfo.mode, ch.msInfo.step);
}

// A slave does not share a grid whose region lies outside its own image.
void SharedGridCheck(sAlgoControlChDescr& ch) {
  const sBTRegion& region = ch.ltm.ltmGridActive.region;
  // A region with its corners swapped is refused as well. The statement below clears the flag of
  // the current kind, so a bad still does not stop sharing for previews.
  if (region.x0 <= region.x1 && region.y0 <= region.y1 && region.x1 <= ch.sizes.rgbWidth &&
      region.y1 <= ch.sizes.rgbHeight)
    return;
  (ch.frame.stillInProgress ? ch.ltm.ltmShareStill : ch.ltm.ltmSharePreview) = false;
}

// The coordinates are unsigned, so `rect` must not begin left of or above `origin`. Callers ensure
// this by passing a result of FindCommonRect, which starts at or after both of its inputs.
sBTRect RelativeTo(sBTRect rect, const sBTRect& origin) {
  rect.x -= origin.x;
  rect.y -= origin.y;
  return rect;
}

// The crop of a still may reach beyond the part of the frame that was read. Then only part of the output is picture.
void StillCropDerive(const Frame& frame) {
  sAlgoControlChDescr& ch = frame.ch;
  const auto& out = ch.out;
  const sBTRect captured = CapturedPart(frame);
  const sBTRect& crop = out.besCropActive[kOutStill];
  const sBTRect covered = FindCommonRect(captured, crop);
  const std::uint32_t width = out.besOutWidth[kOutStill], height = out.besOutHeight[kOutStill];
  // Scales from crop pixels to output pixels. If a crop of 4000 columns from 0 goes to 2000 output
  // columns and the captured part is 2000 columns from 1000, the picture starts at column 500 and
  // is 1000 wide.
  const auto across = [&](std::uint32_t pixels) { return Quotient(pixels * width, crop.width); };
  const auto down = [&](std::uint32_t lines) { return Quotient(lines * height, crop.height); };
  // The output is centred in its full size, so half of the difference on each axis is border in
  // front of the picture.
  const std::uint32_t left = (out.besOutFullWidth[kOutStill] - out.besOutWidth[kOutStill]) / 2;
  const std::uint32_t top = (out.besOutFullHeight[kOutStill] - out.besOutHeight[kOutStill]) / 2;
  // Stored relative to the full output, border included. The top is lowered to an even line, and
  // the extra lines are added after scaling.
  ch.sizes.stillOutValidRect =
      sRect16::From({left + across(covered.x - crop.x), (top + down(covered.y - crop.y)) & ~1u, across(covered.width),
                     down(covered.height) + out.besOutExtraLines[kOutStill]});
  ch.sizes.stillCropRect = RelativeTo(covered, captured);
}

sBTRect YccCropOf(const Frame& frame, bool still) {
  const sMetaData& meta = frame.meta;
  if (!still) return meta.yccCropVideo;
  // A still that covers the whole frame can use the crop as it is. Otherwise the buffer begins at
  // the captured part, and the crop is cut to that part and counted from its origin.
  if (CoversFrame(meta)) return meta.yccCropStill;
  const sBTRect captured = CapturedPart(frame);
  return RelativeTo(FindCommonRect(captured, meta.yccCropStill), captured);
}

}  // namespace

void CAlgoControl::ImageSizeSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  const bool still = ch.frame.stillInProgress;
  // UsesPreviewGrid reads this below, so it has to be set before the grid is chosen.
  ch.sizes.stillFullRes = still && !ch.frame.sbsActive;
  CropsTake(ch, meta);
  // The order is fixed from here: the raw sizes feed the RGB size, which feeds the back end's
  // input size unless that comes from replay or the host. Moving a call up would make it read
  // sizes of the previous frame.
  RawSizesDerive(ch, InputSizeOf(frame));
  const Size16 scaled = RgbSizesDerive(frame);
  const Size16 backEnd = BackEndInputOf(frame);
  ch.sizes.beInWidth = backEnd.width;
  ch.sizes.beInHeight = backEnd.height;
  BlockSizesProgram(frame, scaled);

  // A preview's histogram leaves out the bottom tenth of the image.
  const bool previewGrid = UsesPreviewGrid(ch);
  if (previewGrid)
    PreviewLtmSetup(frame);
  else
    StillLtmSetup(frame);
  // Checks the placement that either setup has just made, against the RGB size of this frame.
  if (IsRearSlave(frame)) SharedGridCheck(ch);
  // With the preview grid, 1080 lines give 972. This applies to the early steps of a still too, if
  // they use that grid.
  ToneRegionsProgram(ch, previewGrid ? ch.sizes.rgbHeight * 9 / 10 : ch.sizes.rgbHeight);
  ch.sizes.imageSizeValid = true;

  // Cleared first, so that a preview does not inherit the crop of an earlier still.
  ch.sizes.stillCropRect = {};
  if (still) StillCropDerive(frame);
  ch.sizes.yccCropRect = {};
  if (meta.yccMode == kOutputColour || meta.yccMode == kOutputBoth)
    ch.out.clrCrop[PathOf(still)] = ch.sizes.yccCropRect = YccCropOf(frame, still);
  // Set for each frame, so the pyramid gets an empty crop when there is no colour output, whereas
  // the entry of the path then keeps its old value.
  ch.out.clrCrop[kPyramidCrop] = ch.sizes.yccCropRect;
}

sAlgoControlChDescr* CAlgoControl::MasterOf(const Channel& ch) const {
  // Null means that no master has been seen, or that the channel is the master itself. Callers
  // then stop sharing the grid.
  return group_.syncMasterSeen && group_.syncMasterChannel != ch.channel ? ChannelAt(group_.syncMasterChannel)
                                                                         : nullptr;
}

void CAlgoControl::PreviewLtmSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& ltm = ch.ltm;
  const Size16 size = ch.sizes.rgbSize;
  ltm.ltmInputRect = {0, 0, size.width, size.height};
  const bool fits = size.width >= kLtmSizeMin.width && size.height >= kLtmSizeMin.height;
  // An image below the minimum on either side keeps the earlier grid. If there is none yet, the
  // short side is raised to its minimum: 640x360 gets the blocks of 640x416.
  if (fits || ch.hith.hithRect[HithFields::kThumbnail] == sBTRegion{}) {
    const sLTMBlockGeometry blocks = CLTMCoreLTM51::GetLTMBlockSize(std::max(size.width, kLtmSizeMin.width),
                                                                    std::max(size.height, kLtmSizeMin.height));
    LtmStatisticsDerive(ch.hith, blocks);
    ltm.ltmGrid = GridOf(blocks);
  }
  // The region follows the real image size even when the grid was kept from before.
  ltm.ltmGridActive = {CornersOf(ltm.ltmInputRect), ltm.ltmGrid};
  if (!IsRearSlave(frame) || !IsInSync(frame.meta)) return;

  const Channel* master = MasterOf(ch);
  if (!master) {
    // The slave goes on with its own placement from above.
    ltm.ltmSharePreview = false;
    return;
  }
  ComputeSlavePreviewLTMSizeGridInfo(*master, ch, frame.meta);
  AdjustSlavePreviewLTMSizeAndGrid(ch, frame.meta);
  // Replaces the slave's own placement and has to follow both calls, since it reads the result
  // that they leave in slavePreviewGrid.
  ltm.ltmGridActive = {CornersOf(ltm.slavePreviewGrid.rect), ltm.slavePreviewGrid.grid};
}

// A still of the preview's camera uses the preview's grid, which covers only what the preview shows. The raw scaler may
// have halved the still's columns, which the front scaler's crop takes into account already.
void CAlgoControl::StillLtmSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  LtmPlacement& active = ch.ltm.ltmGridActive;
  const Size16 size = ch.sizes.rgbSize;
  sBTRect region = {0, 0, size.width, size.height};
  if (meta.prevMS) {
    const std::uint32_t shift = ch.frame.sbsActive;
    // Finds the preview's part within the still. With a front crop at 40, an input at 100, halved
    // columns and sbsActive set, the left edge is (40 + 50) / 2 = 45. Lines are not halved by the
    // raw scaler, so inputRect.y is added whole.
    region = {(meta.fsclCrop.x + (meta.inputRect.x >> ch.raw.dualRsclEnable)) >> shift,
              (meta.fsclCrop.y + meta.inputRect.y) >> shift, meta.fsclCrop.width >> shift,
              meta.fsclCrop.height >> shift};
  }
  active.grid = GridOf(CLTMCoreLTM51::GetLTMBlockSize(region.width, region.height));
  if ((IsRear(ch.channel) && ch.pair.msControl) || ch.ltm.ltmStillGridAdjust)
    AdjustMasterStillLTMSizeAndGrid(ch, meta, region);
  if (IsRearSlave(frame)) {
    // The slave's step gets the region and grid as the adjustment above has left them, so the two
    // must stay in this order.
    if (const Channel* master = MasterOf(ch))
      ComputeSlaveStillLTMSizeGridInfo(*master, ch, meta, region, active.grid);
    else
      ch.ltm.ltmShareStill = false;
  }
  // Stored after the calls that take `region`, so that it goes with the grid that they have worked
  // on.
  active.region = CornersOf(region);

  // The statistics cover the whole still, even where the active grid spans just the preview's
  // part.
  const sLTMBlockGeometry blocks = CLTMCoreLTM51::GetLTMBlockSize(size.width, size.height);
  LtmStatisticsDerive(ch.hith, blocks);
  const bool ownToneMapping = ch.mpInfo.mode == MULTI_PASS_HELD_OUTPUT || ch.mpInfo.mode == MULTI_PASS_BRACKET;
  // For these passes the front channel and a following slave take the grid of the whole still,
  // replacing what was worked out above. The region stays as stored.
  if (ownToneMapping && (ch.channel == kFrontChannel || frame.FollowsMaster())) active.grid = GridOf(blocks);
}
