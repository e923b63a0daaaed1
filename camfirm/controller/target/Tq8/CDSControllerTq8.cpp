#include "camfirm/controller/target/Tq8/CDSControllerTq8.h"

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"

CDSControllerTq8::CDSControllerTq8(const char* name, CObject* parent, int priority, bool sharedCached,
                                   CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print,
                                   bool fixedClock)
    : CDSControllerBase(name, parent, sharedCached, poolManager, channels, print, fixedClock), priority_(priority) {}

CDSControllerTq8::~CDSControllerTq8() { delete flow_; }

void CDSControllerTq8::Reset() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    FEStatSWReset(channel);
    ImageFlowReset(channel);
    MasterChannelReset(channel);
    ChannelCommonInit(channel);
  }
  session_.enabled = session_.frontSyncGroup = false;
  switches_.masterSlaveSync = false;
  followStatsMaster_ = false;
}

void CDSControllerTq8::Resume() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) Channel(channel).flow.resumed = true;
}

int CDSControllerTq8::Start() {
  TracePoint(KTRACE_EVENT_CDSControllerTq8_Start);
  return flow_->Start();
}

int CDSControllerTq8::Stop() {
  for (std::uint64_t channel = 0; channel < channels_; ++channel) Channel(channel).flow.inStandby = false;
  return flow_->Stop();
}

int CDSControllerTq8::ChannelSetup(std::uint64_t channel) {
  TracePoint(KTRACE_EVENT_DSC_FLOW_CHANNELSETUP);
  constexpr std::uint32_t kPipeDepth = 3;
  const int built = flow_->ChannelSetup(channel, kPipeDepth);
  sDSCChannelInfo& info = Channel(channel);
  info.capture = flow_->ICGet(channel);
  info.ae = flow_->AEGet(channel);
  info.af = flow_->AFGet(channel);
  info.awb = flow_->AWBGet(channel);
  info.lsc = flow_->LSCGet(channel);
  info.ltm = flow_->LTMGet(channel);
  info.toneCurve = flow_->ToneCurveGet(channel);
  TracePoint(KTRACE_EVENT_DSC_CHBASE_SETUP);
  const int result = ChannelSetupBase(info);
  TracePoint(KTRACE_EVENT_DSC_DEFAULT_CONFIG);
  DefaultConfigurationSetup(info);
  TracePoint(KTRACE_EVENT_DSC_CH_SETUP_DONE);
  return built | result;
}

int CDSControllerTq8::ChannelTearDown(std::uint64_t channel) {
  ChannelTearDownBase(Channel(channel));
  Channel(channel).multiCam.member = false;
  return flow_->ChannelTearDown(channel);
}

int CDSControllerTq8::ChannelReset(std::uint64_t channel, std::uint32_t configuration) {
  ChannelResetBase(channel, configuration);
  return ControlLoopInit(channel, configuration);
}

int CDSControllerTq8::ChannelStart(std::uint64_t channel) {
  TracePoint(KTRACE_EVENT_CDSControllerTq8_ChannelStart);
  currentChannel_ = channel;
  Channel(channel).flow.inStandby = false;
  Channel(channel).flow.streaming = true;
  return ImageCaptureInit(channel);
}

int CDSControllerTq8::ChannelStop(std::uint64_t channel, bool standby) {
  currentChannel_ = channel;
  sDSCChannelInfo& info = Channel(channel);
  info.cropInUse = CROP_MAIN;
  info.flow.standbyRequested = info.flow.inStandby = standby;
  info.flow.streaming = false;
  return 0;
}

int CDSControllerTq8::DefaultConfigurationSetup(sDSCChannelInfo& info) {
  DefaultSetupAE(info.channel);
  DefaultSetupAF(info.channel);
  DefaultSetupAWB(info.channel);
  DefaultSetupLSC(info.channel);
  return DefaultSetupToneCurve(info.channel);
}

// Not built yet.
int CDSControllerTq8::OutputConfigSet(sDSCChannelInfo&) { return 0; }
int CDSControllerTq8::RawReprocessConfigurationUpdate(sDSCChannelInfo&, sCIspMetaDataShared*, bool) { return 0; }
int CDSControllerTq8::OutputColorRangeConfig(sDSCChannelInfo&, eCIspVOutputColorRangeModes, eBackEndOutput) {
  return 0;
}
int CDSControllerTq8::RawReprocessEnable(std::uint64_t, bool) { return 0; }
int CDSControllerTq8::CropRegionSet(sDSCChannelInfo&) { return 0; }
int CDSControllerTq8::StaticDPCSetup(sDSCChannelInfo&) { return 0; }
int CDSControllerTq8::RestoreSettingsFromSetfile(sDSCChannelInfo&) { return 0; }
int CDSControllerTq8::FlowConfigurationApply(sDSCChannelInfo&) { return 0; }
void CDSControllerTq8::DMAInfo() const {}
int CDSControllerTq8::ProcWindowRegionSet(std::uint64_t, std::uint32_t) { return 0; }
void CDSControllerTq8::UpdateLTMParam(std::uint64_t, const sBTRect&) {}
int CDSControllerTq8::ProcessingPipeInit(std::uint64_t, std::uint32_t) { return 0; }
int CDSControllerTq8::SecondaryStatPipeConfig(sDSCChannelInfo&) { return 0; }
std::uint32_t CDSControllerTq8::GetCTFDataBitDepth(std::uint32_t) { return 0; }
int CDSControllerTq8::SecondaryStatPipeSetup(sDSCChannelInfo&) { return 0; }
int CDSControllerTq8::FEStatPipeInit(std::uint64_t, std::uint32_t, CFEStat*) { return 0; }
