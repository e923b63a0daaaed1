// Creates and deletes what the controller owns: the board, the image flow, the back end and the channels' pools.

#include "camfirm/controller/target/Tq11/CDSControllerTq11.h"

#include <algorithm>
#include <utility>

#include "camfirm/bases/CICBase.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/CSystemConfiguratorTq11.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamic.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolStatic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CObjectTree.h"
#include "camfirm/ffw64_rtxc/ffw/CVideoBufferPoolDynamicDummy.h"
#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/filters/Algorithm/3A/CAEVorte.h"
#include "camfirm/filters/DCN/CFDDcnProcTq11.h"
#include "camfirm/filters/Flow/CFlowBase.h"
#include "camfirm/filters/ozul/COzulClient.h"

namespace {

constexpr int kNeuralEnginePriority = 50;
constexpr char kLogSource[] = "controller/target/Tq11/CDSControllerTq11";

constexpr unsigned long kAlignment = 64;
constexpr std::uint64_t kProcessBuffers = 8;
constexpr unsigned long kProcessDescriptorBytes = 256;
constexpr unsigned long kProcessInfoBytes = 176;
constexpr std::uint64_t kVideoDummyBuffers = 128;
constexpr std::uint32_t kShiftPools = 6;

CBufferPoolStatic* NewProcessPool(const char* name, CObject* parent, unsigned long bytes) {
  const unsigned long stride = 1;
  return new CBufferPoolStatic(name, parent, kProcessBuffers, 1, &bytes, &kAlignment, &stride);
}

}  // namespace

CDSControllerTq11::CDSControllerTq11(const char* name, CObject* parent, int priority, bool sharedCached,
                                     CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print,
                                     bool fixedClock)
    : CDSControllerTq8(name, parent, priority, sharedCached, poolManager, channels, print, fixedClock) {
  char child[kNameBytes];
  // Each channel loads its own tunables. With the flag set, the frame history would not announce frames to the sink.
  auto* board = new CSystemConfiguratorTq11(NameAppend(child, "SysConfigurator"), this, false);
  TracePoint(KTRACE_EVENT_MSC_SYSCONFIG_CREATED);
  board->CreateISPEngine(ThisBoard().engineImages);
  CommonInitialization();

  extension_ = new sDSCChannelInfoTq8[channels];
  FFW_ASSERT(extension_);
  for (std::uint64_t channel = 0; channel < channels; ++channel) Channel(channel).flow.type = FLOW_STREAMING_DUAL;
  SlotsCreate();
  TracePoint(KTRACE_EVENT_MSC_FSM_CREATED);

  flow_ = new CImageFlowTq11("Flow", this, priority, poolManager, channels);
  motionCapture_ = flow_->MotionCaptureGet();
  lensController_ = flow_->LensControllerGet();
  for (std::uint64_t channel = 0; channel < channels; ++channel) Channel(channel).capture = flow_->ICGet(channel);
  neuralEngine_ = new COzulClient("OzulClient", this, kNeuralEnginePriority);
  TracePoint(KTRACE_EVENT_DSC_CREATED);
}

CDSControllerTq11::~CDSControllerTq11() {
  CDSControllerTq11::ProcessBackEndDeInit();
  delete std::exchange(neuralEngine_, nullptr);
  delete std::exchange(flow_, nullptr);
  CSystemConfigurator::instance->DeleteISPEngine();
}

CDSControllerBase* CDSControllerTq11::ControllerCreate(const char* name, CObject* parent, int priority,
                                                       bool sharedCached, CBufferPoolDynamicManager* poolManager,
                                                       std::uint64_t channels, bool print, bool fixedClock) {
  return new CDSControllerTq11(name, parent, priority, sharedCached, poolManager, channels, print, fixedClock);
}

void CDSControllerTq11::ProcessBackEndInit() {
  flow_->CreateProcessBackEnd();
  processDescriptors_ = NewProcessPool("ControllerGenProIODescrBP", this, kProcessDescriptorBytes);
  BackEndFiltersTake();
  TracePoint(KTRACE_EVENT_COMPONENTS_CREATED);
  videoDummyPool_ = new CVideoBufferPoolDynamicDummy("BPVideoDummy", this, poolManager_, sharedCached_,
                                                     POOL_VIDEO_DUMMY, kVideoDummyBuffers, false);
  processInfo_ = NewProcessPool("ControllerGenProcInfo", this, kProcessInfoBytes);
  backEndExists_ = true;
}

void CDSControllerTq11::ProcessBackEndDeInit() {
  if (!std::exchange(backEndExists_, false)) return;
  CObjectTree::Delete(processDescriptors_);
  CObjectTree::Delete(videoDummyPool_);
  CObjectTree::Delete(processInfo_);
  algoControl_ = nullptr;  // the host may ask for information that includes these
  std::ranges::fill(flows_, nullptr);
  flow_->DeleteProcessBackEnd();
  BackEndFiltersTake();
  std::ranges::fill(processingSession_, sDSCProcessingSession{});  // The next back end won't know of them.
  processingRequests_ = 0;
}

// Without a back end, they all become null.
void CDSControllerTq11::BackEndFiltersTake() {
  algoControl_ = flow_->AlgoControlGet();
  bayerProc_ = flow_->BayerProcGet();
  noiseColorProc_ = flow_->NoiClrProcGet();
  besProc_ = flow_->BESProcGet();
  frameHistory_ = flow_->QuorlithGet();
  pdaf_ = flow_->PDAFGet();
  flows_[0] = videoFlow_ = flow_->VideoFlowGet();
  flows_[1] = flow_->StillFlowGet();
  userAgent_ = flow_->UserAgentGet();
  faceNetwork_ = flow_->FDDcnProcGet();
  attentionNetwork_ = flow_->ADDcnProcGet();
  diduv_ = flow_->DIDuvProcGet();
  odometry_ = flow_->VioProcGet();
  depth_ = flow_->PDEProcGet();
}

int CDSControllerTq11::ChannelSetup(std::uint64_t channel) {
  sDSCChannelInfo& info = Channel(channel);
  const int number = static_cast<int>(channel);
  for (std::uint32_t kind = POOL_PDE_SHIFTS; kind < POOL_PDE_SHIFTS + kShiftPools; ++kind)
    PoolCreate(info, static_cast<ePoolKind>(kind), "PDEShifts", static_cast<int>(kind));
  PoolCreate(info, POOL_CAPTURE_PDC_RAW, "CapturePDCRaw", number);
  PoolCreate(info, POOL_CAPTURE_FPC_DATA, "CaptureFPCData", number);
  PoolCreate(info, POOL_VIO_RAW, "VIORaw", number);
  PoolCreate(info, POOL_DIDUV_SEG, "DiDuvSeg", number);

  flow_->Init(channel);
  flow_->WaitHardware(channel);
  info.flow.resumed = true;
  TracePoint(KTRACE_EVENT_IMAGEFLOW_HW_INITED);
  flow_->BindICMotionCapture(channel);
  Extension(info).visionResize = flow_->VisionResizeGet(channel);
  return CDSControllerTq8::ChannelSetup(channel);
}

// The base's tear-down deletes all of the channel's pools, this generation's included.
int CDSControllerTq11::ChannelTearDown(std::uint64_t channel) {
  CDSControllerTq8::ChannelTearDown(channel);
  flow_->TeardownHardware(channel);
  flow_->DeInit(channel);
  Channel(channel).flow.resumed = false;
  return 0;
}

int CDSControllerTq11::ChannelConfigSelect(std::uint64_t channel, std::uint32_t configuration,
                                           std::uint32_t contextSwitch, eContextSwitchConfiguration context) {
  const sDSCChannelInfo& info = Channel(channel);
  sCICConfigurationGet answer;
  info.capture->ConfigurationGet(channel, configuration, &answer, CONTEXT_NONE);
  const unsigned long stride = RoundUp(2ul * answer.width, kAlignment);
  info.PoolConfigure(POOL_RENDERED_RAW, stride, answer.height);
  info.PoolConfigure(POOL_CAPTURE_PDC_RAW, stride, answer.height);
  info.PoolConfigure(POOL_CAPTURE_FPC_DATA, answer.alternativeFpcBytes, 1);
  return CDSControllerBase::ChannelConfigSelect(channel, configuration, contextSwitch, context);
}

int CDSControllerTq11::PerformDiagnosis(sDSCChannelInfo& info, std::uint32_t mode, std::uint32_t) {
  constexpr std::uint32_t kFaceIdentification = 2;
  if (mode != kFaceIdentification) return kFailed;
  if (faceNetwork_) faceNetwork_->Info(CLogger::Log);
  if (info.ae) info.ae->Info(CLogger::Log);
  return 0;
}
