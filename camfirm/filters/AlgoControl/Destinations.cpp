// Decides which blocks a job runs through, and which of its side outputs are on.

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/service/CProcWindowService.h"

using namespace algoctl;

namespace {

constexpr std::uint32_t kDestWithoutScaler = kDestAll & ~kDestScaler;

// The mask starts as that of the flow's last job, which some passes, steps and modes keep.
class DestinationChoice {
 public:
  // The members refer to the channel's own fields, so each change takes effect there at once. The
  // mask belongs to one flow and is what that flow's next job starts from. The DMA switches are
  // shared by both flows.
  explicit DestinationChoice(const Frame& frame)
      : frame_(frame),
        ch_(frame.ch),
        mask_(ch_.frame.processingDestMask[ch_.FlowTypeFor(ch_.frame.stillInProgress)]),
        dma_(ch_.frame.dmaEnableCurrent) {}

  // A slave's video frame is ruled by the pair, even if steps or passes are active. Its stills are
  // treated like those of any camera. Steps come before passes. The corrections at the end apply
  // to whatever the branch chose or kept.
  void Make() {
    // Set before the branches, because several of them switch it off again.
    dma_[kDmaPdcRawOutput] = ch_.defects.pdcRawEnableActive;
    if (frame_.FollowsMaster() && !ch_.frame.stillInProgress)
      ForSlave();
    else if (ch_.frame.multiStepActive)
      ForStep();
    else if (ch_.frame.multiPassActive)
      ForPass();
    else
      ForSingleFrame();

    if (ch_.frame.dualRsclSplit && mask_ & kDestBayer) mask_ |= kDestRscl1;  // It makes the picture's right half.
    // Cleared first, because a kept mask may still have the sub-bands of an earlier job. It relies
    // on subBandActive as GroupsChoose has left it, so the groups must be chosen before.
    mask_ &= ~(kDestSubBand0 | kDestSubBand1);
    if (ch_.frame.subBandActive && !ch_.out.vioReplayEnable) mask_ |= kDestSubBand0 | kDestSubBand1;
    // Comes last, so that no branch can leave the scaler on without an output. A step that asks
    // for the scaler alone then loses it, too.
    if (!HasScalerOutput()) mask_ &= ~kDestScaler;
  }

 private:
  // A still counts its own output and nothing else: with just the video output enabled, the answer
  // is false for a still and true for a preview.
  bool HasScalerOutput() const {
    const auto& enabled = ch_.out.besOutEnable;
    return ch_.frame.stillInProgress ? enabled[kOutStill] : enabled[kOutVideo] || enabled[kOutAux];
  }
  std::uint32_t Base() const {
    const bool colourOnly = frame_.meta.outputMode == kOutputColour && !ch_.out.besOutEnable[kOutStill];
    return colourOnly ? kDestWithoutScaler : kDestAll;
  }
  std::uint32_t SecondRescaler() const { return ch_.raw.dualRsclSecond ? kDestRscl1 : 0u; }
  // Key points need the vision pipe, so their bit comes together with that of the pipe. The pipe
  // can also run alone.
  std::uint32_t Vision() const {
    const auto& vision = ch_.vision;
    if (vision.keyPointActive || vision.visEnables[1]) return kDestVisionPipe | kDestKeyPoints;
    return vision.visEnables[0] ? kDestVisionPipe : 0u;
  }

  void Off(std::initializer_list<Dma> dmas) {
    for (Dma dma : dmas) dma_[dma] = false;
  }
  void VisionOff() { Off({kDmaVisionImage, kDmaVisionResponse, kDmaDepthFromScaler, kDmaKeyPoints}); }
  void ProcessingOff() { Off({kDmaThumbnail, kDmaLocalHistogram, kDmaLtmGrid, kDmaHighlightRecovery, kDmaHppGrid}); }
  void FacesOff() {
    ch_.frame.dmaEnableAux = {};
    ch_.faces.fdRanThisFrame = false;
  }
  void ToneStatisticsOn() { dma_[kDmaThumbnail] = dma_[kDmaLocalHistogram] = true; }

  void Nothing() {
    mask_ = 0;
    dma_ = {};
    FacesOff();
  }
  // Unlike Nothing, this leaves the switches it does not name as they are, among them the PDC raw
  // output that Make has just set.
  void RawOnly() {
    mask_ = kDestRscl0;
    dma_[kDmaShading] = false;
    ProcessingOff();
    VisionOff();
    FacesOff();
  }
  // An enabled raw PDP asks for the output even if the caller does not, but suppression and a
  // camera other than the infrared one overrule both. The switch is written either way, whereas
  // the rescaler's bit is added and not taken away.
  void PrescaleOutput(bool wanted) {
    const bool on =
        frame_.meta.IsFromIRCamera() && !ch_.defects.rawOutputSuppressed && (wanted || ch_.defects.rawPdpEnable);
    dma_[kDmaPrescaleRawOutput] = on;
    if (on) mask_ |= kDestRscl1;
  }

  void ForSlave() {
    const std::uint32_t mode = ch_.pair.slaveCamProcMode;
    if (mode == kProcNone) {
      Nothing();
    } else if (mode != kProcRawOnly) {
      mask_ = frame_.meta.outputMode == kOutputColour ? kDestWithoutScaler : kDestAll;
      if (mode == kProcFull) mask_ |= Vision();
    } else if (ch_.pair.slaveRefresh[0] || ch_.pair.slaveRefresh[1]) {
      // GroupsChoose sets up everything up to the YCC blocks on the same condition. The two have
      // to stay alike, or blocks would run without set-up.
      mask_ = kDestPipe;
      VisionOff();
      FacesOff();
    } else {
      RawOnly();
    }
    // Has to follow the choice above, which overwrites the mask. So even a slave in mode kProcNone
    // can end up with the second rescaler running.
    PrescaleOutput(WantsRawPath(frame_.meta));
  }

  void ForStep() {
    // Other step modes keep the mask of the flow's last job.
    if (!HasHueMapStep(ch_.msInfo.mode)) return;
    if (ch_.msInfo.step == STEP_HUE_MAP) {
      mask_ = kDestHueMap;
      dma_[kDmaPdcRawOutput] = false;
    } else if (ch_.msInfo.step == STEP_IMAGE) {
      mask_ = Base() | Vision() | (ch_.msInfo.mode == MULTI_STEP_HUE_MAP_PYRAMID ? SecondRescaler() : 0);
    } else {
      mask_ = kDestScaler;
    }
  }

  // Passes that match no branch keep the flow's mask, for example pass 0 of a flash sequence
  // without raw output.
  void ForPass() {
    const eMultiPassMode mode = ch_.mpInfo.mode;
    const std::uint16_t pass = ch_.mpInfo.passId;
    // Bit 0 asks for the raw output. The switch is written on every pass, so it goes off again
    // after pass 0.
    dma_[kDmaBayerOutput] = frame_.meta.rawOutputOnFirstPass & 1 && pass == 0;
    if (dma_[kDmaBayerOutput]) {
      mask_ = kDestRscl0 | kDestBayer;
      ProcessingOff();
      Off({kDmaVisionImage, kDmaVisionResponse, kDmaDepthFromScaler, kDmaPdcRawOutput});
    } else if ((mode == MULTI_PASS_RAW_FIRST && pass == 1) || (mode == MULTI_PASS_FLASH && pass == 3) ||
               mode == MULTI_PASS_BRACKET) {
      mask_ = kDestAll | Vision();
    } else if (mode == MULTI_PASS_FLASH && pass != 0) {
      mask_ = kDestPipe;
      ToneStatisticsOn();
      dma_[kDmaPdcRawOutput] = false;
    } else if (mode == MULTI_PASS_HELD_OUTPUT && pass == 1) {
      mask_ = kDestAll | Vision();
      ToneStatisticsOn();
      PrescaleOutput(WantsRawPathInPasses(frame_.meta));
    } else if (mode == MULTI_PASS_HELD_OUTPUT && pass == 2) {
      mask_ = 0;
      dma_[kDmaPdcRawOutput] = false;
    }
  }

  void ForSingleFrame() {
    // A mode that is not listed keeps the mask. In a replay the main blocks are left out, and just
    // the scaler and vision remain.
    switch (frame_.OwnProcMode()) {
      case kProcNone:
        Nothing();
        break;
      case kProcRawOnly:
        RawOnly();
        break;
      case kProcFull:
        mask_ = (ch_.out.vioReplayEnable ? kDestScaler : Base() | SecondRescaler()) | Vision();
        break;
    }
    PrescaleOutput(WantsRawPath(frame_.meta));
  }

  const Frame& frame_;
  sAlgoControlChDescr& ch_;
  std::uint32_t& mask_;
  DmaSwitches& dma_;
};

// The order is one of preference: the auxiliary output, then the YCC crop, then the video output.
// Null means that there is no picture for the pyramid.
const sBTRect* PyramidSourceOf(const Topic<OutputFields>& out) {
  if (out.besOutEnable[kOutAux]) return &out.besCropActive[kOutAux];
  if (out.yccEnable) return &out.clrCrop[kPyramidCrop];
  return out.besOutEnable[kOutVideo] ? &out.besCropActive[kOutVideo] : nullptr;
}

}  // namespace

void CAlgoControlTq11::MainProcessingDestSetup(const Frame& frame) { DestinationChoice(frame).Make(); }

// Registers where the pyramid's picture comes from, so that rectangles can be mapped into it.
void CAlgoControlTq11::UpdateProcWindow(const Frame& frame) {
  const Channel& ch = frame.ch;
  CProcWindowService* windows = CProcWindowService::instance;
  if (!windows || ch.frame.stillInProgress) return;
  sProcWindowRect crops;
  sProcWindowSize sizes;
  if (const sBTRect* source = PyramidSourceOf(ch.out)) {
    crops.crop[PROC_CROP_THUMBNAIL] = *source;
    sizes.size[PROC_SIZE_THUMBNAIL] = {ch.out.pyrBaseWidth, ch.out.pyrBaseHeight};
  }
  // Without a source the frame is registered all the same, with the crop and size as they were
  // constructed. The two masks name the thumbnail entries, the ones filled above.
  windows->ProcWindowSet(ch.channel, frame.meta.frameNumber, &crops, &sizes, true, 1 << PROC_CROP_THUMBNAIL,
                         1 << PROC_SIZE_THUMBNAIL, VISION_PIPE_DEFAULT, PDE_PIPELINE_DEFAULT,
                         {.sbs = ch.frame.sbsActive, .doubleWidth = ch.raw.dualRsclSecond});
}
