// Turns a configured frame into one job of the video flow.

#include "camfirm/IspEngine/Tq11/CIspEngineClientTq11.h"
#include "camfirm/IspEngine/Tq11/CIspFDRegConfigTq11.h"
#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/AlgoControl/Routing.h"
#include "camfirm/filters/AlgoControl/request/FlowRequest.h"
#include "camfirm/filters/Flow/FlowDmaBits.h"

using namespace algoctl;

namespace {

// The flow's bits for the entries of statDmaEnable.
constexpr std::uint32_t kStatDmaBits[kStatDmas] = {flow::kStatShading,   flow::kStatMisc,      flow::kStatTiles,
                                                   flow::kStatThumbnail, flow::kStatLocalHist, flow::kStatFpns,
                                                   flow::kStatAfTiles};

class VideoRequest : public FlowRequest {
 public:
  explicit VideoRequest(const Frame& frame) : FlowRequest(frame, kVideo) {}

  void RegistersCopy(CIspHWRegConfigTq11& shadow, CIspFDRegConfigTq11& faceShadow);
  void SetUp(SemaphoreId flowAck);
  bool Update();  // Returns whether it has configured the outputs anew.
  void PyramidSend();
  void ModesUpdate();
  void PairOutputsSelect(bool justSetUp);
  void SideSwitchesSend();
  void TemporalFilterUpdate();

 private:
  bool MainOutputApply() {
    const bool resized =
        Apply(applied_.mainOutputApplied, {ch_.out.besOutWidth[kOutVideo], ch_.out.besOutHeight[kOutVideo]});
    return Apply(applied_.compressedApplied, {frame_.IsCompressed(kOutVideo), frame_.IsCompressed(kOutAux)}) || resized;
  }
  bool StatEnablesApply();
  std::uint32_t Destinations() const;
  sFlowBaseInputConfig FrameInput();
  eFlowBasePplMode JobKind() const;
  void ScalerStreamsFill(sFlowBaseSetupInfo& info) const;
  void StreamsFill(sFlowBaseSetupInfo& info) const;
  void SideBuffersSend();
  sFlowBaseOutStrmConfig PdcRawStream() const {
    return ProcessedRawStream({0, 0, ch_.sizes.rawPartWidth, ch_.sizes.rawPartHeight});
  }
  void MainOutputsSelect(bool on, bool toSink);
};

void VideoRequest::RegistersCopy(CIspHWRegConfigTq11& shadow, CIspFDRegConfigTq11& faceShadow) {
  using namespace IspSection;
  const std::uint32_t ownRawInput = kFromRawInput0 + channel_;
  for (std::uint32_t instance = 0; instance < kStatInstances; ++instance) {
    if (!ch_.stat[instance].statEnableActive) continue;
    SectionsCopy(shadow, {Stats0FrontEnd + instance, Stats0BackEnd + instance});
    InputSelectSet(request_, Stats0FrontEnd + instance, IsRawThrough() ? ownRawInput : kFromRawInput0);
    InputSelectSet(request_, Stats0BackEnd + instance, kFromStats0FrontEnd + instance);
  }

  const auto& vision = ch_.vision;
  const bool keyDetection = vision.keyPointActive || vision.visEnables[1];
  if (keyDetection || vision.visEnables[0]) {
    const std::uint32_t processed = vision.visUseBeifSource ? kFromBackEndInterface : kFromMainScalerOutput;
    SectionsCopy(shadow, {VisionPipe0});
    InputSelectSet(request_, VisionPipe0, frame_.ResizesRaw() ? ownRawInput : processed);
  }
  if (keyDetection) {
    SectionsCopy(shadow, {KeyDetection});
    InputSelectSet(request_, KeyDetection, kFromVisionPipe);
  }

  SectionsCopy(shadow, {RawMerge, RawScale0});
  if (ch_.raw.dualRsclSecond || IsRawThrough()) SectionsCopy(shadow, {RawScale1});
  SectionsCopy(shadow, {Bayer, Rsm});
  if (destinations_ & kDestSubBand0) SectionsCopy(shadow, {MultiScaleAnalysis});
  if (destinations_ & kDestSubBand1) SectionsCopy(shadow, {MultiScaleSynthesis});
  SectionsCopy(shadow, {Noise, Color, FaceDetection, Bes});
  LastSectionCopy(shadow);

  constexpr std::uint32_t kFacePreprocessing = 1;
  if (ch_.faces.fdEnable)
    CIspEngineClientTq11::ppFDReqList[ch_.mpInfo.requestIndex]->CopySectionFrom(&faceShadow, kFacePreprocessing,
                                                                                kCopyPlain);
}

bool VideoRequest::StatEnablesApply() {
  return Apply(applied_.statEnableSent, {ch_.stat[0].statEnableActive, ch_.stat[1].statEnableActive});
}

std::uint32_t VideoRequest::Destinations() const {
  std::uint32_t mask = FlowDestinationsOf(destinations_);
  if (ch_.stat[0].statEnableActive) mask |= FLOWBASE_DST_STATS0;
  if (ch_.stat[1].statEnableActive) mask |= FLOWBASE_DST_STATS1;
  if (ch_.faces.fdRanThisFrame && destinations_ & kDestColour) mask |= FLOWBASE_DST_BEIF;
  return mask;
}

void VideoRequest::SideBuffersSend() {
  for (std::uint32_t instance = 0; instance < kStatInstances; ++instance) {
    if (!ch_.stat[instance].statEnableActive || !ch_.frame.feStatSetupDone) continue;
    const sFlowBaseStatsBufferInfo info = StatsBufferInfoOf(ch_.stat[instance]);
    flow_.StatsBufferConfig(&info, instance, channel_);
  }
  if (!ch_.faces.fdRanThisFrame) return;
  const sFlowBaseFDProcBufferInfo info = FaceBufferInfoOf(ch_);
  flow_.FDProcBufferConfig(&info, channel_);
}

// The steps of a frame send their own input configurations.
bool VideoRequest::Update() {
  AlgDataUpdate(AlgDataOf(frame_));
  SideBuffersSend();
  if (!ch_.frame.multiStepActive)
    if (const sFlowBaseInputConfig input = FrameInput(); Apply(applied_.inputApplied, input)) InputUpdate(input);
  // A zoom changes the size if the second scaler takes the main output's pictures.
  const bool outputsChanged = MainOutputApply() && meta_.outputMode != kOutputColour;
  if (outputsChanged) {
    sFlowBaseSetupInfo info;
    ScalerStreamsFill(info);
    flow_.ConfigOutStream(info.outSel, info.outStrm, info.outStrmCount, channel_);
    Select(info.outSel, kOn);
  }
  // A zoom moves the colour output's crop, too.
  if (HasColourOutput(meta_) && Apply(applied_.colourCropApplied, ch_.sizes.yccCropRect))
    StreamSwitch(FLOWBASE_OUT_STRM_CLRPROC, ColourStream(ch_, ch_.out.clrOutputCompressed), kOn);

  bool destinationsChanged = VisionChanged();
  destinationsChanged |= Apply(applied_.processingDestMaskApplied, destinations_);
  destinationsChanged |= StatEnablesApply();
  if (HasPrescaleOutput() && Changed(kDmaPrescaleRawOutput)) {
    StreamSwitch(FLOWBASE_OUT_STRM_RSCL_PRESCALE, PrescaleRawStream(frame_), dma_[kDmaPrescaleRawOutput]);
    destinationsChanged = true;
  }
  if (Changed(kDmaPdcRawOutput)) StreamSwitch(FLOWBASE_OUT_STRM_RSCL, PdcRawStream(), dma_[kDmaPdcRawOutput]);
  if (destinationsChanged || ch_.pair.forceDestUpdate) flow_.EnableOptionalPipeDst(Destinations(), channel_);
  const bool visionSourceChanged = Apply(applied_.resizesRawApplied, frame_.ResizesRaw());
  if (visionSourceChanged || VisionChanged() || Changed(kDmaDepthFromScaler))
    VisionOutputsSend(applied_.resizesRawApplied);
  return outputsChanged;
}

sFlowBaseInputConfig VideoRequest::FrameInput() {
  const sRectSize size =
      IsHueMapStep() ? sRectSize{ch_.sizes.inputRect.width, ch_.sizes.inputRect.height} : RawInSize(ch_);
  sFlowBaseInputConfig input = SplitRawInputConfig(ch_, VideoOrigin(ch_), size);
  input.dataSrc = RawSource();
  if (IsHueMapStep()) HueMapInputTake(input);
  if (frame_.IsYuvFromHost()) PictureInputSet(input, frame_);
  if (ch_.out.vioReplayEnable) ReplayInputSet(input, ch_);
  return input;
}

eFlowBasePplMode VideoRequest::JobKind() const {
  if (ch_.out.vioReplayEnable) return FLOWBASE_PPL_YUV_REPLAY;
  if (frame_.IsYuvFromHost()) return FLOWBASE_PPL_YUV2YUV;
  return destinations_ ? FLOWBASE_PPL_RAW2YUV : FLOWBASE_PPL_NO_ENGINE;
}

void VideoRequest::ScalerStreamsFill(sFlowBaseSetupInfo& info) const {
  info.outSel = FLOWBASE_OUT_STRM_BES;
  for (eBackEndOutput output : {kOutVideo, kOutAux}) {
    if (!ch_.out.besOutEnable[output]) continue;
    sFlowBaseOutStrmConfig& stream = info.outStrm[info.outStrmCount++];
    stream = ScalerStream(ch_, output);
    stream.compressed = frame_.IsCompressed(output);
  }
}

void VideoRequest::StreamsFill(sFlowBaseSetupInfo& info) const {
  if (meta_.outputMode == kOutputColour) {
    info.outSel = FLOWBASE_OUT_STRM_CLRPROC;
    info.outStrm[info.outStrmCount++] = ColourStream(ch_, ch_.out.clrOutputCompressed);
    return;
  }
  ScalerStreamsFill(info);
  if (!ch_.faces.fdRanThisFrame) return;

  info.outStrmCount = 1;
  const auto* output = frame_.host.Get<sCIspMetaDataSharedOutput>();
  const sBTRect window = output ? output->window : sBTRect{};
  if (!window.width || !window.height) return;
  sFlowBaseOutStrmConfig& first = info.outStrm[0];
  first.x = window.x;
  first.y = window.y;
  first.width = window.width;
  first.height = window.height;
}

void VideoRequest::SetUp(SemaphoreId flowAck) {
  ch_.out.vioReplayChanged = false;
  MainOutputApply();
  Apply(applied_.colourCropApplied, ch_.sizes.yccCropRect);
  StatEnablesApply();
  applied_.fdRanThisFrameApplied = ch_.faces.fdRanThisFrame;
  applied_.processingDestMaskApplied = destinations_;

  applied_.inputApplied = FrameInput();
  sFlowBaseSetupInfo info = SetupInfo(applied_.inputApplied, flowAck);
  info.pplMode = JobKind();
  info.dstEn = Destinations();
  StreamsFill(info);
  AppliedModesSend();  // The flow still has those of its last stream.
  flow_.SetupFlow(&info, channel_);

  if (ch_.msInfo.mode != MULTI_STEP_NONE) AppliedModesSend();
  if (HasColourOutput(meta_))
    StreamSwitch(FLOWBASE_OUT_STRM_CLRPROC, ColourStream(ch_, ch_.out.clrOutputCompressed), kOn);
  if (destinations_ & kDestRscl1 && HasPrescaleOutput())
    StreamSwitch(FLOWBASE_OUT_STRM_RSCL_PRESCALE, PrescaleRawStream(frame_), kOn);
  if (ch_.defects.pdcRawEnableActive) StreamSwitch(FLOWBASE_OUT_STRM_RSCL, PdcRawStream(), kOn);
  applied_.resizesRawApplied = frame_.ResizesRaw();
  VisionOutputsSend(applied_.resizesRawApplied);
  SideBuffersSend();
  Start(AlgDataOf(frame_));
}

void VideoRequest::PyramidSend() {
  const auto& out = ch_.out;
  if (out.vioReplayEnable && out.auxPyrEnable) ch_.frame.pyramidEn = true;
  const sFlowBasePyramidConfig pyramid = {eDMAPixelFormat{out.pyrPixFmt},
                                          eFEPixelPackType{out.pyrPack},
                                          out.pyrBaseWidth,
                                          out.pyrBaseHeight,
                                          ch_.frame.pyramidEn,
                                          out.auxPyrHalfStep,
                                          out.auxPyrLevels};
  flow_.SetPyramidConfig(&pyramid, channel_);
}

// A change of modes makes the flow forget which streams are selected.
void VideoRequest::ModesUpdate() {
  if (!ModesChanged()) return;
  if (StepMode() == MULTI_STEP_NONE) InputUpdate(FrameInput());
  ModesSend();
  if (PassModeOf(meta_) != MULTI_PASS_NONE) return;
  if (HasColourOutput(meta_)) Select(FLOWBASE_OUT_STRM_CLRPROC, kOn);
  ScalerOutputsSelect();
}

void VideoRequest::MainOutputsSelect(bool on, bool toSink) {
  const std::uint32_t mode = meta_.outputMode;
  if (HasColourOutput(meta_)) Select(FLOWBASE_OUT_STRM_CLRPROC, on, toSink);
  if (mode == kOutputScalers || mode == kOutputBoth || mode == kOutputAuxDecimated)
    Select(FLOWBASE_OUT_STRM_BES, on, toSink);
}

// An idle slave has no outputs. One that only runs for the depth engine makes them, but keeps them from the host.
void VideoRequest::PairOutputsSelect(bool justSetUp) {
  const auto& pair = ch_.pair;
  if (!pair.msControl || !IsLastStep()) return;
  const bool forced = pair.forceDestUpdate || justSetUp;
  if (meta_.prevMS) {
    if (forced) MainOutputsSelect(kOn, kToSink);
    return;
  }
  const bool modeChanged = Apply(applied_.slaveCamProcModeApplied, pair.slaveCamProcMode);
  if (!forced && !modeChanged && applied_.stepModeApplied == MULTI_STEP_NONE) return;
  if (IsIdle(pair.slaveCamProcMode))
    MainOutputsSelect(kOff, !kToSink);
  else
    MainOutputsSelect(kOn, pair.slaveCamProcMode != kProcFull || !IsIdle(pair.slaveCamProcModeRequest));
}

// The DMAs of the statistics and of face detection, and the interface that feeds the latter.
void VideoRequest::SideSwitchesSend() {
  for (std::uint32_t instance = 0; instance < kStatInstances; ++instance)
    for (std::size_t dma = 0; dma < kStatDmas; ++dma)
      SwitchSend(ch_.stat[instance].statDmaEnable[dma], applied_.statDmaEnableSent[instance][dma],
                 {FLOWBASE_DMA_STAT, kStatDmaBits[dma] + instance * flow::kStatSecond});
  for (std::uint32_t map = 0; map < kFaceMaps; ++map)
    SwitchSend(ch_.frame.dmaEnableAux[map], applied_.dmaEnableAuxByFlow[map], {FLOWBASE_DMA_FD, flow::kFdMap0 + map});
  if (Apply(applied_.fdRanThisFrameApplied, ch_.faces.fdRanThisFrame))
    flow_.EnableBEIF(ch_.faces.fdRanThisFrame, channel_);
}

// The reference pictures start anew when the size changes, and after a still.
void VideoRequest::TemporalFilterUpdate() {
  if (!IsLastStep() || frame_.IsYuvFromHost()) return;
  auto& noise = ch_.noise;
  const Size16 size = ch_.sizes.rgbSize;
  const bool afterStill = ch_.frame.lastWasStill && !ch_.frame.stillInProgress;
  if (!noise.ctfStopped && (noise.tfFlags.bypass || afterStill || size != applied_.ltmInputSizeApplied)) {
    flow_.StopCTF(channel_, false);
    noise.ctfStopped = true;
  }
  if (!noise.ctfStopped || noise.tfFlags.bypass) return;
  flow_.StartCTF(eDMAPixelFormat{noise.ctfPixFmt}, eFEPixelPackType{!noise.ctfUnpacked}, true, noise.ctfOption,
                 size.width, size.height, channel_);
  applied_.ltmInputSizeApplied = size;
  noise.ctfStopped = false;
}

}  // namespace

// A flow is built for its outputs, for its kind of input, and for running with or without the engine.
void CAlgoControlTq11::VideoFlowTearDownIfNeeded(Channel& ch) {
  FlowLink& link = ch.link[kVideo];
  const bool engineSwitched = !ch.frame.processingDestMask[kVideo] != !link.applied.processingDestMaskApplied;
  const bool reconfigured = std::exchange(ch.frame.flowResetRequest, false) || ch.out.vioReplayChanged;
  if (!link.running || !(engineSwitched || reconfigured)) return;

  if (reconfigured && !std::exchange(ch.noise.ctfStopped, true)) link.flow->StopCTF(ch.channel, false);
  link.flow->StopFlow(ch.channel);
  link.flow->ExitFlow(ch.channel);
  link.running = false;
  FlushSentQueue(ch);
  ResetDMAEnableState(ch, kVideo);
}

void CAlgoControlTq11::SendReqToFlow(const Frame& frame) {
  Channel& ch = frame.ch;
  VideoRequest request(frame);
  request.RegistersCopy(*RegConfigsOf(ch).main, *RegConfigsOf(ch).faceDetection);

  VideoFlowTearDownIfNeeded(ch);
  const bool mustSetup = !ch.link[kVideo].running;
  bool outputsAreNew = mustSetup;
  if (mustSetup)
    request.SetUp(flowAckSemaphore_);
  else
    outputsAreNew = request.Update();

  request.PyramidSend();
  frame.meta.pyramidBitDepth = static_cast<std::uint8_t>(DMAPixelCountGet(eDMAPixelFormat{ch.out.pyrPixFmt}));
  if (ch.frame.multiStepActive) UpdateMultiPassConfig(frame, kVideo);
  request.ModesUpdate();
  request.PairOutputsSelect(outputsAreNew);
  request.DmaSwitchesSend();
  request.SideSwitchesSend();
  request.TemporalFilterUpdate();
  request.HostGridRelease();
  request.SyncOutputSend(syncOutputRequest_[kVideo], syncOutputApplied_[kVideo]);
  request.WarpSend();
}
