// Decides at start-up whether the closed focus loop can be trusted, and supervises it while it runs.

#include <cstdlib>

#include "camfirm/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/service/sMotionDataMeta.h"

using namespace Lens;

namespace {

constexpr std::int32_t kHallRail = 2046;
constexpr float kDriveMax = 1022;
constexpr float kLargeEndStopStep = 1200, kFineEndStopStep = 0.5f;  // drive codes
constexpr float kFineRange = 10;                                    // around the expected end stop
constexpr std::uint32_t kEndStopPushSamples = 72;
constexpr float kCalmMean = 2, kCalmPeak = 2.5f;  // g

// Samples since the target changed.
constexpr std::uint32_t kOvershootFrom = 4, kRippleFrom = 16, kSteadyFrom = 25, kOvershootUntil = 32;
constexpr std::int32_t kSmallStep = 20 * kMicrometre;
constexpr std::uint32_t kCorrectionsPerCheck = 200;
// A jolt sets the hold-off to this value in ApsMotionDataProcess, and the offset estimation pauses
// until it has nearly run out.
constexpr std::uint32_t kMotionHoldoffSamples = 20;

float Length(const _sVector3d& v) { return std::sqrt(v.x * v.x + v.y * v.y + v.z * v.z); }

}  // namespace

// Turns a scheme into the flags that ApsCalibrationsRun and ApsDrive look at in each sample.
// END_STOP requests the search and the saturation check but leaves the stability monitor as it
// was; ESTIMATE requests the saturation check, the running estimate and the failure switch; BOTH
// requests all of them. NONE and an out-of-range value switch the search and the estimate off.
void CLensCtrlDrv::ApsOffsetSelectCorrMode(eLCAPSOffsetCorrScheme scheme) {
  const bool valid = scheme < LC_APS_OFFSET_CORR_SCHEMES;
  const bool calibrates = valid && scheme != LC_APS_OFFSET_CORR_NONE;
  if (!valid) CLogger::Log("%s: Invalid Offset estimate calibration mode %u\n", __func__, scheme);
  cal_.endStopCalRequested = calibrates && scheme != LC_APS_OFFSET_CORR_ESTIMATE;
  // Or-ed in, so a check that is already pending survives a change to NONE.
  cal_.saturationCheckRequested |= calibrates;
  cal_.offsetEstimationEnabled = calibrates && scheme != LC_APS_OFFSET_CORR_END_STOP;
  if (scheme != LC_APS_OFFSET_CORR_END_STOP) cal_.stabilityMonitorEnabled = cal_.offsetEstimationEnabled;
  cal_.offsetFailureSwitch = IsOneOf(scheme, LC_APS_OFFSET_CORR_ESTIMATE, LC_APS_OFFSET_CORR_BOTH);
  // Clears the results together with host-set limits and timing, so ApsOffsetCalParamSet must
  // write its own values after this step.
  EstimationReset();
  cal_.offsetCorrMode = scheme;
  if (HasAps()) focus_.OffsetCorrModeSet(scheme);
}

void CLensCtrlDrv::EstimationReset() {
  offset_ = {};
  offset_.limit = cal_.offsetLimitDefault;
  saturation_ = {};
  EndStopSearchReset();
}

void CLensCtrlDrv::EndStopSearchReset() {
  // Timing, step and variance limit live in the same struct as the running statistics, so they
  // fall back to their defaults here, and the two module flags must then be applied again.
  endStop_ = {};
  if (cal_.endStopLargeSteps) endStop_.step = kLargeEndStopStep;
  if (cal_.endStopPositiveDirection) endStop_.direction = 1;
}

float CLensCtrlDrv::DeviceOffsetEstimate() const {
  float estimate = 0;
  focus_.ApsGetZOffsetEst(&estimate, nullptr, nullptr);
  return estimate;
}

// Takes a snapshot for the host when a calibration ends. Callers update the status first, since
// ApsStartupCalStatsGet later returns only this copy.
void CLensCtrlDrv::VerdictRecord() {
  if (!HasAps()) return;
  sLCApsStartupCalStats& stats = cal_.startupCalStats;
  focus_.ApsGetZOffsetEst(&stats.offsetEstimate[1], &stats.offsetEstimate[2], &stats.offsetEstimate[3]);
  stats.offsetEstimate[0] = stats.offsetEstimate[1];
  stats.calibrated = cal_.calibrated;
  stats.mode = ApsModeGet();
  stats.sensorsHardSaturated = saturation_.sensorsHardSaturated;
  stats.gyroVariance = endStop_.gyro.Variance();
  stats.accelVariance = endStop_.accel.Variance();
  stats.accelMagnitudeMax = endStop_.accelMagnitudeMax;
  stats.gravityRange = endStop_.gravityZMax - endStop_.gravityZMin;
  stats.status = cal_.status;
  stats.rawPeakE = saturation_.peakE;
  stats.rawPeakW = saturation_.peakW;
  stats.rawPeak = std::max(saturation_.peakE, saturation_.peakW);
}

// Status bits accumulate, so one run can report a timeout together with motion. The verdict is
// recorded last because the mode switch can change the run mode, and with it stats.mode, and can
// mark the calibration as finished.
void CLensCtrlDrv::CalibrationFail(std::uint32_t status) {
  cal_.status |= status;
  APSDoModeSwitch(false);
  VerdictRecord();
}

// Winds calibration down and, where allowed, falls back to the open loop. Without force, the
// fallback needs a switch armed by ApsAutoModeUpdate and a host request of AUTO. It uses up the
// arming, so one arming gives at most one fallback. A host that asked for a specific mode keeps
// that mode, and only the calibration flags change.
void CLensCtrlDrv::APSDoModeSwitch(bool force) {
  focus_.ZOffsetEstUseSet(false);
  if (force || (apsModeSwitchArmed && aps_.requestedMode == LC_APS_MODE_AUTO)) {
    apsModeSwitchArmed = false;
    if (ApsModeGet() == LC_APS_MODE_GCOL) return;
    if (!force) {
      // With this flag set, a later AUTO request resolves to GCOL and ApsInnerLoopSet refuses to
      // enable the inner loop. In the forced path forceBackupMode plays that part.
      cal_.closedLoopFailed = true;
      InnerLoopPost(apsInnerLoopFsm_, kIlEvDisable);
    }
    if (apsModeSwitchTrace)
      CLogger::Log("%s: ********** ch %d aps mode switched to %d\n", __func__, channel_, LC_APS_MODE_GCOL);
    // Called instead of ApsModeSet so that aps_.requestedMode keeps the host's request.
    ApsAutoModeUpdate(LC_APS_MODE_GCOL);
  }
  offset_.step = {};
  cal_.stabilityMonitorEnabled = cal_.offsetFailureSwitch = false;
  cal_.endStopCalRequested = cal_.endStopCalRunning = false;
  cal_.saturationCheckRequested = cal_.saturationCheckRunning = false;
  // Here calibrated means that the calibration is over, not that it succeeded: it keeps the next
  // AUTO request from starting another search, while closedLoopFailed carries the outcome.
  cal_.calibrated = cal_.saturationCheckDone = true;
}

// The hall sensors pass if their readings vary and keep a margin from the converter's rails.
void CLensCtrlDrv::ApsSaturationCheck(std::int16_t rawW, std::int16_t rawE) {
  constexpr std::uint32_t kIgnoredSamples = 2;
  SaturationCheck& check = saturation_;
  // Equal margins give a symmetric band: a margin of 46 allows readings from -2000 to 2000.
  const std::int32_t low = Difference(cal_.saturationMarginLow, kHallRail);
  const std::int32_t high = Difference(kHallRail, cal_.saturationMarginHigh);
  const std::uint32_t n = check.sampleCount++;
  if (n < kIgnoredSamples) return;
  // Samples 2 to kWindow - 1 feed the extremes; the sample numbered kWindow only triggers the
  // verdict, and its own readings are not counted.
  if (n < SaturationCheck::kWindow) {
    check.minE = std::min(check.minE, rawE);
    check.maxE = std::max(check.maxE, rawE);
    check.minW = std::min(check.minW, rawW);
    check.maxW = std::max(check.maxW, rawW);
    if (apsSaturationTrace)
      CLogger::Log("%s: ch%d #%d: apse %d, lim: [%d, %d], apsw%d lim:  [%d, %d]\n", __func__, channel_, n, rawE, low,
                   high, rawW, low, high);
    return;
  }

  cal_.saturationCheckDone = true;
  cal_.saturationCheckRequested = cal_.saturationCheckRunning = false;
  // Readings are signed, so the larger magnitude can come from either extreme: -1990 and 300 give
  // a peak of 1990.
  check.peakE = std::max(std::abs(check.minE), std::abs(check.maxE));
  check.peakW = std::max(std::abs(check.minW), std::abs(check.maxW));
  const bool saturated = std::min(check.minE, check.minW) < low || std::max(check.maxE, check.maxW) > high ||
                         check.minE == check.maxE || check.minW == check.maxW;
  check.sampleCount = saturated ? 0 : 1;
  if (!saturated) return;
  // Separates readings on the rail itself from those that only came into the margin: with a margin
  // of 46, a peak of 2010 fails without the hard bit, while 2046 sets it.
  check.sensorsHardSaturated = std::max(check.peakE, check.peakW) >= kHallRail;
  if (check.sensorsHardSaturated) cal_.status |= ApsCalibration::kHardSaturated;
  if (apsSaturationTrace)
    CLogger::Log("%s: ch%d #%d: sensors saturated E(%d, %d), W(%d,%d) <-> [%d, %d]\n", __func__, channel_, n,
                 check.minE, check.maxE, check.minW, check.maxW, low, high);
  CalibrationFail(ApsCalibration::kSaturated);
}

// The device measures about 1 g at rest. The mean can recover after a shake, but the peak is kept
// from the last EndStopSearchReset onwards, so a single reading of 2.5 g rules out success until
// the search is restarted.
bool CLensCtrlDrv::EndStopIsCalm() const {
  return endStop_.accel.Mean() < kCalmMean && endStop_.accelMagnitudeMax < kCalmPeak;
}

// The lens jumps to just before its end stop, settles, and is then pushed into it. The steadiest position that the hall
// sensors show there is the reference for their offset, since the stop itself does not move.
void CLensCtrlDrv::ApsEndStopCalibration(std::int32_t zFeedback) {
  EndStopSearch& search = endStop_;
  const std::uint32_t n = search.sampleCount;
  search.z.Add(Micrometres(zFeedback));
  search.accel.Add(motion_.accelMagnitude);
  search.gyro.Add(motion_.gyroMagnitude);
  search.gravityZMax = std::max(search.gravityZMax, motion_.gravityZ);
  search.gravityZMin = std::min(search.gravityZMin, motion_.gravityZ);
  if (apsSaturationTrace)
    CLogger::Log("%s: ch%d #%d: going down slowly Bz %d, ze_SS %.2f, ze_RMS %.2f zdata %.2f Mavg %.2f, max %.2f\n",
                 __func__, channel_, n, search.command, search.z.Mean(), search.z.Variance(), Micrometres(zFeedback),
                 search.accel.Mean(), search.accelMagnitudeMax);

  // After the first command nothing is sent for commandWindow samples, which gives the lens time
  // to settle before the push starts.
  if (!search.firstCommandSent) {
    EndStopFirstCommand();
  } else if (n - search.firstCommandSample >= search.commandWindow) {
    EndStopApproach();
  }
  // EndStopApproach can succeed from sample timeout - 1 on and then clears the request, so a
  // request that is still set here means that no position was accepted.
  if (n == search.timeout && cal_.endStopCalRequested) {
    if (apsSaturationTrace)
      CLogger::Log("%s: ch%d #%d: endstop timeout: Bz %d, ze_SS %f. ze_RMS %f\n", __func__, channel_, n, search.command,
                   search.z.Mean(), search.z.Variance());
    if (!EndStopIsCalm()) cal_.status |= ApsCalibration::kUnderMotion;
    CalibrationFail(ApsCalibration::kTimedOut);
  }
  ++search.sampleCount;
}

// Runs in each sample until the starting command is final. The device supplies a command close to
// the stop and the expected stop itself, and bit 0 of its answer tells whether they are valid. At
// sample settleSamples the current answer is taken even if that bit is clear, so that this phase
// comes to an end.
void CLensCtrlDrv::EndStopFirstCommand() {
  constexpr char kOperation[] = "ApsEndStopCalibration";
  constexpr std::uint32_t kRingingControlSamples = 4;  // until the chip's ringing control acts
  EndStopSearch& search = endStop_;
  const std::uint32_t n = search.sampleCount;
  const bool keeps = cal_.endStopKeepRingingControl;
  if (n == 0) {
    // The offset is found in readings that lack the one of an earlier calibration.
    focus_.ZOffsetEstUseSet(false);
    focus_.ZOffsetEstimatesClear();
  }
  // Modules that keep their ringing control setting skip this, and EndStopApproach skips the
  // matching switch-off for them.
  if (n == 0 && !keeps) {
    RingingControlSet(true);
    if (apsSaturationTrace) CLogger::Log("%s: ch%d #%d: ARC turned ON\n", kOperation, channel_, n);
  }

  const bool last = n == search.settleSamples;
  const bool valid = focus_.ApsGetBzNearEndStop(&search.firstCommand, &search.bz, last) & 1;
  if (apsSaturationTrace)
    CLogger::Log("%s: ch%d #%d: got first command %d (ES %d), valid: %d\n", kOperation, channel_, n,
                 search.firstCommand, search.bz, valid);
  // With ringing control switched on at sample 0, a valid command is accepted at sample 5 at the
  // earliest; modules that keep their setting can finish at sample 0.
  const bool done = last || (valid && (keeps || n > kRingingControlSamples));
  // Modules that keep their setting follow the device's suggestion and resend whenever it changes;
  // the others send one command, at the moment it is final.
  if (keeps ? n == 1 || search.command != search.firstCommand : done) {
    search.commandF = search.command = search.firstCommand;
    focus_.ApsSetRawActuatorValue(search.command);
    if (keeps && apsSaturationTrace)
      CLogger::Log("%s: ch%d #%d: sent command %d \n", kOperation, channel_, n, search.command);
  }
  if (!done) return;
  if (apsSaturationTrace)
    CLogger::Log("%s: ch%d #%d: sent first command %d\n", kOperation, channel_, n, search.command);
  search.firstCommandSent = true;
  search.firstCommandSample = n;
}

// Moves the command one step further per sample and, once the lens has been pushed long enough,
// scores how still it is. The search does not stop at the first good position: it keeps the
// steadiest one until just before the timeout and then passes that to the device.
void CLensCtrlDrv::EndStopApproach() {
  constexpr char kOperation[] = "ApsEndStopCalibration";
  EndStopSearch& search = endStop_;
  const std::uint32_t n = search.sampleCount;
  const bool near = std::fabs(search.commandF - search.bz) <= kFineRange;
  // commandF keeps the half steps that the integer command drops: 100, 100.5 and 101 are sent as
  // 100, 100 and 101.
  search.commandF += search.direction * (near ? kFineEndStopStep : search.step);
  // Clamping comes before the narrowing cast because commandF itself runs on without a bound: from
  // zero, 28 steps of 1200 make 33600, which no longer fits in 16 bits.
  search.command = static_cast<std::int16_t>(Clamp(search.commandF, -kDriveMax, kDriveMax));
  focus_.ApsSetRawActuatorValue(search.command);

  const float variance = search.z.Variance();
  // The unsigned difference cannot wrap, as the caller enters only after commandWindow samples.
  // With the first command at sample 5 and a window of 20, sample 98 is the first that counts.
  const bool pushed = n - search.firstCommandSample - search.commandWindow > kEndStopPushSamples;
  // The negated comparison rejects a NaN variance too.
  if (!pushed || !(variance < search.varianceLimit) || !EndStopIsCalm()) return;
  if (variance < search.bestVariance) {
    search.bestVariance = variance;
    search.bestMean = search.z.Mean();
  }
  // With a timeout of 400, the result is taken at sample 399, or at 400 if 399 did not qualify.
  if (n + 1 < search.timeout) return;

  cal_.endStopCalRequested = cal_.endStopCalRunning = false;
  cal_.calibrated = true;
  if (!cal_.endStopKeepRingingControl) {
    RingingControlSet(false);
    if (apsSaturationTrace) CLogger::Log("%s: ch%d #%d: ARC turned OFF\n", kOperation, channel_, n);
  }
  focus_.ApsSetZOffsetBottomStop(search.bestMean);
  if (apsSaturationTrace)
    CLogger::Log("%s: ch%d #%d: endstop detected Bz %d, ze_SS %f. ze_RMS %f\n", kOperation, channel_, n, search.command,
                 search.bestMean, search.bestVariance);
  // The negated comparison makes a NaN estimate fail as well. calibrated is already true here, so
  // a rejected offset does not make the next AUTO request search again.
  if (!(std::fabs(DeviceOffsetEstimate()) <= offset_.limit)) return CalibrationFail(ApsCalibration::kOffsetTooLarge);
  cal_.closedLoopFailed = false;
  cal_.status = 0;
  VerdictRecord();
}

// Follows the response to each change of the target. While lens and device are at rest, the difference between the
// open-loop model's position zG and the sensed position z is integrated into an offset: quickly in a first phase, and
// slowly in a second one. z never contains that offset, so what is left to correct is the difference less the offset.
void CLensCtrlDrv::ApsUpdateStabilityMonitor(std::int32_t target, std::int32_t zG, std::int32_t z,
                                             std::int16_t gcolValid) {
  constexpr float kSteadyModelVariance = 2, kSteadySensorVariance = 4;
  StepResponse& step = offset_.step;
  const float sensed = Micrometres(z);
  const auto trace = [&](const char* format) {
    if (apsModeSwitchTrace)
      CLogger::Log(format, channel_, Micrometres(target), sensed, Micrometres(zG), step.z.Mean(), step.z.Variance(),
                   step.zG.Mean(), step.zG.Variance(), step.offsetSample, step.overshoot, step.overshootPercent,
                   motion_.accelMagnitude);
  };
  if (!cal_.offsetEstimationEnabled)
    return trace(
        "ch%d SM: d: zt: %.2f, z: %.2f, zG=%.2f, SS=%.2f, R= %.2f, gSS=%.2f, gR= %.2f, ofs= %.2f, Ov= %.2f, pOv= "
        "%.2f,m=%.2f\n");

  // A new target starts a new response, but the applied offset and the phase live in offset_ and
  // carry on, so the estimate builds up over many steps.
  if (target != offset_.stepTarget) {
    step = {};
    step.extremum = sensed;
    offset_.stepSize = Difference(target, offset_.stepTarget);
    offset_.stepTarget = target;
  }
  step.z.Add(sensed);
  step.zG.Add(Micrometres(zG));
  if (step.sampleCount == kRippleFrom) step.rippleMax = step.rippleMin = sensed;
  if (step.sampleCount >= kRippleFrom) {
    step.rippleMax = std::max(step.rippleMax, sensed);
    step.rippleMin = std::min(step.rippleMin, sensed);
    step.ripple = step.rippleMax - step.rippleMin;
  }
  if (!step.overshootStopped) OvershootTrack(sensed);

  if (step.sampleCount >= kSteadyFrom) {
    const bool modelMoves = step.zG.Variance() >= kSteadyModelVariance;
    const bool lensMoves = step.z.Variance() >= kSteadySensorVariance;
    // Judged anew in each sample, so a jolt or a moving lens suspends the integration at once. A
    // hold-off of 1 is tolerated, which is the value that ApsInitParameter sets before motion data
    // comes in.
    step.steadyStateValid = motion_.holdoff <= 1 && !modelMoves && !lensMoves;
    if (step.steadyStateValid) {
      // With a model mean of 120, a sensed mean of 110 and 7 already applied, 3 remain to be
      // corrected.
      step.offsetCandidate = step.zG.Mean() - step.z.Mean() - offset_.appliedOffset;
    } else if (apsModeSwitchTrace) {
      CLogger::Log("ch %d SS DSIABLED DUE TO MOTION %d &  z - RMS %d Bz - RMS: %d\n", channel_, motion_.holdoff,
                   lensMoves, modelMoves);
    }
  }
  if (step.steadyStateValid && gcolValid >= 1) {
    if (apsModeSwitchTrace)
      CLogger::Log("ch %d SS VALID OFFSET %f GCOLValid %d\n", channel_, step.offsetSample, gcolValid);
    step.offsetSample = step.offsetCandidate;
    APSEstimateOffset(gcolValid);
  } else if (apsModeSwitchTrace) {
    CLogger::Log("ch %d Estimate skipped: mot: %d,  valid %d, tmp %f\n", channel_, motion_.holdoff, gcolValid,
                 step.offsetCandidate);
  }
  ++step.sampleCount;
  // Convergence is tested first: if it ends the estimation in the very sample in which time runs
  // out, OffsetTimeoutCheck has nothing left to fail.
  OffsetConvergenceCheck();
  OffsetTimeoutCheck(gcolValid);
  trace(
      "ch%d SM: zt: %.2f, z: %.2f, zG=%.2f, SS=%.2f, R= %.2f, gSS=%.2f, gR= %.2f, ofs= %.2f, Ov= %.2f, pOv= "
      "%.2f,m=%.2f\n");
}

// Keeps the farthest point in the direction of the step and compares it with the settled mean.
// steadyStateValid still holds the previous sample's result here, so the overshoot is computed
// from sample 26 at the earliest to sample 32 at the latest.
void CLensCtrlDrv::OvershootTrack(float z) {
  StepResponse& step = offset_.step;
  const std::int64_t size = offset_.stepSize;
  if (step.sampleCount >= kOvershootFrom && size != 0) {
    step.extremum = size > 0 ? std::max(step.extremum, z) : std::min(step.extremum, z);
    if (step.steadyStateValid) {
      step.overshoot = size > 0 ? step.extremum - step.z.Mean() : step.z.Mean() - step.extremum;
      // stepSize is in fixed point and the factor converts it back: 4 µm beyond a step of 100 µm
      // makes 4 percent.
      step.overshootPercent = std::abs(size) > kSmallStep ? step.overshoot * (100 * kMicrometre) / std::abs(size) : 0;
    }
  }
  // Once stopped, tracking resumes only when a new target resets the step, because an extremum
  // caused by a jolt would spoil the rest of the response.
  if (motion_.holdoff > 1) {
    step.overshootArmed = false;
    step.overshootStopped = true;
    if (apsModeSwitchTrace) CLogger::Log("ch %d OVERSHOOT DETECTION DSIABLED FOR THIS STEP\n", channel_);
  }
  if (step.sampleCount == kOvershootUntil) {
    step.overshootStopped = true;
    if (apsModeSwitchTrace) CLogger::Log("ch %d OVERSHOOT DETECTION STOPPPED FOR THIS STEP\n", channel_);
  }
}

// Works in batches of at least 200 corrections. If the offset strayed less than the limit from its
// value at the start of the batch, the phase is complete: 5 µm for the first, 2 µm for the second.
// Passing the second ends the estimation as a success.
void CLensCtrlDrv::OffsetConvergenceCheck() {
  constexpr float kFirstLimit = 5, kSecondLimit = 2, kSecondGain = 0.01f;
  if (offset_.checkCount < kCorrectionsPerCheck || motion_.holdoff != 0) return;
  const bool first = offset_.phase == 0;
  if (!first) offset_.gain = kSecondGain;
  if (offset_.maxChange < (first ? kFirstLimit : kSecondLimit)) {
    if (!first) {
      cal_.offsetEstimationEnabled = cal_.offsetFailureSwitch = cal_.stabilityMonitorEnabled = false;
      cal_.closedLoopFailed = false;
      cal_.status = 0;
      cal_.calibrated = true;
      VerdictRecord();
    }
    ++offset_.phase;
    if (apsModeSwitchTrace)
      CLogger::Log("ch %d STOPPED STOPPED (TIME %d) %d\n", channel_, offset_.timeoutCount, offset_.phase);
  }
  offset_.checkCount = 0;
  offset_.maxChange = 0;
  offset_.offsetAtCheck = offset_.appliedOffset;
}

// Time counts only in samples whose gcolValid is exactly 1. Running out in the second phase keeps
// the offset found so far and adds a status bit; in the first phase it is reported as a timeout,
// with a verdict for the host.
void CLensCtrlDrv::OffsetTimeoutCheck(std::int16_t gcolValid) {
  if (offset_.timeoutCount < offset_.timeout && gcolValid == 1) ++offset_.timeoutCount;
  if (offset_.timeoutCount < offset_.timeout || !cal_.offsetEstimationEnabled) return;
  cal_.offsetEstimationEnabled = cal_.offsetFailureSwitch = false;
  if (offset_.phase == 1) cal_.status |= ApsCalibration::kSecondPhaseTimedOut;
  if (offset_.phase != 0) return;
  if (apsModeSwitchTrace) CLogger::Log("ch %d OFFSETTIMEOUT (wrt MI) %f\n", channel_, DeviceOffsetEstimate());
  cal_.status |= ApsCalibration::kTimedOut;
  if (motion_.holdoff > 2) cal_.status |= ApsCalibration::kUnderMotion;
  VerdictRecord();
}

// Integrates a part of the remaining difference: at a gain of 0.01, a difference of 3 µm moves the
// offset by 0.03 µm. The second phase accepts only a gcolValid of 1, and once both phases are
// complete nothing more is applied.
void CLensCtrlDrv::APSEstimateOffset(std::int16_t gcolValid) {
  if (offset_.step.offsetSample == 0 || !(offset_.phase == 0 || (offset_.phase == 1 && gcolValid == 1))) return;
  offset_.appliedOffset += offset_.step.offsetSample * offset_.gain;
  focus_.ApsSetZOffsetEst(-offset_.appliedOffset);
  focus_.ZOffsetEstUseSet(cal_.offsetFailureSwitch);
  if (cal_.offsetFailureSwitch && std::fabs(DeviceOffsetEstimate()) > offset_.limit)
    CalibrationFail(ApsCalibration::kOffsetTooLarge);
  ++offset_.checkCount;
  // Tracks the distance from the batch's starting value, not the size of one correction, so a slow
  // steady drift is noticed as well.
  offset_.maxChange = std::max(offset_.maxChange, std::fabs(offset_.offsetAtCheck - offset_.appliedOffset));
  if (apsModeSwitchTrace) CLogger::Log("ch %d SM2: Offset applied %f #########\n", channel_, -offset_.appliedOffset);
}

void CLensCtrlDrv::ApsMotionDataProcess(const sMotionDataMeta& motion) {
  constexpr float kJolt = 0.15f;  // g²
  if (motion.kind == sMotionDataMeta::kRaw) return;
  // A magnitude of zero changes neither the statistics nor the hold-off, but the gravity of such a
  // sample is still used below.
  if (const float acceleration = Length(motion.acceleration); acceleration > 0) {
    motion_.frame.acceleration.Add(motion_.accelMagnitude = acceleration);
    motion_.frame.rotation.Add(motion_.gyroMagnitude = Length(motion.rotation));
    endStop_.accelMagnitudeMax = std::max(endStop_.accelMagnitudeMax, acceleration);
    // In terms of the magnitude, the device counts as still between about 0.92 g and 1.07 g. After
    // a jolt, 20 such samples without another jolt bring the hold-off back to 0.
    if (std::fabs(acceleration * acceleration - 1) > kJolt) {
      motion_.holdoff = kMotionHoldoffSamples;
    } else if (motion_.holdoff > 0) {
      --motion_.holdoff;
    }
  }
  motion_.gravityZ = motion.gravity.z;
  _sVector3d& sum = motion_.frame.gravitySum;
  sum = {sum.x + motion.gravity.x, sum.y + motion.gravity.y, sum.z + motion.gravity.z};
  if (apsModel_) apsModel_->SetGravity(motion.gravity.z);
}

void CLensCtrlDrv::ApsOffsetCalculationEnable(bool on) {
  cal_.offsetEstimationEnabled = on;
  if (on) cal_.status &= ~ApsCalibration::kNotRun;
}

// The correction depends on the estimate, so switching it on starts both; switching it off lets
// the estimate run on.
void CLensCtrlDrv::EnableOffsetCorrection(bool on) {
  cal_.offsetFailureSwitch = on;
  if (on) ApsOffsetCalculationEnable(true);
}

// Switching off only clears the flag; the run mode stays as it is until a later mode request.
void CLensCtrlDrv::ApsOffsetForceBackupMode(bool on) {
  cal_.forceBackupMode = on;
  if (!on) return;
  cal_.offsetFailureSwitch = false;
  cal_.status |= ApsCalibration::kBackupForced;
  APSDoModeSwitch(true);
}

void CLensCtrlDrv::ApsOffsetCorrModeSet(eLCAPSOffsetCorrScheme scheme) {
  if (HasAps()) ApsOffsetSelectCorrMode(scheme);
}

// Order matters: choosing the scheme resets the estimates and puts defaults into the limits, so
// the host's numbers are written after it. The end stop request in the settings replaces the one
// that the scheme implied.
void CLensCtrlDrv::ApsOffsetCalParamSet(const sLCApsOffsetEstCal& settings) {
  if (!HasAps()) return;
  ApsOffsetSelectCorrMode(settings.scheme);
  ApsOffsetForceBackupMode(settings.forceBackupMode);
  cal_.endStopCalRequested = settings.endStopCalRequested;
  if (cal_.endStopCalRequested) {
    cal_.status &= ~ApsCalibration::kNotRun;
    EndStopSearchReset();
  }
  offset_.timeout = settings.offsetTimeout;
  offset_.limit = Micrometres(settings.offsetLimit);
  cal_.saturationMarginHigh = settings.saturationMarginHigh;
  cal_.saturationMarginLow = settings.saturationMarginLow;
  endStop_.timeout = settings.endStopTimeout;
  endStop_.settleSamples = settings.endStopSettleSamples;
  endStop_.commandWindow = settings.endStopCommandWindow;
  endStop_.step = settings.endStopStep;
  // The host sends this in units of 1/256, so 128 becomes 0.5.
  endStop_.varianceLimit = settings.endStopVarianceLimit / 256.0f;
}

void CLensCtrlDrv::ApsOffsetCalParamGet(sLCApsOffsetEstCal* settings) const {
  if (!HasAps()) return;
  *settings = {.scheme = cal_.offsetCorrMode,
               .forceBackupMode = cal_.forceBackupMode,
               .endStopCalRequested = cal_.endStopCalRequested,
               .reserved = 0,
               .offsetTimeout = static_cast<std::int32_t>(offset_.timeout),
               .offsetLimit = static_cast<std::int32_t>(Saturate<std::uint32_t>(offset_.limit)),
               .saturationMarginHigh = static_cast<std::uint32_t>(cal_.saturationMarginHigh),
               .saturationMarginLow = static_cast<std::uint32_t>(cal_.saturationMarginLow),
               .endStopTimeout = endStop_.timeout,
               .endStopSettleSamples = endStop_.settleSamples,
               .endStopCommandWindow = endStop_.commandWindow,
               .endStopStep = Saturate<std::uint32_t>(endStop_.step),
               .endStopVarianceLimit = Saturate<std::uint32_t>(endStop_.varianceLimit)};
}

void CLensCtrlDrv::ApsStartupCalStatsGet(sLCApsStartupCalStats* stats) const {
  if (HasAps()) *stats = cal_.startupCalStats;
}

void CLensCtrlDrv::APSClampingModeSet(eLCAPSClampingMode mode) {
  if (HasAps()) focus_.setEndStopClampFlag(mode);
}

void CLensCtrlDrv::APSClampingModeGet(eLCAPSClampingMode* mode) const {
  if (HasAps()) *mode = eLCAPSClampingMode{focus_.EndStopClampFlagGet()};
}

void CLensCtrlDrv::ApsControlArchSet(std::uint32_t architecture) {
  if (apsModel_) apsModel_->SetControlArch(APSControlArchTypes{architecture});
}

// The override outlives this call: ApsILGainSet and ApsInnerLoopCheckSettle use it in place of
// their own gain until ApsInitParameter clears it.
void CLensCtrlDrv::ApsILGainSetManual(std::uint32_t gain) {
  aps_.innerLoopGainOverride = true;
  aps_.innerLoopGainOverrideValue = static_cast<float>(gain);
  focus_.ApsInnerLoopGainSet(aps_.innerLoopGainOverrideValue);
}

void CLensCtrlDrv::ApsOpticalOffsetSetManual(std::uint32_t offset) {
  focus_.OpticalOffsetSet(Saturate<std::int32_t>(static_cast<float>(offset)));
}
