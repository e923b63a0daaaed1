// The focus actuator's position loop: its run modes, its step and the host's access to it.

#include <array>
#include <bit>

#include "camfirm/bases/CImageSensor.h"
#include "camfirm/common/misc/Records.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/drivers/LensCtrlDrv/CameraProjects.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/protocol/CameraChannels.h"
#include "camfirm/service/CLensService.h"

using namespace Lens;

namespace {

constexpr char kLogSource[] = "drivers/LensCtrlDrv/CLensCtrlApsDrv";

constexpr std::int32_t kTargetMax = 1000 * kMicrometre;
// Held in units of 1/256, since ApsTargetFromDistance divides by 256 before use.
constexpr std::int32_t kDefaultFocusDistance = 100 * 256;
constexpr float kOneHertzLowPass = 0.0062831854f;  // the weight of a sample at 1 kHz
constexpr float kSettlingGainDivisor = 3;          // the inner loop settles with a part of its gain
constexpr float kGainHysteresis = 0.2f;
constexpr std::uint32_t kTransitionSamples = 2;
constexpr std::int32_t kEndStopPush = 10 * kMicrometre;
constexpr float kQ16 = 65536;

bool IsClosedLoop(eLCAbsolutePositionSystemMode mode) {
  return IsOneOf(mode, LC_APS_MODE_CLOSED_LOOP, LC_APS_MODE_DISTANCE);
}
// In these modes aps_.gcolPosition stands for the lens in the focus distance and the frame
// statistics, in place of the position from the hall readings.
bool FollowsModel(eLCAbsolutePositionSystemMode mode) { return IsOneOf(mode, LC_APS_MODE_GCOL, LC_APS_MODE_VELOCITY); }

// In the odd modes the software shapes the moves; in the others the chip's ringing control may.
bool ShapesMoves(eLCAbsolutePositionSystemMode mode) { return mode % 2 != 0; }

sInnerLoopParams InnerLoopOf(const CApsModelDrv& model) {
  sInnerLoopParams parameters;
  model.QueryInnerLoopParam(&parameters);
  return parameters;
}

}  // namespace

// What one sample has measured and driven.
struct CLensCtrlDrv::ApsStep {
  ApsMode mode;
  std::uint64_t time;
  std::int16_t rawDrive = 0, gcolValid = 0;
  std::int32_t z = 0, feedback = 0;
  // command and drive stay 0 in samples where a calibration owns the lens, because ApsDrive is
  // skipped then.
  int target = 0, command = 0, drive = 0;
};

void CLensCtrlDrv::ApsInit() {
  if (HasAps() && focus_.HasApsInnerLoop())
    apsInnerLoopFsm_ =
        InnerLoopCreate(kInnerLoopDefinition<ApsInnerLoopEnable, ApsInnerLoopDisable, ApsInnerLoopClose>, kIlStopped);
  if (!HasApsOrGcol()) CLogger::Log("ch %d APS/GCOL not available !!!!\n", channel_);
  if (DbgLevel() == kDbgDump) focus_.Info();
}

// Brings loop and calibration state to its start values. The calibration data comes first, since a
// failed load withdraws APS or GCOL and the HasAps test after it must see that; the neutral target
// is likewise read only after the load.
void CLensCtrlDrv::ApsInitParameter() {
  if (!HasApsOrGcol()) {
    CLogger::Log("ch %d APS/GCOL not available !!!!\n", channel_);
    return;
  }
  ApsCalibrationLoad();
  if (HasAps()) ApsClosedLoopPrepare();

  aps_.verbose = false;
  // With a controller for GCOL mode, ApsDrive runs the open-loop target through the software
  // model, and ApsModeEffects keeps the chip's ringing control off there.
  apsDeviceHold = focus_.ApsGcolControllerGet() != APS_CONTROLLER_NONE;
  if (apsModel_) aps_.feedForwardEnabled = apsModel_->QueryFFWDEnabled();
  ApsTargetsSet(ApsNeutralTarget());
  aps_.outputDisturbance = aps_.inputDisturbance = aps_.driveError = 0;
  aps_.opticalFocusPosition = aps_.objectDistance = 0;
  aps_.innerLoopGainOverride = false;
  aps_.focusDistance = kDefaultFocusDistance;
  aps_.reference = {};
  // Marks the filter as empty, so that the first reading is taken over as it is.
  lensTemperatureFiltered_ = ApsLoop::kNoTemperature;

  cal_.forceBackupMode = cal_.closedLoopFailed = cal_.stabilityMonitorEnabled = cal_.calibrated = false;
  cal_.endStopCalRequested = cal_.endStopCalRunning = false;
  cal_.saturationCheckRequested = cal_.saturationCheckRunning = cal_.saturationCheckDone = false;
  cal_.status = ApsCalibration::kNotRun;
  saturation_ = {};
  // Lets the offset estimation start at once, but keeps OffsetConvergenceCheck waiting until a
  // calm motion sample has brought the hold-off to 0.
  motion_.holdoff = 1;
  const CResourceLock lock(driverLock_);
  afTestScript_.Clear();
}

void CLensCtrlDrv::ApsCalibrationLoad() {
  RecordClear(apsCalData_);
  const int result = imageSensor_ ? imageSensor_->ApsCalDataGet(&apsCalData_) : 1;
  // A record that reads without error but has module number 0 is treated like a failed load, and
  // so is a camera without an image sensor, which gives error 1 above.
  if (result == 0 && apsCalData_.cameraModule != 0) {
    focus_.APSCalibrationDataSet(&apsCalData_);
  } else if (HasAps()) {
    CLogger::Log("ch %d APS Cal data fail to load err %u. Disabling APS !!!!\n", channel_, result);
    focus_.ApsAvailableSet(false);
  } else {
    CLogger::Log("ch %d GCOL Cal data fail to load err %u. Disabling GCOL !!!!\n", channel_, result);
    focus_.GcolAvailableSet(false);
  }
}

// Hands the module's calibration to the device and the model, then derives the defaults for the
// start-up calibrations. EstimationReset must come after the module flags and the offset limit,
// because it reads them.
void CLensCtrlDrv::ApsClosedLoopPrepare() {
  constexpr std::uint8_t kQuirkModule = 25, kQuirkVersion = 17;
  if (CLensService::instance) {
    float x = 0, y = 0;
    CLensService::instance->GetOisNeutralPosition(kWideChannel, x, y);
    focus_.SetOisNeutralPosition(x, y);
  }
  sExtBaseCalData extrinsic = {};
  if (imageSensor_->ExtBaseCalDataGet(&extrinsic) != 0) CLogger::Log("ch %d Blank Extrinsic Cal data\n", channel_);

  apsModel_->SetCalibrationData(&apsCalData_);
  if (DbgLevel() == kDbgDump) apsModel_->Info();
  if (sInnerLoopParams innerLoop = InnerLoopOf(*apsModel_); innerLoop.enable) {
    // The compound assignment also scales the struct that is sent to the device: a gain of 1.5
    // goes out as 0.5. ApsInnerLoopCheckSettle applies the full gain once the loop has settled.
    aps_.innerLoopGain = innerLoop.gain /= kSettlingGainDivisor;
    focus_.ApsInnerLoopParamSet(&innerLoop);
  }

  cal_.endStopKeepRingingControl = apsCalData_.apsFeatureFlagC;
  cal_.endStopLargeSteps = apsCalData_.apsFeatureFlagD;
  cal_.endStopPositiveDirection = apsCalData_.apsModeFlagA;
  const float offsetLimit = apsCalData_.apsAuxParam;
  // A limit of 0 or less in the module's data is replaced by the built-in default.
  cal_.offsetLimitDefault = offsetLimit > 0 ? offsetLimit : ApsCalibration().offsetLimitDefault;
  cal_.projectQuirk = apsCalData_.cameraModule == kQuirkModule && apsCalData_.cameraVersion == kQuirkVersion;
  cal_.saturationMarginLow = cal_.saturationMarginHigh = ApsCalibration().saturationMarginLow;
  cal_.startupCalStats = {};
  storedFieldCalibration_ = {};
  tsdRecord_ = {};
  EstimationReset();
  focus_.ZOffsetEstUseSet(false);
  focus_.ZOffsetEstimatesClear();
}

std::int32_t CLensCtrlDrv::ApsNeutralTarget() const {
  return Clamp<std::int32_t>(focus_.ApsGetNeutralPositionValue(false), -kTargetMax, kTargetMax);
}

// Prepares the loop for a new run. The state machine gets its start event last, when controller,
// gain, reference and target are in place. loopStartPending makes ApsClosedLoopStep take its
// reference from the first measured position instead of an old one.
void CLensCtrlDrv::ApsStart(bool keepTarget) {
  if (!HasAps()) return;
  tsdRecord_ = {};
  ApsSelectControllerRunTime();
  if (const sInnerLoopParams innerLoop = InnerLoopOf(*apsModel_); innerLoop.enable)
    InnerLoopGainApply(innerLoop.gain / kSettlingGainDivisor);
  aps_.reference = {.loopStartPending = true};
  if (!keepTarget) ApsTargetsSet(ApsNeutralTarget());
  apsModel_->InitController(static_cast<float>(aps_.target));
  if (!cal_.calibrated && (cal_.endStopCalRequested || cal_.stabilityMonitorEnabled))
    cal_.status &= ~ApsCalibration::kNotRun;
  aps_.outputDisturbance = aps_.inputDisturbance = 0;

  CAutoFocusDeviceInfoGet info;
  focus_.AFDeviceInfoGet(&info);
  // Manual modes begin with the drive that the actuator already has, so entering one does not make
  // the lens jump.
  aps_.manualActuatorValue = info.rawActuatorValue;
  if (ApsModeGet() != LC_APS_MODE_OFF) InnerLoopPost(apsInnerLoopFsm_, kIlEvStart);
}

void CLensCtrlDrv::ApsStop() {
  if (!HasAps()) return;
  InnerLoopPost(apsInnerLoopFsm_, kIlEvStop);
  apsModel_->ResetController();
  // A search for the end stop that is cut begins anew with the next stream, and lets go of the lens.
  if (cal_.endStopCalRunning) {
    EndStopSearchReset();
    if (focus_.StateGet() == DEVICE_ACTIVE) focus_.ApsSetRawActuatorValue(aps_.manualActuatorValue);
  }
  // A forced backup mode ends with the run: the flag is dropped first, since ApsAutoModeUpdate
  // would otherwise turn the AUTO request into GCOL again.
  if (!IsInSafeMode()) return;
  cal_.forceBackupMode = false;
  ApsModeSet(LC_APS_MODE_AUTO);
}

void CLensCtrlDrv::ApsUpdateTemperatureDisturbanceEst(float celsius) {
  // The sentinel lies far below real temperatures, and half of it serves as the threshold, so no
  // exact comparison of floats is needed. The first reading seeds the filter; after that, a
  // reading of 21 on a value of 20 gives about 20.0063.
  if (lensTemperatureFiltered_ < ApsLoop::kNoTemperature / 2) lensTemperatureFiltered_ = celsius;
  lensTemperatureFiltered_ += (celsius - lensTemperatureFiltered_) * kOneHertzLowPass;
}

// A camera without a stabiliser feels the magnets and coils of the wide camera beside it, so it takes that one's state.
void CLensCtrlDrv::I2CEventApsOnly() {
  const std::uint64_t time = IspTimeCodeGet();
  // Read once, so that the whole sample is handled in one mode even if a calibration switches the
  // mode midway.
  const ApsMode mode = ApsModeGet();
  RunAFTestScript();
  TemperatureUpdate();
  int coilResistance = 0;
  if (HasAps()) focus_.ApsGetRawSensorMeasurement(&aps_.rawW, &aps_.rawE, &coilResistance, false);

  if (HasApsOrGcol() && !IsOneOf(mode, LC_APS_MODE_OFF, LC_APS_MODE_IDLE, LC_APS_MODE_AUTO)) {
    _sLenPositionXY shift;
    sLensApsSample neighbour;
    CLensService::instance->GetLatestLenXY(kWideChannel, &shift);
    if (CLensService::instance->GetLatestApsSample(kWideChannel, &neighbour) == 0)
      focus_.GravityZSet(neighbour.gravityZ);
    focus_.APSSetB1B2(neighbour.oisDrive[0], neighbour.oisDrive[1]);
    // No history is passed: this path uses the wide camera's samples but adds none of its own.
    RunAps(mode, ToQ8(shift.measuredX), ToQ8(shift.measuredY), neighbour.coilCurrent, time, nullptr);
  }
  apsRead_.pending = false;
}

// One sample, from the hall readings in `aps_`. `x`, `y` and `current` are what disturbs them.
void CLensCtrlDrv::RunAps(ApsMode mode, int x, int y, float current, std::uint64_t time, CLensService* history) {
  ApsStep step = {mode, time};
  if (apsModel_) apsModel_->SetTemperature(lensTemperatureFiltered_);
  ApsMeasure(step, x, y, current, history);
  // The distance is converted again in each sample, also while a velocity move is on its way to
  // distance mode.
  if (mode == LC_APS_MODE_DISTANCE || (mode == LC_APS_MODE_VELOCITY && aps_.requestedMode == LC_APS_MODE_DISTANCE))
    ApsTargetFromDistance();
  step.target = aps_.target;

  // Must be read before ApsCalibrationsRun, which updates both flags. Set before and clear
  // afterwards means that a calibration has just given the lens back, and the closed loop then
  // needs a new reference.
  const bool wasCalibrating = cal_.endStopCalRunning || cal_.saturationCheckRunning;
  if (!ApsCalibrationsRun(step)) ApsDrive(step, wasCalibrating);
  ApsStepReport(step);
  CLensService::instance->SetLogicalOLPosFromDAC(channel_, focus_.GetLogicalOLPosFromCurrentDAC());
  ApsStepRecord(step);
}

// Fills step and aps_ with what this sample knows about the lens, adds the sample to the shared
// history if there is one, and updates the sums for the frame statistics. Calibrations, drive and
// log all work from these values, so it has to run first.
void CLensCtrlDrv::ApsMeasure(ApsStep& step, int x, int y, float current, CLensService* history) {
  int measured = 0;
  focus_.APSDeltaGetPosition(&measured, x, y, current, CAutoFocusDevice::kApsStored);
  focus_.APSGetRawActuatorValue(&step.rawDrive);
  aps_.rawDriveForCurrent = step.rawDrive;
  step.gcolValid = focus_.ApsGcolValidGet();
  step.z = focus_.ApsZGet();
  // The injected disturbance is added to the feedback and to the reported position but not to
  // step.z, so the loop reacts to it while the sensed value stays visible.
  step.feedback = Sum(focus_.APSGetLastZFeedbackValue(), aps_.outputDisturbance);
  aps_.gcolPosition = focus_.ApsZGcolGet();
  aps_.zFeedback = focus_.ApsZFeedbackGet();
  aps_.position = Sum(measured, aps_.outputDisturbance);

  const std::int32_t controlled = FollowsModel(step.mode) ? aps_.gcolPosition : aps_.position;
  aps_.opticalFocusPosition = focus_.APSGetOpticalFocusPosition(controlled);
  aps_.objectDistance = focus_.APSGetObjectDistance(aps_.opticalFocusPosition);
  const float coilCurrent = focus_.GetAFCurrent(aps_.position);
  const std::uint32_t efl = focus_.ApsGetEFL();
  if (history)
    history->AddApsSample(channel_, {.coilCurrent = coilCurrent,
                                     .oisDrive = {ois_.rawDrive[0], ois_.rawDrive[1]},
                                     .gravityZ = focus_.GravityZGet(),
                                     .timeCode = step.time,
                                     .effectiveFocalLength = efl / kQ16,
                                     .opticalPosition = aps_.opticalFocusPosition / kQ16});

  ApsFrameSums& sums = apsFrameSums_;
  sums.q.Add(Micrometres(controlled));
  sums.error.Add(Micrometres(Difference(aps_.target, controlled)));
  sums.position.Add(aps_.position);
  sums.west.Add(aps_.rawW);
  sums.east.Add(aps_.rawE);
  sums.current.Add(std::fabs(coilCurrent));
  sums.z.Add(step.z);
  sums.zGcol.Add(aps_.gcolPosition);
  sums.objectDistance.Add(aps_.objectDistance);
  sums.efl.Add(efl);
  sums.opticalPosition.Add(aps_.opticalFocusPosition);
  sums.temperature.Add(lensTemperatureFiltered_);
  sums.ddf.Add(focus_.ApsGetDDF());
  // Overwritten rather than summed, so the last sample decides for the whole frame.
  sums.closedLoop = !FollowsModel(step.mode);
}

// Returns true if a calibration has run in this sample and still owns the lens.
bool CLensCtrlDrv::ApsCalibrationsRun(const ApsStep& step) {
  // Until the focus loop or the chip's inner loop is closed, requests simply stay pending.
  if (!IsClosedLoop(step.mode) && InnerLoopState(apsInnerLoopFsm_) != kIlRunClosed) return false;
  const bool requested = cal_.saturationCheckRequested || cal_.endStopCalRequested;
  // A start that is still pending is dropped, because ApsClosedLoopStep sets a reference of its
  // own when the calibration ends.
  if (requested) aps_.reference.loopStartPending = false;
  // Both calibrations can run in the same samples. The saturation check goes first, because a
  // failure there can withdraw the end stop request, which is then noticed within the same sample.
  cal_.saturationCheckRunning = cal_.saturationCheckRequested;
  if (cal_.saturationCheckRunning) ApsSaturationCheck(aps_.rawW, aps_.rawE);
  cal_.endStopCalRunning = cal_.endStopCalRequested;
  if (cal_.endStopCalRunning) ApsEndStopCalibration(aps_.zFeedback);
  return cal_.endStopCalRunning || cal_.saturationCheckRunning;
}

void CLensCtrlDrv::ApsDrive(ApsStep& step, bool calibrationEnded) {
  const auto monitor = [&](std::int32_t target) {
    if (cal_.stabilityMonitorEnabled) ApsUpdateStabilityMonitor(target, aps_.gcolPosition, step.z, step.gcolValid);
  };
  if (step.mode == LC_APS_MODE_GCOL) {
    step.command = aps_.openLoopTarget;
    // With a hold controller the model turns target and feedback into a corrected command;
    // otherwise the target goes out as it is.
    if (apsDeviceHold && apsModel_) apsModel_->Step(aps_.openLoopTarget, step.feedback, &step.command, nullptr);
    focus_.APSMoveToPositionOL(step.command, &step.drive);
    aps_.driveError = 0;
    // Kept as the base for the closed loop, which adds driveOffset to its output when feed-forward
    // is off.
    aps_.reference.driveOffset = step.drive;
    monitor(aps_.openLoopTarget);
  } else if (step.mode == LC_APS_MODE_VELOCITY) {
    focus_.APSMoveToPositionVelOL(aps_.openLoopTarget, &step.drive);
    aps_.driveError = Difference(aps_.openLoopTarget, step.drive);
  } else if (step.mode == LC_APS_MODE_VELOCITY_DAC) {
    focus_.APSMaintainDACVelOL();
  } else if (!IsClosedLoop(step.mode)) {
    monitor(aps_.gcolPosition);
    // Writes only if the actuator holds another value. This is also how a value from
    // ApsActuatorSet reaches the lens, one sample later at the earliest.
    if (step.rawDrive != aps_.manualActuatorValue) focus_.ApsSetRawActuatorValue(aps_.manualActuatorValue);
  } else if (apsModel_) {
    ApsClosedLoopStep(step, calibrationEnded);
  }
}

// The controller starts from rest, so it works relative to the position at which it takes over, and its output is held
// at zero for the first samples.
void CLensCtrlDrv::ApsClosedLoopStep(ApsStep& step, bool calibrationEnded) {
  ApsLoop::Reference& reference = aps_.reference;
  // First sample after a calibration: the reference lies 10 µm further along the search direction
  // than the feedback, for example 310 µm for a feedback of 300 µm and direction 1, and the drive
  // offset is its distance from neutral. No move is sent yet; the forced call can end the settling
  // without waiting for the next interval.
  if (calibrationEnded) {
    const std::int32_t start = Sum(step.feedback, endStop_.direction * kEndStopPush);
    reference = {start, start, Difference(start, focus_.ApsGetNeutralPositionValue(true)), kTransitionSamples};
    return ApsInnerLoopCheckSettle(true);
  }
  if (reference.loopStartPending || InnerLoopState(apsInnerLoopFsm_) == kIlRunSettling) {
    // A nonzero count also marks that the reference has been taken. While the inner loop settles,
    // the count stays at 2: the first sample sends the zero command and the following ones leave
    // the lens alone.
    if (reference.transitionSamples != 0) return;
    reference = {step.feedback, step.feedback, 0, kTransitionSamples};
    return focus_.APSMoveToPosition(0, &step.drive);
  }

  focus_.APSEndStopClampCompute(aps_.target, step.feedback, &step.target);
  apsModel_->StepIDOL(aps_.gcolPosition);
  const bool inTransition = reference.transitionSamples != 0;
  const std::int32_t measured = Difference(step.feedback, reference.loopReference);
  // driveError is what the last drive fell short of the demand. Subtracting it keeps the
  // controller from winding up against a limit: with a reference of 300, a target of 500 and an
  // error of 20, it is asked for 180 instead of 200.
  const std::int32_t windUp = aps_.feedForwardEnabled ? 0 : aps_.driveError;
  // During the transition the wanted and the measured value are equal, so the controller sees no
  // error and starts without a kick.
  const std::int32_t wanted = inTransition ? measured : Difference(step.target, Sum(reference.loopReference, windUp));
  int feedForward = 0;
  apsModel_->Step(wanted, measured, &step.command, &feedForward);
  step.command = Sum(step.command, aps_.inputDisturbance);
  // The controller still runs in these samples, but neither its output nor the injected
  // disturbance reaches the lens.
  if (inTransition) {
    step.command = feedForward = 0;
    --reference.transitionSamples;
  }

  // With feed-forward the absolute position goes to the device as a separate argument, so the
  // stored drive offset is left out here.
  const std::int32_t demand = Sum(step.command, aps_.feedForwardEnabled ? 0 : reference.driveOffset);
  if (aps_.feedForwardEnabled) {
    focus_.APSMoveToPosition(demand, &step.drive, Sum(reference.loopReference, feedForward));
  } else {
    focus_.APSMoveToPosition(demand, &step.drive);
  }
  // Taken after the move, which reports the drive that it set; without feed-forward the next
  // sample subtracts this difference from its target.
  aps_.driveError = Difference(demand, step.drive);
  // The monitor gets the target after the end stop clamp, since the loop was asked to go there and
  // not to the unclamped one.
  if (cal_.stabilityMonitorEnabled) ApsUpdateStabilityMonitor(step.target, aps_.gcolPosition, step.z, step.gcolValid);
}

void CLensCtrlDrv::ApsStepReport(const ApsStep& step) {
  const bool drives = !IsOneOf(step.mode, LC_APS_MODE_MANUAL, LC_APS_MODE_MANUAL_ALT);
  if (drives) {
    const auto residual = static_cast<float>(Difference(step.feedback, step.drive));
    // A slow average of feedback less drive. Manual modes do not drive to a position, so they
    // leave the average as it is.
    aps_.residualFiltered =
        Saturate<std::int32_t>(aps_.residualFiltered + (residual - aps_.residualFiltered) * kOneHertzLowPass);
  }
  if (!aps_.verbose) return;
  const double seconds = ClockToMicroSecondConvert(step.time) / 1e6;
  if (drives) {
    CLogger::Log(
        "CH = %u: APS:%4.4f, aps_w:%4d aps_e:%4d temp:%5.5f Est:%5.5f Targ:%f OutC:%f Delta:%5.5f Drive:%5.5f "
        "Delta:%d\n",
        channel_, seconds, aps_.rawW, aps_.rawE, lensTemperatureFiltered_, Micrometres(aps_.position),
        Micrometres(aps_.target), Micrometres(step.command), Micrometres(aps_.driveError), Micrometres(step.drive),
        focus_.ApsFlagGet());
  } else {
    CLogger::Log(
        "CH = %u: APS t:%8.8f, aps_w:%4d aps_e:%4d temp: %5.5f Estimate:%5.5f oFocusPos:%6f fDist:%6f Delta:%d\n",
        channel_, seconds, aps_.rawW, aps_.rawE, lensTemperatureFiltered_, Micrometres(aps_.position),
        aps_.opticalFocusPosition / kQ16, Micrometres(aps_.objectDistance), focus_.ApsFlagGet());
  }
}

void CLensCtrlDrv::ApsStepRecord(const ApsStep& step) {
  CAutoFocusApsMetaDataSample internal;
  focus_.APSInternalDataGet(&internal);
  // A full log drops further samples instead of overwriting earlier ones.
  if (apsReducedMetaEnabled_ && statsLog_ && statsLog_->count < kLogSamples) {
    ApsReducedMetaSample& sample = statsLog_->samples[statsLog_->count++];
    sample.timeCode = step.time;
    sample.opticalFocusPosition = internal.opticalFocusPosition;
  }
  if (!apsMetaEnabled_ || !apsLog_ || apsLog_->count >= kLogSamples) return;

  // The cast ties the internal record to 14 words: a change of its size stops the build instead of
  // shifting the logged fields.
  const auto words = std::bit_cast<std::array<std::int32_t, 14>>(internal);
  const bool scripted = afTestScript_.IsRunning();
  const bool openLoop = step.mode == LC_APS_MODE_GCOL || (oisDevice_ && step.mode == LC_APS_MODE_VELOCITY);
  ApsMetaSample& sample = apsLog_->samples[apsLog_->count++];
  sample.timeCode = step.time;
  sample.target = openLoop ? aps_.openLoopTarget : aps_.target;
  sample.position = aps_.position;
  sample.rawWest = aps_.rawW;
  sample.rawEast = aps_.rawE;
  // Stored in 1/256 degree: 25.5 becomes 6528, and readings of 128 or more are limited to what 16
  // bits can hold.
  sample.temperatureFiltered = Saturate<std::int16_t>(ToQ8(lensTemperatureFiltered_));
  sample.temperature = Saturate<std::int16_t>(ToQ8(focus_.GetLensTemperture(lensTemperature_)));
  sample.command = step.command;
  // While a test script runs, this field and z below carry the injected disturbances instead of
  // the drive and the sensed position.
  sample.drive = scripted ? aps_.inputDisturbance : step.drive;
  sample.rawActuatorValue = step.rawDrive;
  sample.stepTarget = step.target;
  sample.z = scripted ? aps_.outputDisturbance : step.z;
  std::copy_n(&words[0], 2, sample.words0To1);
  std::copy_n(&words[2], 9, sample.words2To10);
  sample.word11 = words[11];
  std::copy_n(&words[12], 2, sample.words12To13);
}

// Asks the chip whether the inner loop has settled and, if so, moves the state machine on. The
// counter starts at 0, so the first check is due at once and later ones follow at intervals of
// kSettleCheckInterval. force skips the interval and the wait for calibrations, but the chip must
// still report that it has settled.
void CLensCtrlDrv::ApsInnerLoopCheckSettle(bool force) {
  if (!HasAps() || InnerLoopState(apsInnerLoopFsm_) != kIlRunSettling) return;
  const bool due = aps_.innerLoopSettleCounter % kSettleCheckInterval == 0 && !cal_.endStopCalRunning &&
                   !cal_.saturationCheckRunning;
  if (!(due || force) || !focus_.ApsInnerLoopSettled(aps_.innerLoopSettleCounter)) {
    ++aps_.innerLoopSettleCounter;
    return;
  }
  // The loop has run with a third of its gain up to here; the full gain, or the host's override in
  // units of 1/256, goes in before the state machine hears that settling is over.
  InnerLoopGainApply(aps_.innerLoopGainOverride ? aps_.innerLoopGainOverrideValue / 256 : InnerLoopOf(*apsModel_).gain);
  InnerLoopPost(apsInnerLoopFsm_, kIlEvSettled);
  aps_.innerLoopSettleCounter = 0;
}

// Action of the inner-loop state machine, which passes the driver as an untyped pointer. An
// unsuitable controller is only logged, while an error from the chip makes the action fail. The
// counter restarts so that ApsInnerLoopCheckSettle begins a new wait.
int CLensCtrlDrv::ApsInnerLoopEnable(void* driver) {
  auto& self = *static_cast<CLensCtrlDrv*>(driver);
  if (!self.apsModel_->QueryUseWithInnerLoop())
    CLogger::Log("%s: invalid CLOSE Loop controller %d\n", __func__, self.apsModel_->SelectedControllerVer());
  if (self.focus_.ApsInnerLoopEnable(true) != 0) {
    CLogger::Log("%s: ENABLE failed\n", __func__);
    return kFailed;
  }
  self.aps_.innerLoopSettleCounter = 0;
  return 0;
}

// Opens the loop before switching it off. If opening fails, the method returns at once and the
// switch-off is not tried.
int CLensCtrlDrv::ApsInnerLoopDisable(void* driver) {
  auto& self = *static_cast<CLensCtrlDrv*>(driver);
  if (self.apsModel_->QueryUseWithInnerLoop())
    CLogger::Log("%s: invalid OPEN Loop controller %d\n", __func__, self.apsModel_->SelectedControllerVer());
  if (self.focus_.ApsInnerLoopClose(false) != 0) {
    CLogger::Log("%s: OPEN failed\n", "ApsInnerLoopOpen");
    return kFailed;
  }
  if (self.focus_.ApsInnerLoopEnable(false) == 0) return 0;
  CLogger::Log("%s: DISABLE failed\n", __func__);
  return kFailed;
}

int CLensCtrlDrv::ApsInnerLoopClose(void* driver) {
  if (static_cast<CLensCtrlDrv*>(driver)->focus_.ApsInnerLoopClose(true) == 0) return 0;
  CLogger::Log("%s: CLOSE failed\n", __func__);
  return kFailed;
}

// After a failed calibration or in backup mode, enabling is refused with 1 and no event is posted;
// disabling is passed on in either case.
int CLensCtrlDrv::ApsInnerLoopSet(bool enable) {
  if (enable && (cal_.closedLoopFailed || cal_.forceBackupMode)) return 1;
  return InnerLoopPost(apsInnerLoopFsm_, enable ? kIlEvEnable : kIlEvDisable);
}

void CLensCtrlDrv::InnerLoopGainApply(float gain) {
  focus_.ApsInnerLoopGainSet(gain);
  aps_.innerLoopGain = gain;
}

// Takes a gain in units of 1/256, and only in the closed state, so that it cannot replace the
// lower gain used for settling.
void CLensCtrlDrv::ApsILGainSet(std::uint32_t gain) {
  if (!HasAps() || InnerLoopState(apsInnerLoopFsm_) != kIlRunClosed) return;
  auto wanted = static_cast<float>(gain);
  if (aps_.innerLoopGainOverride) {
    if (LogsWarnings())
      CLogger::Error("WRN: ", kLogSource, 5481, "%s: %s: Override enabled: IL gain new %f override %f\n", Name(),
                     __func__, wanted, aps_.innerLoopGainOverrideValue);
    wanted = aps_.innerLoopGainOverrideValue;
  }
  wanted /= 256;
  // Small changes are ignored to spare the chip needless writes: at a gain of 1.0, a request of
  // 288 (1.125) has no effect, while 320 (1.25) is written.
  if (std::fabs(aps_.innerLoopGain - wanted) > kGainHysteresis) InnerLoopGainApply(wanted);
}

void CLensCtrlDrv::ApsGainAdapt() {
  if (apsModel_)
    ApsILGainSet(Saturate<std::uint32_t>(apsModel_->ModifyControllerForTemperture(Micrometres(aps_.target)) * 256));
}

// The run mode is kept per channel in the lens service, not in this class; without the service the
// loop counts as off.
CLensCtrlDrv::ApsMode CLensCtrlDrv::ApsModeGet() const {
  return CLensService::instance ? CLensService::instance->GetApsRunMode(channel_) : LC_APS_MODE_OFF;
}

void CLensCtrlDrv::ApsRunModeStore(ApsMode mode) {
  if (CLensService::instance) CLensService::instance->SetApsRunMode(channel_, mode);
}

// Remembers what the host asked for. The fallback in APSDoModeSwitch calls ApsAutoModeUpdate
// directly and so leaves that memory alone.
void CLensCtrlDrv::ApsModeSet(ApsMode mode) {
  if (mode >= LC_APS_MODES) return;
  aps_.requestedMode = mode;
  ApsAutoModeUpdate(mode);
}

// Resolves a request into a run mode and carries out the change. With APS, AUTO picks the closed
// loop if no calibration has finished yet, which also requests one, or if the loop has not failed;
// otherwise it gives GCOL. A forced backup mode overrides the result.
void CLensCtrlDrv::ApsAutoModeUpdate(ApsMode request) {
  if (request >= LC_APS_MODES) return;
  const ApsMode old = ApsModeGet();
  ApsMode mode = request;
  const bool closedLoopChosen = request == LC_APS_MODE_AUTO && HasAps() && !cal_.calibrated;
  if (closedLoopChosen) {
    ApsOffsetSelectCorrMode(LC_APS_OFFSET_CORR_END_STOP);
    // Permits one automatic fallback by APSDoModeSwitch, should this calibration fail.
    apsModeSwitchArmed = true;
  }
  if (request == LC_APS_MODE_AUTO) {
    const bool closes = HasAps() && (closedLoopChosen || !cal_.closedLoopFailed);
    if (HasAps()) ApsInnerLoopSet(closes);
    mode = closes ? LC_APS_MODE_CLOSED_LOOP : LC_APS_MODE_GCOL;
  }
  if (cal_.forceBackupMode) {
    CLogger::Log("%s Force backup mode\n", __func__);
    mode = LC_APS_MODE_GCOL;
  }
  if (mode == LC_APS_MODE_DISTANCE && !HasAps() && focus_.GcolAvailableGet()) {
    CLogger::Log("%s Closeloop unavaliable, force to GCOL\n", __func__);
    mode = LC_APS_MODE_GCOL;
  }
  // An unchanged mode skips the effects below, but a calibration chosen above has been requested
  // all the same.
  if (mode == old) return;

  // Stored before the rest, because ApsPositionReport and ApsSelectControllerRunTime read the mode
  // back through ApsModeGet.
  ApsRunModeStore(mode);
  ApsPositionReport();
  if (apsModel_) apsModel_->SetMode(mode);
  ApsModeEffects(old, mode, closedLoopChosen);
  if (afSyncForFactory_ && imageSensor_ && imageSensor_->FactoryAFSyncGet()) {
    CLogger::Log("ch %d af sync enabled for factory. APS runmode set from %d -> %d\n", channel_, old, mode);
    MoveToPosition(focus_.PositionGet());
  }
}

// A closed loop takes the lens to its own target, which those who move the lens by logical positions must know.
void CLensCtrlDrv::ApsPositionReport() {
  std::int32_t high = 0, low = 0;
  focus_.ClosedLoopFocusSearchLimitsGet(&high, &low);
  // Maps the target to 0 to 255 within the search limits: 300 in a range of 100 to 500 gives 127.
  // The 64-bit product avoids overflow, and high > low rules out a division by zero.
  if (IsClosedLoop(ApsModeGet()) && focus_.StateGet() == DEVICE_ACTIVE && high > low)
    focus_.PositionSet(Clamp<std::int64_t>((std::int64_t{aps_.target} - low) * 255 / (high - low), 0, 255));
}

void CLensCtrlDrv::RingingControlSet(bool on) {
  focus_.ARCOnOff(on);
  focus_.FocusISRCEnableSet(on);
}

void CLensCtrlDrv::ApsModeEffects(ApsMode from, ApsMode to, bool closedLoopChosen) {
  // The bias changes only on the way into or out of OFF, so switching between two running modes
  // does not disturb the sensors.
  if (HasAps() && (from == LC_APS_MODE_OFF || to == LC_APS_MODE_OFF)) focus_.SetAPSBias(to != LC_APS_MODE_OFF);
  if (to == LC_APS_MODE_OFF) {
    ApsOffsetSelectCorrMode(LC_APS_OFFSET_CORR_NONE);
    InnerLoopPost(apsInnerLoopFsm_, kIlEvDisable);
  }
  struct Effects {
    bool ringingControl = false, inUse = false, selectsController = false;
  };
  const auto apply = [this](const Effects& effects) {
    RingingControlSet(effects.ringingControl);
    focus_.ApsFlagSet(effects.inUse);
    if (effects.selectsController) ApsSelectControllerRunTime();
  };
  const bool hold = apsDeviceHold;
  // Leaving a software-shaped mode brings ringing control back. Entering one turns it off, except
  // when AUTO has just requested a calibration and no hold controller is in use. Between two
  // software-shaped modes nothing changes, unless the new one is GCOL. With a hold controller, a
  // change to GCOL keeps ringing control off and selects the controller anew.
  if (ShapesMoves(from)) {
    if (to == LC_APS_MODE_GCOL) return apply({.ringingControl = !hold, .selectsController = hold});
    if (!ShapesMoves(to)) apply({.ringingControl = true, .inUse = true});
  } else if (ShapesMoves(to)) {
    apply({.ringingControl = closedLoopChosen && !hold, .selectsController = true});
  } else if (to != LC_APS_MODE_OFF) {
    apply({.ringingControl = !hold, .inUse = !hold, .selectsController = hold});
  }
}

// Picks by priority: the GCOL controller in GCOL mode, then the inner-loop one while that loop is
// enabled or closed, then the plain closed-loop one. APS_CONTROLLER_NONE passes on to the next
// choice and, at the end, leaves the selection as it is.
void CLensCtrlDrv::ApsSelectControllerRunTime() {
  if (!HasAps()) return;
  const ApsMode mode = ApsModeGet();
  std::uint32_t version = mode == LC_APS_MODE_GCOL ? focus_.ApsGcolControllerGet() : APS_CONTROLLER_NONE;
  if (version == APS_CONTROLLER_NONE && mode != LC_APS_MODE_OFF &&
      IsOneOf(InnerLoopState(apsInnerLoopFsm_), kIlStoppedEnabled, kIlRunClosed))
    version = focus_.ApsInnerLoopControllerGet();
  if (version == APS_CONTROLLER_NONE) version = focus_.ApsClosedLoopControllerGet();
  if (version != APS_CONTROLLER_NONE) ApsSelectController(eAbsolutePositionSystemController{version});
}

// Selecting the current version again has no effect, so a running controller keeps its state. A
// real change resets the controller, because state gathered by one version does not suit another.
void CLensCtrlDrv::ApsSelectController(eAbsolutePositionSystemController version) {
  if (version >= APS_CONTROLLER_NONE) {
    CLogger::Log("%s: Ver %d out of range\n", __func__, version);
  } else if (!apsModel_) {
    CLogger::Log("%s: Model not avaliable\n", __func__);
  } else if (version != apsModel_->SelectedControllerVer()) {
    apsModel_->SelectController(version);
    aps_.feedForwardEnabled = apsModel_->QueryFFWDEnabled();
    apsModel_->ResetController();
  }
}

void CLensCtrlDrv::ApsPositionSet(std::int32_t position) {
  if (!HasApsOrGcol()) return;
  ApsTargetsSet(Clamp(position, -kTargetMax, kTargetMax));
  aps_.reference.loopReferenceTarget = aps_.target;
  // The wanted gain depends on the target, so it is worked out again after each move.
  ApsGainAdapt();
}

sLCApsPosition CLensCtrlDrv::ApsPositionGet() const {
  return {.position = aps_.position,
          .zFeedback = focus_.ApsZFeedbackGet(),
          .rawEast = aps_.rawE,
          .rawWest = aps_.rawW,
          .recalibratedOffset = focus_.ApsRecalibratedOffsetGet(),
          .temperature = ToQ8(lensTemperatureFiltered_),
          .ois = {ois_.position[0], ois_.position[1]}};
}

void CLensCtrlDrv::ApsTargetFromDistance() {
  // The default distance of 25600 stands for 100, and 16777216 / 100 gives 167772 as the argument
  // of the lookup.
  constexpr float kInverseScale = 1 << 24;
  ApsTargetsSet(
      focus_.APSGetPositionFromObjectDistance(Saturate<std::int32_t>(kInverseScale / (aps_.focusDistance / 256.0f))));
}

void CLensCtrlDrv::ApsDistanceSet(std::int32_t distance) {
  if (!HasApsOrGcol()) return;
  aps_.focusDistance = distance;
  ApsTargetFromDistance();
  int logical = 0;
  focus_.APSGetZLogicalFocusPosFromObjectDist(distance, ApsModeGet(), &logical);
  // The logical position is limited to 0 to 255, the range that ApsPositionReport uses too.
  focus_.PositionSet(Saturate<std::uint8_t>(logical));
}

void CLensCtrlDrv::ApsFocusOffsetOverwrite(std::int32_t offset, bool fromSystem) {
  if (HasApsOrGcol()) focus_.SetRecalibratedOffsetValue(offset, fromSystem);
}

// The host's record has a block for the wide camera and one for the tele camera.
void CLensCtrlDrv::ApsReCalSet(std::span<const std::uint8_t> info) {
  constexpr std::size_t kFirstBlock = 4;
  struct Block {
    using BigEndian = std::uint8_t[2];
    std::uint8_t kind, unused[2];
    BigEndian east, west, dac, temperature, secondTemperature;
    std::uint8_t focusOffset[4];  // little-endian
    BigEndian x, y;
    std::uint8_t reserved[4];
  } block;
  // With byte-sized members there is no padding, so the struct can be copied straight from the
  // host's bytes; a wider member would break that match.
  static_assert(sizeof block == 25);

  if (!imageSensor_) return;
  const std::uint32_t project = imageSensor_->GetProjectID();
  const bool second = IsTeleProject(project) || (project == kFirstWideProject && imageSensor_->GetProjectVer() == 22);
  if (second || IsWideProject(project)) {
    // The first block covers bytes 4 to 28 and the second bytes 29 to 53, so the record must have
    // at least 29 or 54 bytes; a shorter one is dropped as a whole.
    const std::size_t start = kFirstBlock + (second ? sizeof block : 0);
    if (!info.data() || info.size() < start + sizeof block) return;
    std::memcpy(&block, &info[start], sizeof block);
    const auto word = [](const Block::BigEndian& bytes) {
      // The high byte comes first: bytes 1 and 128 make 384.
      return static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]);
    };
    const auto value = [&](const Block::BigEndian& bytes) { return static_cast<std::int16_t>(word(bytes)); };
    // Temperatures are unsigned steps of 1/256, so 6528 means 25.5, and the shifts are in steps of
    // 1/16. The cast of focusOffset keeps the byte order of memory, so it relies on a
    // little-endian processor.
    aps_.recal = {.east = value(block.east),
                  .west = value(block.west),
                  .dac = value(block.dac),
                  .kind = block.kind,
                  .temperature = word(block.temperature) / 256.0f,
                  .secondTemperature = word(block.secondTemperature) / 256.0f,
                  .x = value(block.x) / 16.0f,
                  .y = value(block.y) / 16.0f,
                  .focusOffset = std::bit_cast<std::uint32_t>(block.focusOffset)};
  }
  if (HasAps()) ApsRecalibrationApply(project);
}

// Applies the stored record according to its kind; a kind that is not listed changes nothing. The
// kinds differ in whether they set the focus offset, the raw end stop readings or both, and in
// whether drive and lens shift go along with those readings.
void CLensCtrlDrv::ApsRecalibrationApply(std::uint32_t project) {
  enum { kOffset = 1, kEndStop = 3, kEndStopAndOffset = 4, kNominalLens = 5, kWithShift = 7, kWithDriveAndOffset = 8 };
  const ApsLoop::Recalibration& recal = aps_.recal;
  const auto endStopSet = [&](std::int16_t dac, int x = 0, int y = 0) {
    focus_.SetRecalibratedApsRawOffsetValue(recal.west, recal.east, recal.temperature, dac, x, y, true);
  };
  switch (recal.kind) {
    case kOffset:
      return focus_.SetRecalibratedOffsetValue(recal.focusOffset, true);
    case kEndStop:
      return endStopSet(0);
    case kEndStopAndOffset:
    case kWithDriveAndOffset:
      endStopSet(recal.kind == kWithDriveAndOffset ? recal.dac : 0);
      return focus_.SetRecalibratedOffsetValue(recal.focusOffset, false);
    case kNominalLens:
      focus_.UseNominalEFL();
      focus_.SetRecalibratedOffsetValue(recal.focusOffset, false);
      endStopSet(0);
      return focus_.SetEFLTemperatureCoe(0);
    case kWithShift: {
      if (!RecalibratesWithShift(project)) return endStopSet(recal.dac);
      // Converts the shift back to steps of 1/256, so 2.5 becomes 640. Without a stabiliser of its
      // own, the camera uses these values as they are.
      int x = ToQ8(recal.x), y = ToQ8(recal.y);
      if (oisDevice_) oisDevice_->OisGetPositionWoFudge(x, y, &x, &y);
      return endStopSet(recal.dac, x, y);
    }
  }
}

void CLensCtrlDrv::ApsRawOffset(std::int16_t west, std::int16_t east, std::int16_t temperature, std::int16_t dac, int x,
                                int y) {
  if (HasAps()) focus_.SetRecalibratedApsRawOffsetValue(west, east, temperature / 256.0f, dac, x, y, false);
}

// Stores manual mode directly instead of going through ApsModeSet, so aps_.requestedMode and the
// side effects of a mode change stay out of it. The value is only kept here; in a manual mode the
// next ApsDrive sends it.
void CLensCtrlDrv::ApsActuatorSet(std::int16_t value) {
  if (!IsOneOf(ApsModeGet(), LC_APS_MODE_MANUAL, LC_APS_MODE_MANUAL_ALT, LC_APS_MODE_VELOCITY_DAC))
    ApsRunModeStore(LC_APS_MODE_MANUAL);
  if (HasApsOrGcol()) aps_.manualActuatorValue = value;
}

void CLensCtrlDrv::ApsActuatorGet(std::int16_t* value) {
  if (!value) {
    CLogger::Log("%s: Invalid NULL param\n", __func__);
  } else if (!HasApsOrGcol()) {
    CLogger::Log("%s: Error, APS Missing\n", __func__);
  } else {
    focus_.APSGetRawActuatorValue(value);
  }
}

// Switches the trace that ApsStepReport writes in each sample; switching it on also prints the
// state of model and device once.
void CLensCtrlDrv::ApsVerboseFlag(bool on) {
  aps_.verbose = on;
  if (!on || !apsModel_) return;
  apsModel_->Info();
  focus_.Info();
}

void CLensCtrlDrv::AFSearchLimitsSet(std::uint32_t high, std::uint32_t low) {
  if (HasApsOrGcol()) focus_.ClosedLoopFocusSearchLimitsSet(high, low);
}
