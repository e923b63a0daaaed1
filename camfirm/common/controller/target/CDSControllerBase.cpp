/*
 * Holds what the controllers of all generations share: the channel records, the services, the
 * dummy pool, and the order in which the image flow and the back end come up and go down.
 * CommonInitialization has to run before anything that touches a channel, since the constructor
 * only stores its arguments. Setup then starts the back end and the flow, and TearDown undoes this
 * in reverse. The remaining members forward to the flow or are defaults that derived classes
 * override.
 */
#include "camfirm/common/controller/target/CDSControllerBase.h"

#include <cstdarg>
#include <new>

#include "camfirm/bases/CICBase.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/imageflow/CImageFlowTq11.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicDummy.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPoolDynamicManager.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"
#include "camfirm/service/CServices.h"
#include "camfirm/service/CTuningParamService.h"

namespace {

constexpr char kLogSource[] = "common/controller/target/CDSControllerBase";

constexpr std::uint64_t kDummyBuffers = 64;
constexpr Ticks kInfoPause = 10;  // ticks, in which the host reads what has been printed
constexpr Ticks kShortPause = 5;

}  // namespace

CDSControllerBase::CDSControllerBase(const char* name, CObject* parent, bool sharedCached,
                                     CBufferPoolDynamicManager* poolManager, std::uint64_t channels, bool print,
                                     bool fixedClock)
    : CObject(name, parent),
      print_(print),
      sharedCached_(sharedCached),
      fixedClock_(fixedClock),
      poolManager_(poolManager),
      channels_(channels) {}

CDSControllerBase::~CDSControllerBase() {
  // The records are released as plain memory, without running their destructors. The pointers
  // deleted below may still be null, which delete ignores.
  _ffwFree(info_);
  delete services_;
  delete CSystemConfigurator::instance;
  delete dummyPool_;
}

void CDSControllerBase::CommonInitialization() {
  // The order matters: the records need their memory, and each needs its number and its limits
  // before ChannelCommonInit sees it.
  switches_ = {};
  services_ = new CServices("Services", this);
  TracePoint(KTRACE_EVENT_MSC_SERVICES_CREATED);
  dummyPool_ =
      new CBufferPoolDynamicDummy("BPDummy", this, poolManager_, sharedCached_, POOL_DUMMY, kDummyBuffers, false);

  info_ = static_cast<sDSCChannelInfo*>(_ffwMalloc(channels_ * sizeof(sDSCChannelInfo)));
  FFW_ASSERT(info_);
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    // _ffwMalloc gives raw memory, so each record is constructed in place before its first field
    // is written.
    sDSCChannelInfo& info = *::new (static_cast<void*>(&info_[channel])) sDSCChannelInfo;
    info.channel = channel;
    SizeLimitsRead(info);
    // The size starts at its maximum, so the maximum must be in the record by now.
    info.fes.width = info.fes.maxWidth;
    info.fes.height = info.fes.maxHeight;
    ChannelCommonInit(channel);
  }
  session_ = {};

  // The service's instance is used directly here and must exist by this point.
  CTuningParamService::instance->DefaultTuningParamRegister(CSensorTuningParam::Create("DefaultSensorTuning", this));
}

int CDSControllerBase::Setup(std::uint32_t) {
  // An override has to leave flow_ set, because the next line already uses it.
  ProcessBackEndInit();
  flow_->Setup();
  flow_->SetupAE();
  // Only the white balance step decides the result of Setup. The channel mask plays no part.
  const int result = flow_->SetupAWB();
  TracePoint(KTRACE_EVENT_IMAGEFLOW_SETUPDONE);
  return result;
}

int CDSControllerBase::TearDown(std::uint32_t) {
  // The flow goes first, while the back end that it was set up on still exists.
  flow_->TearDown();
  ProcessBackEndDeInit();
  session_ = {};  // The next back end won't know of it.
  return 0;
}

// Blocks the calling task during the pauses. With two streaming channels and both flows they add
// up to 10 + 2 x 10 + 2 x 5 = 40 ticks. It reads the channel records, so it can't be called before
// CommonInitialization.
int CDSControllerBase::Info() const {
  CObject::Info();
  outputter_("  Channels = %d\n", static_cast<int>(channels_));
  outputter_("  hPoolMan = %p, [%s]\n", static_cast<void*>(poolManager_), poolManager_ ? poolManager_->Name() : "-");
  outputter_("  sharedCached = %s\n", sharedCached_ ? "YES" : "NO");
  if (algoControl_) algoControl_->Info(outputter_);
  KS_delay(0, kInfoPause);
  for (std::uint64_t channel = 0; channel < channels_; ++channel) {
    const sDSCChannelInfo& info = Channel(channel);
    // Idle channels are left out, and so `capture` has to be valid only for a channel that
    // streams.
    if (!info.flow.streaming) continue;
    info.capture->Info(outputter_);
    KS_delay(0, kInfoPause);
    outputter_("   configNum=%d,rawFormat=%d,rawPackType=%d\n", info.configuration.selected,
               info.configuration.pixelFormat, info.configuration.packType);
  }
  for (CObject* flow : flows_) {
    // Either flow may be absent.
    if (!flow) continue;
    flow->Info(outputter_);
    KS_delay(0, kShortPause);
  }
  return 0;
}

CSensorTuningParam& CDSControllerBase::Tuning(const sDSCChannelInfo& info) const {
  // The answer is dereferenced, so the service must have an entry to give for this sensor.
  return *CTuningParamService::instance->TuningParamsByID(info.module.sensorId);
}

void CDSControllerBase::Print(const char* format, ...) const {
  // With printing off, the arguments are never formatted, so a call costs little. PrintSet changes
  // this at run time.
  if (!print_) return;
  va_list arguments;
  va_start(arguments, format);
  CLogger::VPrint(format, arguments);
  va_end(arguments);
}

void CDSControllerBase::NotificationPipeInstall(std::uint64_t channel, CPipe* pipe) {
  flow_->BindNotificationChannel(channel, pipe);
}

int CDSControllerBase::NotificationAckProcess(std::uint64_t channel, std::uint32_t kind) {
  constexpr std::uint32_t kFocusDriverFailed = 2;
  // Kind 2 resets the focus device and passes on the status of that reset. Any other kind is
  // acknowledged with 0 and has no effect.
  return kind == kFocusDriverFailed ? Channel(channel).capture->DeviceReset(channel, CIC_DEVICE_FOCUS) : 0;
}

int CDSControllerBase::BuffersToHost(void*, const ffwInterProcMsgBuff*) { return 0; }

void CDSControllerBase::ProcessBackEndInit() {
  // An override is expected. The base only logs, and since it returns nothing, Setup carries on
  // regardless.
  if (LogsErrors()) FFW_ERROR("%s: %s not implemented!", Name(), __func__);
}

void CDSControllerBase::ProcessBackEndDeInit() {
  if (LogsErrors()) FFW_ERROR("%s: %s not implemented!", Name(), __func__);
}

void CDSControllerBase::PipelineFrequencyRequest(sDSCChannelInfo&) {
  if (LogsErrors()) FFW_ERROR("%s: %s not implemented!", Name(), __func__);
}

// This and the next forwarders need flow_, so they can be called only while a flow exists.
void CDSControllerBase::ChannelSensorInfoUpdate(std::uint64_t channel) { flow_->GetSensorInfo(channel); }

bool CDSControllerBase::ChannelSensorAvailableGet(std::uint64_t channel) { return flow_->SensorAvailableGet(channel); }

void CDSControllerBase::HardwareSetup(std::uint64_t channel) { flow_->SetupHardware(channel); }

// What only some generations do.
int CDSControllerBase::ProcessDataFile(sDSCChannelInfo&, const sCIspCmdChDataFileLoad&) { return 0; }
// The 0 counts as success, so a caller can't tell a generation without this step from one that has
// carried it out. The same goes for the defaults below that return a status.
int CDSControllerBase::OutputCropSet(sDSCChannelInfo&) { return 0; }
int CDSControllerBase::OutputCropSet(sDSCChannelInfo&, eBackEndOutput) { return 0; }
void CDSControllerBase::Set1xZoomFactor(std::uint64_t) {}
void CDSControllerBase::SensorInterfacesConfig(sDSCChannelInfo&) {}
void CDSControllerBase::PreCameraStartConfig(sDSCChannelInfo&) {}
void CDSControllerBase::PostCameraStopConfig(sDSCChannelInfo&) {}
void CDSControllerBase::UpdateDecimationConfig(std::uint64_t) {}
int CDSControllerBase::ContextSwitchNotificaiton(std::uint64_t, const sContextSwitchParams*) { return 0; }
int CDSControllerBase::PerformDiagnosis(sDSCChannelInfo&, std::uint32_t, std::uint32_t) { return 0; }
void CDSControllerBase::ApplyFESAdjustment(std::uint64_t) {}
int CDSControllerBase::ProcessMulitCamZoomCommand(CHostCommand&, const bool*) { return 0; }
int CDSControllerBase::ProcessMultiCamSessionStatusCommand(CHostCommand&) { return 0; }
void CDSControllerBase::FEStatSWReset(std::uint64_t) {}
void CDSControllerBase::ImageFlowReset(std::uint64_t) {}
void CDSControllerBase::CommandPrepare(std::uint16_t) {}
