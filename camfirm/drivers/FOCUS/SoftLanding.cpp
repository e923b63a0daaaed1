/*
 * Plans how a lens travels to its target: in one step, or in quarter steps when the way is one or
 * two positions. Begin records start, target and distance, PrepareToMove plans the first step and
 * its time, and StepsOn then tells whether GetNextMove is due again. The planner sends nothing to
 * the actuator itself; it leaves its result in nextPosition, nextFraction and stepDelayUs. The
 * settings for both directions come from the driver and can be changed by key.
 */
#include "camfirm/drivers/FOCUS/SoftLanding.h"

#include <algorithm>
#include <cstdlib>

#include "camfirm/bases/CAutoFocusDevice.h"
#include "camfirm/bases/sAFMetaData.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

constexpr std::uint32_t kNanosecondsPerUs = 1000;
constexpr std::uint32_t kShortMoveMax = 2;  // Longer moves are made in one step.
constexpr float kShortMoveShare = 0.25f;    // Of the distance, for each step.
// Wide enough that the clamp in GetNextMove cannot cut a short move, so the lens goes straight to
// the target.
constexpr float kWholeRange = 255;
constexpr std::uint32_t kIdleStepDelayUs = 16667;
constexpr std::uint16_t kLastStepRepeatsMax = 100;

constexpr std::uint32_t kApsModesWithoutWaking[] = {1, 6, 7};
constexpr std::uint32_t kApsModesWithFractions[] = {0, 2, 4, 6};

// The keys above 0xff. The key after each of the first six does the same for moves towards macro.
enum eKey : std::uint32_t {
  kKeyLimitMax = 0xff,
  kKeyStep = 300,
  kKeySlrStep = 302,
  kKeyStepControl = 304,
  kKeyMaxStep = 306,
  kKeyRate = 308,
  kKeyBuffer = 310,
  kKeyLogEnable = 511,
  kKeyLateMoveCheck = 512,
};

sSoftLandingDirection DirectionOf(const CAutoFocusDevice& focus, bool towardsInfinity) {
  CAutoFocusSoftwareSlewRateConfigGet config;
  focus.SoftwareSlewRateControlConfigGet(&config, towardsInfinity);
  return {.vcmSoftLandingStepSize = config.stepSize,
          .vcmSoftLandingLimit = config.limit,
          .vcmSoftLandingDelay = focus.SettlingTimeGet(),
          .vcmSoftLandingStepDelay = config.stepDelay,
          .buffer = config.buffer,
          .slrSoftLandingStepSize = config.slewStepSize,
          .slrSoftLandingLimit = config.slewLimit,
          .slrSoftLandingStepDelay = config.slewStepDelay,
          .stepControl = config.stepControl,
          .maxStep = static_cast<std::uint8_t>(config.maxStep),
          .rate = static_cast<std::uint8_t>(config.rate)};
}

bool IsInStandby(const CAutoFocusDevice& focus) { return focus.StateGet() == DEVICE_STANDBY; }

}  // namespace

// Replaces both directions whole, so earlier changes made with Configure are lost; switches such
// as logEnable keep their values.
void sSoftLanding::SettingsLoad(const CAutoFocusDevice& focus) {
  infinity = DirectionOf(focus, true);
  macro = DirectionOf(focus, false);
}

// With a key up to 0xff the key carries data too: key 80 with value 6 sets the limit 80 and the
// step size 6. An unknown key changes nothing.
bool sSoftLanding::Configure(std::uint32_t key, std::uint32_t value, std::uint32_t delay, std::uint32_t stepDelay) {
  const auto lowByte = static_cast<std::uint8_t>(value);
  const auto lowHalf = static_cast<std::uint16_t>(value);
  if (key <= kKeyLimitMax) {
    infinity.vcmSoftLandingStepSize = lowHalf;
    infinity.vcmSoftLandingLimit = static_cast<std::uint16_t>(key);
    infinity.vcmSoftLandingDelay = delay;
    infinity.vcmSoftLandingStepDelay = stepDelay;
    return true;
  }
  // Taken before the parity split below, because 511 is odd and yet has no twin for macro. Just
  // the low byte of the value counts.
  if (key == kKeyLogEnable) return logEnable = lowByte, true;
  if (key == kKeyLateMoveCheck) return lateMoveCheck = lowByte, true;

  // The lowest bit picks the direction and the rest the setting: 307 is odd, so it changes macro,
  // and 306 selects maxStep.
  sSoftLandingDirection& direction = key & 1 ? macro : infinity;
  switch (key & ~1u) {
    case kKeyStep:
      direction.vcmSoftLandingStepSize = lowHalf;
      direction.vcmSoftLandingStepDelay = stepDelay;
      return true;
    case kKeySlrStep:
      direction.slrSoftLandingStepSize = lowHalf;
      direction.slrSoftLandingStepDelay = stepDelay;
      return true;
    case kKeyStepControl:
      direction.stepControl = value != 0;
      return true;
    case kKeyMaxStep:
      direction.maxStep = lowByte;
      return true;
    case kKeyRate:
      direction.rate = lowByte;
      return true;
    case kKeyBuffer:
      direction.buffer = value;
      return true;
    default:
      return false;
  }
}

void sSoftLanding::Begin(const CAutoFocusDevice& focus, std::uint16_t target) {
  startPosition = focus.PositionGet();
  targetPosition = target;
  nextFraction = 0;
  // Positive towards infinity: from 100 to 98 it is 2. It stays fixed for the whole move, so
  // IsShort judges the full distance and not what remains of it.
  delta = startPosition - target;
  lastStepRepeats = 0;
}

// A pending fraction comes first, because the whole position can equal the target too early: on
// the way from 99 to 98 the first step is 98.75, whose whole part is already 98. Once the target
// itself has been requested and the lens still reports another position, 99 more calls return true
// and the hundredth gives up.
bool sSoftLanding::StepsOn(std::uint16_t position) {
  if (nextFraction != 0) return true;
  if (position == targetPosition) return false;
  return nextPosition != targetPosition || ++lastStepRepeats < kLastStepRepeatsMax;
}

bool sSoftLanding::IsShort() const { return static_cast<std::uint32_t>(std::abs(delta)) <= kShortMoveMax; }

bool sSoftLanding::MovesFromStandby(eLCAbsolutePositionSystemMode apsRunMode) {
  return std::ranges::count(kApsModesWithoutWaking, apsRunMode) != 0;
}

std::uint32_t sSoftLanding::PrepareToMove(const CAutoFocusDevice& focus, const Conditions& conditions, bool parks) {
  finalMove = true;
  nextPosition = targetPosition;
  std::uint32_t moveUs = stepDelayUs = 0;
  // The returned time is the full step delay of the direction, while GetNextMove may put a shorter
  // one into stepDelayUs for a quarter step.
  if (const std::uint16_t position = focus.PositionGet(); position != targetPosition) {
    moveActive = true;
    moveUs = (targetPosition < position ? infinity : macro).vcmSoftLandingStepDelay;
    GetNextMove(focus, conditions);
  } else if (delta != 0) {
    // The lens has reached the target since Begin saw it elsewhere, so just the settling time is
    // left.
    moveUs = stepDelayUs = focus.SettlingTimeGet();
  }
  // Parking and waking replace the times found above. Parking is tested first, so a lens that is
  // to park is not given the time for waking. The device reports both in nanoseconds.
  if (parks) {
    moveUs = stepDelayUs = focus.InfinityToStandbyDelayGet() / kNanosecondsPerUs;
  } else if (IsInStandby(focus)) {
    moveUs = stepDelayUs = focus.StandbyToInfinityDelayGet() / kNanosecondsPerUs;
  }
  return moveUs;
}

// A move of one or two positions is made in four fractional steps if the actuator can land softly; any other move is a
// single step. Positions are 16.16 fixed point here.
void sSoftLanding::GetNextMove(const CAutoFocusDevice& focus, const Conditions& conditions) {
  // The fraction of the last planned step is joined to the position that the device reports: 98
  // and 0xC000 make 98.75.
  const std::int64_t current = std::int64_t{focus.PositionGet()} << 16 | nextFraction;
  const std::int64_t target = std::int64_t{targetPosition} << 16;
  const sSoftLandingDirection& direction = current > target ? infinity : macro;

  float step = direction.maxStep;
  stepDelayUs = direction.vcmSoftLandingStepDelay;
  // For a longer move the step size reaches nothing but the log, since the clamp below is for
  // short moves alone.
  if (conditions.wholeRange) {
    step = kWholeRange;
    stepDelayUs = std::max(infinity.vcmSoftLandingStepDelay, macro.vcmSoftLandingStepDelay);
  } else if (current == target) {
    step = kWholeRange;
    stepDelayUs = kIdleStepDelayUs;
  } else if (IsShort()) {
    // For a distance of 2 the step is 0.5. With an infinity step delay of 3000 us a step lasts
    // about 712 us, so four of them fit into 95% of one full delay.
    step = std::abs(delta) * kShortMoveShare;
    stepDelayUs = Saturate<std::uint32_t>(infinity.vcmSoftLandingStepDelay * 0.95 * kShortMoveShare);
  }

  std::int64_t next = target;
  // The test of delta matters: with a delta of 0 the step is 0 as well, and the clamp would hold
  // the lens where it is instead of letting it go to the target.
  if (IsShort() && delta != 0 && conditions.fineStepEnable && infinity.stepControl && macro.stepControl) {
    std::uint8_t ringingControl = 0;
    focus.EnableAFRingingControlGet(&ringingControl);
    const auto limit = static_cast<std::int64_t>(step * 0x10000);
    if (ringingControl && std::ranges::count(kApsModesWithFractions, conditions.apsRunMode) != 0)
      next = std::clamp(target, current - limit, current + limit);
  }
  // Splits the fixed-point value again: 98.75 is 0x62C000, which gives position 98 and fraction
  // 0xC000.
  nextPosition = static_cast<std::uint16_t>(next >> 16);
  nextFraction = static_cast<std::uint16_t>(next);

  if (!logEnable) return;
  const auto positions = [](std::int64_t value) { return static_cast<double>(value) / 0x10000; };
  CLogger::Print("delta %d  maxStep %f  stepDelay %d currentDiffPos %d \n", delta, step, stepDelayUs,
                 static_cast<int>(positions(target - current)));
  CLogger::Print("cur %d  curFrac %f diffFrac %f tgt %d  nextfrc %f delay %d  stepSize %d, nextPos %d  finished %d%s\n",
                 static_cast<int>(current >> 16), positions(current), positions(next - current), targetPosition,
                 positions(next), stepDelayUs, direction.vcmSoftLandingStepSize, nextPosition, next == target, "");
}

// The order of the calls matters: the hyperfocal distance needs the focal length, the logical
// position needs the object distance, and the default positions need the hyperfocal value and the
// sensitivity.
void FocusDefaultsFill(CAutoFocusDevice& focus, eLCAbsolutePositionSystemMode apsRunMode, sAFMetaData& af) {
  focus.GetAFSensitivityUmPerFwDac(apsRunMode, &af.afSensitivity);
  const std::uint32_t focalLength = apsRunMode != LC_APS_MODE_OFF ? focus.ApsGetEFL() : focus.GetNominalEFL();
  float hyperfocal = 0;
  int distance = 0;
  focus.GetHyperFocalObjectDistance(static_cast<int>(focalLength), &hyperfocal, &distance);
  int position = 0;
  focus.APSGetZLogicalFocusPosFromObjectDist(distance, apsRunMode, &position);
  af.hyperfocalPosition = Saturate<std::uint16_t>(position);
  focus.GetDefaultFocusPositionInfo(focalLength, hyperfocal, af.afSensitivity, &af.defaultFocus[0], &af.defaultFocus[1],
                                    &af.defaultFocus[2]);
}
