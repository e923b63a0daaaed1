// The vision pipe. It makes one small picture, either from the raw image or as the depth engine's input.

#include "camfirm/IspEngine/driver/CISPVisionResDrv.h"
#include "camfirm/IspEngine/driver/CISPVisionStatsDrv.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/setup/BlockRules.h"
#include "camfirm/filters/AlgoControl/setup/VisionScaling.h"

using namespace algoctl;

namespace {

constexpr std::uint8_t kSensorModeInfrared = 1;
constexpr sRectSize kInfraredFrame = {1104, 1312};

// Both raw paths start here. The front end reads the sensor's frame as it was stored, so size,
// first pixel, format and packing come from the metadata. The four blocks are switched off
// explicitly, so that a setting from an earlier frame does not stay in force.
void RawInputSet(const Frame& frame) {
  const sMetaData& meta = frame.meta;
  const sRawPixelInfo& pixels = meta.rawPixelInfo;
  const sVisionDrvIOConfig input = {static_cast<std::uint16_t>(meta.frameWidth),
                                    static_cast<std::uint16_t>(meta.frameHeight), pixels.sensorFirstPixel,
                                    eFEPixelFormat{pixels.pixelFormat}, eFEPixelPackType{pixels.packing}};
  CISPVisionStatsDrv& drv = *frame.ch.drv.visStatsDrv;
  drv.InputConfig(&input);
  drv.PDPEnable(false);
  drv.GlobalLutConfig(false);
  drv.VNFEnable(false);
  drv.MMSEnable(false);
}

// Output 0 carries the picture and output 1 the response, which a raw resize does not write. Each
// output has a DMA flag and a vision flag, set in one statement so that the two agree.
void RawOutputSet(sAlgoControlChDescr& ch, sRectSize size) {
  ch.frame.dmaEnableCurrent[kDmaVisionImage] = ch.vision.visEnables[0] = true;
  ch.frame.dmaEnableCurrent[kDmaVisionResponse] = ch.vision.visEnables[1] = false;
  ch.vision.visOutWidth[0] = size.width;
  ch.vision.visOutHeight[0] = size.height;
}

// The infrared camera's frame is quartered, and then scaled by 328 / 256.
void InfraredResize(const Frame& frame) {
  constexpr std::uint8_t kShift = 2;
  constexpr sRectSize kOutput = {216, 256};
  // The steps have 16 fraction bits: 328 / 256 * 65536 = 83968 = 0x14800, and the inverse 256 /
  // 328 * 65536 = 51150 = 0xC7CE. They fit this frame, shift and output height alone, so a change
  // to one of these needs new steps.
  constexpr std::uint32_t kStep = 0x14800, kInverseStep = 0xC7CE;
  CISPVisionStatsDrv& front = *frame.ch.drv.visStatsDrv;
  CISPVisionResDrv& resizer = *frame.ch.drv.visResDrv;
  RawInputSet(frame);
  front.PreProcessingConfig(VISION_PIXELS_MONO, VISION_DOWNSIZE_MONO, false);
  front.PreProcessingLumaCoeffSet(0, 0, 0);
  front.PreProcessingScaleFactorSet(kShift, kShift);
  resizer.Enable(true);
  resizer.SetResMode(CISPVisionResDrv::kUpscale, CISPVisionResDrv::kUpscale);
  // The resizer sees the picture after the front end's shift by 2, so 1104 x 1312 is 276 x 328
  // here. Divided by 1.28125 that is 215.4 x 256, hence an output 216 wide.
  resizer.SetSrcSize(kInfraredFrame.width >> kShift, kInfraredFrame.height >> kShift);
  resizer.SetupRes(0u, 0u, kStep, kStep, kInverseStep, kInverseStep, kOutput.width, kOutput.height);
  RawOutputSet(frame.ch, kOutput);
}

struct DepthSource {
  sRectSize size;
  bool fromScaler;
};

// Without a video output the main scaler is free. It quarters the picture for the vision pipe, or makes the depth image
// by itself if a quarter would be too small.
DepthSource DepthSourceOf(const Frame& frame) {
  const sAlgoControlChDescr& ch = frame.ch;
  const auto& out = ch.out;
  // The first match decides. This one comes before the video output, so a BEIF source is used even
  // while video runs.
  if (ch.vision.visUseBeifSource) return {{ch.sizes.beifSrcWidth, ch.sizes.beifSrcHeight}, false};
  if (out.besOutEnable[kOutVideo]) {
    // The extra lines are part of the picture's height: 1080 lines and 8 extra ones give 1088.
    const std::uint32_t lines = out.besOutHeight[kOutVideo] + out.besOutExtraLines[kOutVideo];
    return {{out.besOutWidth[kOutVideo], lines}, false};
  }
  // The order matters: the aux crop, else the YCC crop, else the metadata's rectangle. The last is
  // in sensor coordinates and has to be mapped before it can be quartered.
  const sBTRect crop = out.besOutEnable[kOutAux] ? out.besCropActive[kOutAux]
                       : out.yccEnable           ? ch.sizes.yccCropRect
                                       : Mapped(frame, frame.meta.visionRect, PROC_DOMAIN_SENSOR, PROC_DOMAIN_FES);
  const sRectSize quarter = {crop.width / 4, crop.height / 4};
  // Equality counts as too small: a quarter 640 wide will not do for a depth input 640 wide.
  const bool tooSmall = quarter.width <= DepthInputSize(frame, quarter).width;
  if (tooSmall && out.besOutEnable[kOutAux] && ch.channel == kSuperWideChannel)
    return {{ch.sizes.beInWidth, ch.sizes.beInHeight}, false};
  // The size stays that of the quarter even if the scaler makes the depth image. A master channel
  // that is not the wide leader uses the scaler however large the quarter is.
  return {quarter, tooSmall || (ch.vision.visMasterChannel && !IsWideLeader(frame))};
}

}  // namespace

void CAlgoControlTq11::VisionSetup(const Frame& frame) {
  constexpr std::uint32_t kCrops =
      1 << PROC_CROP_VISION | 1 << PROC_CROP_DEPTH | 1 << PROC_CROP_VISION_PIPE0 | 1 << PROC_CROP_KEYPOINT;
  constexpr std::uint32_t kSizes =
      1 << PROC_SIZE_VISION | 1 << PROC_SIZE_DEPTH | 1 << PROC_SIZE_VISION_PIPE0 | 1 << PROC_SIZE_KEYPOINT;
  Channel& ch = frame.ch;
  const sMetaData& meta = frame.meta;
  auto& vision = ch.vision;
  if (!ch.drv.visStatsDrv) return;
  if (frame.ResizesRaw()) {
    // The steps of InfraredResize are constants for one frame size, so the mode alone is not
    // enough. A frame of another size in the same mode takes the general path.
    const bool infrared = vision.rawResizeSensorMode == kSensorModeInfrared &&
                          sRectSize{meta.frameWidth, meta.frameHeight} == kInfraredFrame;
    return infrared ? InfraredResize(frame) : VisionRawResize(frame);
  }
  if (!DepthEnableOf(frame) || meta.skipDepth) return;

  vision.pdeGdcTableValid = false;
  // This has to be set before DepthSourceOf, which reads it, and it decides behindVideo below as
  // well.
  vision.visUseBeifSource = ch.channel == kTeleChannel || ch.frame.stillInProgress;
  const DepthSource source = DepthSourceOf(frame);
  vision.pdeFromScaler = source.fromScaler;
  sProcWindowRect crops;
  sProcWindowSize sizes;
  PDESetup(frame, source.size, source.fromScaler, crops, sizes);
  const bool behindVideo = ch.out.besOutEnable[kOutVideo] && !vision.visUseBeifSource;
  if (CProcWindowService* windows = CProcWindowService::instance)
    windows->ProcWindowSet(
        ch.channel, meta.frameNumber, &crops, &sizes, true, kCrops, kSizes,
        behindVideo || source.fromScaler ? VISION_PIPE_DEFAULT : VISION_PIPE_FROM_FES,
        ePDEPipelineConfig{source.fromScaler},
        {.sbs = ch.frame.sbsActive, .doubleWidth = ch.raw.dualRsclSecond, .setVision = true, .setDepth = true});
}

void CAlgoControlTq11::VisionRawResize(const Frame& frame) {
  Channel& ch = frame.ch;
  const auto& vision = ch.vision;
  const sRectSize input = {frame.meta.frameWidth, frame.meta.frameHeight};
  const VisionScaling scaling = RawScalingOf(input, vision.rawResizeSize, vision.rawResizeForce);
  CISPVisionStatsDrv& front = *ch.drv.visStatsDrv;
  RawInputSet(frame);
  // The first halving is that of the Bayer quads.
  front.PreProcessingConfig(VISION_PIXELS_BAYER, scaling.DownSize(), scaling.halveWidth);
  const auto [red, green, blue] = vision.rawResizeLumaCoeff;
  front.PreProcessingLumaCoeffSet(red, green, blue);
  // The quads already halve once, so a shift of 3 leaves 2 for this step. The lower bound keeps a
  // shift of 0 from becoming -1.
  front.PreProcessingScaleFactorSet(std::max(scaling.shiftX - 1, 0), std::max(scaling.shiftY - 1, 0));
  scaling.WriteTo(*ch.drv.visResDrv, input, vision.rawResizeSize);
  RawOutputSet(ch, vision.rawResizeSize);
}

// The three flags are cleared together on each call, so no frame inherits a response output from
// the one before.
void CAlgoControlTq11::DPMSetup(const Frame& frame) {
  Channel& ch = frame.ch;
  ch.frame.dmaEnableCurrent[kDmaVisionResponse] = ch.vision.visEnables[1] = ch.vision.dpmEnable = false;
}
