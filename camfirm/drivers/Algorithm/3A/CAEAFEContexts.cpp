// In the dark the sensor changes to a binned context, which collects more light. The algorithm switches when the normal
// context has run out of exposure and the scene is still. It switches back only when the predicted brightness is well
// above the threshold, so that it does not alternate.

#include <algorithm>

#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace AE;

namespace {

constexpr std::uint32_t kStillSceneTileChange = 31;  // A scene is still while every tile changes by less.
constexpr std::uint16_t kSwitchFlagFrames = 5;
constexpr GainSpeeds kLowLightSpeeds = {40, 40};
constexpr std::int16_t kLowLightTarget = 100;

// How much more light a binning factor collects.
std::uint32_t SensitivityOf(std::uint16_t binningFactor) {
  // The factor is a fraction of 256: 64 stands for a quarter of the resolution and four times the
  // light, 128 for half and twice. Any other factor counts as unbinned.
  return binningFactor == 64 ? 4 : binningFactor == 128 ? 2 : 1;
}

}  // namespace

// Just stores the boundaries. They reach the limits when UpdateEITBoundaries is called for this
// context; FollowContext does not do that for the context already in use.
int CAEAFE::SetEITBoundaries(eContextSwitchConfiguration context, const sEITParams* params) {
  if (context >= kContexts) return kFailed;
  eitParams[context] = *params;
  return 0;
}

const sEITParams* CAEAFE::GetEITBoundaries(eContextSwitchConfiguration context) const {
  return context < kContexts ? &eitParams[context] : nullptr;
}

// Makes the boundaries of `context` the current limits. The order matters: the line length comes
// before the conversions from lines to ticks, csConfig changes only after `from` has been chosen
// by it, and the ranges are rebuilt last, from the finished limits.
int CAEAFE::UpdateEITBoundaries(eContextSwitchConfiguration context) {
  if (context >= kContexts) return kFailed;
  const sEITParams& from = eitParams[contextSwitch.csConfig];
  const sEITParams& to = eitParams[context];
  limits.virtFrmWidth = to.lineLength;
  limits.virtFrmHeight = to.minFrameSize;
  limits.maxVirtFrmHeight = to.maxFrameSize;
  limits.minEIT = to.minExposure;
  limits.virtFrmOffset1 = to.frameOffset[0];
  limits.virtFrmOffset2 = to.frameOffset[1];
  limits.maxAGC = limits.maxAGCWithoutCap = to.maxGain;
  // The fast contexts make up for their shorter frames with gain.
  const bool isFast = context == CONTEXT_HIGH_FPS || context == CONTEXT_AE_HIGH_FPS;
  // The gain grows by as much as the frame shrinks. Coming from 4000 lines and a gain of 2048 to
  // 1000 lines, the cap becomes 8192. Entering the same context again leaves its own gain.
  limits.maxHighAGC = isFast ? Quotient(from.maxFrameSize * from.maxHighGain, to.maxFrameSize) : to.maxHighGain;

  limits.frameEIT = Saturate<std::uint32_t>(limits.Lines(to.maxFrameSize));
  limits.maxEITOfOneFrame = limits.minEIT + limits.Lines(to.minFrameSize);
  limits.maxEITExtFrame = limits.minEIT + limits.Lines(to.maxFrameSize);
  SetClock(to.clock);
  // The extra line keeps the frame from falling short of a thirtieth of a second. A clock of
  // 120,000,000 and lines of 4000 ticks give 1000 lines, stored as 1001.
  limits.frameLines30fps = Quotient<std::uint64_t>(to.clock, limits.Lines(30)) + 1;
  // binningFactorCfg keeps what the context offers, while AdjustBinning moves binningFactor
  // between that and unity.
  contextSwitch.binningFactor = contextSwitch.binningFactorCfg = static_cast<std::uint16_t>(to.binning);
  contextSwitch.csConfig = context;
  sifr.boundariesChanged = convergence.forceUpdate = true;
  UpdateFlickerPeriod();
  return RebuildRanges();
}

// Returns true if the limits have changed to those of `context`, which may be kAENoContextTransition.
bool CAEAFE::FollowContext(std::uint32_t context) {
  if (context == contextSwitch.csConfig || context >= kContexts) return false;
  UpdateEITBoundaries(static_cast<eContextSwitchConfiguration>(context));
  return true;
}

void CAEAFE::ConfigureContextSwitch(eContextSwitchMode mode) {
  contextSwitch.contextSwitchMode = mode;
  convergence.forceUpdate = true;
}

void CAEAFE::SetBinningGainLuxThreshold(std::uint32_t first, std::uint32_t second) {
  contextSwitch.binningGainLuxThresholds[0] = first;
  contextSwitch.binningGainLuxThresholds[1] = second;
}

// Each call first withdraws the previous transition, so a switch is announced by a single call.
// The result is the EIT in the units of the context or binning chosen here, which is why it can
// differ from `eit` at the same brightness.
std::uint64_t CAEAFE::AdjustTargetEIT(std::uint64_t eit, bool noContextSwitch) {
  contextSwitch.csTransition = kAENoContextTransition;
  if (contextSwitch.contextSwitchMode == CONTEXT_SWITCH_OFF) return AdjustBinning(eit);
  if (convergence.keepExposureFlag || noContextSwitch) return eit;
  if (contextSwitch.csConfig == CONTEXT_LOW_LIGHT) return AdjustInLowLightContext(eit);
  return contextSwitch.csConfig == CONTEXT_NORMAL ? AdjustInNormalContext(eit) : eit;
}

std::uint64_t CAEAFE::AdjustBinning(std::uint64_t eit) {
  const std::uint16_t binned = contextSwitch.binningFactorCfg;
  if (limits.maxHighEIT <= eit && contextSwitch.binningFactor != binned) {
    contextSwitch.binningFactor = binned;
    return eit / SensitivityOf(binned);
  }
  // The margin prevents alternation. For a factor of 64 it is 256 / 64 + 1 = 5, so binning ends
  // below a fifth of the maximum. The EIT is then multiplied by 4 and stays under four fifths of
  // it, short of the test above. Entering at the maximum gives a quarter of it, which is still
  // above a fifth.
  const std::uint32_t margin = Quotient<std::uint32_t>(kUnityGain, binned) + 1;
  if (limits.maxHighEIT / margin > eit && contextSwitch.binningFactor != kUnityGain) {
    contextSwitch.binningFactor = kUnityGain;
    return eit * SensitivityOf(binned);
  }
  return eit;
}

std::uint32_t CAEAFE::ContextBinningRatio() const {
  return Quotient(eitParams[CONTEXT_NORMAL].binning, eitParams[CONTEXT_LOW_LIGHT].binning);
}

// How much further the low-light context reaches.
std::uint32_t CAEAFE::ContextGainRatio() const {
  // With gains of 8192 and 4096 and binning factors of 64 and 256, the reach is 2 * 4 = 8.
  return Quotient(eitParams[CONTEXT_LOW_LIGHT].maxHighGain, eitParams[CONTEXT_NORMAL].maxHighGain) *
         ContextBinningRatio();
}

// Stays in the normal context unless the low-light one is forced, or the mode is on and the scene
// is dark, still and out of exposure and gain. The brightness is estimated first because the
// decision reads it.
std::uint64_t CAEAFE::AdjustInNormalContext(std::uint64_t eit) {
  EstimateBrightnessForCS(limits.maxHighEIT);
  SettleAfterSwitch(ContextSwitch::kNormal);
  const bool isWanted =
      limits.maxHighEIT <= eit && split.gainAtCap &&
      contextSwitch.csBrightness <= std::uint64_t{contextSwitch.csTransitionPoint} * ContextGainRatio() &&
      metering.maxTileChange < kStillSceneTileChange;
  const eContextSwitchMode mode = contextSwitch.contextSwitchMode;
  if (mode != CONTEXT_SWITCH_FORCE_LOW_LIGHT && !(mode == CONTEXT_SWITCH_ON && isWanted)) {
    // Lets the digital gain left by the return from low light fade: each call closes about 38
    // percent of the gap. With a default of 256, a scale of 1024 becomes about 735.
    limits.maxEITScale = (limits.maxEITScaleDefault * 96 + limits.maxEITScale * 159) / 255;
    return eit;
  }
  SwitchContext(CONTEXT_LOW_LIGHT);
  UseLowLightTargets();
  limits.maxEITScale = limits.maxEITScaleDefault;
  // Binned pixels collect more light, so the EIT is divided to keep the brightness: at a ratio of
  // 4, 4,000,000 becomes 1,000,000.
  return Quotient(currentEIT(), ContextBinningRatio());
}

std::uint64_t CAEAFE::AdjustInLowLightContext(std::uint64_t eit) {
  EstimateBrightnessForCS(currentEIT());
  SettleAfterSwitch(ContextSwitch::kLowLight);
  const std::uint64_t point = contextSwitch.csTransitionPoint, reach = ContextGainRatio();
  bool isWanted = false;
  if (point == ContextSwitch::kTransitionByEIT) {
    isWanted = limits.maxHighEIT / (reach + 1) > eit;
  } else if (contextSwitch.csBrightness <= point + point / 2 + point * reach) {
    // Up to this bound the context stays. With a point of 10 and a reach of 8 the bound is 10 + 5
    // + 80 = 95, while the normal context is left at 80 or below. A scene between the two keeps
    // the context it has.
    UseLowLightTargets();
  } else {
    convergence.speeds = convergence.gainConvSpeedSaved;
    // Above the bound the switch still waits for a still scene, unless the scene has changed
    // anyway or the preflash is being metered.
    isWanted = metering.maxTileChange < kStillSceneTileChange || flicker.sceneChangeRecompute || flash.preflashMetering;
  }

  limits.maxEITScale = limits.maxEITScaleDefault;
  const eContextSwitchMode mode = contextSwitch.contextSwitchMode;
  if (mode != CONTEXT_SWITCH_FORCE_NORMAL && !(mode == CONTEXT_SWITCH_ON && isWanted)) return eit;
  SwitchContext(CONTEXT_NORMAL);
  RestoreNormalTargets();
  // Digital gain bridges what the normal context cannot reach, and then fades.
  const std::uint64_t unbinned = currentEIT() * ContextBinningRatio();
  // An EIT of twice the normal maximum gives a scale of 2.0, limited to the default times the
  // reach. AdjustInNormalContext lets it decay afterwards.
  if (unbinned > limits.maxHighEIT)
    limits.maxEITScale = std::min(limits.maxEITScaleDefault * reach, GainFor(unbinned, limits.maxHighEIT));
  return unbinned;
}

void CAEAFE::SwitchContext(eContextSwitchConfiguration context) {
  UpdateEITBoundaries(context);
  contextSwitch.csTransition = context;
  // A forced mode changes the limits but leaves the settling state alone.
  if (contextSwitch.contextSwitchMode != CONTEXT_SWITCH_ON) return;
  // The flag was judged by the old context's limits. Left set, it would let SettleAfterSwitch take
  // the new context for settled at once.
  split.gainAtCap = false;
  contextSwitch.framesSinceSwitch = 0;
  contextSwitch.csFlag = true;
  contextSwitch.state = ContextSwitch::kJustSwitched;
}

// Runs once per call of the active context's adjustment and has an effect only after a switch.
// csFlag falls after five calls at the latest, but the state waits until the exposure is stable or
// the gain has reached its cap again. Then the saved convergence speeds return.
void CAEAFE::SettleAfterSwitch(ContextSwitch::eState settled) {
  if (contextSwitch.state != ContextSwitch::kJustSwitched) return;
  if (++contextSwitch.framesSinceSwitch >= kSwitchFlagFrames) contextSwitch.csFlag = false;
  if (!convergence.isStable && !split.gainAtCap) return;
  contextSwitch.csFlag = false;
  convergence.speeds = convergence.gainConvSpeedSaved;
  contextSwitch.state = settled;
}

void CAEAFE::UseLowLightTargets() {
  convergence.speeds = kLowLightSpeeds;
  target.inputTargetBrightness = kLowLightTarget;
  if (face.fdAEBlock) face.fdAEBlock->params.sceneTargetBase = face.fdAEBlock->params.faceTarget = kLowLightTarget;
}

// Undoes UseLowLightTargets. The faces' targets come from the copies in contextSwitch, since the
// low-light target has overwritten those in the block.
void CAEAFE::RestoreNormalTargets() {
  convergence.speeds = convergence.gainConvSpeedSaved;
  target.inputTargetBrightness = target.normalTargetBrightness;
  if (!face.fdAEBlock) return;
  face.fdAEBlock->params.sceneTargetBase = contextSwitch.savedSceneTargetBase;
  face.fdAEBlock->params.faceTarget = contextSwitch.savedFaceTarget;
}
