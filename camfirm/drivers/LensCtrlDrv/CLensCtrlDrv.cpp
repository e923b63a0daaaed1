// The driver's life cycle, the chain of events that paces its loops, thermal shutdown and the test scripts.

#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"

#include <cstdio>
#include <utility>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/sMotionDataMeta.h"

using namespace Lens;

namespace {

constexpr char kLogSource[] = "drivers/LensCtrlDrv/CLensCtrlDrv";

constexpr std::uint16_t kMissesRetried = 3;
constexpr std::uint32_t kLostReadTicks = 100;
constexpr std::int32_t kLogicalPositionMax = 255;
constexpr std::int32_t kTsdOffsetMax = 20 * kMicrometre;
constexpr int kIdolPrimingSteps = 5;
constexpr float kSafeStateDecay = 0.99f;
constexpr std::uint8_t kFeedForwardRequest = 10;
constexpr std::uint32_t kMotionRateBit = 2;
constexpr std::uint16_t kMotionStateUsable = 1, kMotionStateConverged = 4;

template <typename Area>
Area* WorkAreaAllocate() {
  return static_cast<Area*>(_ffwCalloc(1, sizeof(Area)));
}

// Tells whether a loop wants a read at this tick. One whose read is still pending asks again only a few times a frame.
bool ReadIsDue(SensorRead& read) {
  if (read.pending) return ++read.misses < kMissesRetried;
  return read.pending = true;
}

std::int32_t Between(std::int64_t low, std::int64_t high, std::uint16_t position) {
  return (high - low) * position / kLogicalPositionMax;
}

}  // namespace

CLensCtrlDrv::CLensCtrlDrv(const char* name, CObject* parent, CAutoFocusDevice* focusDevice, COisDevice* oisDevice,
                           CImageSensor* imageSensor, const CFSM::Machine* captureContext, Semaphores semaphores,
                           std::uint32_t channel, std::uint32_t, _sLensCtrlDrvEventHandler* eventHandler)
    : CObject(name, parent),
      focus_(*focusDevice),
      oisDevice_(oisDevice),
      imageSensor_(imageSensor),
      captureContext_(captureContext),
      eventHandler_(eventHandler),
      semaphores_(semaphores),
      channel_(channel),
      loopKind_(LoopKind()) {
  ApsTargetsSet(focus_.ApsGetNeutralPositionValue(false));
  focus_.I2CCompletionSignalSet(semaphores.eventSemaphore);
  char modelName[kNameBytes];
  if (HasAps()) {
    std::snprintf(modelName, sizeof modelName, "ApsModel%u", channel);
    apsModel_ = new CApsModelDrv(modelName, this);
    FFW_ASSERT(apsModel_ != nullptr);
  }
  if (oisDevice_) {
    oisDevice_->OisCompletionSignalSet(semaphores.eventSemaphore);
    std::snprintf(modelName, sizeof modelName, "OisModel%u", channel);
    oisModel_ = new COisModelDrv(modelName, this);
    FFW_ASSERT(oisModel_ != nullptr);
  }

  ApsInit();
  ApsInitParameter();
  if (oisDevice_) {
    OisInit();
    OisInitParameter();
  }
  ApsRunModeStore(LC_APS_MODE_OFF);
  oisLog_ = WorkAreaAllocate<OisLog>();
  apsLog_ = WorkAreaAllocate<ApsLog>();
  statsLog_ = WorkAreaAllocate<ApsReducedLog>();
}

// The models are children of this object and go with it.
CLensCtrlDrv::~CLensCtrlDrv() {
  cleanAdaptiveBandwidthControllerWorkers(&abwcWorkers_);
  if (oisTimer_) {
    KS_stop_timer(oisTimer_);
    CTimerPool::instance->Return(oisTimer_);
  }
  for (CFSM::Machine* fsm : {oisInnerLoopFsm_, apsInnerLoopFsm_})
    if (fsm) CFSM::instance->Delete(fsm);
  _ffwFree(oisLog_);
  _ffwFree(apsLog_);
  _ffwFree(statsLog_);
}

CLensCtrlDrv::eLoopKind CLensCtrlDrv::LoopKind() const {
  const CAutoFocusDevice& device = oisDevice_ ? *oisDevice_ : focus_;
  if (device.ApsAvailableGet()) return oisDevice_ ? eLoopKind::kApsAndOis : eLoopKind::kApsOnly;
  if (device.GcolAvailableGet()) return eLoopKind::kGcol;
  return oisDevice_ ? eLoopKind::kOisOnly : eLoopKind::kNone;
}

int CLensCtrlDrv::InnerLoopState(const CFSM::Machine* fsm) { return fsm ? CFSM::instance->Get(fsm) : 0x7fffffff; }

int CLensCtrlDrv::InnerLoopPost(CFSM::Machine* fsm, eInnerLoopEvent event) {
  return fsm ? CFSM::instance->PostCallback(fsm, event, nullptr) : 0;
}

CFSM::Machine* CLensCtrlDrv::InnerLoopCreate(const sCFSMElem* definition, eInnerLoopState state) {
  constexpr std::uint32_t kEvents = 8, kSpare = 32;
  return CFSM::instance->Create(definition, this, state, kEvents, kSpare, kDbgErrors);
}

int CLensCtrlDrv::Start(bool resume) {
  if (!resume) {
    frameSummaryDone_ = metaLogCollect_ = false;
    apsCounters_ = oisCounters_ = {};
    safeModeCount_ = 0;
  }
  // The completion of a read that was under way at the last stop has been dropped.
  oisRead_ = apsRead_ = {};
  if (std::exchange(oisCalibrationDue_, false)) OisCalibrationLoad();
  focus_.Reset();
  focus_.Start();
  ApsStart(resume);
  if (oisDevice_) OisStart();
  return 0;
}

int CLensCtrlDrv::Stop() {
  if (oisDevice_) OisStop();
  ApsStop();
  if (IsInSafeMode()) focus_.ThermalShutdownEnableSet(true);
  safeModeCount_ = 0;
  safeModeActive_ = tsdForce_ = tsdOisOff_ = metaLogCollect_ = false;
  return 0;
}

// A new calibration resets the chip, which lets go of the lens.
void CLensCtrlDrv::CalibrationRestart() {
  Stop();
  Start(true);
  if (!IsLensHeldByLoop()) focus_.MoveToPosition(focus_.PositionGet());
}

void CLensCtrlDrv::Suspend() {
  oisMode_ = LC_OIS_MODE_OFF;
  ApsRunModeStore(LC_APS_MODE_OFF);
  ApsInitParameter();
  if (oisDevice_) OisInitParameter();
  lastMotionTime_ = lastGapCheck_ = 0;
}

void CLensCtrlDrv::RecoverFromSafeMode() {
  Stop();
  CLogger::Log("%s ch  recovering\n", Name());
  Start(false);
}

void CLensCtrlDrv::TimerEvent() {
  const bool apsOn = ApsModeGet() != LC_APS_MODE_OFF;
  const bool oisOn = oisMode_ != LC_OIS_MODE_OFF;
  switch (loopKind_) {
    case eLoopKind::kNone:
      break;
    case eLoopKind::kOisOnly:
      if (!oisOn) break;
      if (oisRead_.pending) ++oisRead_.misses;
      if (oisRead_.pending && ++oisTicksPending_ < kLostReadTicks) break;
      oisTicksPending_ = 0;
      oisRead_.pending = true;
      oisDevice_->OisTriggerPositionRead();
      break;
    case eLoopKind::kApsOnly:
      if (apsOn && ReadIsDue(apsRead_)) focus_.APSTriggerPositionRead();
      break;
    case eLoopKind::kApsAndOis: {
      // One transfer reads the sensors of both loops.
      const bool oisDue = oisOn && ReadIsDue(oisRead_);
      const bool apsDue = apsOn && ReadIsDue(apsRead_);
      if (oisDue || apsDue) oisDevice_->OisTriggerPositionRead();
      break;
    }
    case eLoopKind::kGcol:
      KS_signal(semaphores_.eventSemaphore);
      break;
  }
  ApsInnerLoopCheckSettle(false);
  OisInnerLoopCheckSettle();
}

void CLensCtrlDrv::I2CEvent() {
  if (oisMode_ == LC_OIS_MODE_OFF && ApsModeGet() == LC_APS_MODE_OFF) return;
  oisDevice_ ? I2CEventApsOis() : I2CEventApsOnly();
}

void CLensCtrlDrv::I2CEventApsOis() {
  const bool hasAps = HasAps();
  const std::uint64_t time = IspTimeCodeGet();
  RunAFTestScript();
  MotionGapCheck(time);

  std::int32_t position[2] = {};
  int plain[2] = {};
  oisDevice_->OisGetPosition(&position[0], &position[1], false);
  oisDevice_->OisGetRawActuatorValue(&ois_.rawDrive[0], &ois_.rawDrive[1]);
  oisDevice_->OisGetRawSensorMeasurement(&ois_.hall[0], &ois_.hall[1], false, hasAps ? &aps_.rawW : nullptr,
                                         hasAps ? &aps_.rawE : nullptr);
  oisDevice_->OisGetLastPositionWoFudge(&plain[0], &plain[1]);

  sLensTemperatureSample sample;
  if (CLensService::instance && CLensService::instance->GetLatestLensTemperature(channel_, &sample) == 0)
    lensTemperature_ = sample.celsius;
  TemperatureUpdate();

  if (tsdForce_ || (!IsInSafeMode() && DetectTSDEvent(position))) {
    BackupModesEnter();
    std::ranges::copy(tsdRecord_.oisPosition, position);
  }
  std::ranges::copy(position, ois_.position);

  const ApsMode mode = ApsModeGet();
  if (hasAps && !IsOneOf(mode, LC_APS_MODE_OFF, LC_APS_MODE_IDLE, LC_APS_MODE_AUTO))
    RunAps(mode, plain[0], plain[1], 0, time, CLensService::instance);
  apsRead_.pending = false;

  oisModel_->UpdateTemperatureModel(lensTemperatureFiltered_);
  OisStep(time);
  oisRead_.pending = false;
  OisSampleRecord(time, plain);
}

// Reports that the motion samples have stopped, and again after every further gap.
void CLensCtrlDrv::MotionGapCheck(std::uint64_t time) {
  if (lastGapCheck_ == 0 || ClockToMicroSecondConvert(time - lastGapCheck_) <= kMotionGapUs) return;
  lastGapCheck_ = time;
  OisMotionLost();
  lensSummary_.statusA |= Summary::kMotionStale;
}

void CLensCtrlDrv::TemperatureUpdate() {
  lensTemperature_ = std::max(1.0f, lensTemperature_);
  if (!lensTemperatureOverride_) lensTemperature_ = focus_.GetLensTemperture(lensTemperature_);
  ApsUpdateTemperatureDisturbanceEst(lensTemperature_);
  focus_.ActuatorTemperatureSet(lensTemperatureFiltered_);
}

void CLensCtrlDrv::TemperatureReadout() {
  if (!imageSensor_) return;
  lensTemperature_ = imageSensor_->SensorTemperatureReadGet();
  lensTemperatureOverride_ |= lensTemperature_ > 0;
}

int CLensCtrlDrv::LensTemperatureGet(std::int32_t* centiCelsius) {
  *centiCelsius = Saturate<std::int32_t>(focus_.GetLensTemperture(lensTemperature_) * 100);
  return 0;
}

// An overheated driver chip reads zero on all sensors, or on some modules repeats its last readings. The chip's status
// costs a bus transfer, so it is asked only when the readings look like that.
bool CLensCtrlDrv::DetectTSDEvent(const std::int32_t (&oisPosition)[2]) {
  sAFTSDDetectionVar& readings = tsdRecord_.readings;
  readings.temperature = focus_.GetLensTemperture(lensTemperature_);
  readings.aps[0] = aps_.rawW;
  readings.aps[1] = aps_.rawE;
  std::ranges::copy(ois_.hall, readings.hall);

  const bool allZero = ois_.hall[0] == 0 && ois_.hall[1] == 0 && (!HasAps() || (aps_.rawW == 0 && aps_.rawE == 0));
  if (tsdRecord_.primed && (cal_.projectQuirk || allZero) &&
      focus_.GetThermalShutdownStatus(cal_.projectQuirk ? &readings : nullptr)) {
    tsdRecord_.detected = true;
    CLogger::Log("%s: %s ************** TSD ************** All sensors zero\n", Name(), __func__);
    return true;
  }
  tsdRecord_.primed = true;
  tsdRecord_.apsPosition = aps_.position;
  std::ranges::copy(oisPosition, tsdRecord_.oisPosition);
  std::ranges::copy(readings.hall, readings.previousHall);
  std::ranges::copy(readings.aps, readings.previousAps);
  readings.previousTemperature = readings.temperature;
  return false;
}

// Without its sensors the focus goes on in open loop from where it is, and the stabiliser lets the lens sink slowly.
void CLensCtrlDrv::BackupModesEnter() {
  CLogger::Log("%s: %s TSD condition detected, forcing backup modes! Occurance %u\n", Name(), "I2CEventApsOis",
               safeModeCount_);
  focus_.ThermalShutdownEnableSet(false);
  ApsInnerLoopSet(false);
  cal_.status |= ApsCalibration::kThermalShutdown;
  ApsOffsetForceBackupMode(true);

  const std::int32_t gcolTarget = focus_.GetZGCOLTarget();
  tsdApsOffset_ = Clamp(Difference(aps_.openLoopTarget, gcolTarget), -kTsdOffsetMax, kTsdOffsetMax);
  aps_.openLoopTarget = gcolTarget;
  for (int i = 0; apsModel_ && i < kIdolPrimingSteps; ++i) apsModel_->StepIDOL(gcolTarget);

  tsdOisOff_ = true;
  OisInnerLoopSet(false);
  ois_.forcedOff = true;
  oisModel_->LoadSafeStateParams({.decay = kSafeStateDecay,
                                  .mode = sControllerSafeModeParams::kGeometric,
                                  .start = {tsdRecord_.oisPosition[0], tsdRecord_.oisPosition[1]},
                                  .end = {ois_.gravityOffset[0], ois_.gravityOffset[1]}});
  focus_.ControlRegSet();
  focus_.Start();
  safeModeActive_ = true;
  tsdForce_ = false;
  ++safeModeCount_;
}

void CLensCtrlDrv::MotionDataProcess(const sMotionDataMeta* motion, bool aps, bool ois) {
  if (!motion) {
    CLogger::Print("%s: invalid NULL pMotionData\n", __func__);
    return;
  }
  TracePoint(KTRACE_EVENT_MDPIN);
  if (aps) ApsMotionDataProcess(*motion);
  if (ois) OisMotionDataProcess(*motion);

  if (motion->IsValid()) {
    if (captureContext_)
      focus_.UpdateZGravity(motion->gravity.z, CFSM::instance->Get(captureContext_) == 0 && !IsLensHeldByLoop());
    const auto rate = motion->accelerationFlag & kMotionRateBit ? XWQ_MOTION_RATE_FAST : XWQ_MOTION_RATE_NORMAL;
    if (oisModel_ && motion->flag != lastFeedForwardByte_)
      oisModel_->SetUseFFWOverride(motion->flag == kFeedForwardRequest);
    if (oisModel_ && rate != lastMotionRate_) oisModel_->SetMotionDataRate(rate);
    lastFeedForwardByte_ = motion->flag;
    lastMotionRate_ = rate;
  }

  MotionSampleLog(*motion);
  lensSummary_.statusA &= ~Summary::kNoMotion;
  if (IsOneOf(motion->status[1], kMotionStateUsable, kMotionStateConverged))
    lensSummary_.statusA |= Summary::kMotionUsable;
  if (motion->status[1] == kMotionStateConverged) lensSummary_.statusA |= Summary::kMotionConverged;
  TracePoint(KTRACE_EVENT_MDPOUT);
}

bool CLensCtrlDrv::IsLensHeldByLoop() const {
  return IsOneOf(ApsModeGet(), LC_APS_MODE_CLOSED_LOOP, LC_APS_MODE_DISTANCE, LC_APS_MODE_GCOL, LC_APS_MODE_VELOCITY);
}

void CLensCtrlDrv::MoveToPosition(std::uint16_t position, std::optional<std::uint16_t> fraction) {
  std::int32_t high = 0, low = 0;
  focus_.ClosedLoopFocusSearchLimitsGet(&high, &low);
  if (IsLensHeldByLoop()) {
    const std::uint16_t mapped = clToOlMapping_ ? focus_.DoZtoOLMapping(position) : position;
    aps_.target = Sum(low, Between(low, high, mapped));
    focus_.APSGetGCOLLinearEnds(&high, &low);
    aps_.openLoopTarget = Sum(Difference(low, tsdApsOffset_), Between(low, high, mapped));
    ApsGainAdapt();
    focus_.PositionSet(position);
  } else if (ApsModeGet() == LC_APS_MODE_VELOCITY_DAC) {
    aps_.target = Sum(low, Between(low, high, position));
    focus_.MoveToPositionVelOL(position);
  } else {
    fraction ? focus_.MoveToPosition(position, *fraction) : focus_.MoveToPosition(position);
    focus_.APSGetRawActuatorValue(&aps_.manualActuatorValue);
  }
}

std::uint32_t CLensCtrlDrv::PropertyAccess(std::uint32_t id, std::uint32_t value, bool write) {
  switch (id) {
    case PROPERTY_OIS_MODE_SWITCH:
      if (write && oisModel_ && IsOneOf(value, LC_OIS_MODE_STILL, LC_OIS_MODE_STILL_DEGRADED))
        OisModeSwitchEnter(OisMode{value});
      return 0;
    case PROPERTY_OIS_TRACKING_RESET:
      if (write && oisModel_) oisTrackingResetRequest_ = true;
      return 0;
    case PROPERTY_UNSUPPORTED:
      if (LogsErrors()) FFW_ERROR("Property not supported: 0x%x\n", id);
      return 0;
    case PROPERTY_TEST_SCRIPT:
      return write ? TestScriptControl(value) : afTestScript_.IsStarted();
    default:
      return 0;
  }
}

std::uint32_t CLensCtrlDrv::TestScriptControl(std::uint32_t request) {
  enum { kDelete, kStart, kStop, kRead };
  const CResourceLock lock(driverLock_);
  const bool running = afTestScript_.IsStarted();
  if (request == kStop) afTestScript_.Stop();
  if (request == kStart) {
    if (running && LogsErrors()) FFW_ERROR("%s WARN: Script is running already, will restart.\n", Name());
    afTestScript_.Start();
  }
  if (request == kDelete) {
    if (running && LogsErrors()) FFW_ERROR("%s ERROR: Script is running, cannot clean.\n", Name());
    if (!running) afTestScript_.Clear();
  }
  return request == kRead && running;
}

std::uint64_t CLensCtrlDrv::SpecialFn(std::uint64_t a, std::uint64_t b, std::uint64_t c, std::uint64_t d) {
  enum { kForceShutdown, kEsdRecovery, kDynamicEsBuffer };
  if (a == kForceShutdown) tsdForce_ = true;
  if (b != 0 || c != 0 || d > 1) return 0;
  if (a == kEsdRecovery) {
    esdRecoveryEnable_ = d;
    CLogger::Log(d ? "%s: %s ESD Recovery Mode is Enabled. \n" : "%s: %s ESD Recovery Mode is Disabled. \n", Name(),
                 __func__);
  } else if (a == kDynamicEsBuffer) {
    dynamicEsBufferEnable_ = d;
    CLogger::Log(d ? "%s: %s Dynamic Electrostatic Buffer is Enabled. \n"
                   : "%s: %s Dynamic Electrostatic Buffer is Disabled. \n",
                 Name(), __func__);
  }
  return 0;
}

int CLensCtrlDrv::CmdAFTestScriptSet(std::span<const char> text, bool append) {
  constexpr int kNoMemory = -1, kBusy = -2, kInvalid = -5;
  const unsigned long channel = channel_;
  const auto address = static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(text.data()));
  const auto length = static_cast<unsigned>(text.size());
  CLogger::Print("%s ch %lu, script %x %u %p\n", __func__, channel, address, length, text.data());
  if (text.empty() || !text.data()) {
    CLogger::Print("%s ERROR: ch %lu, script parameters invalid %x %u\n", __func__, channel, address, length);
    return kInvalid;
  }

  const CResourceLock lock(driverLock_);
  if (afTestScript_.IsStarted()) {
    CLogger::Print("%s ERROR: Script of ch %lu is running, cannot load new script.\n", __func__, channel);
    return kBusy;
  }
  if (afTestScript_.IsLoaded() && !(append && afTestScript_.Count() != 0)) {
    CLogger::Print("%s ERROR: Script of ch %lu not cleared yet, will dump anyway.\n", __func__, channel);
    afTestScript_.Clear();
  }
  const int loaded = afTestScript_.Append(text);
  if (loaded < 0) {
    CLogger::Print("%s ERROR: cannot allocate memory.\n", __func__);
    return kNoMemory;
  }
  CLogger::Print("CHA-%s: %d commands loaded (total commands %d).\n", __func__, loaded, afTestScript_.Count());
  return 0;
}

void CLensCtrlDrv::RunAFTestScript() {
  if (!afTestScript_.IsRunning()) return;
  const CResourceLock lock(driverLock_);
  if (afTestScript_.IsRunning()) ScriptCommandRun(afTestScript_.Next());
}

void CLensCtrlDrv::ScriptCommandRun(const ScriptCommand& command) {
  constexpr std::int32_t kKeep = ScriptCommand::kKeep, kKeepDrive = ScriptCommand::kKeepDrive;
  const bool setsOis = oisDevice_ && command.oisX != kKeep * kMicrometre && command.oisY != kKeep * kMicrometre;
  const bool setsAps = command.aps != kKeep * kMicrometre;
  const bool senses = HasAps() || (oisDevice_ && oisDevice_->ApsAvailableGet());
  const bool isOutput = command.type == ScriptCommand::kOutputDisturbance;
  switch (command.type) {
    case ScriptCommand::kPosition:
      if (setsOis) OisPositionSet(command.oisX, command.oisY);
      if (setsAps && (senses || HasApsOrGcol())) ApsPositionSet(command.aps);
      break;
    case ScriptCommand::kActuator:
      if (command.wholeOisX != kKeepDrive && command.wholeOisY != kKeepDrive)
        OisActuatorSet(command.wholeOisX, command.wholeOisY);
      if (command.wholeAps != kKeepDrive) ApsActuatorSet(command.wholeAps);
      break;
    case ScriptCommand::kOutputDisturbance:
    case ScriptCommand::kInputDisturbance:
      if (setsOis && isOutput) OisOutputDisturbanceSet(command.oisX, command.oisY);
      if (setsOis && !isOutput) OisInputDisturbanceSet(command.oisX, command.oisY);
      if (oisDevice_ && command.wholeOisX != kKeep && command.wholeOisY != kKeep)
        OisPositionSet(ToQ8(command.wholeOisX), ToQ8(command.wholeOisY));
      if (!senses) break;
      if (setsAps) isOutput ? ApsOutputDisturbanceSet(command.aps) : ApsInputDisturbanceSet(command.aps);
      if (command.wholeAps != kKeep) ApsPositionSet(ToQ8(command.wholeAps));
      break;
  }
}
