// Turns a configured still into one job of the still flow. That flow is set up once, and is never rebuilt.

#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/Routing.h"
#include "camfirm/filters/AlgoControl/request/FlowRequest.h"

using namespace algoctl;

namespace {

class StillRequest : public FlowRequest {
 public:
  explicit StillRequest(const Frame& frame) : FlowRequest(frame, kStill) {}

  void RegistersCopy(CIspHWRegConfigTq11& shadow);
  void SetUp(SemaphoreId flowAck);
  void Update();
  void ModesUpdate();
  void StepSelect();

 private:
  static constexpr bool kNoRawResize = false;

  bool IsColourOnly() const { return !ch_.out.besOutEnable[kOutStill] && meta_.outputMode == kOutputColour; }
  eFlowBaseOutStrmSelect PictureSelect() const {
    return IsColourOnly() ? FLOWBASE_OUT_STRM_CLRPROC : FLOWBASE_OUT_STRM_BES;
  }
  sFlowBaseOutStrmConfig PictureStream() const {
    return IsColourOnly() ? ColourStream(ch_, false) : StillScalerStream(ch_);
  }
  sFlowBaseInputConfig Input(Origin origin) const { return SplitRawInputConfig(ch_, origin, RawInSize(ch_)); }
  Origin ZoomOrigin() const { return {meta_.zoomCrop.x, meta_.zoomCrop.y}; }
  bool InputSizeApply() { return Apply(applied_.stillInputSizeApplied, {ch_.sizes.rawInWidth, ch_.sizes.rawInHeight}); }
  sFlowBaseAlgDataInfo AlgData() const;
  void PdcRawSwitch(bool on);
  void BayerStreamConfigure();
  void PassOutputsSelect();
};

void StillRequest::RegistersCopy(CIspHWRegConfigTq11& shadow) {
  using namespace IspSection;
  const auto copyFor = [&](Destination blocks, std::uint32_t section) {
    if (destinations_ & blocks) SectionsCopy(shadow, {section});
  };
  if (destinations_ & kDestVisionPipe) {
    SectionsCopy(shadow, {VisionPipe0});
    InputSelectSet(request_, VisionPipe0, ch_.vision.visUseBeifSource ? kFromBackEndInterface : kFromMainScalerOutput);
  }
  if (destinations_ & kDestKeyPoints) {
    SectionsCopy(shadow, {KeyDetection});
    InputSelectSet(request_, KeyDetection, kFromVisionPipe);
  }
  copyFor(kDestRscl0, RawScale0);
  if (ch_.raw.dualRsclSecond || IsRawThrough()) SectionsCopy(shadow, {RawScale1});
  SectionsCopy(shadow, {RawMerge});
  copyFor(kDestBayer, Bayer);
  copyFor(kDestRsm, Rsm);
  copyFor(kDestSubBand0, MultiScaleAnalysis);
  copyFor(kDestSubBand1, MultiScaleSynthesis);
  copyFor(kDestNoise, Noise);
  copyFor(kDestColour, Color);
  SectionsCopy(shadow, {FaceDetection});
  copyFor(kDestScaler, Bes);
  LastSectionCopy(shadow);
}

sFlowBaseAlgDataInfo StillRequest::AlgData() const {
  sFlowBaseAlgDataInfo data = AlgDataOf(frame_);
  if (ch_.frame.multiPassActive) data.pass = ch_.mpInfo.passId;
  return data;
}

void StillRequest::PdcRawSwitch(bool on) {
  applied_.stillCropRectApplied4 = ch_.sizes.stillCropRect;
  StreamSwitch(FLOWBASE_OUT_STRM_RSCL, ProcessedRawStream(ch_.sizes.stillCropRect), on);
}

void StillRequest::BayerStreamConfigure() {
  applied_.stillCropRectApplied1 = ch_.sizes.stillCropRect;
  StreamConfigure(FLOWBASE_OUT_STRM_BAYER, ProcessedRawStream(ch_.sizes.stillCropRect));
}

void StillRequest::Update() {
  const sBTRect& crop = ch_.sizes.stillCropRect;
  AlgDataUpdate(AlgData());
  if (!ch_.frame.multiStepActive && InputSizeApply()) InputUpdate(Input(ZoomOrigin()));

  bool destinationsChanged = Apply(applied_.processingDestMaskApplied, destinations_) || VisionChanged();
  if (HasPrescaleOutput() && Changed(kDmaPrescaleRawOutput)) {
    StreamSwitch(FLOWBASE_OUT_STRM_RSCL_PRESCALE, PrescaleRawStream(frame_), dma_[kDmaPrescaleRawOutput]);
    destinationsChanged = true;
  }
  const bool cropMoved = crop.x != applied_.stillCropRectApplied4.x || crop.y != applied_.stillCropRectApplied4.y;
  if (Changed(kDmaPdcRawOutput) || cropMoved) PdcRawSwitch(dma_[kDmaPdcRawOutput]);
  if (destinationsChanged) flow_.EnableOptionalPipeDst(FlowDestinationsOf(destinations_), channel_);
  if (VisionChanged()) VisionOutputsSend(kNoRawResize);

  if (Apply(applied_.stillOutValidRectApplied, ch_.sizes.stillOutValidRect))
    StreamConfigure(PictureSelect(), PictureStream());
  if (dma_[kDmaBayerOutput] && (Changed(kDmaBayerOutput) || crop != applied_.stillCropRectApplied1))
    BayerStreamConfigure();
}

void StillRequest::SetUp(SemaphoreId flowAck) {
  InputSizeApply();
  sFlowBaseInputConfig input = Input(ZoomOrigin());
  input.dataSrc = RawSource();
  if (IsHueMapStep()) {
    input.inX = input.inY = 0;
    HueMapInputTake(input);
  }

  sFlowBaseSetupInfo info = SetupInfo(input, flowAck);
  info.pplMode = FLOWBASE_PPL_RAW2YUV_ALTERNATE;
  info.dstEn = FlowDestinationsOf(destinations_);
  info.outSel = PictureSelect();
  info.outStrm[info.outStrmCount++] = PictureStream();
  AppliedModesSend();  // The flow still has those of its last stream.
  flow_.SetupFlow(&info, channel_);

  if (destinations_ & kDestRscl1 && HasPrescaleOutput())
    StreamSwitch(FLOWBASE_OUT_STRM_RSCL_PRESCALE, PrescaleRawStream(frame_), kOn);
  if (ch_.defects.pdcRawEnableActive) PdcRawSwitch(kOn);
  if (meta_.rawOutputOnFirstPass & 1 && ch_.mpInfo.passId == 0) BayerStreamConfigure();
  applied_.processingDestMaskApplied = destinations_;
  VisionOutputsSend(kNoRawResize);
  Start(AlgData());
}

// Pass 0 of most pass modes writes the Bayer image, and the picture comes from a later pass.
void StillRequest::PassOutputsSelect() {
  const std::uint32_t pass = kPicturePass[PassModeOf(meta_)];
  if (pass != 0) Select(FLOWBASE_OUT_STRM_BAYER, kOn);
  Select(PictureSelect(), kOn, kToSink, pass);
  Select(FLOWBASE_OUT_STRM_RSCL, ch_.defects.pdcRawEnableActive, kToSink, pass);
}

void StillRequest::ModesUpdate() {
  if (!ModesChanged()) return;
  ModesSend();
  if (StepMode() == MULTI_STEP_NONE) {
    InputSizeApply();
    InputUpdate(Input({}));
  }
  PassOutputsSelect();
}

// Only the last step of a pass has outputs.
void StillRequest::StepSelect() {
  if (IsLastStep())
    PassOutputsSelect();
  else
    AllDeselect(ch_.mpInfo.mode == MULTI_PASS_NONE ? 0 : ch_.mpInfo.passId);
}

}  // namespace

void CAlgoControlTq11::SendReqToStillFlow(const Frame& frame) {
  Channel& ch = frame.ch;
  StillRequest request(frame);
  request.RegistersCopy(*RegConfigsOf(ch).main);
  if (ch.link[kStill].running)
    request.Update();
  else
    request.SetUp(flowAckSemaphore_);

  request.ModesUpdate();
  if (ch.frame.multiStepActive) {
    UpdateMultiPassConfig(frame, kStill);
    request.StepSelect();
  }
  request.DmaSwitchesSend();
  request.SyncOutputSend(syncOutputRequest_[kStill], syncOutputApplied_[kStill]);
  request.HostGridRelease();
  request.WarpSend();
}
