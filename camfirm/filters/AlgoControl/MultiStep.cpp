// The work of one step of a frame, for generation 11.

#include "camfirm/IspEngine/driver/CISPBESProcDrv.h"
#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/FormatTables.h"
#include "camfirm/filters/AlgoControl/Routing.h"
#include "camfirm/filters/AlgoControl/request/FlowRequestRecords.h"
#include "camfirm/filters/Flow/CFlowBase.h"

using namespace algoctl;

namespace {

CFlowBase& FlowOfStep(const sAlgoControlChDescr& ch) { return *ch.link[ch.FlowTypeFor(ch.frame.stillInProgress)].flow; }

// A still is read from the origin, a video frame from its own video origin. Both use the raw input
// size.
sFlowBaseInputConfig StepInput(const sAlgoControlChDescr& ch) {
  return SplitRawInputConfig(ch, ch.frame.stillInProgress ? Origin{} : VideoOrigin(ch), RawInSize(ch));
}

void StandardInputSend(const sAlgoControlChDescr& ch) {
  const sFlowBaseInputConfig input = StepInput(ch);
  FlowOfStep(ch).UpdateInputConfig(&input, ch.channel);
}

}  // namespace

// Runs once for each step. The general and size setup comes first, then the work of the step that
// msInfo names, then the destinations. Modes without a hue map step only get a new input
// configuration here.
void CAlgoControlTq11::ChannelMultiStepProcess(const Frame& frame) {
  Channel& ch = frame.ch;
  ch.frame.subBandActive = frame.extra.flags & kFlagNoiseReduction && ch.frame.sbsActive;
  MiscSetup(frame);
  ImageSizeSetup(frame);

  // Overrides what FrameFlagsSet took from the metadata: in this mode, only the pyramid step may
  // have the pyramid on.
  if (ch.msInfo.mode == MULTI_STEP_HUE_MAP_PYRAMID) ch.frame.pyramidEn = ch.msInfo.step == STEP_PYRAMID;
  if (!HasHueMapStep(ch.msInfo.mode))
    StandardInputSend(ch);
  else if (ch.msInfo.step == STEP_HUE_MAP)
    HueMapStep(frame);
  else if (ch.msInfo.step == STEP_IMAGE)
    MainStep(frame);
  else
    PyramidStep(frame);

  MainProcessingDestSetup(frame);
  // Host metadata and the processing window are updated once per frame, after its last step. In a
  // mode of three steps, that is step 2.
  if (!IsLastStep(ch.msInfo.mode, ch.msInfo.step)) return;
  UpdateHostMetaData(frame);
  UpdateProcWindow(frame);
}

// Makes the hue map from the second exposure, for highlight recovery in the next step.
void CAlgoControlTq11::HueMapStep(const Frame& frame) {
  Channel& ch = frame.ch;
  // FrameFlagsSet ran once for the whole frame, so each step must set these flags for itself.
  ch.frame.subBandActive = ch.frame.gdcOn = ch.frame.feStatSetupDone = false;
  HueMapSetup(frame);
  // Without a second raw buffer the step still gets an input configuration, but no hue map
  // destination, and the code below leaves hrOutput as it was.
  if (!frame.buffers[QuorlithOutSlot::kSecondRaw]) return StandardInputSend(ch);

  const sFlowBaseInputConfig raw = StepInput(ch);
  // Only position, size and dualRscl carry over from the standard input. The other members start
  // from their defaults before HueMapInputSet.
  sFlowBaseInputConfig input = {.inX = raw.inX, .inY = raw.inY, .width = raw.width, .height = raw.height};
  input.dualRscl = raw.dualRscl;
  HueMapInputSet(input, frame.meta);
  const sFlowBaseHueMapDmaDstConfigInfo output = HueMapOutputOf(frame);
  FlowOfStep(ch).UpdateInputConfig(&input, ch.channel);
  FlowOfStep(ch).SetHueMapDmaDstConfig(&output, ch.channel);

  const CBuffer* hueMap = frame.buffers[QuorlithOutSlot::kHueMap];
  HrOutput& hr = ch.raw.hrOutput;
  // Without a hue map buffer the stride is 0, and so is the total in hrDmaA, while width and
  // height are still recorded. A stride of 1024 and 300 lines give 307200.
  hr.hrDmaE = hueMap ? hueMap->stride[0] : 0;
  hr.hrDmaA = hr.hrDmaE * output.size.height;
  hr.hrDmaB = output.size.width;
  hr.hrDmaC = output.size.height;
}

// Sets up the statistics and the processing blocks for the image itself, and sends the input
// configuration last, once all of them have had their setup.
void CAlgoControlTq11::MainStep(const Frame& frame) {
  Channel& ch = frame.ch;
  FEStatSetup(frame);
  ch.frame.feStatSetupDone = true;
  // Marks the enable of each active statistics instance as not yet sent. The record is kept in the
  // video link, for stills too.
  for (std::size_t instance = 0; instance < kStatInstances; ++instance)
    if (ch.stat[instance].statEnableActive) ch.link[kVideo].applied.statEnableSent[instance] = false;
  // A camera that follows the master is judged by the mode set for it as a slave, others by their
  // own. When idle, sub-band splitting, warp and key points are off.
  const bool isIdle = IsIdle(frame.FollowsMaster() ? ch.pair.slaveCamProcMode : frame.OwnProcMode());
  if (isIdle) ch.frame.subBandActive = ch.frame.gdcOn = false;

  FrontRawSetup(frame);
  NoiseRawSetup(frame);
  RgbSetup(frame);
  YccSetup(frame);
  FDSetup(frame);
  BESSetup(frame);
  VisionSetup(frame);
  KeyPointSetup(frame, !isIdle);
  StandardInputSend(ch);
}

// The auxiliary scaler reads back what it wrote in the main step, and builds the pyramid from that.
void CAlgoControlTq11::PyramidStep(const Frame& frame) {
  Channel& ch = frame.ch;
  auto& out = ch.out;
  ch.frame.subBandActive = ch.frame.gdcOn = ch.frame.feStatSetupDone = false;
  // The base of the pyramid is exactly the picture that the auxiliary output wrote, so size,
  // format and packing are taken from its records and not from the raw input.
  const std::uint16_t width = out.pyrBaseWidth = out.besOutWidth[kOutAux];
  const std::uint16_t height = out.pyrBaseHeight = out.besOutHeight[kOutAux];
  const eDMAPixelFormat format = besFormatOfOutFormat(out.besOutFormat[kOutAux]);
  out.pyrPixFmt = format;
  out.pyrPack = out.besOutPack[kOutAux];

  // The base counts as a level itself: auxPyrLevels of 3 leaves two further ones, so the DMA loop
  // below turns on levels 0 and 1 and turns the rest off.
  const int furtherLevels = out.auxPyrLevels - 1;
  if (CISPBESProcDrv* scaler = ch.drv.besProcDrv) {
    scaler->SetSrcSize(width, height, kAuxScaler);
    scaler->SetScalerCropStart(0, 0, kAuxScaler);
    // The first further level has half the base size, rounded down: 1440 x 1080 becomes 720 x 540.
    scaler->SetOutputPictureSizeFormat(
        {.sourceWidth = width,
         .sourceHeight = height,
         .width = static_cast<std::uint16_t>(width / 2),
         .height = static_cast<std::uint16_t>(height / 2),
         .format = eBESProcOutputFormat{out.besOutFormat[kOutAux]},
         .chromaOffset = {out.chromaSampleOffset[0][kOutAux], out.chromaSampleOffset[1][kOutAux]},
         .pixelFormat = format},
        kAuxScaler);
    scaler->SetAuxSclPyrConfig(out.auxPyrEnable, out.auxPyrHalfStep, furtherLevels);
  }
  for (int level = 0; level < kPyramidDmaLevels; ++level)
    ch.frame.dmaEnableCurrent[kDmaPyramidLuma + level] = ch.frame.dmaEnableCurrent[kDmaPyramidChroma + level] =
        level < furtherLevels;
  InputSelectSet(*RegConfigsOf(ch).main, IspSection::AuxScaler, kFromPyramidInput);

  const sFlowBaseInputConfig input = {.width = width,
                                      .height = height,
                                      .dmaFmt = format,
                                      .packType = eFEPixelPackType{out.pyrPack},
                                      .dataSrc = Number(eDataSource::PyramidInput)};
  // Goes to the video link's flow even for a still, unlike the other steps, which choose the flow
  // through FlowOfStep.
  ch.link[kVideo].flow->UpdateInputConfig(&input, ch.channel);
}
