/*
 * Carries one camera channel from power-up through reset to teardown, and holds the devices,
 * timers, triggers and state machines that its streaming code uses. Run spawns the task and then
 * calls Setup; SetupExecute powers the rails, installs the devices and posts the setup event to
 * the main state machine, whose resets go through FSMReset. The first reset finds the module and
 * builds the secondary machines, and later ones clear only what belongs to a stream. Slow work
 * such as the sensor's boot runs in transient tasks that hold a pointer to the object, so Stopped
 * and TaskTearDown wait for them before anything is released.
 */
#include "camfirm/filters/IC/CImageCaptureTq6.h"

#include <utility>

#include "camfirm/bases/COisDevice.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/CStrobeDriver.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/FE/CDMADrv.h"
#include "camfirm/drivers/FE/CSensorInterface.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/LPDP/CLPDPTq11.h"
#include "camfirm/drivers/MIPI/CMipiCsi2.h"
#include "camfirm/drivers/POWER/CPowerSupply.h"
#include "camfirm/drivers/SENSOR/Dummy/CImageSensorDummy.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/CBufferPool.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/ffw64_rtxc/ffw/CWired.h"
#include "camfirm/ffw64_rtxc/ffw/KernelObjectPools.h"
#include "camfirm/ffw64_rtxc/ffw/TriggerSemaphore.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/filters/IC/BuildStrings.h"
#include "camfirm/filters/IC/IcProperties.h"

// Shared by all channels and filled by BuildStringsCopy, so it holds only zeros until a camera has
// been through CommonInitialization with an environment present.
constinit BuildStrings gBuildStrings = {};

namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6";

constexpr std::uint64_t kStackBytes = 6144;
constexpr std::uint64_t kBootStackBytes = 1536;
constexpr std::uint32_t kExtraPools = 11;

void BuildStringsCopy(const CEnvironment& environment) {
  BuildStrings& build = gBuildStrings;
  environment.Release(build.fwVersion, sizeof build.fwVersion);
  environment.LinkTime(build.fwLinkedTime, sizeof build.fwLinkedTime);
  const std::uint64_t used = environment.ToolChainName(build.fwToolChain, sizeof build.fwToolChain);
  // Name and version share one field. The version begins where the name ended and gets only the
  // space that is left, so the value returned by ToolChainName must count the characters written.
  environment.ToolChainVersion(build.fwToolChain + used, sizeof build.fwToolChain - used);
  environment.RepositoryInfo(build.fwRepositories, sizeof build.fwRepositories);
}

void PowerEnsure(std::uint64_t channel, ePowerRail rail) {
  CPowerSupply* power = CPowerSupply::instance;
  // Returns without the wait when the rail is already on, so a repeated call costs nothing.
  // Without a power supply object there is nothing to switch.
  if (!power || power->IsPowerOn(channel, rail)) return;
  power->TurnOnPower(channel, rail);
  power->WaitHWReady();
}

// The channel is part of the token because the cameras of a pair share one mailbox.
std::uint32_t ReplyToken(std::uint64_t channel, eIcReply reply) {
  // The reply takes the low eight bits and the channel those above: channel 1 with reply 3 gives
  // 0x103. Reply values must stay below 256, or they would run into the channel.
  return static_cast<std::uint32_t>(channel) << 8 | static_cast<std::uint32_t>(reply);
}

}  // namespace

// The port starts out equal to the channel but is kept apart from it, since a camera of a pair can
// be given another one through PortSet.
CImageCaptureTq6::CImageCaptureTq6(CObject* parent, const char* name, int priority, std::uint64_t channel)
    : CICBase(name, parent, priority, channel, 1, kExtraPools), channel_(channel), port_(channel) {
  FFW_ASSERT(channel < kChannels);
}

CImageCaptureTq6::~CImageCaptureTq6() {
  if (initialised_) CImageCaptureTq6::DeInitialization();
  TofRelease();
  CTimerPool::instance->Return(timers_.frameTimeout);
  CTimerPool::instance->Return(timers_.flash);
  // False once the triggers have been handed to the task in Run, or to somebody else by a camera
  // of a pair. Returning them here as well would give them back twice.
  if (ownsTriggers_) {
    for (SemaphoreId trigger : triggers_) {
      TriggerReturn(trigger);
    }
  }
  CResourcePool::instance->Return(lock_);
  delete devices_.strobe;
  TuningReplace(nullptr);
}

// Has to run while the object is still whole, because the task and the transient tasks work on it.
// The exchange lets a second call, or one on a camera that never had a task, skip straight to the
// wait.
void CImageCaptureTq6::TaskTearDown() {
  if (std::exchange(hasTask_, false)) {
    Stop();
    TearDown();
  }
  TransientTasksWait();
}

bool CImageCaptureTq6::TransientTaskStart(IcTransientTask& task, const char* label, void (*entry)()) {
  constexpr std::uint64_t kStackBytes = 1536;  // The task pool makes it 9216.
  // Set before the spawn, because the new task may run to its end before Spawn returns and a later
  // write would then cover up its result.
  task.state = eIcTaskState::Running;
  task.id = CTaskPool::instance->Spawn(label, KS_inqpriority(0), kStackBytes, entry, this, true);
  // On failure the state stays at Running with an id of 0, which TransientTaskWait takes as
  // nothing to wait for. The caller must look at the result.
  return task.id != 0;
}

// Polls, sleeping one tick at a time. The check for a live task ends the wait even if the task
// went away without changing its state.
void CImageCaptureTq6::TransientTaskWait(const IcTransientTask& task) {
  while (task.IsRunning() && task.id && CTaskPool::instance->IsAlive(task.id)) KS_delay(0, 1);
}

void CImageCaptureTq6::TransientTasksWait() const {
  for (const IcTransientTask* task : {&module_.boot, &stream_.startTask, &stream_.stopTask, &focus_.parkTask})
    TransientTaskWait(*task);
}

void CImageCaptureTq6::CommonInitialization() {
  ProjectorReset();
  fsm_.Create(icFSMDefinition, *this, "FSM", this);
  lock_ = CResourcePool::instance->ObjectAcquire();
  KS_defres(lock_, 1);

  if (const CEnvironment* environment = CEnvironment::instance) {
    DiscoveredRows& rows = DiscoveredRowsOf(channel_);
    // With a restart count of 0, what was found earlier is forgotten, except for the LED's row.
    // After a restart the rows are kept.
    if (environment->RestartCounter() == 0) rows = {.led = rows.led};
    BuildStringsCopy(*environment);
  }

  timers_.frameTimeout = CTimerPool::instance->Acquire();
  timers_.flash = CTimerPool::instance->Acquire();
  FFW_ASSERT(timers_.frameTimeout && timers_.flash);
  for (SemaphoreId& trigger : triggers_) {
    trigger = TriggerAcquire();
  }
  FSMPowerUp();
}

// Clears the device table without deleting what it pointed to, and puts in a fresh placeholder
// sensor.
void CImageCaptureTq6::FSMPowerUp() {
  devices_ = {};
  devices_.placeholderSensor = new CImageSensorDummy("DummySensor", this);
  frame_ = {};
}

int CImageCaptureTq6::Run() {
  if (Spawn(kStackBytes, IC_TRIGGER_COUNT, triggers_, true) != 0) return kFailed;
  hasTask_ = true;
  // Reached only after a successful spawn. If that fails, the flag keeps its value and the
  // destructor still returns the triggers.
  ownsTriggers_ = false;
  return Setup();
}

const SemaphoreId* CImageCaptureTq6::TriggerSemaphoresGet(std::uint64_t* count) const {
  *count = IC_TRIGGER_COUNT;
  return triggers_;
}

int CImageCaptureTq6::SetupExecute() {
  PowerEnsure(channel_, RAIL_ALL);
  TracePoint(KTRACE_EVENT_IC_POWERON);
  InstallDevices();
  // Posted last, so that whatever the event sets off finds the rails on and the devices installed.
  fsm_.Post(IC_EVENT_SETUP);
  return 0;
}

// A torch may be lit without a stream, whose end would switch it off.
int CImageCaptureTq6::TearDownExecute() {
  if (Lamps())
    lamps_->CameraStopped(*this);
  else if (CStrobeDriver* laser = Led())
    laser->PowerOff();
  // Posted while the rails are still on; the power goes only after it.
  fsm_.Post(IC_EVENT_TEARDOWN);
  if (CPowerSupply::instance) CPowerSupply::instance->TurnOffPower(channel_, RAIL_ALL);
  return 0;
}

void CImageCaptureTq6::FSMTearDown() {
  devices_.nvSerialNumber = nullptr;
  devices_.nvColorCal = nullptr;
  devices_.nvLscCal = nullptr;
  devices_.nvDpc = nullptr;
}

// Must follow the discovery of the module, since the focus driver, the projector and the
// time-of-flight sequence are set up only if their devices are known by now.
void CImageCaptureTq6::Initialization() {
  HostMetadataSectionInit();
  if (devices_.focus) AFMultistepVCMReset();
  flashFsm_.Create(flashFSMDefinition, *this, "FSMFlash", this);
  focusFsm_.Create(focusFSMDefinition, *this, "FSMFocus", this);
  contextSwitchFsm_.Create(contextSwitchFSMDefinition, *this, "FSMCS", this);
  contextsFsm_.Create(contextsFSMDefinition, *this, "FSMCSs", this);
  oisFsm_.Create(oisFSMDefinition, *this, "FSMOis", this);
  apsFsm_.Create(apsFSMDefinition, *this, "FSMAps", this);
  replayFsm_.Create(replayFSMDefinition, *this, "FSMReplay", this);
  context_ = {};
  ProjectorReset();
  if (HasProjector()) ProjectorInit();
  if (devices_.sensor && devices_.sensor->IsTofSensor()) TofFrameSeqInit();
  // Keeps later resets from building the machines again, until DeInitialization clears it.
  initialised_ = true;
}

// The replay machine stays, and with it a replay that is under way.
void CImageCaptureTq6::DeInitialization() {
  flashFsm_.Delete();
  focusFsm_.Delete();
  contextSwitchFsm_.Delete();
  contextsFsm_.Delete();
  oisFsm_.Delete();
  apsFsm_.Delete();
  for (CISPTimer** timer : {&timers_.focus, &timers_.ois, &timers_.aps, &timers_.auxiliary}) IspTimerRelease(*timer);
  if (HasProjector()) ProjectorRelease();
  initialised_ = false;
  initial_.projectorPattern = IcInitialSettings::kNoPattern;
}

// Takes the pointer by reference and nulls it as the timer goes back, so a second release does
// nothing.
void CImageCaptureTq6::IspTimerRelease(CISPTimer*& timer) {
  if (!timer) return;
  timer->Stop();
  CSystemConfigurator::instance->ISPTimerReturn(std::exchange(timer, nullptr));
}

void CImageCaptureTq6::Started() {}

// The image flow waits for its pools to be full, so nothing may stay held. A stream that nobody stopped, or whose stop
// timed out, ends here: its hardware would otherwise write into buffers that have gone back.
void CImageCaptureTq6::Stopped() {
  // A start that is still under way could change the state, so it must end before the state is
  // read.
  TransientTasksWait();
  const eIcState state = fsm_.Get();
  if (state != IC_STATE_OFF && state != IC_STATE_IDLE) {
    fsm_.Post(IC_EVENT_STOP);
    // If the stop is still waiting for a frame, the timeout is posted by hand to end that wait at
    // once.
    if (IsStopping()) fsm_.Post(IC_EVENT_FRAME_DONE_TIMEOUT);
    // The stop may have started a task of its own, which must be done before the buffers go back.
    TransientTasksWait();
  }
  SequencesEnd();
  BuffersRelease();
  MetaBufferRelease();
}

void CImageCaptureTq6::FSMReset() {
  TracePoint(KTRACE_EVENT_IC_RESET_START);
  // Tried only while the module is unknown and the bus works, so a bus that is down now leaves the
  // discovery to a later reset. It comes before Initialization, which depends on the devices
  // found.
  if (!module_.discovered && devices_.bus && devices_.bus->SmbHwOK()) ModuleDiscover();
  if (!initialised_) Initialization();
  StreamStateReset();
  ErrorCountersReport();
}

void CImageCaptureTq6::StreamStateReset() {
  // A boot may outlast a reset. Marking it idle while its task runs would let a second boot start
  // beside it.
  if (!module_.boot.IsRunning()) module_.boot.state = eIcTaskState::Idle;
  stream_.startTask.state = eIcTaskState::Idle;
  pair_.frameDue = false;
  pair_.statMS = pair_.prevMS = 1;
  BuffersRelease();
  MetaBufferRelease();
  exposure_.manual = {};
  initial_.exposureUs = IcInitialSettings::kUnset;
  initial_.analogGain = initial_.sensorDigitalGain = initial_.ispGain = kUnityGain;
  // What follows describes frames of a sensor, so a channel without one is done here.
  if (!devices_.sensor) return;
  frame_.descriptor.frameNumber = 0;
  CaptureDataReset();
}

void CImageCaptureTq6::ErrorCountersReport() {
  IcErrorCounters& e = errors_;
  if ((e.sif || e.motionPacket || e.lpdp || e.missedArm || e.projector || e.throttle) && LogsErrors())
    FFW_ERROR(
        "Error counter not zero, sifErrorCount: %d, motionPktErrorCount %d, lpdpErrorCount %d, missedArmCount %d, "
        "projErrorCount %d, flagThrottle %d\n",
        e.sif, e.motionPacket, e.lpdp, e.missedArm, e.projector, e.throttle);
  // Cleared even when nothing was logged, so each report covers only the time since the last
  // reset.
  e.sif = e.motionPacket = e.lpdp = e.missedArm = e.projector = e.throttle = 0;
}

void CImageCaptureTq6::ChannelReset() {
  constexpr std::uint32_t kPairSyncStop = 2;
  PropertyWrite(channel_, PAIR_PROPERTY_SYNC_CONTROL, kPairSyncStop);
  PropertyWrite(channel_, IC_PROPERTY_SENSOR_SYNC_MODE, SENSOR_SYNC_OFF);
  Reset(channel_, kApplyNow);
  if (devices_.sensor) devices_.sensor->SetSyncMode(SENSOR_SYNC_OFF);
}

// The boot counts as running from here on, so that whoever waits for it cannot slip in before the task begins.
void CImageCaptureTq6::SensorBootStart() {
  // Only a warning: the boot goes ahead all the same.
  if (module_.boot.state != eIcTaskState::Idle)
    CLogger::Print("%s WRN: sensor already booted! %x\n", Name(), static_cast<int>(module_.boot.state));
  module_.boot.state = eIcTaskState::Running;
  module_.boot.id =
      CTaskPool::instance->Spawn("SensorBootTask", KS_inqpriority(0) + 1, kBootStackBytes, SensorBootTask, this, true);
  // Without a task the boot runs in the caller, which is blocked for that long, but the trigger is
  // still signalled.
  if (!module_.boot.id) SensorBoot();
}

// Static, as a task entry takes no object; the pointer comes from the argument given to Spawn. The
// task ends itself here and not in SensorBoot, which may also run in the caller's task.
void CImageCaptureTq6::SensorBootTask() {
  static_cast<CImageCaptureTq6*>(KS_inqtask_arg(0))->SensorBoot();
  CTaskPool::instance->Terminate(0);
}

void CImageCaptureTq6::SensorBoot() {
  PowerEnsure(channel_, RAIL_SENSOR);
  devices_.sensor->Boot();
  // Completion is reported by this signal alone. The boot state is still Running at this point.
  KS_signal(Trigger(IC_TRIGGER_SENSOR_BOOT_DONE));
}

// Unlike PowerEnsure, it switches on all rails without asking whether they are on. The module
// counts as powered even if there is no power supply object.
void CImageCaptureTq6::SensorPowerOn() {
  if (CPowerSupply* power = CPowerSupply::instance) {
    power->TurnOnPower(channel_, RAIL_ALL);
    power->WaitHWReady();
  }
  ModulePoweredSet(true);
}

void CImageCaptureTq6::SensorPowerOff() {
  if (CPowerSupply::instance) CPowerSupply::instance->TurnOffPower(channel_, RAIL_ALL);
  ModulePoweredSet(false);
}

// Without power the sensor forgets its configuration.
void CImageCaptureTq6::ModulePoweredSet(bool on) {
  module_.powered = on;
  if (!on) stream_.previousConfig = -1;
}

int CImageCaptureTq6::CmdSensorSecureBootSeqSet(std::uint32_t address, std::uint32_t length) {
  constexpr int kInvalidParameters = -2;
  if (length == 0 || !InSharedWindow(address, length)) {
    CLogger::Print("%s ERROR: ch %lu, script parameters invalid %x %u\n", Name(), channel_, address, length);
    return kInvalidParameters;
  }
  const auto* sequence = reinterpret_cast<const void*>(std::uintptr_t{address});
  // Lives until the method returns and so covers the whole call below. As an unnamed temporary it
  // would end before the sequence is read.
  const CWired wired(sequence, length);
  if (devices_.sensor) devices_.sensor->SecureBootSeqSet(sequence, length);
  // Also the result without a sensor, in which case the sequence is dropped.
  return 0;
}

void CImageCaptureTq6::ReplyDefer(eIcReply reply) { commandHost_->CmdDefer(ReplyToken(channel_, reply)); }

// The token must be built from the same channel and reply as in ReplyDefer, or the waiting command
// is not matched. For a camera of a pair, the host is the wrapper.
void CImageCaptureTq6::ReplyRelease(eIcReply reply) {
  commandHost_->CmdAcknowledgeDeferred(ReplyToken(channel_, reply));
}

bool CImageCaptureTq6::HasProjector() const {
  const eFlashLEDType type = devices_.strobe ? devices_.strobe->GetLEDType() : LED_TYPE_NONE;
  return type == LED_TYPE_PROJECTOR || type == LED_TYPE_PROJECTOR_SPARSE;
}

bool CImageCaptureTq6::HasTofEmitter() const {
  return devices_.strobe && devices_.strobe->GetLEDType() == LED_TYPE_TOF_LASER;
}

std::uint32_t CImageCaptureTq6::ProjectorModeConvert(std::uint32_t strobeType) {
  constexpr std::uint32_t kModes[] = {0x1000, 2, 1, 3, 4};
  // Unsigned on purpose: a type below STROBE_FLOOD wraps to a huge index and yields 0, like one
  // past the table. STROBE_FLOOD itself gives 0x1000 and the type after it gives 2.
  const std::uint32_t index = strobeType - STROBE_FLOOD;
  return index < std::size(kModes) ? kModes[index] : 0;
}

// Neither the section number nor its enabled flag is checked, so the caller must pass a valid
// section and a payload that reaches its offset.
void* CImageCaptureTq6::MetaDataOffsetGet(void* payload, eCISPMetaDataField section) const {
  return static_cast<std::uint8_t*>(payload) + hostMeta_.sections[section].offset;
}

int CImageCaptureTq6::BufferPool(std::uint64_t index, CBufferPool* pool) {
  // Metadata buffers are used as sMetaData records, so a pool with smaller blocks is refused
  // before the base class sees it. A null pool is passed on.
  if (index == CIC_POOL_META && pool && pool->BlockSize(0) < sizeof(sMetaData)) return kFailed;
  return CICBase::BufferPool(index, pool);
}

void CImageCaptureTq6::DMAInfo(std::uint64_t) {
  if (devices_.dmaIn) devices_.dmaIn->Info();
  if (devices_.dmaOut) devices_.dmaOut->Info();
}

int CImageCaptureTq6::Info() const {
  CICBase::Info();
  outputter_("  Channel = %d SIF %d frameSkippingInterval %d\n", static_cast<int>(channel_), static_cast<int>(port_),
             pair_.skipInterval);
  outputter_("  Pending Updates = AE %d+%d\n", AEUpdatesPending(false), AEUpdatesPending(true));
  outputter_("  Delayed Updates = AF %d\n", AFDelayedUpdatesPending());
  outputter_("  missedArmCount = %d\n", errors_.missedArm);
  outputter_("  Current configuration index = %d \n", stream_.config);
  outputter_("  Output frames = %d, droppedFrames = %d\n", frame_.count, frame_.dropped);
  outputter_("  lastAEUpdateRequest = 0x%x, lastAEUpdateCounter= %d\n", exposure_.lastUpdateMask,
             exposure_.lastUpdateCounter);
  outputter_("  Config = w(%d), h(%d),  mode(%d)\n", stream_.outputSize.width, stream_.outputSize.height, Mode());
  outputter_("  lscCounter %d, lscPending %d\n", frame_.lscCounter, frame_.lscPending);
  outputter_("  ltmCounter %d\n", frame_.ltmCounter);
  outputter_("  currSettingHRLTM %p, HRon %d\n", buffers_.hrLtmSetting.Get(), sifr_.active);
  for (std::uint32_t i = 0; i < kHostMetaSectionCount; ++i)
    if (hostMeta_.sections[i].enabled) outputter_("  Meta data section %d enabled.\n", i);
  DevicesInfo();
  fsm_.Log(outputter_);
  return 0;
}

void CImageCaptureTq6::DevicesInfo() const {
  // Absent devices are left out of the listing. The format must take the pointer first and then
  // the name.
  const auto driver = [this](const char* format, const CObject* object) {
    if (object) outputter_(format, object, object->Name());
  };
  driver("  I2C = %p [%s]\n", devices_.bus);
  driver("  LPDP = %p [%s]\n", devices_.lpdp);
  driver("  MIPI driver = %p [%s]\n", devices_.mipi);
  driver("  Sensor controller = %p [%s]\n", devices_.sensorInterface);
  driver("  DMA out = %p [%s]\n", devices_.dmaOut);

  const auto device = [this](const char* format, const CObject* object, std::uint64_t row) {
    // Here the row in the discovery table comes between pointer and name, so these formats can't
    // be swapped with those above.
    if (object) outputter_(format, object, row, object->Name());
  };
  const DiscoveredRows& rows = DiscoveredRowsOf(channel_);
  device("  Image sensor = %p [%zu] [%s]\n", devices_.sensor, rows.sensor);
  device("  Auto Focus = %p [%zu] [%s]\n", devices_.focus, rows.focus);
  device("  Strobe = %p [%zu] [%s]\n", devices_.strobe, rows.strobe);
  if (devices_.ois) devices_.ois->Info(outputter_);
}
