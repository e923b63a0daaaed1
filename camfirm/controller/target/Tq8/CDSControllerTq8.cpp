// The controller as a whole, and the set-up, reset and tear-down of a channel.

#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"

#include <algorithm>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/controller/target/Tq8/DutyCycles.h"
#include "camfirm/controller/target/Tq8/StatisticsDefaults.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camfirm/filters/Algorithm/3A/CAWBVorte.h"

namespace {

constexpr std::uint32_t kPipeDepth = 3;
constexpr std::uint16_t kKnobPoints = 8;
constexpr std::uint16_t kUnitGain = 256;
constexpr auto kDefaultALSMethod = static_cast<eCIspALSMethod>(2);

// The raw noise filter starts with the same strength at every gain.
void RawFiltersInit(CAlgoControlBayerProc& raw, std::uint64_t channel, std::uint8_t knob) {
  std::uint16_t gains[kKnobPoints];
  std::uint8_t knobs[kKnobPoints];
  std::ranges::fill(gains, kUnitGain);
  std::ranges::fill(knobs, knob);
  raw.DPCEnable(channel, true, kApplyNow);
  raw.RNFKnobSet(channel, knob);
  raw.RNFKnobGainAdaptationTableSet(channel, kKnobPoints, gains, knobs);
}

}  // namespace

CDSControllerTq8::CDSControllerTq8(const char* name, CObject* parent, int, bool sharedCached,
                                   CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print,
                                   bool fixedClock)
    : CDSControllerBase(name, parent, sharedCached, poolManager, channels, print, fixedClock) {}

CDSControllerTq8::~CDSControllerTq8() {
  delete flow_;
  if (slots_) CFSM::instance->Delete(slots_);
  delete[] extension_;
}

void CDSControllerTq8::Reset() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    PropertyWrite(channel, kPropertyWaitSensorReady, 0);
    FEStatSWReset(channel);
    ImageFlowReset(channel);
    MasterChannelReset(channel);
    SizeLimitsRead(Channel(channel));
    ChannelCommonInit(channel);
  }
  session_.enabled = session_.frontSyncGroup = false;
  switches_.masterSlaveSync = false;
}

void CDSControllerTq8::Resume() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) Channel(channel).flow.resumed = true;
}

int CDSControllerTq8::Start() {
  TracePoint(KTRACE_EVENT_CDSControllerTq8_Start);
  const int result = flow_->Start();
  // The host has asked for these before this back end was there.
  if (session_.enabled)
    SessionTell();
  else if (switches_.masterSlaveSync)
    BackEndSyncRenew();
  return result;
}

int CDSControllerTq8::Stop() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    sDSCFlow& flow = Channel(channel).flow;
    if (flow.inStandby) flow_->ChannelStop(channel);
    flow.inStandby = false;
  }
  const int result = flow_->Stop();
  SlotsReset();
  return result;
}

void CDSControllerTq8::FEStatSWReset(std::uint64_t channel) {
  if (CFEStat* statistics = flow_->FEStatGet(channel)) statistics->Reset(true);
}

void CDSControllerTq8::ImageFlowReset(std::uint64_t channel) { flow_->Reset(channel); }

void CDSControllerTq8::DMAInfo() const {
  CLogger::Print("Sys DMA info:\n");
  CLogger::Print("- SIF & STAT\n");
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    CLogger::Print(" Ch: %zu\n", channel);
    Channel(channel).capture->DMAInfo(channel);
    if (CFEStat* statistics = flow_->FEStatGet(channel)) statistics->DMAInfo();
    CLogger::Print("\n");
  }
  CLogger::Print("- RAW/RGB/YCC/BES\n");
  CLogger::Print("- FD\n");
  CLogger::Print("=============\n");
}

int CDSControllerTq8::ChannelSetup(std::uint64_t channel) {
  TracePoint(KTRACE_EVENT_DSC_FLOW_CHANNELSETUP);
  const int built = flow_->ChannelSetup(channel, kPipeDepth);
  sDSCChannelInfo& info = Channel(channel);
  FiltersTake(info);
  info.multiCam.zoomed = 0;
  Extension(info).SetupDefaults();
  RawFiltersInit(*bayerProc_, channel, Tuning(info).SNFDefaultKnobGet());

  TracePoint(KTRACE_EVENT_DSC_CHBASE_SETUP);
  if (const int result = built | ChannelSetupBase(info)) return result;
  const auto& [deltaX, deltaY] = info.multiCam.fieldOfViewDelta;
  const int result = info.capture->MultiCamFOVDeltaSet(channel, static_cast<std::uint16_t>(deltaX),
                                                       static_cast<std::uint16_t>(deltaY));
  TracePoint(KTRACE_EVENT_DSC_DEFAULT_CONFIG);
  DefaultConfigurationSetup(info);
  TracePoint(KTRACE_EVENT_DSC_CH_SETUP_DONE);
  return result;
}

void CDSControllerTq8::FiltersTake(sDSCChannelInfo& info) {
  const std::uint64_t channel = info.channel;
  info.capture = flow_->ICGet(channel);
  info.ltm = flow_->LTMGet(channel);
  info.toneCurve = flow_->ToneCurveGet(channel);
  info.af = flow_->AFGet(channel);
  info.ae = flow_->AEGet(channel);
  info.awb = flow_->AWBGet(channel);
  info.lsc = flow_->LSCGet(channel);
  info.depthHistogram = flow_->DepthHistProcGet(channel);
  // The proxy passes the settings to whichever of the front end and the back end computes the statistics.
  Extension(info).statistics = flow_->AlgoControlFEStatGet(channel);
  Extension(info).defectPixels = flow_->DpcGet(channel);
}

// Commands that need no set-up may still come, and must not find the filters that the flow deletes.
void CDSControllerTq8::FiltersForget(sDSCChannelInfo& info) {
  info.ltm = nullptr;
  info.toneCurve = nullptr;
  info.af = nullptr;
  info.ae = nullptr;
  info.awb = nullptr;
  info.lsc = nullptr;
  info.depthHistogram = nullptr;
  sDSCChannelInfoTq8& extension = Extension(info);
  extension.statistics = nullptr;
  extension.defectPixels = nullptr;
  extension.visionResize = nullptr;
  extension.temporalFilter = {};
}

int CDSControllerTq8::DefaultConfigurationSetup(sDSCChannelInfo& info) {
  const std::uint64_t channel = info.channel;
  sDSCChannelInfoTq8& extension = Extension(info);
  extension.grid = {};

  DefaultSetupAE(channel);
  DefaultSetupAF(channel);
  DefaultSetupAWB(channel);
  DefaultSetupLSC(channel);
  DefaultSetupToneCurve(channel);
  bayerProc_->ALSCOperationModeSet(channel, ALSC_MODE_DEFAULT);
  bayerProc_->ALSEnableSet(channel, false, kDefaultALSMethod);

  sDSCStatConfig& config = extension.statConfig;
  config.csc = dsc::kDefaultCSC;
  config.csc2 = dsc::kDefaultCSC2;
  config.colorHist = dsc::kDefaultColorHist;
  std::ranges::copy(dsc::kDefaultStatGamma, config.gamma);
  StatColourSetup(extension);
  if (info.awb) info.awb->CSCConfigUpdate(channel, &config.csc);
  if (info.awb) info.awb->ColorHistConfigUpdate(channel, &config.colorHist);
  const int result =
      extension.statistics->StatPixelOutputConfig({}, static_cast<eFEStatsPixelOutputSrc>(extension.pixelOutput));

  if (channel == kWideChannel) {
    for (const dsc::DutyCycleTable& table : dsc::kDutyCycles)
      PipelineDutyCyclControlInit(channel, table.rows.data(), dsc::kDutyCycleRows, table.mode);
  }
  return result;
}

// White balance takes the statistics to be in these units, whichever block measures them.
void CDSControllerTq8::StatColourSetup(const sDSCChannelInfoTq8& extension) {
  const sDSCStatConfig& config = extension.statConfig;
  CFEStat& statistics = *extension.statistics;
  statistics.CSCConfigSet(&config.csc);
  statistics.CSC2ConfigSet(&config.csc2);
  statistics.CSCGammaSet(config.gamma, kFEStatGammaEntries);
  statistics.ColorHistConfigSet(&config.colorHist);
}

int CDSControllerTq8::ChannelTearDown(std::uint64_t channel) {
  sDSCChannelInfo& info = Channel(channel);
  // Raw reprocessing runs without the channel's streaming, so nothing has stopped it yet.
  if (info.reprocess.IsRaw()) RawReprocessEnable(channel, false);
  ChannelTearDownBase(info);
  ReleaseGeneralProcessBuffers(info);
  info.multiCam.member = false;
  info.flow.sessionType = sDSCFlow::kNotForced;
  session_.Leave(channel);
  FiltersForget(info);
  return flow_->ChannelTearDown(channel);
}

int CDSControllerTq8::ChannelReset(std::uint64_t channel, std::uint32_t configuration) {
  sDSCChannelInfo& info = Channel(channel);
  if (!ConfigurationExists(info, configuration)) return kFailed;
  ChannelResetBase(channel, configuration);
  Extension(info).replacedGeometry.reset();
  RestoreSettingsFromSetfile(info);
  flow_->StatAlgoControlEnable(channel, info.flow.BypassesFrontEnd());
  StatColourSetup(Extension(info));
  FEStatPipeInit(channel, configuration, Extension(info).statistics);
  TracePoint(KTRACE_EVENT_DSC_STAT_INIT);
  ProcessingPipeInit(channel, configuration);
  TracePoint(KTRACE_EVENT_DSC_PP_INIT);
  const int result = ControlLoopInit(channel, configuration);
  TracePoint(KTRACE_EVENT_DSC_CTRLLOOP_INIT);
  return result;
}

int CDSControllerTq8::RestoreSettingsFromSetfile(sDSCChannelInfo&) { return 0; }

int CDSControllerTq8::UpdateSetFileParams(std::uint64_t channel) {
  const sDSCChannelInfoTq8& extension = extension_[channel];
  const sDSCStatConfig& config = extension.statConfig;
  if (config.cscPending) extension.statistics->CSCConfigSet(&config.csc);
  if (config.colorHistPending) extension.statistics->ColorHistConfigSet(&config.colorHist);
  if (config.gammaPending) extension.statistics->CSCGammaSet(config.gamma, kFEStatGammaEntries);
  return 0;
}
