#include "camfirm/filters/PDAF/Controller.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace PDAF {
namespace {

int ScanGoal(std::uint32_t percent) { return Saturate<int>(std::uint64_t{percent} * PixelEngine::kTilesMax / 100); }

// Between its two limits, data is enough to go on with but not to take over from a contrast search.
bool IsInsufficient(int value, int enter, int abort, bool fallbackInProgress) {
  return value <= (fallbackInProgress ? abort : enter);
}

bool IsOnTarget(int position, float target, float tolerance) {
  if (target <= 0) return position == 0;
  if (target >= kLensPositionMax) return position == kLensPositionMax;
  return std::abs(position - target) <= tolerance;
}

void NoDataSet(Output& output) {
  output.status = Status::kNoData;
  output.focusStable = false;
  output.PositionHold();
}

struct StateTable {
  void Text(const char* name, const char* value) const {
    CLogger::Print("PDAF:CH%u [%d] %-24s = %15s\n", channel, block, name, value);
  }
  void Flag(const char* name, bool value) const { Text(name, value ? "YES" : "NO"); }
  void Reason(const char* name, bool value) const {
    CLogger::Print("PDAF:CH%u [0] %-24s   %15s\n", channel, name, value ? "YES" : "NO");
  }
  void Number(const char* name, long long value) const {
    CLogger::Print("PDAF:CH%u [%d] %-24s = %15lld\n", channel, block, name, value);
  }
  void Limited(const char* name, int value, int enter, int abort) const {
    CLogger::Print("PDAF:CH%u [0] %-24s = %15d (enter:%06d, abort:%06d)\n", channel, name, value, enter, abort);
  }

  unsigned channel;
  int block;
};

}  // namespace

struct Controller::Verdict {
  Params params;
  bool lowConfidence, fewTiles;
  std::uint64_t now, inFocusDuration;
  bool dutyCycle;
};

const Controller::Params& Controller::ParamsFor(Intent intent, int lux) {
  static constexpr Params kParams[kIntents][2] = {
      {{VIDEO, 35, 5000, 20000, 4, 6, 0}, {VIDEO, -1, 5000, 20000, 4, 6, 0}},
      {{PHOTO, 35, 10000, 20000, 4, 8, 0}, {PHOTO, -1, 10000, 20000, 4, 8, 0}}};
  return kParams[intent][lux < kParams[intent][0].minLux];
}

// Taps and objects have few tiles, so they need less.
Controller::Params Controller::ScaledFor(Params params, const SceneDefocus& region) {
  if (ClassOf(region.type) != kClassTap && ClassOf(region.type) != kClassObject) return params;
  params.validEnter = std::min(region.tiles / (ClassOf(region.type) == kClassTap ? 4 : 3), 10);
  params.validAbort = 2 * params.validEnter;
  const int divisor = params.validEnter < 2 ? 4 : 2;
  params.confidenceEnter /= divisor;
  params.confidenceAbort /= divisor;
  return params;
}

void Controller::reset() {
  inFocusStartTime_ = 0;
  forced = false;
  correction = {};
  smoothedConfidence_ = smoothedValid_ = -1;
}

void Controller::focusNow(std::uint64_t now, const PDAFCommandFocusNow& command) {
  constexpr int kLeastScan = 16;
  if (logMask & kLogController) command.print();
  command_ = command;
  lock_ = {};
  inFocusStartTime_ = 0;
  if (command.focusingMode != LOCK_WHEN_DONE) return;
  lock_.requestTime = now;
  lock_.scanGoal = lock_.scanRemaining = std::max(ScanGoal(command.minScanCoverage), kLeastScan);
}

Output Controller::run(const FocusTuning& tuning, bool hint, Intent intent, const FrameInfo& frame,
                       const SceneDefocus& region, const SceneDefocus& correctionEstimate, int workload,
                       std::uint64_t now) {
  const Params& params = ParamsFor(intent, frame.lux);
  const FocusTuning::Control& control =
      (ClassOf(region.type) == kClassTap ? tuning.tapControl : tuning.control)[intent];
  Output output;
  output.status = Status::kTracking;
  output.frame = frame;
  output.focusPos = frame.focusPos;
  output.focusPosGoal = frame.focusPosTarget;
  output.controlWord = control.controlWord;
  std::ranges::copy(control.blendCurve, output.blendCurve);
  output.confidencePercent = 100;
  begin(params, control, hint, region.defocus, workload, now, output);
  update(ScaledFor(params, region), region, now, output);

  const bool logs = logMask & kLogCorrection;
  const bool hasData = output.status != Status::kNoData, tapped = region.type == TAP,
             preflash = frame.flashState == FlashState::PREFLASH;
  if (!hasData && !tapped && !preflash) {
    correction.Run(intent, correctionEstimate, logs, output);
    return output;
  }
  if (logs)
    CLogger::Print("PDAF:CH%u:Corr [0] bypassed  (flow != NO_DATA) = %s isTapToFocus = %s isPreFlash = %s\n",
                   frame.channel, hasData ? "Y" : "N", tapped ? "Y" : "N", preflash ? "Y" : "N");
  correction.Bypass(intent, correctionEstimate);
  return output;
}

void Controller::begin(const Params& params, const FocusTuning::Control& control, bool hint, float defocus,
                       int workload, std::uint64_t now, Output& output) {
  constexpr float kNoisyGain = 10;
  const FrameInfo& frame = output.frame;
  const float rate = frame.brightness >> 8, gain = frame.NoiseGain();
  output.targetPos = frame.focusPos + defocus;
  output.minStep = control.minStep;
  output.maxStep = std::max<int>(control.minStep, Saturate<int>(EstimateCurve(control.maxStepCurve, rate)));
  output.smoothing = EstimateCurve(control.smoothingCurve, control.useGain ? gain : rate);
  float tolerance = 1;
  if (frame.shiftMap.HasSamples()) {
    output.smoothing = params.intent == VIDEO ? rate / 5 : gain > kNoisyGain ? 2.8f : 2.3f;
    if (params.intent == VIDEO && gain > kNoisyGain) tolerance = 1.8;
  }
  if (IsOnTarget(frame.focusPos, output.targetPos, tolerance)) {
    output.smoothing = rate / 3;
    if (inFocusStartTime_ == 0) inFocusStartTime_ = now;
  } else {
    inFocusStartTime_ = 0;
  }

  fallbackInProgress_ = frame.IsContrastRunning();
  if (fallbackInProgress_) {
    dutyUsed_ = 0;
    dutyBudget_ = params.dutyBudget * PixelEngine::kTilesMax;
  }
  dutyUsed_ += workload;

  if (command_.focusingMode != LOCK_WHEN_DONE) return;
  if (hint) lock_.requestTime = now;
  const int growth = std::max(ScanGoal(command_.minScanCoverage) - lock_.scanGoal, 0);
  lock_.scanGoal += growth;
  lock_.scanRemaining = std::max(lock_.scanRemaining + growth - workload, 0);
}

void Controller::update(const Params& params, const SceneDefocus& region, std::uint64_t now, Output& output) {
  const Verdict verdict = {
      params,
      IsInsufficient(region.confidence, params.confidenceEnter, params.confidenceAbort, fallbackInProgress_),
      IsInsufficient(region.validTiles, params.validEnter, params.validAbort, fallbackInProgress_),
      now,
      inFocusStartTime_ ? now - inFocusStartTime_ : 0,
      dutyBudget_ != 0 && dutyUsed_ <= dutyBudget_};
  output.available = !verdict.lowConfidence && !verdict.fewTiles;
  output.validPercent = region.validTiles * 100 / std::max(region.tiles, 1);
  if (!output.available || forced) output.status = Status::kNoData;

  output.focusStable = verdict.inFocusDuration >= command_.minOnTargetDurationToBeStable;
  const bool resting = command_.focusingMode != LOCK_WHEN_DONE && verdict.dutyCycle;
  if (command_.focusingMode == LOCK_WHEN_DONE) {
    LockUpdate(now, output);
  } else {
    lock_ = {};
    if (resting) inFocusStartTime_ = 0;
    if (resting || output.status == Status::kNoData) NoDataSet(output);
  }
  if (output.frame.flashState == FlashState::STROBE) output.PositionHold();
  output.marginal = IsMarginal(params, region) && output.status == Status::kTracking;
  if (logMask & kLogController) StateLog(verdict, region, output);
  if (!resting) dutyUsed_ = dutyBudget_ = 0;
}

// A lock first measures enough tiles. It then ends in LOCKED when focus is stable or time is up, or hands over to
// contrast focus when there is no data.
void Controller::LockUpdate(std::uint64_t now, Output& output) {
  const FrameInfo& frame = output.frame;
  const bool noData = output.status == Status::kNoData;
  const bool awaitsFlash = noData && frame.flashState == FlashState::PREFLASH && !frame.flashFocusCanStart;
  const bool pending = !forced && (lock_.scanRemaining > 0 || awaitsFlash);
  lock_.didYieldToFallback |= lock_.completed && fallbackInProgress_;
  lock_.timeout |=
      !forced && (now - lock_.requestTime > command_.timeLimit || (output.focusStable && !lock_.completed));
  lock_.completed |= noData && !lock_.timeout && !pending;
  if (lock_.scanRemaining > 0) inFocusStartTime_ = 0;

  if (pending) {
    output.status = Status::kPending;
    output.focusStable = false;
  } else if (lock_.completed) {
    NoDataSet(output);
    output.forcedTrigger = !lock_.didYieldToFallback;
  } else if (lock_.timeout) {
    output.status = Status::kLocked;
    output.focusStable = true;
    output.PositionHold();
  }
}

// The data is close to the limits, and has not just dropped there.
bool Controller::IsMarginal(const Params& params, const SceneDefocus& region) {
  const auto isLow = [](float& smoothed, int value, int limit) {
    smoothed = smoothed < 0 ? value : (smoothed * 15 + value) / 16;
    return value <= limit && smoothed - value <= limit / 3;
  };
  const bool lowConfidence = isLow(smoothedConfidence_, region.confidence, params.confidenceAbort * 11 / 10);
  const bool fewTiles = isLow(smoothedValid_, region.validTiles, params.validAbort * 5 / 4);
  return lowConfidence && fewTiles;
}

void Controller::StateLog(const Verdict& verdict, const SceneDefocus& region, const Output& output) const {
  constexpr const char* kFlashStates[] = {"OFF", "TORCH", "PREFLASH", "STROBE"};
  const FrameInfo& frame = output.frame;
  const bool locks = command_.focusingMode == LOCK_WHEN_DONE, useFallback = !output.available || forced;
  StateTable table = {frame.channel, 0};
  const auto timesLog = [&] {
    table.Number("inFocusDuration", verdict.inFocusDuration);
    table.Number("inFocusStartTime", inFocusStartTime_);
    table.Number("time", verdict.now);
    CLogger::Print("PDAF:CH%u [%d] %-24s = %15s (%03zu/%03zu)\n", table.channel, table.block, "dutyCycle",
                   verdict.dutyCycle ? "YES" : "NO", static_cast<std::size_t>(dutyUsed_),
                   static_cast<std::size_t>(dutyBudget_));
    table.Flag("forcedTrigger", output.forcedTrigger);
  };

  CLogger::Print("PDAF:CH%u ----------------------------------------------\n", table.channel);
  table.Limited("confidence", region.confidence, verdict.params.confidenceEnter, verdict.params.confidenceAbort);
  table.Limited("validTiles", region.validTiles, verdict.params.validEnter, verdict.params.validAbort);
  CLogger::Print("PDAF:CH%u [0] %-24s = %15.3f\n", table.channel, "sensorGain", frame.sensorGain);
  table.Flag("isTapToFocus", ClassOf(region.type) == kClassTap);
  table.Flag("isObjectFocus", ClassOf(region.type) == kClassObject);
  table.Flag("fallbackInProgress", fallbackInProgress_);
  table.Flag("useFallback", useFallback);
  table.Reason("         confidence =>", verdict.lowConfidence);
  table.Reason("              tiles =>", verdict.fewTiles);
  table.Reason("             forced =>", forced);
  table.Text("flashState",
             frame.flashState <= FlashState::STROBE ? kFlashStates[static_cast<int>(frame.flashState)] : "UNKNOWN");
  table.Flag("flashFocusCanStart", frame.flashFocusCanStart);
  table.Text("status", NameOf(useFallback ? Status::kNoData : Status::kTracking));
  table.Text("method", NameOf(frame.focusMethod));

  table.block = 1;
  timesLog();
  table.Flag("focusStable", output.focusStable);
  table.Number("focusPos", output.focusPos);
  table.Number("focusPosGoal", output.focusPosGoal);
  table.Text("status", NameOf(output.status));
  if (locks) {
    table.Number("lockTimeLimit", command_.timeLimit);
    table.Number("lockRequestTime", lock_.requestTime);
    CLogger::Print("PDAF:CH%u [1] %-24s = %15d (goal:%06d)\n", table.channel, "lockScanRemaining", lock_.scanRemaining,
                   lock_.scanGoal);
    table.Flag("lockYieldToFallback", useFallback);
    table.Flag("lockDidYieldToFallback", lock_.didYieldToFallback);
    table.Flag("lockCompleted", lock_.completed);
  }

  table.block = 2;
  table.Text("focusingMode", locks ? "LOCK_WHEN_DONE" : "CONTINUOUS");
  table.Flag("lockCompleted", lock_.completed);
  table.Flag("lockTimeout", lock_.timeout);
  table.Flag("bypass", frame.flashState == FlashState::STROBE);
  timesLog();
  table.Flag("available", output.available);
  table.Flag("focusStable", output.focusStable);
  table.Number("focusPos", output.focusPos);
  table.Text("status", NameOf(output.status));
}

}  // namespace PDAF
