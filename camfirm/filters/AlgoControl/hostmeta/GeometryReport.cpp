/*
 * Turns the crops and sizes that the channel works with into rectangles for the host, and fills
 * the Input, Output, KeyPoints and Depth sections with them. The common path is to pick the crop
 * in force, reduce it to what is really shown, map it from its processing domain to the sensor,
 * and limit its size to the frame. Stills take a different route at several of these steps,
 * because their crops come from other fields and stabilisation does not trim them. An empty
 * rectangle stands for an output that is off or, as a limit, for no limit.
 */
#include "camfirm/filters/AlgoControl/hostmeta/GeometryReport.h"

#include "camfirm/common/misc/CropInPicture.h"
#include "camfirm/filters/AlgoControl/Geometry.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/KeyPointGrids.h"
#include "camfirm/filters/AlgoControl/setup/ScalerReport.h"

namespace algoctl {
namespace {

// The mapping depends on whether a still is in progress, so the same rectangle can land elsewhere
// for a still than for a preview.
sBTRect OnSensor(const Frame& frame, const sBTRect& rect, eProcWindowDomain from = PROC_DOMAIN_FES) {
  return Mapped(frame, rect, from, PROC_DOMAIN_SENSOR, frame.ch.frame.stillInProgress);
}

// Limits the size alone and leaves the origin. In a frame 1920 wide, a rectangle at x 100 with
// width 2000 becomes 1920 wide, still at x 100.
sBTRect WithinFrame(sBTRect rect, const sMetaData& meta) {
  rect.width = std::min(rect.width, meta.frameWidth);
  rect.height = std::min(rect.height, meta.frameHeight);
  return rect;
}

// Takes a rectangle that is relative to the part of the frame that the sensor has read out.
sBTRect FromActiveRect(sBTRect rect, const sMetaData& meta) {
  rect.x += meta.activeRect.x;
  rect.y += meta.activeRect.y;
  return rect;
}

// Stabilisation keeps a margin of a tenth around what a preview shows.
sBTRect Shown(const Frame& frame, const sBTRect& crop) {
  // The float value widened to double is slightly more than 1.1, which can matter to a quotient
  // that lies close to a half.
  constexpr double kOverscan = 1.1f;
  if (frame.ch.frame.stillInProgress || !frame.ch.out.besVisOn) return crop;
  const auto width = RoundAway<std::uint32_t>(crop.width / kOverscan);
  const auto height = RoundAway<std::uint32_t>(crop.height / kOverscan);
  // Keeps the smaller rectangle centred: a width of 1100 becomes 1000, and x moves by 50. If the
  // difference is odd, the spare pixel falls to the right or the bottom.
  return {crop.x + (crop.width - width) / 2, crop.y + (crop.height - height) / 2, width, height};
}

// Without a colour output the crop stays empty and is reported as zeros. Only the preview's crop
// is limited to the frame.
void ColourCropsReport(const Frame& frame, sCIspMetaDataSharedInput& input) {
  const auto& sizes = frame.ch.sizes;
  const sMetaData& meta = frame.meta;
  const bool still = frame.ch.frame.stillInProgress;
  sBTRect crop;
  if (HasColourOutput(meta))
    crop = still ? FromCapturedPart(frame, sizes.yccCropRect) : OnSensor(frame, sizes.yccCropRect);
  input.yccCrop = sRect16::From(still ? crop : WithinFrame(crop, meta));
  // Has the size from before the limit, with its origin at zero.
  input.yccCropUnlimited = sRect16::From({0, 0, crop.width, crop.height});

  const sBTRect stillCrop = still ? FromCapturedPart(frame, sizes.stillCropRect) : sBTRect{};
  input.stillCrop = sRect16::From(stillCrop);
  input.stillCropUnshifted = sRect16::From({0, 0, stillCrop.width, stillCrop.height});
}

// The part of the front scaler's output that comes from the active rectangle.
sBTRect ScaledActiveRect(const sMetaData& meta) {
  // The ratio is taken as a float before multiplying, as integers would lose it. With a scaler
  // output of 960 for a frame of 1920, an active x of 200 becomes 100.
  const auto across = [&](std::uint32_t pixels) {
    return Saturate<std::uint32_t>(Quotient<float>(meta.fsclOutSize.width, meta.frameWidth) * pixels);
  };
  const auto down = [&](std::uint32_t lines) {
    return Saturate<std::uint32_t>(Quotient<float>(meta.fsclOutSize.height, meta.frameHeight) * lines);
  };
  const sBTRect& active = meta.activeRect;
  return {across(active.x), down(active.y), across(active.width), down(active.height)};
}

sBTRect MainCropOf(const Frame& frame) {
  const sAlgoControlChDescr& ch = frame.ch;
  const sBTRect crop =
      ch.frame.stillInProgress ? ch.sizes.stillCropRect : Shown(frame, ch.out.besCropActive[kOutVideo]);
  // The crop and the active rectangle must count the same pixels to be intersected, hence the
  // scaled version.
  return frame.meta.validRegion ? FindCommonRect(crop, ScaledActiveRect(frame.meta)) : crop;
}

// In a cascade the second scaler's crop counts the pixels of the main one's image.
sBTRect AuxCropInPicture(const Frame& frame, const sBTRect& crop) {
  const auto& out = frame.ch.out;
  // Without the override the second scaler's crop is already in the right pixels and passes
  // unchanged.
  if (!frame.meta.out0SizeOverride) return crop;
  return CropInPicture(crop, {out.besOutWidth[kOutVideo], out.besOutHeight[kOutVideo]}, out.besCropActive[kOutVideo]);
}

}  // namespace

void InputCropsReport(const Frame& frame, sCIspMetaDataSharedInput& input) {
  const sMetaData& meta = frame.meta;
  const sBTRect whole = {0, 0, meta.frameWidth, meta.frameHeight};
  // A frame that is not live reports its whole area as the sensor's crop; for a live one these
  // fields keep what they hold.
  if (!IsLive(frame)) {
    input.sensorCrop = input.crop = sRect16::From(whole);
    input.sensorOutputWidth = whole.width;
    input.sensorOutputHeight = whole.height;
  }

  const std::uint32_t mode = frame.OwnProcMode();
  // An idle mode has no scaler crop to map, so the input itself is reported, moved by the origin
  // of the active rectangle.
  if (IsIdle(mode)) {
    input.reportedCrop = sRect16::From(FromActiveRect(mode == kProcNone ? whole : meta.inputRect, meta));
    input.reportedFieldOfView = input.reportedCrop;
  } else {
    // The margin is removed before mapping, while the crop still counts the scaler's pixels. The
    // size limit comes last, since it is in the frame's pixels.
    input.reportedCrop = sRect16::From(WithinFrame(OnSensor(frame, Shown(frame, input.outputCrop.Wide())), meta));
    input.reportedFieldOfView =
        sRect16::From(WithinFrame(OnSensor(frame, AuxCropInPicture(frame, input.fieldOfView.Wide())), meta));
  }
  ColourCropsReport(frame, input);
}

void ValidRectsReport(const Frame& frame, sCIspMetaDataSharedOutput& output) {
  const sAlgoControlChDescr& ch = frame.ch;
  const sBTRegion& region = ch.ltm.ltmGridActive.region;
  const sBTRect toneMapped =
      OnSensor(frame, {region.x0, region.y0, region.x1 - region.x0, region.y1 - region.y0}, PROC_DOMAIN_FES_SBS);
  const sGdcMetaInfo& warp = ch.gdc.gdcMetaInfo;
  sBTRect corrected;
  // Stays empty if correction is off or has no valid size. The lambda below takes that as no
  // limit; intersecting with it would wipe out the outputs.
  if (ch.frame.gdcOn && warp.validW && warp.validH)
    corrected = OnSensor(frame, {warp.validX, warp.validY, warp.validW, warp.validH}, PROC_DOMAIN_MAIN);

  const auto valid = [&](bool enabled, const sBTRect& crop, const sBTRect& limit) {
    // An output that is off reports an empty rectangle instead of a leftover crop.
    if (!enabled) return sBTRect{};
    const sBTRect rect = FindCommonRect(toneMapped, OnSensor(frame, crop));
    return WithinFrame(IsEmpty(limit) ? rect : FindCommonRect(rect, limit), frame.meta);
  };
  const auto& out = ch.out;
  // A still counts as the main output even when the video output is off.
  output.validRects[0] = valid(out.besOutEnable[kOutVideo] || ch.frame.stillInProgress, MainCropOf(frame), corrected);
  output.validRects[1] =
      valid(out.besOutEnable[kOutAux], AuxCropInPicture(frame, out.besCropActive[kOutAux]), corrected);
  // The empty limit keeps the corrected area of the warp out of this output's result.
  output.validRects[2] = valid(out.yccEnable, ch.sizes.yccCropRect, {});
  output.gdcOn = ch.frame.gdcOn;
  output.maxGdcStrength = ch.gdc.maxGdcStrength;
}

void KeyPointsReport(const Frame& frame, sCIspMetaDataSharedKeyPoints& section) {
  constexpr std::size_t kClearedBytes = 65;
  const auto& vision = frame.ch.vision;
  const auto [width, height] = OutputSizeOf(frame, PROC_SIZE_KEYPOINT);
  const KeyPointGrids grids(vision, {width, height});
  section.version = 1;
  section.active = vision.keyPointActive;
  // Mapped to the sensor's crop, unlike the other rectangles here, which go to the sensor itself.
  section.region = Mapped(frame, {0, 0, width, height}, PROC_DOMAIN_KEYPOINT, PROC_DOMAIN_SENSOR_CROP);
  std::fill_n(section.reserved24, kClearedBytes, 0);
  section.responseShift = vision.keyPointThresholds.responseShift;
  section.keyOutShift = vision.keyPointThresholds.keyOutShift;
  std::ranges::copy(vision.keyPointThresholds.thresholds, section.thresholds);

  section.width = width;
  section.height = height;
  section.startX = section.startY = grids.kBorder;
  section.blockWidth = grids.block.width;
  section.blockHeight = grids.block.height;
  section.marginX = vision.keyPointMargin[0];
  section.marginY = vision.keyPointMargin[1];
  section.stepX = vision.keyPointConfig.stepX;
  section.stepY = vision.keyPointConfig.stepY;
  section.stepsX = grids.cells.width;
  section.stepsY = grids.cells.height;
}

void DepthInputReport(const Frame& frame, sCIspMetaDataSharedDepth& section) {
  const sAlgoControlChDescr& ch = frame.ch;
  const sRectSize size = DepthInputSize(frame, {ch.out.besOutWidth[kOutVideo], ch.out.besOutHeight[kOutVideo]});
  section.width = size.width;
  section.height = size.height;
  // The table is cleared when none is valid, so that the host does not take old displacements for
  // current ones.
  if (ch.vision.pdeGdcTableValid)
    std::ranges::copy(ch.vision.pdeGdcTable.displacement, section.gdcTable);
  else
    std::ranges::fill(section.gdcTable, 0);
}

}  // namespace algoctl
