#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"

#include <algorithm>
#include <memory>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/Algorithm/3A/AEProperties.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "drivers/Algorithm/3A/CAEAFE";

constexpr std::uint32_t kInitialExposure = 300'000;
constexpr std::uint32_t kInitialSifrBlankLines = 816;
constexpr std::uint32_t kLowestMainsFreq = 40 << 16;
constexpr std::uint32_t kLinesPerPeriodMin = 4;

// Restores initial values in place, since some of the records are too large for a temporary on a task's stack.
template <typename... State>
void Renew(State&... state) {
  (std::construct_at(&state), ...);
}

void FillFlickerTable(FlickerTable& table, std::uint64_t period, std::uint64_t frameTicks) {
  table.count = Clamp(Quotient(frameTicks, period), 1, std::size(table.entries));
  for (std::uint32_t i = 0; i < table.count; ++i) {
    const std::uint64_t eit = (i + 1) * period;
    const std::uint64_t step = i + 1 < table.count ? GainFor(eit + period, eit) - kUnityGain : 0;
    table.entries[i] = {static_cast<std::uint32_t>(eit), static_cast<std::int32_t>(step * ((1 << 28) / period))};
  }
}

}  // namespace

CAEAFE::CAEAFE(const char* name, CObject* parent) : CObject(name, parent) {
  face.fdAEBlock = new FaceBlock;
  CAEAFE::Initialize();
}

CAEAFE::~CAEAFE() { delete face.fdAEBlock; }

void CAEAFE::Initialize() {
  Renew(limits, flicker, target, convergence, updates, split, sifr, evMinus, contextSwitch, metering, frame, flash,
        bracket);
  face.restart = true;
  ResetCentreWeights();
  tables.sifrTableType = Tables::kNoTable;
  tables.usesOtherTables = ThisBoard().hasOtherExposureTables;

  eitUpdate = {};
  eitUpdate.vFrameSize = limits.virtFrmHeight;
  eitUpdate.eit = eitUpdate.exposure = eitUpdate.sifrExposure = kInitialExposure;
  eitUpdate.analogGain = eitUpdate.ispGain = eitUpdate.sifrAnalogGain = eitUpdate.sifrIspGain = kUnityGain;
  eitUpdate.gainRatio = kUnityGain;
  eitUpdate.sifrBlankLines = kInitialSifrBlankLines;
  RebuildRanges();

  FillFlickerTable(flicker.flickerTable100, FlickerGridAt(Flicker::k50Hz).Period(), limits.maxEITOfOneFrame);
  FillFlickerTable(flicker.flickerTable120, FlickerGridAt(Flicker::k60Hz).Period(), limits.maxEITOfOneFrame);
  flicker.flickerTable = &flicker.flickerTable120;

  target.lockedEIT = currentEIT();
  split.lastSplit = {kInitialExposure, kUnityGain, kUnityGain};
  split.manualFrameLimit = flicker.flickerPeriod / 256;
  if (face.fdAEBlock) {
    contextSwitch.savedSceneTargetBase = face.fdAEBlock->params.sceneTargetBase;
    contextSwitch.savedFaceTarget = face.fdAEBlock->params.faceTarget;
  }
}

void CAEAFE::Reset() {
  // A stop may interrupt a bracket or a flash sequence.
  RestoreBracketLimits();
  EndFlashSequence(flash.flashOffParams);

  tables.sifrTableType = Tables::kNoTable;
  contextSwitch.csTransition = kAENoContextTransition;
  contextSwitch.csConfig = CONTEXT_NORMAL;
  contextSwitch.contextSwitchMode = CONTEXT_SWITCH_OFF;
  contextSwitch.state = ContextSwitch::kNormal;
  contextSwitch.framesSinceSwitch = 0;
  contextSwitch.csFlag = false;
  RestoreNormalTargets();

  evMinus.evMinusGain = kUnityGain;
  evMinus.evMinusConverging = false;
  target.hdrExposureRatio = kUnityGain;
  target.expBiasState = Target::kNoBiasRequest;
  metering.minTileBrightness = 0;
  metering.maxTileBrightness = 1023;
  updates.pendingUpdateValid = false;
  updates.noUpdateCount = 0;
  limits.useBoundariesCap = false;
  face.results.fdExposureRatio = 1;
  face.restart = true;
  ReleaseStats();
}

int CAEAFE::Configure() {
  const auto longestExposure = [this](std::uint32_t lines, std::uint64_t before) {
    const std::uint64_t ticks = limits.minEIT + limits.Lines(lines);
    return limits.useBoundariesCap ? std::min(ticks, before) : ticks;
  };
  limits.maxEITOfOneFrame = longestExposure(limits.virtFrmHeight, limits.maxEITOfOneFrame);
  limits.maxEITExtFrame = longestExposure(limits.maxVirtFrmHeight, limits.maxEITExtFrame);
  limits.frameEIT = Saturate<std::uint32_t>(limits.Lines(limits.maxVirtFrmHeight));
  UpdateFlickerPeriod();
  return FollowNewLimits();
}

// A settled exposure is divided anew, too.
int CAEAFE::FollowNewLimits() {
  convergence.forceUpdate = true;
  return RebuildRanges();
}

void CAEAFE::SetClock(std::uint32_t hertz) {
  limits.eitClock = hertz;
  limits.eitClockPerUs = hertz / kMicrosecondsPerSecond;
}

std::uint64_t CAEAFE::TicksOf(std::uint64_t microseconds) const {
  return limits.eitClock * microseconds / kMicrosecondsPerSecond;
}

std::uint32_t CAEAFE::MicrosecondsOf(std::uint64_t ticks) const {
  return Saturate<std::uint32_t>(Quotient(ticks * kMicrosecondsPerSecond, limits.eitClock));
}

FlickerGrid CAEAFE::FlickerGridAt(std::uint32_t frequency) const {
  if (frequency < kLowestMainsFreq && LogsErrors())
    FFW_ERROR("%s: flickerFreq %f < 40", Name(), static_cast<double>(FixedToFloat<16>(frequency)));
  return {frequency, limits.eitClock};
}

void CAEAFE::UpdateFlickerPeriod() {
  flicker.flickerPeriod = static_cast<std::uint32_t>(FlickerGridAt(flicker.flickerFreq).Period());
}

std::uint32_t CAEAFE::UsableFlickerFreq(std::uint32_t frequency) const {
  return std::min<std::uint64_t>(
      frequency, QuotientNearest(std::uint64_t{limits.eitClock} << 15, limits.Lines(kLinesPerPeriodMin)));
}

void CAEAFE::StoreFlickerMetaData(eAEPhotometerDataStatus status, std::uint16_t count, const std::uint32_t* frequencies,
                                  const std::uint16_t* wordsA, const std::uint16_t* wordsB) {
  flicker.flickerStatus = status;
  flicker.flickerCount = std::min<std::uint32_t>(count, Flicker::kReportsMax);
  for (std::uint32_t i = 0; i < flicker.flickerCount; ++i)
    flicker.flickerData[i] = {frequencies[i], wordsA[i], wordsB[i]};
}

void CAEAFE::SetExposureRatio(HDRexposureAdjustmentMode mode, std::uint16_t ratio) {
  if (mode == kAdjustEVMinusRatio) evMinus.evMinusRatio = ratio;
  if (mode != kAdjustHdrRatio) return;
  target.hdrExposureRatio = ratio;
  convergence.forceUpdate = true;
}

void CAEAFE::SetOperationMode(std::uint32_t mode) {
  target.aeMode = mode;
  target.lockedEIT = currentEIT();
  convergence.forceUpdate = true;
}

void CAEAFE::SetExposureTimeLimit(std::uint32_t microseconds) {
  const std::uint64_t period = flicker.flickerPeriod;
  limits.expTimeLimitUs = microseconds;
  limits.expTimeLimit = TicksOf(microseconds);
  // A limit up to 2% short of a whole number of periods allows that number.
  const std::uint64_t rounded = Quotient(limits.expTimeLimit + period / 50, period) * period;
  limits.expTimeLimitFlicker = std::max<std::uint64_t>(period == 0 ? limits.expTimeLimit : rounded, 1);
}

int CAEAFE::RefuseProperty(std::uint32_t id) const {
  if (LogsErrors()) FFW_ERROR("%s:PropertyWrite %d not handled!\n", Name(), id);
  return kFailed;
}

int CAEAFE::PropertyWrite(std::uint32_t id, std::uint32_t value) {
  switch (id) {
    case AE_PROPERTY_EXP_TIME_LIMIT_GAIN:
      limits.expTimeLimitGain = value;
      return FollowNewLimits();
    case AE_PROPERTY_EXP_TIME_LIMIT:
      SetExposureTimeLimit(value);
      return FollowNewLimits();
    case AE_PROPERTY_MODE:
      SetOperationMode(value);
      return 0;
    case AE_PROPERTY_EV_MINUS_ENABLE:
      convergence.forceUpdate |= static_cast<std::uint32_t>(evMinus.evMinusEnable) != value;
      evMinus.evMinusEnable = value != 0;
      return 0;
    case AE_PROPERTY_EV_MINUS_RATIO:
      evMinus.evMinusRatio = std::max<std::uint32_t>(value, kUnityGain);
      convergence.forceUpdate = true;
      return 0;
    case AE_PROPERTY_TABLE_TYPE:
      if (value >= AE_TABLES && value != Tables::kNoTable) return RefuseProperty(id);
      convergence.forceUpdate |= tables.sifrTableType != value;
      tables.sifrTableType = value;
      return 0;
    case AE_PROPERTY_TABLE_VARIANT: {
      if (!frame.isKnown || frame.camera == kInfraredChannel) return 0;
      const bool isVariant = value == kTableVariant || value == kTableShortExposure;
      return ExposureGainTableSet(frame.camera, AE_TABLE_CUSTOM, 0, nullptr,
                                  isVariant ? value : std::uint32_t{kTableDefault});
    }
    case AE_PROPERTY_LOCK_MODE:
      target.aeLockMode = value;
      return 0;
    case AE_PROPERTY_FLASH_BRIGHT_LUX:
      flash.brightSceneLux = value;
      return 0;
    case AE_PROPERTY_FLASH_RESTORE:
      flash.flashRestoreWord = value;
      return 0;
    case AE_PROPERTY_EXPOSURE_SCALE:  // nothing depends on it
      return 0;
    case AE_PROPERTY_SLOW_SYNC_FLASH:
      flash.slowSyncFlash = value != 0;
      return 0;
    case AE_PROPERTY_TARGET_BRIGHTNESS:
      SetTargetBrightness(value);
      return 0;
    case AE_PROPERTY_HDR_RATIO:
      target.hdrExposureRatio = static_cast<std::uint16_t>(value);
      return 0;
    case AE_PROPERTY_FORCED_LUX:
      metering.forcedLux = value;
      return 0;
    case AE_PROPERTY_MIN_EXP_TIME:
      return 0;
    default:
      return RefuseProperty(id);
  }
}

int CAEAFE::PropertyRead(std::uint32_t id, std::uint32_t* value) {
  switch (id) {
    case AE_PROPERTY_EXP_TIME_LIMIT_GAIN:
      *value = limits.expTimeLimitGain;
      return 0;
    case AE_PROPERTY_EXP_TIME_LIMIT:
      *value = limits.expTimeLimitUs;
      return 0;
    case AE_PROPERTY_MODE:
      *value = target.aeMode;
      return 0;
    case AE_PROPERTY_LOCK_MODE:
      *value = target.aeLockMode;
      return 0;
    case AE_PROPERTY_EV_MINUS_ENABLE:
      *value = evMinus.evMinusEnable;
      return 0;
    case AE_PROPERTY_EV_MINUS_RATIO:
      *value = evMinus.evMinusRatio;
      return 0;
    case AE_PROPERTY_FLASH_BRIGHT_LUX:
      *value = flash.brightSceneLux;
      return 0;
    case AE_PROPERTY_TABLE_TYPE:
      *value = tables.sifrTableType;
      return 0;
    default:
      return kFailed;
  }
}
