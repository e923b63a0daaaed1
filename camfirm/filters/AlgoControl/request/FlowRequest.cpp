#include "camfirm/filters/AlgoControl/request/FlowRequest.h"

#include "camfirm/filters/AlgoControl/CAlgoControlTq11.h"
#include "camfirm/filters/Flow/FlowDmaBits.h"

namespace algoctl {
namespace {

using namespace flow;

enum Flows : std::uint8_t { kVideoOnly = 1 << kVideo, kStillOnly = 1 << kStill, kBothFlows = kVideoOnly | kStillOnly };

constexpr struct DmaRow {
  std::uint8_t dma;
  eFlowBaseDmaGroup group;
  std::uint32_t bit;
  Flows flows = kBothFlows;
} kDmaTable[] = {
    {kDmaStaticDefects0, FLOWBASE_DMA_RSCL, kRsclDefectTable},
    {kDmaDynamicDefects0, FLOWBASE_DMA_RSCL, kRsclDefectStats},
    {kDmaFocusOutputA0, FLOWBASE_DMA_RSCL, kRsclFpc},
    {kDmaFocusOutputB0, FLOWBASE_DMA_RSCL, kRsclAfe},
    {kDmaStaticDefects1, FLOWBASE_DMA_RSCL, kRsclSecond + kRsclDefectTable},
    {kDmaDynamicDefects1, FLOWBASE_DMA_RSCL, kRsclSecond + kRsclDefectStats},
    {kDmaFocusOutputA1, FLOWBASE_DMA_RSCL, kRsclSecond + kRsclFpc},
    {kDmaFocusOutputB1, FLOWBASE_DMA_RSCL, kRsclSecond + kRsclAfe},
    {kDmaShading, FLOWBASE_DMA_BAYER, kBayerShading},
    {kDmaThumbnail, FLOWBASE_DMA_CLR, kClrThumbnail},
    {kDmaLocalHistogram, FLOWBASE_DMA_CLR, kClrLocalHist},
    {kDmaLtmGrid, FLOWBASE_DMA_CLR, kClrToneGrid},
    {kDmaVisionImage, FLOWBASE_DMA_VIS, kVisImage},
    {kDmaVisionResponse, FLOWBASE_DMA_VIS, kVisResponseMap},
    {kDmaHighlightRecovery, FLOWBASE_DMA_BAYER, kBayerHueMap},
    {kDmaBayerOutput, FLOWBASE_DMA_BAYER, kBayerOutput},
    {kDmaHppGrid, FLOWBASE_DMA_CLR, kClrGainGrid},
    {kDmaDepthFromScaler, FLOWBASE_DMA_BES, kBesOutput0, kVideoOnly},
    {kDmaWarpMesh, FLOWBASE_DMA_BES, kBesMesh},
    {kDmaKeyPoints, FLOWBASE_DMA_VIS, kVisKeyPoints},
    {kDmaPdcRawOutput, FLOWBASE_DMA_RSCL, kRsclOutput},
    {kDmaPrescaleRawOutput, FLOWBASE_DMA_RSCL, kRsclSecond + kRsclOutput},
    {kDmaRsmInput, FLOWBASE_DMA_RSM, 0, kStillOnly},
    {kDmaRsmSecondary, FLOWBASE_DMA_RSM, 3, kStillOnly},
    {kDmaMsMbnr, FLOWBASE_DMA_RSM, kRsmOutput},
    {kDmaNoiseInput, FLOWBASE_DMA_NOI, 0, kStillOnly},
    {kDmaSubBandMerge, FLOWBASE_DMA_CLR, kClrRsmInput},
    {kDmaColourOutput, FLOWBASE_DMA_CLR, kClrOutput0, kStillOnly},
    {kDmaHueMap, FLOWBASE_DMA_HUE_MAP, kHueMapOutput},
    {kDmaPyramidLuma + 0, FLOWBASE_DMA_BES, kBesLevel1Luma + 0, kVideoOnly},
    {kDmaPyramidLuma + 1, FLOWBASE_DMA_BES, kBesLevel1Luma + 2, kVideoOnly},
    {kDmaPyramidLuma + 2, FLOWBASE_DMA_BES, kBesLevel1Luma + 4, kVideoOnly},
    {kDmaPyramidLuma + 3, FLOWBASE_DMA_BES, kBesLevel1Luma + 6, kVideoOnly},
    {kDmaPyramidChroma + 0, FLOWBASE_DMA_BES, kBesLevel1Chroma + 0, kVideoOnly},
    {kDmaPyramidChroma + 1, FLOWBASE_DMA_BES, kBesLevel1Chroma + 2, kVideoOnly},
    {kDmaPyramidChroma + 2, FLOWBASE_DMA_BES, kBesLevel1Chroma + 4, kVideoOnly},
    {kDmaPyramidChroma + 3, FLOWBASE_DMA_BES, kBesLevel1Chroma + 6, kVideoOnly},
};

}  // namespace

FlowRequest::FlowRequest(const Frame& frame, eAlgoControlFlowType type)
    : frame_(frame),
      ch_(frame.ch),
      meta_(frame.meta),
      channel_(ch_.channel),
      type_(type),
      flow_(*ch_.link[type].flow),
      applied_(ch_.link[type].applied),
      request_(*ch_.mpInfo.engineRequest),
      dma_(ch_.frame.dmaEnableCurrent),
      destinations_(ch_.frame.processingDestMask[type]) {}

void FlowRequest::SectionsCopy(CIspHWRegConfigTq11& shadow, std::initializer_list<std::uint32_t> sections) {
  for (std::uint32_t section : sections) request_.CopySectionFrom(&shadow, section, kCopyForced);
}

void FlowRequest::LastSectionCopy(CIspHWRegConfigTq11& shadow) {
  request_.CopySectionFrom(&shadow, IspSection::AuxScaler, kCopyLast | kCopyForced);
  if (IsHueMapStep()) SectionsCopy(shadow, {IspSection::HueMap});
}

std::uint32_t FlowRequest::RawSource() const { return Number(RawInputSource(IsRawThrough() ? channel_ : 0)); }

sFlowBaseSetupInfo FlowRequest::SetupInfo(const sFlowBaseInputConfig& input, SemaphoreId flowAck) const {
  sFlowBaseSetupInfo info;
  info.inputConfig = input;
  info.mpMode = ch_.frame.multiPassActive ? ch_.mpInfo.mode : MULTI_PASS_NONE;  // not those of a still that waits
  info.maxP = passCountOfMode[info.mpMode];
  info.frameArrivedSem = flowAck;
  info.engineClient = ch_.ispEngineClient;
  return info;
}

void FlowRequest::Start(const sFlowBaseAlgDataInfo& data) {
  flow_.StartFlow(&data, channel_);
  ch_.link[type_].running = true;
}

void FlowRequest::AlgDataUpdate(const sFlowBaseAlgDataInfo& data) {
  std::uint32_t nextFrame;
  flow_.UpdateAlgData(&data, 0, &nextFrame, channel_);
}

void FlowRequest::HueMapInputTake(sFlowBaseInputConfig& input) {
  HueMapInputSet(input, meta_);
  const sFlowBaseHueMapDmaDstConfigInfo output = HueMapOutputOf(frame_);
  flow_.SetHueMapDmaDstConfig(&output, channel_);
}

void FlowRequest::VisionOutputsSend(bool rawResize) {
  const sFlowBaseVisProcDmaDstConfigInfo outputs = VisionOutputsOf(ch_, rawResize);
  flow_.SetVisProcDmaDstConfig(&outputs, channel_);
}

void FlowRequest::StreamConfigure(eFlowBaseOutStrmSelect stream, const sFlowBaseOutStrmConfig& config) {
  flow_.ConfigOutStream(stream, &config, 1, channel_);
}

void FlowRequest::Select(eFlowBaseOutStrmSelect stream, bool on, bool toSink, std::uint32_t set) {
  flow_.ConfigOutStreamSelect(stream, set, channel_, on, toSink);
}

void FlowRequest::StreamSwitch(eFlowBaseOutStrmSelect stream, const sFlowBaseOutStrmConfig& config, bool on) {
  StreamConfigure(stream, config);
  Select(stream, on);
}

void FlowRequest::ScalerOutputsSelect() {
  for (eBackEndOutput output : {kOutVideo, kOutAux})
    if (ch_.out.besOutEnable[output]) Select(FLOWBASE_OUT_STRM_BES, kOn);
}

void FlowRequest::AllDeselect(std::uint32_t set) {
  for (std::uint32_t stream = 0; stream < kFlowOutStrmSelects; ++stream)
    Select(eFlowBaseOutStrmSelect{stream}, kOff, kToSink, set);
}

bool FlowRequest::ModesChanged() const {
  return PassModeOf(meta_) != applied_.passModeApplied || StepMode() != applied_.stepModeApplied;
}

void FlowRequest::ModesSend() {
  applied_.passModeApplied = PassModeOf(meta_);
  applied_.stepModeApplied = StepMode();
  AppliedModesSend();
}

void FlowRequest::AppliedModesSend() {
  flow_.ConfigureMultiPassMultiStep(applied_.passModeApplied, passCountOfMode[applied_.passModeApplied],
                                    applied_.stepModeApplied, stepCountOfMode[applied_.stepModeApplied], channel_);
}

// Only the step that makes the image has outputs.
void FlowRequest::StepOutputsSelect() {
  if (!HasHueMapStep(ch_.msInfo.mode)) return;
  if (ch_.msInfo.step != STEP_IMAGE) {
    AllDeselect(0);
    ModesSend();
    return;
  }
  const bool stillOutput = ch_.out.besOutEnable[kOutStill];
  const bool colourIsIntermediate = ch_.msInfo.mode == MULTI_STEP_HUE_MAP && type_ == kStill && stillOutput;
  if (HasColourOutput(meta_)) Select(FLOWBASE_OUT_STRM_CLRPROC, kOn, !colourIsIntermediate);
  ScalerOutputsSelect();
  if (ch_.frame.stillInProgress && stillOutput) Select(FLOWBASE_OUT_STRM_BES, kOn);
}

void FlowRequest::SwitchSend(bool on, bool& applied, DmaBit dma) {
  if (Apply(applied, on)) flow_.EnableDma(dma.group, dma.bit, on, channel_);
}

void FlowRequest::DmaSwitchesSend() {
  for (const DmaRow& row : kDmaTable)
    if (row.flows >> type_ & 1) SwitchSend(dma_[row.dma], applied_.dmaEnableByFlow[row.dma], {row.group, row.bit});
  applied_.dmaEnableByFlow = dma_;
}

void FlowRequest::SyncOutputSend(bool requested, bool& applied) {
  if (Apply(applied, requested)) flow_.EnableSyncOutput(requested, channel_);
}

void FlowRequest::HostGridRelease() {
  if (ch_.frame.cropReportHold) ch_.ltm.ltmAuxBuffer.Reset();
}

// The video flow's colour stream is left alone while it goes to the host.
void FlowRequest::WarpSend() {
  const bool warps = ch_.frame.gdcOn;
  flow_.EnableTileGDC(warps, warps && ch_.frame.gdcTwoPass, channel_);
  if (warps && (type_ == kStill || !ch_.out.yccEnable))
    StreamConfigure(FLOWBASE_OUT_STRM_CLRPROC, WarpInputStream(ch_));
}

}  // namespace algoctl

void CAlgoControlTq11::UpdateMultiPassConfig(const Frame& frame, eAlgoControlFlowType type) {
  algoctl::FlowRequest(frame, type).StepOutputsSelect();
}
