// The main-flash frame starts from the exposure that suited the preflash, and scales it by the target over the
// predicted light. A brighter frame gets gain, never time. A darker one gives up digital gain, analog gain and time, in
// this order, and last the flash's power.

#include <algorithm>
#include <array>

#include "camfirm/bases/HostMetaSections.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"

using namespace AE;

namespace {

constexpr std::uint32_t kManualFlashTimeMaxUs = 300'000;
constexpr std::uint32_t kFlashPulseUs = 1000;
constexpr std::uint32_t kFlashMarginUs = 3600;
constexpr std::uint32_t kIdleSecondExposureLines = 4;
constexpr std::uint64_t kUnbinnedBrightnessMin = 40;

// A setting, and the 8.8 ratio that is still to be applied to the exposure.
class RatioSpender {
 public:
  explicit RatioSpender(std::uint64_t ratio) : ratio_(ratio) {}
  std::uint64_t Ratio() const { return ratio_; }
  // Applied after the caps, so the lower bound holds for what is left to be spent.
  void RaiseTo(std::uint64_t least) { ratio_ = std::max(ratio_, least); }

  // Lowers a setting to its cap; the ratio makes up for it.
  void Cap(std::uint64_t& setting, std::uint64_t cap) {
    // With a ratio of 256 (1.0), lowering a setting from 2000 to 1000 doubles the ratio to 512,
    // and the product of the two stays the same.
    if (setting <= cap) return;
    ratio_ = Quotient(ratio_ * setting, cap);
    setting = cap;
  }

  void Brighten(std::uint64_t& gain, std::uint64_t cap) {
    if (ratio_ <= kUnityGain || gain >= cap) return;
    // For a gain of 256 and a cap of 1024 the room is 1024 (4.0). A ratio of 512 fits: the gain
    // becomes 512 and the ratio unity. A ratio of 2048 does not: the gain stops at 1024 and 512
    // remains for the next setting.
    const std::uint64_t room = GainFor(cap, gain);
    gain = room > ratio_ ? WithGain(gain, ratio_) : cap;
    ratio_ = room > ratio_ ? kUnityGain : GainFor(ratio_, room);
  }

  void Darken(std::uint64_t& setting, std::uint64_t floor) {
    if (ratio_ >= kUnityGain || setting <= floor) return;
    // With a setting of 512 and a floor of 256, a ratio of 128 gives exactly 256 and is used up. A
    // ratio of 64 asks for 128, so the setting stops at 256 and a ratio of 128 is left for the
    // next one.
    const std::uint64_t lowered = WithGain(setting, ratio_);
    setting = std::max(lowered, floor);
    ratio_ = lowered >= floor ? kUnityGain : GainFor(lowered, floor);
  }

 private:
  std::uint64_t ratio_;
};

// Returns the share of the flash's power with which the whole light falls to `ratio`. It is at least the smallest,
// since capture takes 0 for full power.
std::uint32_t FlashPowerRatio(const FlashEstimate& light, std::uint64_t ratio) {
  // Power changes the flash's share alone, so the whole reduction has to come out of it. With 1000
  // lux predicted, 800 of them from the flash, and a ratio of 192 (0.75), 750 are wanted. The
  // flash must give 800 - 1000 + 750 = 550, which is 550 * 256 / 800 = 176. If the ambient light
  // alone exceeds what is wanted, the share saturates at 0 and the result is 1.
  const auto wanted = static_cast<float>(Saturate<std::uint32_t>(light.flashPredictedLux * ratio) >> 8);
  const auto fromFlash = Saturate<std::uint32_t>(light.flashDeltaLux - light.flashPredictedLux + wanted);
  return std::max(Saturate<std::uint32_t>(Quotient(static_cast<float>(fromFlash) * kUnityGain, light.flashDeltaLux)),
                  1u);
}

// Saturates as a signed number and passes on its bits, so that a negative value reaches the host
// as two's complement.
std::uint32_t Word(float value) { return Saturate<std::int32_t>(value); }

}  // namespace

void CAEAFE::SetMainFlashParamsSet(const sAEMainFlashParams* params) {
  flash.params = *params;
  flash.mainFlashTargetHost = params->mainFlashTarget;
}

void CAEAFE::GetMainFlashBrightnessInfo(std::uint32_t& predicted, std::uint32_t& delta) const {
  predicted = Saturate<std::uint32_t>(flash.estimate.flashPredictedLux);
  delta = Saturate<std::uint32_t>(flash.estimate.flashDeltaLux);
}

// Sets the exposure of the main-flash frame in `out` and eitUpdate together, either from the
// slow-sync decision or by scaling the preflash exposure. The pulse's exposure and the second
// exposure's fields are filled in after the branches, since they need the outcome.
void CAEAFE::AdjustParamsForMainFlash(sAEMetaData* out) {
  flash.mainFlashTargetBrightness = WithGain(flash.params.mainFlashTarget, target.exposureBias);
  // The target is converted to lux at the EIT of the preflash frame, because that is the exposure
  // which the ratio is going to scale.
  flash.mainFlashTargetLux = EstimateLuxLevel(static_cast<float>(flash.mainFlashTargetBrightness),
                                              contextSwitch.binningFactor, flash.preflashParams.eitUpdate.eit);
  sAEFlashParams& pulse = out->flashParams;
  if (flash.slowSync.use) {
    const auto exposure = Saturate<std::uint32_t>(flash.slowSync.exposure);
    // Set before SetMainFlashExposure, which copies the frame size from eitUpdate to `out`.
    eitUpdate.vFrameSize = std::max(limits.virtFrmHeight, Quotient(exposure, limits.virtFrmWidth));
    SetMainFlashExposure(*out, exposure, flash.slowSync.gain, kUnityGain);
    pulse.timedPulse = true;
    pulse.flashOnTime = MicrosecondsOf(Saturate<std::uint32_t>(flash.slowSync.flashTime));
  } else {
    const float predicted = flash.estimate.flashPredictedLux;
    // An 8.8 ratio, rounded: a target of 300 lux against 200 predicted gives 384, or 1.5. Without
    // a prediction the preflash exposure is kept unscaled.
    const float ratio = predicted == 0 ? kUnityGain : flash.mainFlashTargetLux * kUnityGain / predicted + 0.5f;
    AdjustEITParams(out, std::max(Saturate<std::uint32_t>(ratio), 1u));
    // The restore word holds two values: the low half is the pulse's time, and a high half other
    // than 0 asks for a timed pulse.
    pulse.flashOnTime = flash.flashRestoreWord & 0xffff;
    pulse.timedPulse = flash.flashRestoreWord >> 16 != 0;
  }
  pulse.flashFrameLines = kFlashPulseUs;
  pulse.margin = kFlashMarginUs;
  pulse.exposure = MicrosecondsOf(out->exposure);

  eitUpdate.sifrOn = 0;
  // The second exposure is switched off but marked as held if the preflash frame had one or slow
  // sync is used. The fields below still give it a short, valid setting.
  eitUpdate.sifrHeld = flash.slowSync.use || flash.preflashParams.eitUpdate.sifrOn > 0;
  eitUpdate.sifrAnalogGain = eitUpdate.sifrIspGain = kUnityGain;
  eitUpdate.sifrBlankLines = sifr.sifrBlankLines;
  eitUpdate.sifrExposure = Saturate<std::uint32_t>(limits.Lines(kIdleSecondExposureLines));
  flash.manualFlashOverride = true;
}

// Keeps `out` and eitUpdate equal and recomputes the EIT from the saturated values. From here on
// the preflash is over, so fdAE and SetFaceData no longer treat frames as metered under it.
void CAEAFE::SetMainFlashExposure(sAEMetaData& out, std::uint64_t exposure, std::uint64_t analogGain,
                                  std::uint64_t ispGain) {
  out.exposure = eitUpdate.exposure = Saturate<std::uint32_t>(exposure);
  out.analogGain = eitUpdate.analogGain = Saturate<std::uint16_t>(analogGain);
  out.ispGain = eitUpdate.ispGain = Saturate<std::uint16_t>(ispGain);
  out.vFrameSize = eitUpdate.vFrameSize;
  eitUpdate.eit = ComputeEIT(&eitUpdate, evMinus.evMinusGain);
  flash.preflashMetering = false;
}

// A binned sensor returns to its full resolution if the main flash gives enough light for that.
void CAEAFE::LeaveBinningForFlash(std::uint64_t& exposure) {
  const bool isBinned = contextSwitch.csConfig == CONTEXT_LOW_LIGHT || contextSwitch.csConfig == CONTEXT_HIGH_FPS;
  if (!isBinned || contextSwitch.contextSwitchMode == CONTEXT_SWITCH_FORCE_LOW_LIGHT) return;
  const std::uint64_t sensitivity = Quotient<std::uint32_t>(kUnityGain, contextSwitch.binningFactorCfg);
  const std::uint64_t brightness = WithGain(WithGain(flash.mainFlashRatio, flash.mainFlashScale),
                                            std::max(flash.preflashParams.weightedBrightness, 1u));
  // Asks whether the picture would still be bright enough without binning, if the exposure were
  // raised to its maximum. It is multiplied out to avoid a division. With a sensitivity of 4 and
  // the current EIT at the maximum, the predicted brightness has to be above 40 * 4 = 160.
  if (brightness * limits.maxHighEIT <= currentEIT() * kUnbinnedBrightnessMin * sensitivity) return;
  contextSwitch.csTransition = CONTEXT_NORMAL;
  contextSwitch.binningFactor = kUnityGain;
  // Makes up for the light that binning collected: with a factor of 64, the time is multiplied by
  // 4.
  exposure *= sensitivity;
}

void CAEAFE::AdjustEITParams(sAEMetaData* out, std::uint32_t ratio) {
  const sAEMainFlashParams& caps = flash.params;
  const EITUpdateParams& preflash = flash.preflashParams.eitUpdate;
  std::uint64_t exposure = preflash.exposure, analog = preflash.analogGain, digital = preflash.ispGain;
  // Must come before LeaveBinningForFlash, which may announce a transition.
  contextSwitch.csTransition = kAENoContextTransition;
  LeaveBinningForFlash(exposure);

  RatioSpender rest(ratio);
  // The caps go first: whatever they take from the preflash exposure is added to the ratio, and
  // the gains below can win it back. A maximum exposure of 0 means no cap.
  if (caps.maxFlashExposure != 0) rest.Cap(exposure, caps.maxFlashExposure);
  rest.Cap(analog, caps.maxFlashAnalogGain);
  rest.Cap(digital, caps.maxFlashDigitalGain);
  rest.RaiseTo(caps.minFlashRatio);

  rest.Brighten(analog, caps.maxFlashAnalogGain);
  rest.Brighten(digital, caps.maxFlashDigitalGain);
  rest.Darken(digital, kUnityGain);
  rest.Darken(analog, kUnityGain);
  rest.Darken(exposure, limits.Lines(caps.minFlashExposureLines));
  // Whatever is still below unity must come from the flash itself. A remainder above unity means
  // that the gains are at their caps; the flash then fires at full power, for which the value is
  // 0.
  out->flashParams.mainFlashValue = rest.Ratio() < kUnityGain ? FlashPowerRatio(flash.estimate, rest.Ratio()) : 0;
  SetMainFlashExposure(*out, exposure, analog, digital);
}

void CAEAFE::ManualFlashExposureOverride(sAEMetaData* out) {
  sAEFlashManualExposure& manual = flash.manual;
  if (!manual.strobeManualOverride) return;
  // The limit is written back to the stored setting, so later readers see the time that was really
  // used.
  manual.manualITime = std::min(manual.manualITime, kManualFlashTimeMaxUs);
  const auto exposure = Saturate<std::uint32_t>(TicksOf(manual.manualITime));
  // One line more than the exposure needs: 1,000,000 ticks with lines of 1000 ticks give 1001.
  const std::uint32_t lines = Quotient(exposure, limits.virtFrmWidth) + 1;
  if (eitUpdate.vFrameSize < lines) out->vFrameSize = lines;
  eitUpdate.vFrameSize = out->vFrameSize;
  out->exposure = eitUpdate.exposure = exposure;
  out->analogGain = eitUpdate.analogGain = manual.manualAnalogGain;
  out->ispGain = manual.manualDigitalGain;
  out->flashParams.timedPulse = false;
  out->flashParams.flashOnTime = 0;
  out->flashParams.exposure = MicrosecondsOf(exposure);
  flash.manualFlashOverride = true;
}

// Queues a last preflash frame, the main-flash frame and the restored exposure at once, so that no frame lies between.
void CAEAFE::AddRestoreParamsForMainFlash(sAEMetaDataExt* out, const sFlashAEParams* saved) const {
  constexpr std::uint8_t kFrames = 3;
  out->bktMode = kAEBracketModeSilent;
  out->bktValid = true;
  out->bktCount = kFrames;
  for (std::uint8_t i = 0; i < kFrames; ++i) {
    EITUpdateParams& record = out->bktPrimary[i] = {};
    // The flash parameters are sent with the first frame of the three; the others leave them as
    // they are.
    record.updateFlags = i == 0 ? out->updateFlags : out->updateFlags & ~kAEUpdateFlashParams;
    record.bktMode = kAEBracketModeSilent;
    record.bktIndex = i;
    record.bktFirst = i == 0;
    record.bktLast = i == kFrames - 1;
    record.bktRatio = record.bktNextRatio = record.gainRatio = kUnityGain;
  }
  CopyExposures(flash.preflashParams.eitUpdate, out->bktPrimary[0]);
  // Reads sifrOn as copied from the preflash, so it has to precede the clearing at the end.
  out->bktPrimary[0].sifrHeld = out->bktPrimary[0].sifrOn > 0;
  CopySettings(*out, out->bktPrimary[1]);
  out->bktPrimary[1].eit = out->currentEIT;
  // Without a saved exposure the stream returns to the one stored as ambient.
  const sFlashAEParams& before = saved ? *saved : flash.ambientParams;
  CopyExposures(before.eitUpdate, out->bktPrimary[2]);
  // A frame that was saved before the first result, or under the flash's own limit, can be too short for the sensor or
  // the host's frame rate.
  out->bktPrimary[2].vFrameSize = std::max(out->bktPrimary[2].vFrameSize, before.virtFrmHeight);
  out->bktPrimary[0].sifrOn = out->bktPrimary[2].sifrOn = 0;
}

void CAEAFE::ReportFlash(const sMetaData& meta, sAEMetaData& out) const {
  const sFlashAEParams& off = flash.flashOffParams;
  out.flashLux[0] = Saturate<std::uint16_t>(off.luxMean);
  out.flashLux[1] = Saturate<std::uint16_t>(off.luxP25);
  out.flashLux[2] = Saturate<std::uint16_t>(off.luxP75);
  out.flashParams.preflashFactor[0] = metering.curSceneBrightnessEstimate;
  out.flashParams.preflashFactor[1] = out.mainFlashTarget = flash.params.mainFlashTarget;
  GetMainFlashBrightnessInfo(out.flashWords[0], out.flashWords[1]);
  out.flashValue = Saturate<std::uint32_t>(flash.estimate.flashPredictedWeighted);
  out.flashRatioEnabled = flash.slowSync.use;
  // The ratio is reported just for the frame in which the flash fired; others get a neutral 1.
  out.flashLTMRatio = meta.flashActive == 1 ? flash.flashLTMRatio : 1;
  std::copy_n(flash.flashFractionMap, metering.grid.numTiles(), out.flashFractionMap);
}

void CAEAFE::ReportFlashToHost(const sMetaData& meta, sCIspMetaDataSharedAE& host) const {
  std::copy_n(flash.flashFractionMap, metering.grid.numTiles(), host.flashFractionMap);
  metering.grid.Pack(flash.flashOffTiles, host.flashOffTiles);
  metering.grid.Pack(flash.preflashTiles, host.preflashTiles);

  const FlashEstimate& light = flash.estimate;
  const SlowSyncReport& report = slowSync.report;
  const SlowSyncDecision& decision = flash.slowSync;
  const auto microseconds = [this](float ticks) { return MicrosecondsOf(Saturate<std::uint32_t>(ticks)); };
  // The host reads these words by position, so a new one belongs at the end. The copy does not
  // check the size of its destination, which has to grow with the list.
  std::ranges::copy(std::array<std::uint32_t, 9>{Word(light.flashAmbientLux), Word(light.flashPreflashLux),
                                                 Word(light.flashDeltaLux), Word(light.flashPredictedLux),
                                                 Word(flash.mainFlashTargetLux), flash.mainFlashTargetBrightness,
                                                 flash.mainFlashRatio, flash.mainFlashScale, flash.flashConfigWord},
                    host.flashState);
  // A replayed frame keeps the decision with which it was taken.
  const std::uint32_t use = meta.replayStatus ? host.flashResults[0] : decision.use;
  // `use` was read from the first word of this array for a replayed frame, so it had to be fetched
  // before the copy overwrites it. The factor and the share are sent in thousandths: 0.25 becomes
  // 250.
  std::ranges::copy(
      std::array<std::uint32_t, 16>{
          use, microseconds(decision.exposure), microseconds(decision.flashTime),
          static_cast<std::uint32_t>(decision.gain), Word(report.ssFaceAmbient), Word(report.ssFacePreflash),
          Word(report.smoothed.ambientMean), Word(report.smoothed.deltaMean), Word(report.smoothed.ambientWeighted),
          Word(report.smoothed.deltaWeighted), Word(report.ssMixAmbient), Word(report.ssMixFlash), Word(report.ssGainA),
          Word(report.ssReason), Word(report.ssLowLightFactor * 1000), Word(report.ssFlashShare * 1000)},
      host.flashResults);
  std::ranges::copy(std::array{report.ssWeakTileCount, Word(report.ssWeakTileMaxLux), Word(report.ssWeakTileMinLux)},
                    host.slowSyncResults);
  host.flashValue = Saturate<std::int32_t>(report.ssExpectedBrightness);
}
