// The stabiliser: its modes and limits, the target that the device's motion gives, and the step that follows it.

#include <array>
#include <cstdlib>
#include <utility>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/drivers/LensCtrlDrv/CameraProjects.h"
#include "camfirm/drivers/LensCtrlDrv/DegradedOISMode.h"
#include "camfirm/drivers/VIS/Rotations.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CTimerPool.h"
#include "camfirm/service/CLensService.h"
#include "camfirm/service/sMotionDataMeta.h"

using namespace Lens;

namespace {

constexpr char kLogSource[] = "drivers/LensCtrlDrv/CLensCtrlOisDrv";

constexpr int X = 0, Y = 1;
constexpr std::uint32_t kModeSwitchMs = 50;
constexpr float kResidualDecay = 0.9f;
// Stands in for the time between samples when none can be derived or it is too short to divide by.
constexpr double kMotionPeriod = 0.005;  // seconds
constexpr std::uint32_t kVerboseMotion = 2;

bool IsStill(eLCOpticalImageStabilizationMode mode) {
  return IsOneOf(mode, LC_OIS_MODE_STILL, LC_OIS_MODE_STILL_DEGRADED);
}
// In these modes the target comes from the adaptive bandwidth controller, by way of
// OisVideoTarget.
bool IsAdaptive(eLCOpticalImageStabilizationMode mode) { return IsOneOf(mode, LC_OIS_MODE_VIDEO, LC_OIS_MODE_PREVIEW); }
// OisModeSet disables the inner loop for these modes, and OisStart does not start it in them.
bool IsIdle(eLCOpticalImageStabilizationMode mode) { return IsOneOf(mode, LC_OIS_MODE_MANUAL, LC_OIS_MODE_OFF); }

// Margins that would cross leave the middle of the range.
std::int32_t Confined(std::int32_t value, std::int32_t min, std::int32_t max, std::int32_t margin) {
  // With a range of ±100, a margin of 20 confines 95 to 80. A margin of 150 is cut to 100, so that
  // the value can only be 0.
  margin = std::min(margin, std::max(0, Difference(max, min) / 2));
  return std::max(Sum(min, margin), std::min(Difference(max, margin), value));
}

void Confine(std::int32_t (&point)[2], const sLCOisEndstops& limits, std::int32_t margin = 0) {
  point[X] = Confined(point[X], limits.minX, limits.maxX, margin);
  point[Y] = Confined(point[Y], limits.minY, limits.maxY, margin);
}

void Shift(std::int32_t (&point)[2], const std::int32_t (&by)[2]) {
  for (int axis : {X, Y}) point[axis] = Sum(point[axis], by[axis]);
}

// Where a rotation takes the image of the optical axis, in the unit of the focal length.
std::array<double, 2> ImageShift(const _sQuaternion& q, double focalLength) {
  // This is the cosine of the tilt of the optical axis, so the quotients below are tangents. A
  // turn of one degree about x with a focal length of 1000 shifts the first coordinate by about
  // -17.5.
  const double depth = 1 - 2 * q.x * q.x - 2 * q.y * q.y;
  // Near a right angle the tangent has no bound, so no shift is reported. The negated comparison
  // catches NaN as well.
  if (!(std::fabs(depth) >= 1e-8)) return {};
  return {-focalLength * (2 * q.y * q.z + 2 * q.w * q.x) / depth,
          -focalLength * (2 * q.x * q.z - 2 * q.w * q.y) / depth};
}

// A third-order Butterworth low-pass at 1 Hz.
double LowPassStep(OisLoop::LowPass& filter, double input) {
  // The coefficients give 1 Hz at 1000 steps per second, and the cut-off moves in proportion to
  // the rate of the calls. A constant input passes with a gain of one.
  constexpr double kB0 = 3.0812373014166297e-8, kB1 = 9.24371190424988e-8;
  constexpr double kA1 = -2.987433650055722, kA2 = 2.974946132665442, kA3 = -0.987512236110736;
  const auto& [u, y] = filter;
  const double output = kB0 * input + kB1 * u[0] + kB1 * u[1] + kB0 * u[2] - kA1 * y[0] - kA2 * y[1] - kA3 * y[2];
  // The history runs from newest to oldest. u and y refer into the filter, but the new value is
  // complete before it is assigned, so the old entries are still read correctly.
  filter = {{input, u[0], u[1]}, {output, y[0], y[1]}};
  return output;
}

}  // namespace

// The device and the model must work from the same calibration. Without an image sensor both get
// what oisCalData_ already holds.
void CLensCtrlDrv::OisCalibrationLoad() {
  if (imageSensor_) imageSensor_->OisCalDataGet(&oisCalData_);
  oisDevice_->OisCalibrationDataSet(&oisCalData_);
  oisModel_->SetCalibrationData(&oisCalData_);
}

// The device and the model must exist already, as both are used without a check.
void CLensCtrlDrv::OisInit() {
  OisCalibrationLoad();
  if (DbgLevel() == kDbgDump) {
    oisDevice_->Info();
    oisModel_->Info();
  }
  oisDevice_->OisGetPosition(&ois_.disturbanceEstimate[X], &ois_.disturbanceEstimate[Y], true);
  std::ranges::copy(ois_.disturbanceEstimate, ois_.gravityOffset);
  oisTimer_ = CTimerPool::instance->Acquire();
  degradedOis_ = new DegradedOISMode("DegradedOISMode", this);
  if (oisDevice_->HasOisInnerLoop())
    oisInnerLoopFsm_ = InnerLoopCreate(kInnerLoopDefinition<OisInnerLoopEnable, OisInnerLoopDisable, OisInnerLoopClose>,
                                       kIlStoppedEnabled);
}

void CLensCtrlDrv::OisInitParameter() {
  oisMode_ = LC_OIS_MODE_OFF;
  boostMode_ = LC_OIS_BOOST_OFF;
  if (imageSensor_) imageSensor_->OisCalDataGet(&oisCalData_);
  esDetectionEnable_ = oisCalData_.calFlags & sOisCalData::DERIVED;
  dynamicEsBufferEnable_ = oisCalData_.calFlags & sOisCalData::CONTACT_HARD_STOPS_TRIMMED;
  dynamicEsBuffer_ = {};

  sInnerLoopParams x, y;
  oisModel_->QueryInnerLoopParam(&x, &y);
  // The inner loop is set up only if the calibration enables both axes.
  if (x.enable && y.enable) {
    oisDevice_->OisInnerLoopParamSet(&x, &y);
    OisSelectController(static_cast<eOpticalImageStabilizatioController>(oisCalData_.controllerVersionIL));
  }
  float neutralX = 0, neutralY = 0;
  oisDevice_->GetNeutralOisPosition(&neutralX, &neutralY);
  if (CLensService::instance) CLensService::instance->SetOisNeutralPosition(channel_, neutralX, neutralY);

  // This puts the whole loop state back to its initial values: target, filters and settling
  // totals, and also the verbose flags and forcedOff.
  ois_ = {};
  modeSwitch_ = {};
  oisCounters_ = {};
  initAdaptiveBandwidthControllerWorkers(&abwcWorkers_, nullptr);
  oisModel_->ResetEsDetection();
}

// The version may come straight from calibration data, so its range is checked first. Choosing the
// controller already in use changes nothing, which spares its running state; a newly chosen one is
// reset before its first step.
void CLensCtrlDrv::OisSelectController(eOpticalImageStabilizatioController version) {
  if (version >= OIS_CONTROLLER_NONE) {
    if (LogsErrors()) CLogger::Error("ERR: ", kLogSource, 1043, "%s: ver %d out of range\n", __func__, version);
  } else if (!oisModel_) {
    CLogger::Print("%s: Model not avaliable\n", __func__);
  } else if (version != oisModel_->SelectedControllerVer()) {
    oisModel_->SelectController(version);
    oisModel_->ResetController();
  }
}

// The inner loop is enabled before it is started, and in an idle mode it is not started. Setting
// an output disturbance of zero clears the input disturbance too.
void CLensCtrlDrv::OisStart() {
  OisInnerLoopSet(true);
  if (!IsIdle(oisMode_)) InnerLoopPost(oisInnerLoopFsm_, kIlEvStart);
  OisOutputDisturbanceSet(0, 0);
}

void CLensCtrlDrv::OisStop() {
  InnerLoopPost(oisInnerLoopFsm_, kIlEvStop);
  oisModel_->ResetController();
  // In safe mode a stop lifts forcedOff, so that the next OisStart can enable the inner loop
  // again.
  if (IsInSafeMode()) ois_.forcedOff = false;
}

// While forcedOff holds, a request to enable is dropped and still returns 0. A request to disable
// goes through.
int CLensCtrlDrv::OisInnerLoopSet(bool enable) {
  if (enable && ois_.forcedOff) return 0;
  return InnerLoopPost(oisInnerLoopFsm_, enable ? kIlEvEnable : kIlEvDisable);
}

// An action of the inner loop's state machine, which passes the driver as an untyped pointer and
// takes kFailed as failure. A controller meant for the other kind of loop is logged but does not
// stop it.
int CLensCtrlDrv::OisInnerLoopEnable(void* driver) {
  auto& self = *static_cast<CLensCtrlDrv*>(driver);
  if (!self.oisModel_->QueryUseWithInnerLoop())
    CLogger::Print("%s: invalid CLOSE Loop controller %d\n", __func__, self.oisModel_->SelectedControllerVer());
  if (self.oisDevice_->OisInnerLoopEnable(true) != 0) {
    CLogger::Print("%s: ENABLE failed\n", __func__);
    return kFailed;
  }
  // Each enabling starts the count anew, so that OisInnerLoopCheckSettle polls the device from its
  // first call.
  self.oisInnerLoopSettleCount_ = 0;
  return 0;
}

int CLensCtrlDrv::OisInnerLoopDisable(void* driver) {
  auto& self = *static_cast<CLensCtrlDrv*>(driver);
  if (self.oisModel_->QueryUseWithInnerLoop())
    CLogger::Print("%s: invalid OPEN Loop controller %d\n", __func__, self.oisModel_->SelectedControllerVer());
  // The loop is opened before it is switched off. If opening fails, it stays enabled and the
  // failure is returned.
  if (self.oisDevice_->OisInnerLoopClose(false) != 0) {
    CLogger::Print("%s: OPEN failed\n", "OisInnerLoopOpen");
    return kFailed;
  }
  if (self.oisDevice_->OisInnerLoopEnable(false) == 0) return 0;
  CLogger::Print("%s: DISABLE failed\n", __func__);
  return kFailed;
}

int CLensCtrlDrv::OisInnerLoopClose(void* driver) {
  if (static_cast<CLensCtrlDrv*>(driver)->oisDevice_->OisInnerLoopClose(true) == 0) return 0;
  CLogger::Print("%s: CLOSE failed\n", __func__);
  return kFailed;
}

// Asks the device at counts 0, kSettleCheckInterval and its multiples. Until it reports that the
// loop has settled, OisStep withholds the closed-loop step.
void CLensCtrlDrv::OisInnerLoopCheckSettle() {
  if (InnerLoopState(oisInnerLoopFsm_) != kIlRunSettling) return;
  const std::uint32_t count = oisInnerLoopSettleCount_++;
  if (count % kSettleCheckInterval != 0 || !oisDevice_->OisInnerLoopSettled(count)) return;
  InnerLoopPost(oisInnerLoopFsm_, kIlEvSettled);
  oisInnerLoopSettleCount_ = 0;
}

void CLensCtrlDrv::OisModeSet(OisMode mode) {
  if (!oisDevice_ || mode >= LC_OIS_MODES) return;
  // While the stabiliser is forced off, any valid request ends in MANUAL, even one for OFF.
  if (ois_.forcedOff) mode = LC_OIS_MODE_MANUAL;
  // This comes before the test for an unchanged mode, so asking for CENTER again recentres the
  // lens.
  if (mode == LC_OIS_MODE_CENTER) OisPositionSet(0, 0);
  if (mode == oisMode_) return;
  oisModel_->SetMode(mode);
  oisModel_->ResetEsDetection();
  const bool senses = mode != LC_OIS_MODE_OFF && !ois_.forcedOff;
  // The bias comes on before the new mode takes effect. It goes off only after the inner loop has
  // been told to disable.
  if (senses) oisDevice_->SetOISBias(true);
  if (IsIdle(mode)) InnerLoopPost(oisInnerLoopFsm_, kIlEvDisable);
  if (!senses) oisDevice_->SetOISBias(false);
  // The mode must change before the standby. OisStep does not move the lens in OFF without
  // forcedOff, nor in MANUAL, and these are the modes that reach the standby.
  oisMode_ = mode;
  if (!senses) oisDevice_->OisStandby();  // or the lens stays where the last sample has driven it
}

// Changes to a still mode for a capture and remembers the mode to return to; NewFrame later calls
// OisModeSwitchExit. Another mode starts the settling but leaves oisMode_ as it is.
void CLensCtrlDrv::OisModeSwitchEnter(OisMode mode) {
  if (!oisDevice_) return;
  if (mode == oisMode_) {
    if (LogsWarnings()) FFW_WARNING("%s: %s: Mode switch to same mode", Name(), __func__);
    return;
  }
  // A second switch before the exit keeps the first saved mode: PREVIEW, then STILL, then
  // STILL_DEGRADED still returns to PREVIEW.
  if (!modeSwitch_.pending) modeSwitch_.savedOisMode = oisMode_;
  // An exit left over from an earlier capture must not end this one.
  modeSwitch_.exitDue = ois_.hostPositionSet = false;
  modeSwitch_.pending = true;
  OisModeSwitchSettle(modeSwitch_.savedOisMode);
  // The mode goes last, because the controller's task calls this and a sample may come between any two steps.
  if (IsStill(mode)) oisMode_ = mode;
}

void CLensCtrlDrv::OisModeSwitchExit() {
  if (!modeSwitch_.pending) return;
  oisMode_ = modeSwitch_.savedOisMode;
  if (IsIdle(oisMode_)) oisDevice_->OisStandby();
  modeSwitch_.pending = modeSwitch_.exitDue = false;
  OisModeSwitchSettle(oisMode_);
}

// Restarts the detection and a 50 ms timer that signals the mode-switch semaphore. Without a timer
// it returns before settling is raised. A flag already raised is kept, because this call restarts
// the timer it waits on.
void CLensCtrlDrv::OisModeSwitchSettle(OisMode mode) {
  oisModel_->ResetEsDetection();
  if (!oisTimer_) return;
  modeSwitch_.settling |= mode == LC_OIS_MODE_HOLD;
  KS_start_timer(oisTimer_, rtxc_timer_convert_ms_to_ticks(kModeSwitchMs), 0, semaphores_.modeSwitchSemaphore);
}

// Bits are added to the word passed in and none are cleared, so callers fill in the other status
// first.
void CLensCtrlDrv::OisUpdateWexolStatus(std::uint32_t& status) const {
  if (modeSwitch_.settling) status |= Summary::kSettling;
  if (tsdOisOff_) status |= Summary::kBackup;
}

// The device's travel, less the margins that have been found to keep the lens from sticking.
sLCOisEndstops CLensCtrlDrv::OisLimits(bool videoSet, std::uint8_t select) const {
  sLCOisEndstops stops;
  if (oisDevice_) oisDevice_->OisHardStopsGet(&stops.maxX, &stops.minX, &stops.maxY, &stops.minY, videoSet, select);
  if (!dynamicEsBufferEnable_) return stops;
  const auto& [x, y] = dynamicEsBuffer_.axes;
  // The margins are widths, taken inwards from either side: stops of ±100 with margins of 5 and 3
  // give 95 and -97.
  return {Difference(stops.maxX, x.positive), Sum(stops.minX, x.negative), Difference(stops.maxY, y.positive),
          Sum(stops.minY, y.negative)};
}

sLCOisEndstops CLensCtrlDrv::OisHardStopPosGet(eLimits limits) const {
  // A default sLCOisEndstops holds the clamped range. The result is its overlap with the travel of
  // the device, so the narrower side wins at each stop.
  constexpr sLCOisEndstops kMost;
  const sLCOisEndstops stops = OisLimits(oisMode_ == LC_OIS_MODE_VIDEO, oisMounting_.hardStopSelect);
  if (limits == eLimits::kDevice) return stops;
  return {std::min(stops.maxX, kMost.maxX), std::max(stops.minX, kMost.minX), std::min(stops.maxY, kMost.maxY),
          std::max(stops.minY, kMost.minY)};
}

sLCOisEndstops CLensCtrlDrv::OisModeLimits() const {
  // A held lens has the clamped range until the host places it. From then on the travel of the
  // device counts.
  const bool clamped = IsStill(oisMode_) || oisMode_ == LC_OIS_MODE_GRAVITY_HOLD ||
                       (oisMode_ == LC_OIS_MODE_HOLD && !ois_.hostPositionSet);
  return OisHardStopPosGet(clamped ? eLimits::kClamped : eLimits::kDevice);
}

void CLensCtrlDrv::OisTargetClamp(const sLCOisEndstops& limits) {
  // OisClosedLoopStep passes the unclamped target to the detection as well, so it must be saved
  // before it is confined.
  std::ranges::copy(ois_.target, ois_.targetUnclamped);
  Confine(ois_.target, limits);
}

// The margin keeps the offset off the stops, which leaves travel on both sides for following the
// motion.
void CLensCtrlDrv::OisGravityOffsetConstrained(std::int32_t (&offset)[2]) const {
  Confine(offset, OisHardStopPosGet(eLimits::kClamped), kGravityMargin);
}

void CLensCtrlDrv::OisGravityOffsetConstrainedVideo(std::int32_t (&offset)[2]) const {
  Confine(offset, OisHardStopPosGet(eLimits::kDevice), oisContactStopBuffer_);
}

// Without a device the caller's stops are left untouched.
void CLensCtrlDrv::OisEndstopGet(sLCOisEndstops* stops) const {
  if (oisDevice_) *stops = OisLimits(false, 1);
}

void CLensCtrlDrv::OisPositionSet(std::int32_t x, std::int32_t y) {
  if (!oisDevice_) return;
  oisModel_->ResetEsDetection();
  ois_.target[X] = x;
  ois_.target[Y] = y;
  int achievedX, achievedY;
  // In MANUAL the loop does not drive the lens, so the move is made here. In a closed-loop mode
  // OisStep takes up the target.
  if (oisMode_ == LC_OIS_MODE_MANUAL) oisDevice_->OisMoveToPosition(x, y, &achievedX, &achievedY);
  // With hostPositionSet, HOLD keeps this target instead of replacing it with the gravity offset.
  ois_.hostPositionSet = oisCommandSeen_ = true;
  OisTargetClamp(OisHardStopPosGet(IsStill(oisMode_) ? eLimits::kClamped : eLimits::kDevice));
}

void CLensCtrlDrv::OisPositionGet(sLCOisPosition* position) {
  if (!oisDevice_) return;
  *position = {ois_.position[X], ois_.position[Y], lensSummary_.statusB};
  OisUpdateWexolStatus(position->status);
  oisCommandSeen_ = true;
}

// An output disturbance is added to the measured position, an input disturbance to the command.
// Setting one kind clears the other, so a test injects one at a time.
void CLensCtrlDrv::OisOutputDisturbanceSet(std::int32_t x, std::int32_t y) {
  std::ranges::copy(std::array{x, y}, ois_.outputDisturbance);
  std::ranges::fill(ois_.inputDisturbance, 0);
}

void CLensCtrlDrv::OisInputDisturbanceSet(std::int32_t x, std::int32_t y) {
  std::ranges::copy(std::array{x, y}, ois_.inputDisturbance);
  std::ranges::fill(ois_.outputDisturbance, 0);
}

void CLensCtrlDrv::OisMountingSet(const sLCOisMounting& mounting) {
  oisMounting_ = mounting;
  // The hard-stop selection applies at once. The rotation matrix waits for the next motion sample
  // that OisMotionDataProcess accepts.
  oisAlignmentDue_ = true;
}

void CLensCtrlDrv::OisActuatorSet(std::int16_t x, std::int16_t y) {
  if (!oisDevice_) return;
  // MANUAL keeps OisStep from overwriting the raw value with a command of its own.
  oisMode_ = LC_OIS_MODE_MANUAL;
  oisModel_->ResetEsDetection();
  oisDevice_->OisSetRawActuatorValue(x, y);
  oisCommandSeen_ = true;
}

void CLensCtrlDrv::OisActuatorGet(std::int16_t* x, std::int16_t* y) {
  if (!x || !y) {
    CLogger::Print("%s: Invalid NULL param\n", __func__);
  } else if (!oisDevice_) {
    CLogger::Print("%s: Error, OIS Missing\n", __func__);
  } else {
    oisDevice_->OisGetRawActuatorValue(x, y);
  }
}

// Takes a single reading and leaves the device reset and without bias, so it cannot be used while
// the loop is running. Without a device the result is a default position.
sLCOISPosition CLensCtrlDrv::GetLensPosition() {
  constexpr Ticks kSensorStartMs = 5;
  sLCOISPosition position;
  if (!oisDevice_) return position;
  oisDevice_->Reset();
  oisDevice_->SetOISBias(true);
  oisDevice_->Start();
  KS_delay(0, kSensorStartMs);
  oisDevice_->OisTriggerPositionRead();
  oisDevice_->OisGetPosition(&position.x, &position.y, true);
  // Both calls write to the same pair, so it is the value of this second one that is returned.
  oisDevice_->OisGetLastPositionWoFudge(&position.x, &position.y);
  oisDevice_->Reset();
  oisDevice_->SetOISBias(false);
  return position;
}

std::uint16_t CLensCtrlDrv::OisTemperatureGet() {
  std::uint16_t temperature = 0;
  if (oisDevice_) oisDevice_->OisTemperatureGet(&temperature);
  return temperature;
}

void CLensCtrlDrv::OisBoostModeSet(eLCOpticalImageStabilizationBoostMode mode) {
  const bool on = mode != LC_OIS_BOOST_OFF;
  // The device is told only when boost changes between off and on. The exact mode is kept
  // regardless, because OisVideoTarget asks for LC_OIS_BOOST_ON in particular.
  if (oisDevice_ && on != (boostMode_ != LC_OIS_BOOST_OFF)) oisDevice_->WexolBoostEnable(on);
  boostMode_ = mode;
}

void CLensCtrlDrv::OisAfeBiasOn(bool on) {
  if (oisDevice_) oisDevice_->SetOISBias(on);
}

void CLensCtrlDrv::OisVerboseFlag(std::uint32_t flags) {
  ois_.verbose = flags;
  if (flags == 0 || !oisDevice_) return;
  oisModel_->Info();
  oisDevice_->Info();
}

void CLensCtrlDrv::OisSetFFWOverride(bool on) {
  if (oisModel_) oisModel_->SetUseFFWOverride(on);
}

// A value above the maximum is refused and the former buffer stays.
// OisGravityOffsetConstrainedVideo uses it as its margin.
void CLensCtrlDrv::OisContactStopValueSet(std::uint32_t micrometres) {
  constexpr std::uint32_t kMax = 100;
  if (micrometres > kMax) {
    CLogger::Print("OIS contact stop offset of %uum not allowed (above max allowed of %uum)\n", micrometres, kMax);
    return;
  }
  oisContactStopBuffer_ = micrometres * kMicrometre;
  CLogger::Print("OIS contact stop buffer set to %uum offset\n", micrometres);
}

void CLensCtrlDrv::OisStep(std::uint64_t time) {
  if (oisMode_ == LC_OIS_MODE_MANUAL) {
    // Without a closed loop no drive is subtracted, so the whole position counts as disturbance.
    OisUpdateExternalDisturbanceEst(ois_.position, {});
    std::ranges::copy(ois_.gravityOffset, ois_.appliedGravityOffset);
    if (ois_.verbose)
      CLogger::Print("FSMSOisEventHallReady: %8.8f, Estimate, %5.5f, %5.5f,  H1, %6d, H2, %6d,  B1, %6d, B2, %6d \n",
                     ClockToSecondConvert(time), Micrometres(ois_.position[X]), Micrometres(ois_.position[Y]),
                     ois_.hall[X], ois_.hall[Y], ois_.rawDrive[X], ois_.rawDrive[Y]);
  } else if (ois_.forcedOff) {
    int command[2], applied[2];
    oisModel_->SafeStateStep(&ois_.position[X], &ois_.position[Y], &command[X], &command[Y]);
    oisDevice_->OisMoveToPosition(command[X], command[Y], &applied[X], &applied[Y]);
  } else if (oisMode_ != LC_OIS_MODE_OFF && InnerLoopState(oisInnerLoopFsm_) != kIlRunSettling) {
    OisClosedLoopStep(time);
  }
}

// One control step: detection, controller, actuator, disturbance estimate, then the values that
// the next step needs. The gravity offset becomes the target of a hold only after the controller
// has run, so it takes effect one step later.
void CLensCtrlDrv::OisClosedLoopStep(std::uint64_t time) {
  // These are references, so the output disturbance added to ois_.position below also changes what
  // the controller, the estimate and the log see. The detection runs before that and sees the
  // position without it.
  auto& [targetX, targetY] = ois_.target;
  auto& [x, y] = ois_.position;
  if (esDetectionEnable_) {
    const eEsState state = oisModel_->EsDetection(targetX, targetY, ois_.targetUnclamped[X], ois_.targetUnclamped[Y],
                                                  Difference(targetX, x), Difference(targetY, y), x, y,
                                                  dynamicEsBufferEnable_ ? &dynamicEsBuffer_ : nullptr);
    if (state == ES_OSCILLATION && esdRecoveryEnable_)
      oisModel_->SetOisEsdRecoveryMode(x, y, ois_.gravityOffset[X], ois_.gravityOffset[Y]);
  }

  // What the actuator could not deliver is taken off the target, which keeps the integrator from winding up.
  Shift(ois_.position, ois_.outputDisturbance);
  int command[2] = {}, applied[2] = {};
  oisModel_->Step(Difference(targetX, ois_.driveResidual[X]), Difference(targetY, ois_.driveResidual[Y]), x, y,
                  &command[X], &command[Y]);
  Shift(command, ois_.inputDisturbance);
  oisDevice_->OisMoveToPosition(command[X], command[Y], &applied[X], &applied[Y]);
  OisUpdateExternalDisturbanceEst(ois_.position, applied);

  const bool holdsAgainstGravity = oisMode_ == LC_OIS_MODE_GRAVITY_HOLD;
  if (holdsAgainstGravity || (oisMode_ == LC_OIS_MODE_HOLD && !ois_.hostPositionSet))
    std::ranges::copy(ois_.gravityOffset, ois_.target);
  if (holdsAgainstGravity) OisGravityOffsetConstrained(ois_.target);
  for (int axis : {X, Y}) {
    // If 500 is commanded and 450 applied, the next target is lowered by 0.9 * 50 = 45. When the
    // whole command is applied, the residual returns to 0.
    ois_.driveResidual[axis] = Saturate<std::int32_t>(kResidualDecay * Difference(command[axis], applied[axis]));
    // The position is compared with the target of the step before, which the lens has had time to
    // follow. The factor of one makes the subtraction run in double, where it cannot overflow.
    oisFrameSums_.jitter[axis].Add(std::abs(double{1} * ois_.previousTarget[axis] - ois_.position[axis]));
    ois_.previousTarget[axis] = ois_.target[axis];
    ois_.hallAverage[axis].Add(ois_.hall[axis]);
  }
  if (ois_.settling.active && OisSettlingEstimator()) OisUpdateSettlingStats();
  if (ois_.verbose)
    CLogger::Print(
        "OIS: %4.4f, T: %5.5f, %5.5f, E, %5.5f, %5.5f, D, %5.5f, %5.5f,(um)h1, %d, h2, %d, b1, %d, b2, %d \n",
        ClockToSecondConvert(time), Micrometres(targetX), Micrometres(targetY), Micrometres(x), Micrometres(y),
        Micrometres(applied[X]), Micrometres(applied[Y]), ois_.hall[X], ois_.hall[Y], ois_.rawDrive[X],
        ois_.rawDrive[Y]);
}

// The slow part of the position that the drive does not explain is the sag under gravity.
void CLensCtrlDrv::OisUpdateExternalDisturbanceEst(const std::int32_t (&position)[2], const int (&drive)[2]) {
  for (int axis : {X, Y})
    ois_.disturbanceEstimate[axis] =
        Saturate<std::int32_t>(LowPassStep(ois_.disturbanceFilter[axis], Difference(position[axis], drive[axis])));
  // Only the estimate is confined. The history of the filter runs on unconfined.
  Confine(ois_.disturbanceEstimate, OisLimits(true, oisMounting_.hardStopSelect));
}

// Turns the attitude of the device into a target for the lens. The mode decides which rotation
// counts: that since a still began, that left by the bandwidth controller, or that of the degraded
// mode. The clamp comes last and covers them all.
void CLensCtrlDrv::OisMotionDataProcess(const sMotionDataMeta& motion) {
  if (!oisDevice_ || motion.kind == sMotionDataMeta::kRaw) return;
  if (std::exchange(oisAlignmentDue_, false)) {
    const auto& [x, y, z] = oisMounting_.alignment;
    RotationMatrixFromAngles(oisAlignment_, x, y, z);
  }
  // An invalid sample counts as no rotation at all.
  const _sQuaternion attitude = motion.IsValid() ? motion.predictedAttitude : _sQuaternion{1};
  const std::uint64_t now = IspTimeCodeGet();
  // At the first sample, or after too long a gap, the references restart from the present
  // attitude. Otherwise all the rotation of the gap would reach the lens as one jump.
  if (lastMotionTime_ == 0 || ClockToMicroSecondConvert(now - lastMotionTime_) > kMotionGapUs)
    ois_.referenceAttitude = ois_.degradedReference = ois_.abwFilteredAttitude = attitude;
  const bool hasPrevious = ois_.lastMotionTimestamp != 0;
  // Sample times are in microseconds, so 5000 gives 0.005. The signed cast turns an older sample
  // into a negative time instead of a huge one.
  const double seconds = static_cast<std::int64_t>(motion.sampleTime - ois_.lastMotionTimestamp) * 1e-6;

  if (IsAdaptive(oisMode_)) {
    OisVideoTarget(attitude, hasPrevious && seconds > 0 ? seconds : kMotionPeriod);
  } else {
    // Following the attitude outside the adaptive modes lets video or preview begin without a
    // jump.
    ois_.abwFilteredAttitude = attitude;
  }
  if (IsStill(oisMode_)) {
    OisStillTarget(attitude);
  } else {
    // Until a still begins, the offset and the reference keep up with the present. Entering a
    // still mode thus freezes both, and OisStillTarget measures rotation from that moment.
    std::ranges::copy(ois_.disturbanceEstimate, ois_.gravityOffset);
    ois_.referenceAttitude = attitude;
  }
  // This follows the still target because it replaces it in STILL_DEGRADED.
  if (hasPrevious && oisMode_ != LC_OIS_MODE_OFF && !IsAdaptive(oisMode_)) OisDegradedTarget(attitude, seconds);
  OisTargetClamp(OisModeLimits());

  if (ois_.verbose & kVerboseMotion)
    CLogger::Print("MotionDataProcess:  %8.8f, qx, %8.8f, %8.8f, %8.8f, %8.8f \n", ClockToSecondConvert(now),
                   attitude.w, attitude.x, attitude.y, attitude.z);
  lastMotionTime_ = lastGapCheck_ = now;
  ois_.lastMotionTimestamp = motion.sampleTime;
}

// A lens that follows the motion goes to its centre. One that is held in a place has nothing to do with it.
void CLensCtrlDrv::OisMotionLost() {
  if (IsStill(oisMode_) || IsAdaptive(oisMode_)) std::ranges::fill(ois_.target, 0);
}

// The target is the image shift since the reference attitude, added to the place where the lens
// was held. A settling test puts zero there instead and lets the lens run back to the centre.
void CLensCtrlDrv::OisStillTarget(const _sQuaternion& attitude) {
  OisMotionDataToTarget(GVSMultiplyByInverseOfQuaternion(&attitude, &ois_.referenceAttitude));
  OisGravityOffsetConstrained(ois_.gravityOffset);
  SettlingEstimator& settling = ois_.settling;
  if (oisTrackingResetRequest_ && !settling.active) {
    oisTrackingResetRequest_ = false;
    settling.active = true;
    settling.sample = 0;
    for (int axis : {X, Y}) {
      settling.entry[axis] = -1;
      // The size of the step is taken before the target is zeroed below.
      settling.values[SettlingEstimator::kStep][axis].latest = std::abs(std::int64_t{ois_.target[axis]});
    }
  }
  // After a preview the lens starts from the last preview target, which already contains the
  // gravity offset, so the offset is not added twice.
  if (!settling.active)
    return Shift(ois_.target, modeSwitch_.savedOisMode == LC_OIS_MODE_PREVIEW ? ois_.holdTarget : ois_.gravityOffset);
  for (int axis : {X, Y}) ois_.target[axis] = ois_.holdTarget[axis] = ois_.gravityOffset[axis] = 0;
  // Moving the reference along during the test makes the rotation count from its end, so the
  // target resumes from the centre.
  ois_.referenceAttitude = attitude;
}

void CLensCtrlDrv::OisVideoTarget(const _sQuaternion& attitude, double seconds) {
  perAxisAdaptiveBandwidthController(&attitude, &ois_.abwFilteredAttitude, seconds, &abwcWorkers_, &ois_.abwOutput);
  OisMotionDataToTarget(ois_.abwOutput);
  const bool preview = oisMode_ == LC_OIS_MODE_PREVIEW;
  // Preview and full boost keep the offset in the clamped range, while plain video has the travel
  // of the device.
  preview || boostMode_ == LC_OIS_BOOST_ON ? OisGravityOffsetConstrained(ois_.gravityOffset)
                                           : OisGravityOffsetConstrainedVideo(ois_.gravityOffset);
  Shift(ois_.target, ois_.gravityOffset);
  if (!preview) return;
  // The limited target is remembered, because a still taken from preview starts there.
  for (int axis : {X, Y})
    ois_.holdTarget[axis] = ois_.target[axis] = Clamp(ois_.target[axis], Difference(0, ois_.holdLimit), ois_.holdLimit);
}

// Runs in the non-adaptive modes other than OFF, which keeps the state of the degraded mode
// current. Its result becomes the target only in STILL_DEGRADED.
void CLensCtrlDrv::OisDegradedTarget(const _sQuaternion& attitude, double seconds) {
  constexpr double kShortestStep = 0.001;
  const _sQuaternion relative = GVSMultiplyByInverseOfQuaternion(&attitude, &ois_.degradedReference);
  const auto shift = OisImageShift(GVSMultiplyByInverseOfQuaternion(&relative, &ois_.previousRelativeAttitude));
  ois_.previousRelativeAttitude = relative;
  // Turns a shift per sample into micrometres per second: 5 micrometres in 0.005 s are 1000. A
  // step of a millisecond or less is replaced by the usual period, which avoids dividing by almost
  // nothing.
  const double toRate = 1 / (std::fabs(seconds) > kShortestStep ? seconds : kMotionPeriod) / kMicrometre;
  DegradedOISModeInputs inputs = {oisMode_, static_cast<float>(shift[X] * toRate),
                                  static_cast<float>(shift[Y] * toRate), Micrometres(ois_.gravityOffset[X]),
                                  Micrometres(ois_.gravityOffset[Y])};
  float x = inputs.baseX, y = inputs.baseY;
  if (degradedOis_) degradedOis_->update(&inputs, &x, &y);
  if (oisMode_ == LC_OIS_MODE_STILL_DEGRADED) std::ranges::copy(std::array{ToQ8(x), ToQ8(y)}, ois_.target);
}

// The device gives millimetres with 16 fraction bits: 262144 is 4 mm, or 4000 micrometres. If it
// has no value, a constant for the project is used, and the longer one if there is no sensor.
double CLensCtrlDrv::OisFocalLength() const {
  constexpr double kWideUm = 3960, kTeleUm = 6600;
  const std::uint32_t efl = oisDevice_->ApsAvailableGet() ? oisDevice_->ApsGetEFL() : 0;
  if (efl != 0) return efl / 65536.0 * 1000 * kMicrometre;
  return (imageSensor_ && IsWideProject(imageSensor_->GetProjectID()) ? kWideUm : kTeleUm) * kMicrometre;
}

// The camera may be askew in the device, whose rotation this is.
std::array<double, 2> CLensCtrlDrv::OisImageShift(const _sQuaternion& rotation) const {
  return ImageShift(GVSAlignQuaternion(rotation, oisAlignment_), OisFocalLength());
}

void CLensCtrlDrv::OisMotionDataToTarget(const _sQuaternion& rotation) {
  std::ranges::transform(OisImageShift(rotation), ois_.target,
                         [](double shift) { return Saturate<std::int32_t>(shift); });
}

// Returns true when the test has ended.
bool CLensCtrlDrv::OisSettlingEstimator() {
  SettlingEstimator& test = ois_.settling;
  for (int axis : {X, Y}) {
    const std::int64_t distance = std::abs(std::int64_t{ois_.position[axis]});
    std::int32_t& entry = test.entry[axis];
    // entry holds the sample at which the lens last came into the window, or -1 while it is
    // outside. Leaving the window discards an earlier entry.
    entry = distance > test.kWindow ? -1 : entry < 0 ? test.sample : entry;
    if (test.sample + 1 < test.kSamples) continue;
    // A lens that comes in at sample 12 and stays has settled after 12. One that is outside at the
    // end is given the full length of the test.
    test.values[test.kSettleSamples][axis].latest = entry >= 1 ? entry : test.kSamples;
    test.values[test.kFinalDistance][axis].latest = distance;
  }
  test.active = ++test.sample < test.kSamples;
  return !test.active;
}

// Adds the finished test to the totals from which OisFrameReduce forms its mean and maximum. The
// count of tests is the divisor of that mean.
void CLensCtrlDrv::OisUpdateSettlingStats() {
  ++ois_.settling.tests;
  for (auto& axes : ois_.settling.values)
    for (SettlingEstimator::Value& value : axes) {
      value.sum += value.latest;
      value.max = std::max(value.max, value.latest);
    }
}
