// The key-point detector, which looks at the vision pipe's picture.

#include <algorithm>
#include <cstring>

#include "camfirm/IspEngine/driver/CISPVisionDetKeyDrv.h"
#include "camfirm/IspEngine/driver/CISPVisionResDrv.h"
#include "camfirm/IspEngine/driver/CISPVisionStatsDrv.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/KeyPointGrids.h"
#include "camfirm/filters/AlgoControl/setup/VisionScaling.h"

using namespace algoctl;

namespace {

constexpr std::uint32_t kSideMax = 2047;  // of the detector's image; also the most key points of a line
constexpr std::uint32_t kCellSideMax = 127;
constexpr eDetKeyDrvKeyMode kAllKeyPoints{0};
constexpr eDetKeyDrvKeyNonMaxSuppressMode kSuppressNonMaxima{1};

// Fits the picture into the size that the host wants. It gets back its shape, which the front end may have changed by
// leaving out columns. The vision pipe can't enlarge it, and shrinks it to a sixteenth at most.
sRectSize PictureSizeFor(const Frame& frame, const sBTRect& whole) {
  constexpr float kScaleMin = 1 / 16.0f;
  const KeyPointConfig& wanted = frame.ch.vision.keyPointConfig;
  const sBTRect shape = Mapped(frame, whole, PROC_DOMAIN_FES, PROC_DOMAIN_SENSOR_CROP, frame.ch.frame.stillInProgress);
  const auto scale = [](std::uint32_t side, std::uint32_t source, std::uint32_t limit) {
    return Quotient<float>(std::min({limit ? limit : kSideMax, source, kSideMax}), side);
  };
  const float both = std::max(kScaleMin, std::min(scale(shape.width, whole.width, wanted.targetWidth),
                                                  scale(shape.height, whole.height, wanted.targetHeight)));
  return {Saturate<std::uint32_t>(shape.width * both), Saturate<std::uint32_t>(shape.height * both)};
}

sBTRect WholePictureOf(const sAlgoControlChDescr& ch) { return {0, 0, ch.sizes.beifSrcWidth, ch.sizes.beifSrcHeight}; }

// Returns the picture's size. It isn't written to memory.
sRectSize PictureMake(const Frame& frame) {
  sAlgoControlChDescr& ch = frame.ch;
  const sBTRect whole = WholePictureOf(ch);
  const sRectSize size = PictureSizeFor(frame, whole);
  ch.drv.visStatsDrv->SetPipe0SrcFrame(whole.width, whole.height);
  PictureScale(ch.drv, {whole.width, whole.height}, whole, size);
  ch.frame.dmaEnableCurrent[kDmaVisionImage] = false;
  ch.vision.visUseBeifSource = true;
  return size;
}

void WindowsRegister(const Frame& frame, sRectSize picture, sRectSize image) {
  constexpr std::uint32_t kCrops = 1 << PROC_CROP_VISION_PIPE0 | 1 << PROC_CROP_KEYPOINT;
  constexpr std::uint32_t kSizes = 1 << PROC_SIZE_VISION_PIPE0 | 1 << PROC_SIZE_KEYPOINT;
  const sAlgoControlChDescr& ch = frame.ch;
  sProcWindowRect crops;
  sProcWindowSize sizes;
  crops.crop[PROC_CROP_VISION_PIPE0] = WholePictureOf(ch);
  sizes.size[PROC_SIZE_VISION_PIPE0] = picture;
  crops.crop[PROC_CROP_KEYPOINT] = {0, 0, picture.width, picture.height};
  sizes.size[PROC_SIZE_KEYPOINT] = image;
  if (CProcWindowService* windows = CProcWindowService::instance)
    windows->ProcWindowSet(ch.channel, frame.meta.frameNumber, &crops, &sizes, true, kCrops, kSizes,
                           VISION_PIPE_FROM_FES, PDE_PIPELINE_DEFAULT,
                           {.sbs = ch.frame.sbsActive, .doubleWidth = ch.raw.dualRsclSecond, .setVision = true});
}

}  // namespace

// While the vision pipe makes no picture for the depth engine, it scales the camera's whole picture. A raw image gives
// no key points, and what the host hands in keeps those that its record already has.
void CAlgoControlTq11::KeyPointSetup(const Frame& frame, bool isProcessed) {
  Channel& ch = frame.ch;
  auto& vision = ch.vision;
  const bool active = isProcessed && vision.keyPointEnable && !frame.ResizesRaw() && ch.drv.keyDetectionDrv &&
                      !HasOwnSettings(frame) && !frame.meta.rawPixelInfo.FromHost();
  ch.frame.dmaEnableCurrent[kDmaKeyPoints] = vision.keyPointActive = active;
  if (!active) return;
  const bool servesDepth = vision.visEnables[0];
  const sRectSize picture = servesDepth ? sRectSize{vision.visOutWidth[0], vision.visOutHeight[0]} : PictureMake(frame);
  const std::uint32_t halvings = GetKeySubsampleFactor({0, 0, picture.width, picture.height}, ch);
  const sRectSize image = {picture.width >> halvings, picture.height >> halvings};
  if (!servesDepth) WindowsRegister(frame, picture, image);

  const KeyPointGrids grids(vision, image);
  const sKeypointThresholds& set = vision.keyPointThresholds;
  std::uint16_t thresholds[kKeypointGrid][kKeypointGrid];
  static_assert(sizeof thresholds == sizeof set.thresholds);
  std::memcpy(thresholds, set.thresholds, sizeof thresholds);

  ch.drv.keyResDrv->Enable(false);
  CISPVisionDetKeyDrv& detector = *ch.drv.keyDetectionDrv;
  detector.Enable(true);
  detector.BypassGlobalLut(true);
  detector.KeyDetectionConfig(kAllKeyPoints, kSuppressNonMaxima, static_cast<std::int8_t>(set.responseShift));
  detector.SetSubSample(eDetKeyDrvDecSubSampFactor{halvings});
  detector.SrcFrameSet(picture.width, picture.height);
  detector.DetectRegionSet(KeyPointGrids::kBorder, KeyPointGrids::kBorder, grids.block.width, grids.block.height);
  detector.DetectThresholdSet(thresholds);
  detector.KeyOutShiftSet(set.keyOutShift);
  detector.KeyOutMaxSet(sVisionKeypointOutput::kKeysMax);
  detector.KeyLineMaxSet(kSideMax);

  const auto [marginX, marginY] = vision.keyPointMargin;
  const std::uint32_t stepX = std::min<std::uint32_t>(vision.keyPointConfig.stepX, kCellSideMax),
                      stepY = std::min<std::uint32_t>(vision.keyPointConfig.stepY, kCellSideMax);
  detector.ParedGridEnable(grids.cells.width && grids.cells.height);
  detector.ParedGridRegionSet(marginX, marginY, marginX + grids.cells.width * stepX,
                              marginY + grids.cells.height * stepY, stepX, stepY);
}
