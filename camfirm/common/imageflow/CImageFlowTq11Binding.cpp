// Hands a channel's pipes and pools to its filters, and changes their routing.

#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/imageflow/FlowWiring.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/DCN/AttentionProperties.h"
#include "camfirm/filters/DCN/FDProperties.h"
#include "camfirm/filters/MotionCapture/CMotionCaptureBase.h"

namespace {

using namespace wiring;

constexpr std::uint32_t kFDClassic = 1;
constexpr std::uint32_t kFDDepthOutputs = 2;

// Where the host-fed pools go, beyond those that the base class knows.
struct sHostPoolUse {
  CImageFlowDynamicPooID id;
  sFlowSlot slot;
  bool videoFlowMayStandIn = false;  // for a missing still flow
};
constexpr sHostPoolUse kHostPoolUses[] = {
    {1, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_BES0}},
    {2, {FILTER_BEFDPROC, CBEFDPROCESSORTq11_POOL_0}},
    {4, {FILTER_IC, CIC_POOL_STAT0}},
    {5, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_RAW_PROC}},
    {5, {FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOL_RAW_PROC}},
    {6, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_CLR}},
    {7, {FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOL_BES_ALTERNATE}, true},
    {9, {FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_BES1}},
    {12, {FILTER_PDEPROC, 0}},
    {13, {FILTER_PDEPROC, 1}},
    {14, {FILTER_PDEPROC, 2}},
    {15, {FILTER_PDEPROC, 3}},
    {16, {FILTER_PDEPROC, 6}},
    {17, {FILTER_PDEPROC, 4}},
    {19, {FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOL_CLR_ALTERNATE}, true},
    {20, {FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOL_BAYER}, true},
    {21, {FILTER_VISRESIZE, CVisionResize::kPoolHostImage}},
    {22, {FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOL_RSCL}},
    {23, {FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOL_FPC_HOST}},
    {24, {FILTER_VIO, VIO_POOL_0}},
    {28, {FILTER_PDEPROC, CPDEPROC_POOL_META}},
};

constexpr sFlowLink kControlLoop[] = {
    NoOut(FILTER_AF, CAFBase::OUTPUT_LENS_CONTROLLER),     In(FILTER_AE, CAEBase::INPUT_STATISTICS, "Stat2AE"),
    In(FILTER_AF, CAFBase::INPUT_STATISTICS, "Stat2AF"),   In(FILTER_AWB, CAWBBase::INPUT_STATISTICS, "Stat2AWB"),
    In(FILTER_PDAF, CPDAF::INPUT_PIXELS, "AlgoOutFPCAFE"), In(FILTER_LSC, CLSC2::INPUT_STATISTICS, "Stat2LSC"),
    In(FILTER_FOD, FOD_INPUT_STATISTICS, "Stat2FOD"),      Out("FOD2Algo"),
    AlgoFrameIn(CALGOCONTROL_INPUT_FOD, "FOD2Algo"),       AlgoFrameIn(CALGOCONTROL_INPUT_AWB, "AWB2Algo"),
};

constexpr sFlowLink kPrimaryStatistics[] = {
    Out("ICStatOut0"),
    Pool(FILTER_IC, CIC_POOL_STAT0),
    In(FILTER_FESTAT, 0, "ICStatOut0"),
    In(FILTER_AWB, CAWBBase::INPUT_STATISTICS, "Stat2AWB"),
    Outputs(FILTER_FESTAT, CFESTAT_OUTPUTS),
    Out("Algo2AE"),
    Out("Algo2AF"),
    Out("Algo2AWB"),
    Out("Algo2LSC"),
    Out("Algo2FOD"),
};

// The way of a frame from capture to the sink. Depth processing reads the video flow, which leaves "QuorlithPDE"
// without a reader. The flows' odometry outputs are bound on request.
constexpr sFlowLink kFramePath[] = {
    Pools(FILTER_QUORLITH, CQUORLITH_POOLS),
    In(FILTER_QUORLITH, CQUORLITH_INPUT_FRAME, "ICOut"),
    In(FILTER_QUORLITH, CQUORLITH_INPUT_VISION_RESIZE, "VISRES"),
    In(FILTER_QUORLITH, CQUORLITH_INPUT_VISION_RESIZE_IR, "VISRES1"),
    Out("QuorlithOut"),
    Out("QuorlithStripProcess"),
    Out("QuorlithSink"),
    Out("QuorlithPDE"),
    Out("Quorlith2FDDcn"),

    Pools(FILTER_PDEPROC, kPDEProcPools),
    In(FILTER_PDEPROC, CPDEPROC_INPUT_VIDEO, "VFlowQLRscl"),
    In(FILTER_PDEPROC, CPDEPROC_INPUT_STILL, "SFlowQLRscl"),
    Out("PDE2Sink"),
    Out("PDE2IC"),
    Out("PDE2AEIR"),
    In(FILTER_IC, CIC_INPUT_PDE, "PDE2IC"),

    AlgoFrameIn(CALGOCONTROL_INPUT_FRAME, "QuorlithOut"),
    In(FILTER_ALGOCONTROL, CALGOCONTROL_INPUT_FLOW_STAT, "VFlowAlgDataOut"),
    In(FILTER_ALGOCONTROL, CALGOCONTROL_INPUT_FLOW_STILL_STAT, "SFlowAlgDataOut"),
    AlgoFrameIn(CALGOCONTROL_INPUT_LTM, "QuorlithLTM"),
    AlgoFrameIn(CALGOCONTROL_INPUT_DPC, "dpcSettingsOut"),
    Outputs(FILTER_ALGOCONTROL, CALGOCONTROL_OUTPUT_TOT),
    Pools(FILTER_ALGOCONTROL, CALGOCONTROL_POOL_TOT),

    Pools(FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOLS),
    In(FILTER_VIDEOFLOW, FLOWBASE_INPUT_FRAME, "AlgoOutVFlow"),
    In(FILTER_VIDEOFLOW, FLOWBASE_INPUT_JOB_ACK, "ISPEngeVFlowACK"),
    In(FILTER_VIDEOFLOW, FLOWBASE_INPUT_SYNC, "SFlowSyncBufOut"),
    Outputs(FILTER_VIDEOFLOW, VFLOWTq11_OUTPUTS),
    NoOut(FILTER_VIDEOFLOW, VFLOWTq11_OUTPUT_VIO),

    Pools(FILTER_STILLFLOW, VFLOWTq11_BUFFER_POOLS),
    In(FILTER_STILLFLOW, FLOWBASE_INPUT_FRAME, "AlgoOutSFlow"),
    In(FILTER_STILLFLOW, FLOWBASE_INPUT_JOB_ACK, "ISPEngeSFlowACK"),
    Outputs(FILTER_STILLFLOW, VFLOWTq11_OUTPUTS),

    In(FILTER_USERAGENT, CISPENGINEAGENT_INPUT_STRIP, "QuorlithStripProcess"),
    Out("UserAgent2Sink"),

    In(FILTER_VISRESIZE, 0, "ICVisionRes"),
    Pools(FILTER_VISRESIZE, CVisionResize::kPools),
    Outputs(FILTER_VISRESIZE, CVisionResize::kOutputs),
};

// What other operations may have added to the frame path.
constexpr sFlowLink kFramePathExtras[] = {
    NoInputs(FILTER_FESTAT, 1),
    Pools(FILTER_FESTAT, CFESTAT_POOLS),
    Outputs(FILTER_FESTAT, CFESTAT_OUTPUTS),
    NoInputs(FILTER_QUORLITH, CQUORLITH_INPUTS),
    Out("QuorlithLTM"),
    NoInputs(FILTER_ALGOCONTROL, CALGOCONTROL_INPUT_TOT, CALGOCONTROL_GROUP_STAT),
    NoInputs(FILTER_ALGOCONTROL, CALGOCONTROL_INPUT_TOT, CALGOCONTROL_GROUP_FRAME),
    NoInputs(FILTER_PDEPROC, kPDEProcInputs),
    Out("PDEDepth"),
    Out("PDENormalizedDepth"),
};

constexpr sFlowLink kToneCurve[] = {
    In(FILTER_TONECURVE, CToneCurve::INPUT_HISTOGRAM, "AlgoOutRGBHist"),
    Outputs(FILTER_TONECURVE, CToneCurve::kOutputs),
    Pools(FILTER_TONECURVE, CToneCurve::kPools),
};
constexpr sFlowLink kToneCurvePartners[] = {
    Out("AlgoOutRGBHist"),
    AlgoFrameIn(CALGOCONTROL_INPUT_TONE_CURVE, "gammaOut"),
};

// The statistics filter has no pipe for tone mapping: algorithm control supplies those statistics.
constexpr sFlowLink kToneMapping[] = {
    Link(FILTER_LTM, sFlowLink::Input, CLTMTq11::INPUT_STATISTICS, {FILTER_FESTAT, CFESTAT_OUTPUT_LTM}),
    In(FILTER_LTM, CLTMTq11::INPUT_ALGOCONTROL, "AlgoOutLTM"),
    Out("ltmOut"),
    Pools(FILTER_LTM, CLTMTq11::kPools),
};
constexpr sFlowLink kToneMappingReaders[] = {
    In(FILTER_QUORLITH, CQUORLITH_INPUT_LTM, "ltmOut"),
    Out("QuorlithLTM"),
    AlgoFrameIn(CALGOCONTROL_INPUT_LTM, "QuorlithLTM"),
    In(FILTER_AE, CAEBase::INPUT_HDR, "hdrOut"),
};

constexpr sFlowLink kDefects[] = {
    In(FILTER_DPC, 0, "AlgoOutDPCStat"),
    Out("dpcSettingsOut"),
    Pools(FILTER_DPC, 1),
};

constexpr sFlowLink kVision[] = {
    Out("Algo2PDE"),
    In(FILTER_PDEPROC, CPDEPROC_INPUT_SYNC, "VFlowSyncBufOut"),
    Out("Algo2DPM"),
    Out("Algo2KEY"),
    AlgoFrameIn(CALGOCONTROL_INPUT_KEY, "Key2Algo"),
    In(FILTER_KEY, 0, "Algo2KEY"),
    Out("Key2Algo"),
    Pool(FILTER_KEY, CKEYPOINT_POOL_0),
};

constexpr sFlowLink kBlurMeasure[] = {
    In(FILTER_AF, CAFBase::INPUT_BLUR, "BlurM2CAF"),
    In(FILTER_BLURM, BLURM_INPUT_PIN_FRAME, "VFlowBlurMOut"),
    Out("BlurM2CAF"),
};

constexpr sFlowLink kSink[] = {
    In(FILTER_SINK, CSyncSink::kPinVideoFrame, "VFlowFrameOut"),
    In(FILTER_SINK, CSyncSink::kPinFaceDetection, "Algo2FDSink"),
    In(FILTER_SINK, CSyncSink::kPinFrameHistory, "QuorlithSink"),
    In(FILTER_SINK, CSyncSink::kPinStillFrame, "SFlowFrameOut"),
    In(FILTER_SINK, CSyncSink::kPinDepth, "PDE2Sink"),
    In(FILTER_SINK, CSyncSink::kPinUserAgent, "UserAgent2Sink"),
    In(FILTER_SINK, CSyncSink::kPinOdometry, "Vio2Sink"),
    In(FILTER_SINK, CSyncSink::kPinCapture, "ICSink"),
};

constexpr sFlowLink kLensController[] = {
    Out("IC2LC"),
    In(FILTER_LENS, CLensController::INPUT_CAPTURE, "IC2LC"),
    In(FILTER_LENS, CLensController::INPUT_FOCUS, "AF2LC"),
};

constexpr sFlowLink kOdometry[] = {
    In(FILTER_VIO, VIO_INPUT_PIN_0, "VFlowVIOOut"),
    Out("Vio2Sink"),
    Pool(FILTER_VIO, VIO_POOL_0),
};

constexpr sFlowSlot kStatisticsPool = {FILTER_FESTAT, CFESTAT_POOL_STATS};

constexpr sFlowLink kFrontEndStatistics[] = {
    In(FILTER_FESTAT, 0, "ICStatOut0"),
    NoPool(FILTER_VIDEOFLOW, VFLOWTq11_BUFFER_POOL_STATS),
    Pool(FILTER_FESTAT, CFESTAT_POOL_STATS),
    In(FILTER_AE, CAEBase::INPUT_STATISTICS, "Stat2AE"),
    In(FILTER_AF, CAFBase::INPUT_STATISTICS, "Stat2AF"),
    In(FILTER_AWB, CAWBBase::INPUT_STATISTICS, "Stat2AWB"),
    In(FILTER_LSC, CLSC2::INPUT_STATISTICS, "Stat2LSC"),
};

constexpr sFlowLink kBackEndStatistics[] = {
    NoIn(FILTER_FESTAT, 0),
    NoPool(FILTER_FESTAT, CFESTAT_POOL_STATS),
    Link(FILTER_VIDEOFLOW, sFlowLink::Pool, VFLOWTq11_BUFFER_POOL_STATS, kStatisticsPool),
    In(FILTER_AE, CAEBase::INPUT_STATISTICS, "Algo2AE"),
    In(FILTER_AF, CAFBase::INPUT_STATISTICS, "Algo2AF"),
    In(FILTER_AWB, CAWBBase::INPUT_STATISTICS, "Algo2AWB"),
    In(FILTER_LSC, CLSC2::INPUT_STATISTICS, "Algo2LSC"),
};

// The statistics outputs that a channel can take from the other one's filter.
constexpr sFlowLink kToneStatistics[] = {
    Link(FILTER_FESTAT, sFlowLink::Output, CFESTAT_OUTPUT_LTM, {FILTER_FESTAT, CFESTAT_OUTPUT_LTM}),
    Out("Stat2HDR"),
};

// What a capture filter has with dual statistics.
constexpr sFlowLink kNoSecondStatistics[] = {
    NoOut(FILTER_IC, CIC_OUTPUT_STAT1),
    NoPool(FILTER_IC, CIC_POOL_STAT1),
    NoIn(FILTER_AWB, CAWBBase::INPUT_SECOND_STATISTICS),
};

// What the channel gives up whose statistics filter is lent.
constexpr sFlowLink kNoOwnStatistics[] = {
    NoOut(FILTER_IC, CIC_OUTPUT_STAT0),           NoPool(FILTER_IC, CIC_POOL_STAT0),
    NoOut(FILTER_FESTAT, CFESTAT_OUTPUT_AE),      NoOut(FILTER_FESTAT, CFESTAT_OUTPUT_AF),
    NoOut(FILTER_FESTAT, CFESTAT_OUTPUT_LTM),     NoOut(FILTER_FESTAT, CFESTAT_OUTPUT_HDR),
    NoIn(FILTER_AWB, CAWBBase::INPUT_STATISTICS),
};
constexpr sFlowLink kLentStatisticsInput = In(FILTER_FESTAT, 0, "ICStatOut1");

// The attention network's first output has no reader in this system.
constexpr sFlowLink kNetworks[] = {
    In(FILTER_FDDCN, CFDDCNPROC_INPUT_DEPTH, "PDEDepth"),
    Out("FDDCN"),
    Out("FDDCN_D"),
    In(FILTER_ADDCN, CDCNPROC_INPUT_0, "FDDCN"),
    In(FILTER_ADDCN, CDCNPROC_INPUT_1, "FDDCN_D"),
    NoOut(FILTER_ADDCN, CDCNPROC_OUTPUT_0),
    Out("ADDCN-AE"),
    In(FILTER_AE, CAEBase::INPUT_ATTENTION, "ADDCN-AE"),
    In(FILTER_PDEPROC, CPDEPROC_INPUT_VUK, "VUKDCN"),
};

constexpr sFlowLink kDepthOutputs[] = {Out("PDEDepth"), Out("PDENormalizedDepth")};

constexpr sFlowLink kDIDuv[] = {
    In(FILTER_BEFDPROC, CBEFDPROCESSORTq11_INPUT_0, "VFlowPYROut"),
    Pool(FILTER_BEFDPROC, CBEFDPROCESSORTq11_POOL_0),
    Out("FDProc2Algo"),
    AlgoFrameIn(CALGOCONTROL_INPUT_FD, "FDProc2Algo"),
    Link(FILTER_ALGOCONTROL, sFlowLink::Pool, CALGOCONTROL_POOL_FD, {FILTER_BEFDPROC, CBEFDPROCESSORTq11_POOL_0}),
};

}  // namespace

int CImageFlowTq11::BindDynamicBufferPool(std::uint64_t channel, CImageFlowDynamicPooID id, CBufferPool* pool) {
  for (const sHostPoolUse& use : kHostPoolUses) {
    if (use.id != id) continue;
    if (use.slot.kind != FILTER_STILLFLOW || mpStillFlow)
      PoolEnter(channel, use.slot, pool);
    else if (use.videoFlowMayStandIn)
      PoolEnter(channel, {FILTER_VIDEOFLOW, use.slot.index}, pool);
  }
  return CImageFlow::BindDynamicBufferPool(channel, id, pool);
}

int CImageFlowTq11::BindInput(std::uint64_t channel, eCImageFlowInput input, CPipe* pipe) {
  switch (input) {
    case FLOW_INPUT_STRIP_PROCESS:
      return hUserAgent->BindInput(channel, 0, CISPENGINEAGENT_INPUT_STRIP, pipe);
    case FLOW_INPUT_GENERAL_PROCESS:
      return hQuorlith->BindInput(channel, 0, CQUORLITH_INPUT_GENERAL_PROCESS, pipe);
    case FLOW_INPUT_USER_AGENT:
      return hUserAgent->BindInput(channel, 0, CISPENGINEAGENT_INPUT_VISION, pipe);
    default:
      return CImageFlow::BindInput(channel, input, pipe);
  }
}

int CImageFlowTq11::Bind(std::uint64_t channel) {
  Bind3AControlLoop(channel);
  BindFE(channel);
  BindToneCurve(channel);
  BindLTM(channel);
  BindDpc(channel);
  BindVision(channel);
  Connect(channel, kBlurMeasure);
  BindSink(channel);
  return BindLensController(channel);
}

int CImageFlowTq11::Unbind(std::uint64_t channel) {
  BackEndChannelStop(channel);  // A picture of the host's in work can end only while the pipes are bound.
  LoansRecall(channel);
  UnbindSink(channel);
  UnbindFE(channel);
  UnbindDiDuv(channel);
  UnbindVio(channel);
  UnbindToneCurve(channel);
  UnbindLTM(channel);
  UnbindDpc(channel);
  UnbindVision(channel);
  Disconnect(channel, kBlurMeasure);
  Unbind3AControlLoop(channel);
  Disconnect(channel, kControlLoop);
  return UnbindLensController(channel);
}

int CImageFlowTq11::Bind3AControlLoop(std::uint64_t channel) {
  CImageFlow::Bind3AControlLoop(channel);
  if (IsIRCamera(channel)) Connect(channel, In(FILTER_AE, CAEBase::INPUT_DEPTH, "PDE2AEIR"));
  return Connect(channel, kControlLoop);
}

int CImageFlowTq11::BindFE(std::uint64_t channel) {
  Connect(channel, Pools(FILTER_FESTAT, CFESTAT_POOLS));
  BindFEStatPrimary(channel);
  return Connect(channel, kFramePath);
}

int CImageFlowTq11::UnbindFE(std::uint64_t channel) {
  Disconnect(channel, kFramePathExtras);
  Disconnect(channel, kFramePath);
  Connect(channel, NoIn(FILTER_FDDCN, CFDDCNPROC_INPUT_FRAME));
  return Disconnect(channel, kNetworks);
}

int CImageFlowTq11::BindFEStatPrimary(std::uint64_t channel) { return Connect(channel, kPrimaryStatistics); }

int CImageFlowTq11::BindToneCurve(std::uint64_t channel) {
  Connect(channel, kToneCurve);
  return Connect(channel, kToneCurvePartners);
}

int CImageFlowTq11::UnbindToneCurve(std::uint64_t channel) { return Disconnect(channel, kToneCurve); }

int CImageFlowTq11::BindLTM(std::uint64_t channel) {
  Connect(channel, kToneMapping);
  return Connect(channel, kToneMappingReaders);
}

int CImageFlowTq11::UnbindLTM(std::uint64_t channel) { return Disconnect(channel, kToneMapping); }

int CImageFlowTq11::BindDpc(std::uint64_t channel) { return Connect(channel, kDefects); }
int CImageFlowTq11::UnbindDpc(std::uint64_t channel) { return Disconnect(channel, kDefects); }

int CImageFlowTq11::BindVision(std::uint64_t channel) { return Connect(channel, kVision); }
int CImageFlowTq11::UnbindVision(std::uint64_t channel) { return Disconnect(channel, kVision); }

int CImageFlowTq11::BindSink(std::uint64_t channel) { return Connect(channel, kSink); }
int CImageFlowTq11::UnbindSink(std::uint64_t channel) { return Disconnect(channel, kSink); }

int CImageFlowTq11::BindLensController(std::uint64_t channel) {
  Connect(channel, kLensController);
  return hLensController->BindInput(channel, 0, CLensController::INPUT_MOTION,
                                    descrCommon->motionCaptureOutuPipe[kChannels + channel]);
}

int CImageFlowTq11::UnbindLensController(std::uint64_t channel) {
  Connect(channel, NoIn(FILTER_LENS, CLensController::INPUT_MOTION));
  return Disconnect(channel, kLensController);
}

int CImageFlowTq11::BindICMotionCapture(std::uint64_t channel) {
  return ICGet(channel)->BindInput(channel, 0, CIC_INPUT_MOTION, descrCommon->motionCaptureOutuPipe[channel]);
}

int CImageFlowTq11::BindVio(std::uint64_t channel) { return Connect(channel, kOdometry); }
int CImageFlowTq11::UnbindVio(std::uint64_t channel) { return Disconnect(channel, kOdometry); }

int CImageFlowTq11::BindVFlowOutputVio(std::uint64_t channel) {
  return hVioProc && hVioProc->EnableGet(channel) ? Connect(channel, Out("VFlowVIOOut")) : 0;
}

int CImageFlowTq11::UnbindVFlowOutputVio(std::uint64_t channel) {
  return hVioProc && hVioProc->EnableGet(channel) ? Connect(channel, NoOut(FILTER_VIDEOFLOW, VFLOWTq11_OUTPUT_VIO)) : 0;
}

int CImageFlowTq11::BindFEStatSecondary(std::uint64_t channel, bool dual, bool dualAF) {
  sChannelTq11& entry = chDescrTq11[channel];
  if (entry.dualStatistics && !dual) Connect(channel, kNoSecondStatistics);
  entry.dualStatistics = dual;
  entry.dualFocus = dualAF;
  if (!dual) return Connect(channel, NoOut(FILTER_IC, CIC_OUTPUT_STAT1));

  const std::uint64_t other = OtherChannel(channel);
  Connect(other, kNoOwnStatistics);
  Connect(other, kLentStatisticsInput, channel);
  Connect(channel, Out("ICStatOut1"));
  return Connect(channel, Link(FILTER_IC, sFlowLink::Pool, CIC_POOL_STAT1, {FILTER_IC, CIC_POOL_STAT0}), other);
}

int CImageFlowTq11::DualStatBindingReset(std::uint64_t channel) {
  return Connect(OtherChannel(channel), kNoSecondStatistics);
}

int CImageFlowTq11::MakeFlowConnection(std::uint64_t channel, eImageFlowConnectionType type, bool frontEndBypass,
                                       bool backEndPath) {
  const std::uint64_t other = OtherChannel(channel);
  if (type == FLOW_CONNECTION_OTHER_AWB) {
    Connect(other, NoIn(FILTER_AWB, CAWBBase::INPUT_STATISTICS));
    Connect(channel, In(FILTER_AWB, CAWBBase::INPUT_SECOND_STATISTICS, "Stat2AWB"), other);
  }
  if (type == FLOW_CONNECTION_OTHER_HDR) {
    Disconnect(channel, kToneStatistics);
    for (const sFlowLink& link : kToneStatistics) Connect(other, link, channel);
  }
  Connect(channel, AlgoFrameIn(CALGOCONTROL_INPUT_FRAME, "QuorlithOut"));
  StatisticsRoute(channel, frontEndBypass || backEndPath);

  chDescrTq11[channel].connection = type;
  Connect(channel, backEndPath ? In(FILTER_FDDCN, CFDDCNPROC_INPUT_FRAME, "Algo2FDDCN")
                               : In(FILTER_FDDCN, CFDDCNPROC_INPUT_FRAME, "Quorlith2FDDcn"));
  return Connect(channel, kNetworks);
}

int CImageFlowTq11::StatisticsRoute(std::uint64_t channel, bool fromBackEnd) {
  if (fromBackEnd) return Connect(channel, kBackEndStatistics);
  Connect(channel, kFrontEndStatistics);
  if (!chDescrTq11[channel].dualStatistics) return Connect(channel, NoOut(FILTER_IC, CIC_OUTPUT_STAT1));
  Connect(channel, Out("ICStatOut1"));
  return Connect(OtherChannel(channel), kLentStatisticsInput, channel);
}

int CImageFlowTq11::RestoreDefautFlowConnection(std::uint64_t channel, eImageFlowConnectionType type) {
  const std::uint64_t other = OtherChannel(channel);
  if (type == FLOW_CONNECTION_OTHER_AWB) {
    constexpr sFlowLink kOwnStatistics = In(FILTER_AWB, CAWBBase::INPUT_STATISTICS, "Stat2AWB");
    Connect(channel, NoIn(FILTER_AWB, CAWBBase::INPUT_SECOND_STATISTICS));
    Connect(other, kOwnStatistics);
    return Connect(channel, kOwnStatistics);
  }
  if (type != FLOW_CONNECTION_OTHER_HDR) return 0;
  Disconnect(other, kToneStatistics);
  return Connect(channel, kToneStatistics);
}

int CImageFlowTq11::BindDiDuv(std::uint64_t channel) {
  chDescr[channel].diduvBound = true;
  return Connect(channel, kDIDuv);
}

int CImageFlowTq11::UnbindDiDuv(std::uint64_t channel) {
  if (!chDescr[channel].diduvBound) return 0;
  chDescr[channel].diduvBound = false;
  return Disconnect(channel, kDIDuv);
}

int CImageFlowTq11::ConfigKelbo(std::uint32_t mode, std::uint64_t channel) {
  constexpr std::uint32_t kClassic = 0, kNetwork = 1;
  CLogger::Print("Config FD %d (DiDuv %zu)\n", static_cast<int>(mode), channel);
  hDIDuvProc->Stop();
  chDescr[channel].fdAllowed = mode == kClassic;
  if (mode == kNetwork) BindDiDuv(channel);
  if (mode == kClassic) UnbindDiDuv(channel);
  hDIDuvProc->Start();
  return 0;
}

std::uint32_t CImageFlowTq11::FDBufferOutputSize() { return hDIDuvProc ? hDIDuvProc->MetaDataSize() : 0; }

int CImageFlowTq11::FDEnable(std::uint64_t channel, std::uint32_t mask) {
  sChannel& entry = chDescr[channel];
  int result = 0;
  if (mask & kFDClassic && !entry.fdEnabled && entry.fdAllowed) {
    entry.fdEnabled = true;
    if (fdActiveCnt++ == 0) AllocateFDMapPool();
    result = mpAlgoControl->FDEnable(channel, true);
  }
  if (!(mask & kFDDepthOutputs)) return result;
  hFDDcnProc->PropertyWrite(channel, FD_PROPERTY_ENABLE, 1);
  hADDcnProc->PropertyWrite(channel, ATTENTION_PROPERTY_ENABLE, 1);
  return Connect(channel, kDepthOutputs);
}

int CImageFlowTq11::FDDisable(std::uint64_t channel, std::uint32_t mask) {
  int result = 0;
  if (mask & kFDClassic && chDescr[channel].fdEnabled) {
    chDescr[channel].fdEnabled = false;
    result = mpAlgoControl->FDEnable(channel, false);
    if (--fdActiveCnt == 0) FreeFDMapPool();
  }
  return mask & kFDDepthOutputs ? Disconnect(channel, kDepthOutputs) : result;
}
