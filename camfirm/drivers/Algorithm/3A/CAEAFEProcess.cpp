// The control loop. A frame's brightness and the EIT with which it was exposed give the EIT that would meet the target.
// An update needs a few frames to reach the sensor, and further ones are sent meanwhile. So that these do not add up to
// an overshoot, each covers only the n-th root of the measured error, starting from the last EIT sent, and none goes
// beyond the EIT that the measurement asks for. Gains take effect sooner than times, so they take larger steps.

#include <algorithm>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "drivers/Algorithm/3A/CAEAFE";

constexpr float kSifrRatio = 0.25f;
constexpr double kSifrBlankSeconds = 0.016086;
constexpr float kLeadingCameraFaceWeight = 1.5f;
constexpr std::uint32_t kFastEVMinusFrames = 14;
constexpr std::uint16_t kStalledFrames = 100;

// Ratios between these two count as no change.
constexpr float kRising = 1.003f;
constexpr float kFalling = 0.997f;

// Returns one frame's share of a ratio: at least 1%, unless the whole is less.
float StepOf(float ratio, std::uint8_t frames) {
  // The n-th root, so that n equal steps make up the whole ratio: 1.331 over 3 frames gives 1.1.
  // The number of frames must not be zero.
  const float step = std::pow(ratio, 1.f / frames);
  // Without a least step, the approach would crawl near the target. A ratio of 1.02 over 3 frames
  // would give about 1.007 and is raised to 1.01, while a ratio of 1.005 is taken whole.
  if (step >= 1 && step <= 1.01f) return std::min(ratio, 1.01f);
  if (step >= 0.99f && step < 1) return std::max(ratio, 0.99f);
  return step;
}

// Converts an extent in thousandths of the frame to pixels of the statistics, whose scale is 16.16.
std::uint16_t InStatsPixels(std::uint32_t thousandths, std::uint32_t frameSize, std::uint32_t scale,
                            std::uint8_t shift) {
  const std::uint64_t pixels = static_cast<std::uint16_t>(thousandths * frameSize / 1000);
  // Half of a 4000-pixel frame is 2000 pixels. With a shifted scale of 32768, which is one half in
  // 16.16, that becomes 1000 pixels of the statistics.
  return static_cast<std::uint16_t>(pixels * ShiftRight(scale, shift) >> 16);
}

// The SIFR gains are compared when the reference has SIFR on. By then the on states are known to
// match, and with SIFR off that gain has no bearing.
bool SameGains(const EITUpdateParams& update, const EITUpdateParams& reference) {
  return WithinOnePerMille(update.analogGain, reference.analogGain) && update.sifrOn == reference.sifrOn &&
         (!reference.sifrOn || WithinOnePerMille(update.sifrAnalogGain, reference.sifrAnalogGain));
}

}  // namespace

// The order is strict. Crop, context, SIFR and flicker settle the weights, limits and ranges
// first. Then the brightness is estimated, the new EIT planned and, if needed, split into
// settings. The flags about stability and direction come last, because they compare the outcome
// with the frame's own EIT.
void CAEAFE::Process(std::uint32_t flickerFreqRequest, const sMetaData* meta, const std::uint16_t* thumbnail,
                     std::uint32_t thumbnailChannels, bool keepExposure, bool noContextSwitch) {
  if (meta->frameNumber == 0) convergence.firstFrame = true;
  FollowCrop(*meta);
  ChooseConvergenceFrames(*meta);
  NoteFrame(*meta);
  frame.thumbnail = thumbnail;
  frame.thumbnailChannels = thumbnailChannels;
  convergence.keepExposureFlag = keepExposure;
  const bool leads = meta->statMS && meta->prevMS && (meta->chIndex == kTeleChannel || meta->chIndex == kFrontChannel);
  face.fdWeightMultiplier = leads ? kLeadingCameraFaceWeight : face.fdWeightMultiplierHost;

  const bool contextChanged = FollowContext(meta->ae.csTransition);
  FollowSifr();
  FollowFlicker(flickerFreqRequest);
  // Has to be set before the estimate, which converts brightness to lux with it.
  contextSwitch.binningFactor = meta->ae.binningFactor;
  EstimateCurrentBrightness();
  // Taken after the estimate, because metering by faces may just have changed the target.
  target.targetSceneBrightness = BiasedTarget();
  eitUpdate.prevEit = currentEIT();

  // An update counts as under way while the frame it is meant for lies after the one just
  // measured. Planning then goes on from that update, not from the settings already in force.
  const bool isOnItsWay =
      updates.pendingUpdateValid && UpdatesLater(updates.pendingUpdateFrame, meta->ae.sequenceNumber) > 0;
  const EITUpdateParams reference = isOnItsWay ? updates.pendingUpdate : eitUpdate;
  const Candidate unchanged{currentEIT(), evMinus.evMinusGain};
  // After a context change the EIT is held for this frame; the brightness was measured under the
  // former configuration.
  const Candidates candidates =
      contextChanged ? Candidates{unchanged, unchanged, unchanged} : Plan(*meta, reference.eit, noContextSwitch);

  // A first frame or a new flicker frequency needs an adjustment even if the brightness is within
  // the band.
  const bool isSettled = IsInBand() && !convergence.firstFrame && !flicker.sceneChangeRecompute;
  convergence.convergingUp = convergence.convergingDown = false;
  if (keepExposure || (isSettled && !convergence.forceUpdate && !evMinus.evMinusConverging)) {
    eitUpdate.updateFlags = 0;
    convergence.isStable = true;
  } else {
    Adjust(*meta, candidates, reference);
    convergence.isStable = isSettled;
  }
  if (!convergence.isStable) {
    const std::uint32_t brightness = ControlledBrightness();
    // Both signs must agree: the EIT is not below that of the measured frame, and the picture is
    // still too dark. The line below mirrors this.
    convergence.convergingUp = currentEIT() <= meta->ae.currentEIT && brightness < target.targetSceneBrightness;
    convergence.convergingDown = currentEIT() >= meta->ae.currentEIT && brightness > target.targetSceneBrightness;
  }
  FollowLockedEIT();
  WatchForStall(*meta);
  EstimateMotion();
}

void CAEAFE::FollowCrop(const sMetaData& meta) {
  const sBTRect& crop = meta.cameraControlRoi;
  // Without statistics the window is not marked as done, so the new crop is tried again with a
  // later frame.
  if (crop == metering.weightsWindow || !frame.curStats) return;
  const _FE_3A_Stats_Tq11& stats = *frame.curStats;
  AdjustTileWeightingMatrix(stats.tileRegionHeight, stats.tileRegionWidth,
                            InStatsPixels(crop.height, meta.frameHeight, stats.scaleY, stats.decimationShiftY),
                            InStatsPixels(crop.width, meta.frameWidth, stats.scaleX, stats.decimationShiftX));
  metering.weightsWindow = crop;
}

// These counts serve twice, as the root that sizes a step in Plan and as the number of updates
// that MayRelease lets travel at once. The primary one is for exposure times, the secondary one
// for gains.
void CAEAFE::ChooseConvergenceFrames(const sMetaData& meta) {
  const bool followsAnother =
      meta.chIndex == kTeleChannel || (meta.chIndex == kFrontChannel && meta.ChannelsInSync() > 1);
  const bool isQuick = meta.ae.sifrEnabled && meta.ae.sifrOn != 0 && !followsAnother;
  convergence.convFramesPrimary = isQuick ? 2 : 3;
  convergence.convFramesSecondary = isQuick ? 1 : 2;
}

void CAEAFE::FollowSifr() {
  const auto blankTicks = static_cast<std::uint32_t>(limits.eitClock * kSifrBlankSeconds);
  sifr.sifrRatioMeta = frame.sifrEnabled ? kSifrRatio : 0;
  // The blanking time is turned into lines by way of the line length. A 100 MHz clock and 4000
  // ticks a line give about 1608600 / 4000, or 402 lines.
  sifr.sifrBlankLines = frame.sifrEnabled ? Quotient(blankTicks, limits.virtFrmWidth) : 0;
  if (sifr.sifrRatio != sifr.sifrRatioMeta) {
    sifr.sifrRatio = sifr.sifrRatioMeta;
    Configure();
    sifr.boundariesChanged = true;
  }
  // While SIFR is off, boundariesChanged stays set, so the turn-off EIT is worked out as soon as
  // SIFR comes on.
  if (!frame.sifrEnabled || !sifr.boundariesChanged) return;
  sifr.sifrTurnoffEIT = SifrTurnoff();
  sifr.boundariesChanged = false;
}

void CAEAFE::FollowFlicker(std::uint32_t request) {
  const std::uint32_t frequency = UsableFlickerFreq(request);
  // Holds for this one frame and keeps Process from treating it as settled, so the exposure is
  // fitted to the new ranges.
  flicker.sceneChangeRecompute = frequency != flicker.flickerFreq;
  if (!flicker.sceneChangeRecompute) return;
  flicker.flickerFreq = frequency;
  UpdateFlickerPeriod();
  RebuildRanges();
}

CAEAFE::Candidates CAEAFE::Plan(const sMetaData& meta, std::uint64_t appliedEIT, bool noContextSwitch) {
  const std::uint32_t gain = CalculateTargetGain(
      metering.curSceneBrightnessEstimate, target.targetSceneBrightness, convergence.speeds.gainConvSpeedL2S,
      convergence.speeds.gainConvSpeedS2L, contextSwitch.state != ContextSwitch::kJustSwitched);
  const std::uint64_t full = AdjustTargetEIT(WithGain(currentEIT(), gain), noContextSwitch);
  // This is the error seen in the frame, while the next line gives what is left of it after the
  // updates already sent.
  const float measured = Quotient(static_cast<float>(full), static_cast<float>(currentEIT()));
  const float remaining = Quotient(static_cast<float>(full), static_cast<float>(appliedEIT));
  const auto candidate = [this](std::uint64_t eit) { return Candidate{eit, evMinus.evMinusGain}; };

  // The two ratios point in opposite directions, so the updates under way already go past the
  // goal. The frame-by-frame candidates then hold the EIT sent last instead of turning back at
  // once.
  const bool hasOvershot = (remaining < kFalling && measured > kRising) || (remaining > kRising && measured < kFalling);
  if (hasOvershot)
    return {candidate(appliedEIT), candidate(appliedEIT), candidate(meta.ae.sequenceNumber == 0 ? appliedEIT : full)};

  const auto spreadOver = [&](std::uint8_t frames) {
    const float step = StepOf(measured, frames);
    // If EIT 1000 should become 1331, three frames give a step of 1.1. With 1100 already sent,
    // 1.21 remains and 1210 follows. With 1250 sent, about 1.065 remains, less than a step, so the
    // full 1331 is taken.
    const bool fallsShort = (step > kRising && remaining > step) || (step < kFalling && remaining < step);
    return candidate(fallsShort ? Scaled(appliedEIT, step) : full);
  };
  return {spreadOver(convergence.convFramesPrimary), spreadOver(convergence.convFramesSecondary), candidate(full)};
}

std::uint64_t CAEAFE::WithinLockedRange(std::uint64_t eit) const {
  // Until the locked EIT has settled there is nothing to hold to, so the range does not apply yet.
  if (target.aeMode != AE_MODE_AROUND_LOCKED || target.lockAwaitsScene) return eit;
  const std::uint64_t upper = Scaled(target.lockedEIT, StopsToFactor(target.evBias[0]));
  const std::uint64_t lower = Scaled(target.lockedEIT, StopsToFactor(target.evBias[1]));
  // The lower bound is applied last and wins if the two ever cross. Factors of 2 and 0.5 around a
  // locked EIT of 1000 allow 500 to 2000.
  return std::max(std::min(eit, upper), lower);
}

// After the lock is requested, the locked EIT keeps following the exposure until it has converged,
// and is then frozen.
void CAEAFE::FollowLockedEIT() {
  if (!target.lockAwaitsScene) return;
  target.lockedEIT = currentEIT();
  target.lockAwaitsScene = !HasConverged();
}

bool CAEAFE::IsInBand() const {
  // The band can be wider once exposure is stable, so small changes do not set it moving again.
  // With an inner range of 10, an outer one of 40 and a target of 200, it is 190 to 210 before
  // settling and 180 to 220 after.
  const std::uint64_t band =
      std::max(convergence.stableRangeGoIn, convergence.isStable ? convergence.stableRangeGoOut / 2 : 0);
  const std::uint64_t aim = target.targetSceneBrightness;
  // Values are compared in 256ths of the target. The measurement and both bounds go through the
  // same rounding, so a brightness exactly on a bound counts as inside.
  const auto relative = [aim](std::uint64_t brightness) { return Quotient(brightness << 8, aim); };
  const std::uint64_t measured = relative(ControlledBrightness());
  return measured >= relative(DifferenceOrZero(aim, band)) && measured <= relative(aim + band);
}

void CAEAFE::Adjust(const sMetaData& meta, Candidates candidates, const EITUpdateParams& reference) {
  const bool isStarting = meta.frameNumber >= 1 && meta.frameNumber <= kFastEVMinusFrames;
  // The candidates pass through the same limits before one is chosen, and each carries its own
  // EV-minus gain, because that gain belongs to its EIT.
  for (Candidate* each : {&candidates.primary, &candidates.secondary, &candidates.full})
    each->eit = EVMinuAdjustment(WithinLockedRange(Usable(each->eit)), each->evMinusGain, isStarting);

  // Works on a copy, so that settings which may not be released leave eitUpdate's own as they
  // were.
  EITUpdateParams update = eitUpdate;
  const Candidate chosen = ChooseAndSplit(candidates, reference, update);
  if (HasTable(StreamTable())) FlagTableSplit(reference, update);

  if (MayRelease(update, meta.ae.sequenceNumber)) {
    eitUpdate = update;
    // The EIT is computed back from the settings, which need not hit the requested value exactly,
    // so the loop continues from what they really give.
    eitUpdate.eit = ComputeEIT(&update, evMinus.evMinusGain);
    evMinus.evMinusGain = chosen.evMinusGain;
  } else {
    eitUpdate.updateFlags = 0;
    // Nothing is sent this time. The EIT goes back to that of the last update, and the chosen
    // EV-minus gain is dropped.
    eitUpdate.eit = reference.eit;
  }
  convergence.forceUpdate = convergence.firstFrame = false;
}

void CAEAFE::SplitForStream(std::uint64_t eit, EITUpdateParams& update) {
  if (HasTable(StreamTable())) return SetParamsToMeetTargetEIT(eit, static_cast<eCAETableType>(StreamTable()), &update);
  SetParamsToMeetTargetEIT(eit, &update, 0);
}

// Takes the whole step unless it changes a setting that needs several frames to take effect.
CAEAFE::Candidate CAEAFE::ChooseAndSplit(const Candidates& candidates, const EITUpdateParams& reference,
                                         EITUpdateParams& update) {
  Candidate chosen = candidates.full;
  SplitForStream(chosen.eit, update);
  // The gradual steps exist for updates that overlap. A stream that waits for each update, or a
  // first frame, can take the whole correction.
  if (!SendsEveryFrame() || convergence.firstFrame) return chosen;

  // A smaller EIT may split differently, so the settings are worked out anew and the test on
  // exposure times below sees the new split. With 3 and 2 frames, a change of gain takes the
  // square root of the error and a change of time the cube root.
  if (convergence.convFramesSecondary > 1 && !SameGains(update, reference)) {
    chosen = candidates.secondary;
    SplitForStream(chosen.eit, update);
  }
  if (convergence.convFramesSecondary < convergence.convFramesPrimary && !SameExposures(update, reference)) {
    chosen = candidates.primary;
    SplitForStream(chosen.eit, update);
  }
  return chosen;
}

void CAEAFE::FlagTableSplit(const EITUpdateParams& reference, EITUpdateParams& update) {
  FlagUpdate(reference, update);
  const bool frameSizeNeedsExposure =
      tables.tableSplitMode() != kTableDefault && IsInRearPair(frame.camera) && ThisBoard().sendsExposureWithFrameSize;
  // On these boards a new frame size must travel together with the exposure, so the flags are
  // widened even if the exposure itself did not change.
  if (frameSizeNeedsExposure && update.vFrameSize != reference.vFrameSize) update.updateFlags = kAEUpdateRegular;
}

// Limits how many updates are on their way at once.
bool CAEAFE::MayRelease(const EITUpdateParams& update, std::uint16_t frameCounter) const {
  const std::int16_t onTheirWay = UpdatesLater(updates.updateFrameCounter, frameCounter);
  // Such a stream sends the next update when the last one has shown up in the metadata.
  if (!SendsEveryFrame()) return onTheirWay <= 0;
  const bool changesTime = update.updateFlags & kAEUpdateExposure;
  // With limits of 3 and 2 and two updates under way, one that changes the time still goes out,
  // while one for gain alone has to wait.
  return onTheirWay < (changesTime ? convergence.convFramesPrimary : convergence.convFramesSecondary);
}

void CAEAFE::WatchForStall(const sMetaData& meta) {
  const bool isWaiting = eitUpdate.updateFlags == 0 && meta.statMS && !convergence.keepExposureFlag &&
                         UpdatesLater(updates.updateFrameCounter, meta.ae.sequenceNumber) > 0;
  // Counts waiting frames in a row, and one that does not wait starts it afresh. Saturating keeps
  // a long stall from wrapping round to zero, so the error is repeated for as long as it lasts.
  updates.noUpdateCount = isWaiting ? Saturate<std::uint16_t>(updates.noUpdateCount + 1) : 0;
  if (updates.noUpdateCount >= kStalledFrames)
    FFW_ERROR("%s: No AE Update! curCounter %d, counter in meta %d\n", Name(), updates.updateFrameCounter,
              meta.ae.sequenceNumber);
}
