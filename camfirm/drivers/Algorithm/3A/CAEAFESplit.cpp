// The split by regions spends a growing EIT in the order that costs least: time up to the nominal frame, gain up to
// `maxAGC`, a longer frame, the remaining analog gain, and last digital gain. From one flicker period on, times are
// whole periods and the gain makes up the rest.

#include <algorithm>

#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"

using namespace AE;

namespace {

// Turns a target EIT into a time, an analog gain, a digital gain and, where wanted, a second
// exposure, and fits them into a frame. AutomaticRegion compares the EIT with bounds that
// InitExposureModeRanges derives from the limits and the flicker period, so that method must run
// again whenever these change. SetParamsToMeetTargetEIT first splits the main exposure, then
// decides on and sets the second one, and only then sizes the frame, because the cuts made there
// act on both. Gains are fixed-point numbers in which kUnityGain stands for one.
constexpr std::uint32_t kFrameLinesMax = 0x1000000;
constexpr std::uint32_t kSameExposureLines = 4;

struct Region {
  eExposureMode mode;
  std::uint64_t exposure;
  std::uint64_t analogGain;
  std::uint64_t ispGain = kUnityGain;
};

Region At(eExposureMode mode, std::uint64_t exposure, std::uint64_t eit) {
  return {mode, exposure, GainFor(eit, exposure)};
}

Region ManualRegion(std::uint64_t eit, const Limits& limits, std::uint64_t frameLimit) {
  const std::uint64_t exposure = Clamp(std::min<std::uint64_t>(frameLimit, limits.frameEIT),
                                       limits.Lines(limits.virtFrmHeight), limits.Lines(limits.maxVirtFrmHeight));
  return {kExposureManual, exposure, Clamp(GainFor(eit, exposure), kUnityGain, limits.maxHighAGC)};
}

// `gain` is spent before time. `minAG` applies only as far as the time stays at or above `minEITwGainCap`.
Region ShortRegion(std::uint64_t eit, const Limits& limits, std::uint64_t gain) {
  const std::uint64_t time = std::max(WithoutGain(eit, gain), limits.minEIT);
  // Say `gain` is one, `minAG` is 2x and `minEITwGainCap` is 100 lines. A time of 300 lines
  // becomes 150 at 2x, 150 lines become 100 at 1.5x, and 60 lines stay 60 at 1x.
  const std::uint64_t lines = time >= WithGain(limits.minEITwGainCap, limits.minAG)
                                  ? Quotient(time, WithGain(limits.virtFrmWidth, limits.minAG))
                                  : Quotient(std::min(time, limits.minEITwGainCap), limits.virtFrmWidth);
  const std::uint64_t exposure = limits.Lines(std::max<std::uint64_t>(lines, 1));
  return {kExposureShort, exposure, Quotient(time * gain, exposure)};
}

// The bounds are tested in order and the first match wins. A bound of 0 switches its region off,
// as happens to the gain cap's two regions when there is no cap.
Region AutomaticRegion(std::uint64_t eit, const Limits& limits, std::uint64_t period) {
  const EITModeRanges& ranges = limits.modeRanges;
  const std::uint64_t limitGain = limits.expTimeLimitUs != 0 ? limits.expTimeLimitGain : kUnityGain;
  // A time limit shorter than one flicker period rules out whole periods, so the time stops at the
  // limit in whole lines and the gain supplies the rest. A period of 0 never takes this branch.
  if (limits.expTimeLimit < period && eit < ranges.expLimitEIT) {
    eit = std::max(eit, limits.minEIT);
    const std::uint64_t lines = Quotient(std::min(limits.expTimeLimit, eit), limits.virtFrmWidth);
    return At(kExposureShortFixed, limits.Lines(std::max<std::uint64_t>(lines, 1)), eit);
  }
  // There is too little light for a whole period, so the time runs in lines. With a period of 0,
  // maxShutterEIT is 0 too, and this region is never taken.
  if (eit < ranges.maxShutterEIT && eit < ranges.maxFlickerEIT)
    return ShortRegion(eit, limits, limits.expTimeLimit > period ? kUnityGain : limitGain);

  const std::uint64_t unit = period != 0 ? period : limits.virtFrmWidth;
  const auto periodsAt = [unit](std::uint64_t light, std::uint64_t gain) {
    return std::max<std::uint64_t>(Quotient(light, WithGain(unit, gain)), 1) * unit;
  };
  // Works out the time needed once `gain` is spent, then the whole units that fit, and moves the
  // remainder into the gain. An `eit` of 10.8 periods at a `gain` of 4x needs 2.7 periods; with a
  // `floor` of one that gives 2 periods at 5.4x.
  const auto gainFirst = [&](eExposureMode mode, std::uint64_t gain, std::uint64_t floor) {
    const std::uint64_t time = WithoutGain(eit, gain), exposure = periodsAt(time, floor);
    return Region{mode, exposure, Quotient(time * gain, exposure)};
  };
  if (eit < ranges.gainCapLowEIT) return At(kExposurePeriods, periodsAt(eit, limits.minAG), eit);
  if (eit < ranges.gainCapHighEIT) return At(kExposurePeriods, periodsAt(ranges.gainCapLowEIT, limits.minAG), eit);
  if (eit < ranges.expLimitEIT)
    return At(kExposurePeriods, std::min(limits.expTimeLimitFlicker, periodsAt(eit, kUnityGain)), eit);
  if (eit < ranges.maxFlickerEIT) return gainFirst(kExposurePeriods, limitGain, limits.minAG);
  if (eit < ranges.maxAGCEIT) return At(kExposureOneFrame, RoundToFlicker(limits.maxEITOfOneFrame, period), eit);
  if (eit < ranges.maxFrameEIT) return gainFirst(kExposureLongerFrame, limits.maxAGC, kUnityGain);

  const std::uint64_t longest = limits.maxFrameEITFlicker;
  if (eit <= ranges.maxHighEIT)
    return {kExposureLongestFrame, longest, std::min<std::uint64_t>(GainFor(eit, longest), limits.maxHighAGC)};
  return {kExposureDigitalGain, longest, limits.maxHighAGC, GainFor(eit, ranges.maxHighEIT)};
}

// An exposure being held still needs its room in the frame, though sifrOn is already 0.
bool HasSecondExposure(const EITUpdateParams& update) { return update.sifrOn != 0 || update.sifrHeld; }

// Cuts an exposure to a limit, and raises its gain to collect the same light.
void CutTo(std::uint64_t limit, std::uint32_t& exposure, std::uint16_t& gain, std::uint64_t gainCap) {
  if (exposure <= limit) return;
  // Half the limit is added to round to nearest. With unity at 256, 1500 ticks cut to 1000 turn a
  // gain of 256 into 384. The gain must be set first, because it is worked out from the time that
  // the next line overwrites.
  gain = Saturate<std::uint16_t>(std::min(Quotient(limit / 2 + std::uint64_t{gain} * exposure, limit), gainCap));
  exposure = static_cast<std::uint32_t>(limit);
}

}  // namespace

// Each bound is the largest time of a region multiplied by its largest gain. Besides the bounds,
// this refreshes minEITwGainCap and maxFrameEITFlicker, which the regions read directly.
int CAEAFE::InitExposureModeRanges(EITModeRanges* ranges) {
  const std::uint64_t period = flicker.flickerPeriod;
  const std::uint64_t oneFrame = RoundToFlicker(limits.maxEITOfOneFrame, period);
  const std::uint32_t integrationGain = std::max(limits.maxGainCapInIntegration, limits.minAG);
  const bool hasGainCap = limits.maxGainCapInIntegration != 0;
  limits.minEITwGainCap = TicksOf(limits.minEITwGainCapInMicroSec);
  limits.maxFrameEITFlicker = RoundToFlicker(limits.maxEITExtFrame, period);
  limits.maxHighEIT = WithGain(limits.maxFrameEITFlicker, limits.maxHighAGC);
  *ranges = {
      .maxShutterEIT =
          WithGain(WithGain(period, limits.minAG), limits.expTimeLimit < period ? limits.expTimeLimitGain : kUnityGain),
      .expLimitEIT = WithGain(limits.expTimeLimit, limits.expTimeLimitGain),
      .gainCapHighEIT = hasGainCap ? WithGain(limits.maxEITExtFrame, integrationGain) : 0,
      .gainCapLowEIT = hasGainCap ? WithGain(limits.maxEITExtFrame, limits.minAG) : 0,
      .maxFlickerEIT = WithGain(WithGain(oneFrame, integrationGain), limits.expTimeLimitGain),
      .maxAGCEIT = WithGain(oneFrame, limits.maxAGC),
      .maxFrameEIT = WithGain(limits.maxFrameEITFlicker, limits.maxAGC),
      .maxHighEIT = limits.maxHighEIT,
  };
  return 0;
}

void CAEAFE::SetParamsToMeetTargetEIT(std::uint64_t eit, EITUpdateParams* update, std::uint32_t frameSize) {
  SetParamsToMeetTargetEITPrimary(eit, update);
  DecideSifr(eit, *update);
  if (HasSecondExposure(*update)) {
    SetSifrParam(update, sifr.sifrRatio);
  } else {
    update->sifrExposure = update->sifrAnalogGain = update->sifrIspGain = 0;
  }
  ComputeFrameSize(update, frameSize, false);
  FlagUpdate(eitUpdate, *update);
}

void CAEAFE::SetParamsToMeetTargetEITPrimary(std::uint64_t eit, EITUpdateParams* update) {
  const bool isManual = split.exposureMode == kExposureManual;
  const Region region = isManual ? ManualRegion(eit, limits, split.manualFrameLimit)
                                 : AutomaticRegion(eit, limits, flicker.flickerPeriod);
  update->exposure = Saturate<std::uint32_t>(region.exposure);
  update->analogGain = Saturate<std::uint16_t>(region.analogGain);
  update->ispGain = Saturate<std::uint16_t>(region.ispGain);

  split.exposureMode = region.mode;
  split.exposureAtFrameMax = isManual || region.mode == kExposureOneFrame;
  split.frameSizeAtMax = isManual ? region.exposure == limits.frameEIT
                                  : region.mode == kExposureLongestFrame || region.mode == kExposureDigitalGain;
  split.gainAtCap = limits.maxHighAGC <= update->analogGain;
}

bool CAEAFE::SameExposures(const EITUpdateParams& a, const EITUpdateParams& b) const {
  const auto same = [this](std::uint32_t x, std::uint32_t y) {
    // Both tests must hold: at 1000 lines, a difference of 2 lines passes the first but is 2 per
    // mille and fails the second. Gains are not compared.
    return AbsoluteDifference(x, y) < limits.Lines(kSameExposureLines) && WithinOnePerMille(x, y);
  };
  return same(a.exposure, b.exposure) && a.sifrOn == b.sifrOn && (!a.sifrOn || same(a.sifrExposure, b.sifrExposure));
}

void CAEAFE::FlagUpdate(const EITUpdateParams& reference, EITUpdateParams& update) {
  const bool keepsTime = SameExposures(update, reference) && !convergence.forceUpdate;
  update.updateFlags = keepsTime ? kAEUpdateRegular & ~kAEUpdateExposure : kAEUpdateRegular;
  split.lastSplit = {update.exposure, update.analogGain, update.ispGain};
}

// The second exposure fades out over half a stop before the EIT at which it no longer fits into the frame. It comes
// back about 10% below that EIT, and is held for one more update when it goes.
void CAEAFE::DecideSifr(std::uint64_t eit, EITUpdateParams& update) const {
  constexpr std::uint32_t kHysteresis = 285, kHalfStop = 362;
  // A valid pending update takes precedence over eitUpdate. Only sifrOn counts here, not sifrHeld,
  // which is why a hold lasts for one update.
  const bool wasOn = (updates.pendingUpdateValid ? updates.pendingUpdate : eitUpdate).sifrOn > 0;
  update.sifrOn = update.sifrHeld = 0;
  update.sifrBlend = 0;
  if (!frame.sifrEnabled) return;

  const std::uint64_t turnOn = WithoutGain(sifr.sifrTurnoffEIT, kHysteresis);
  if (eit < turnOn) {
    // With a turnoff EIT of 1000, turnOn is about 898: the blend is 1 up to about 635, about 0.48
    // at 748 and 0 from 898 on.
    update.sifrBlend = eit <= WithoutGain(turnOn, kHalfStop)
                           ? 1
                           : static_cast<float>(GainFor(turnOn, eit) - kUnityGain) / (kHalfStop - kUnityGain);
  }
  // With that same turnoff EIT of 1000, an EIT of 950 keeps an exposure that is on but does not
  // bring back one that is off.
  update.sifrOn = frame.sifrOn ? eit < sifr.sifrTurnoffEIT : eit <= turnOn;
  update.sifrHeld = !update.sifrOn && wasOn;
}

void CAEAFE::SetSifrParam(EITUpdateParams* update, float ratio) const {
  const std::uint64_t period = flicker.flickerPeriod;
  const std::uint64_t main = WithGain(update->exposure, update->analogGain), second = Scaled(main, ratio);
  std::uint64_t exposure = Scaled(update->exposure, ratio), gain = update->analogGain;
  if (period != 0 && second >= period) {
    const FlickerGrid grid = FlickerGridAt(flicker.flickerFreq);
    const std::uint16_t periods = grid.Periods(exposure);
    // Takes one period more if the light still fills it at unity gain or above. At a ratio of one,
    // a time of 2.4 periods at 1.5x holds 3.6 periods of light, which gives 3 periods at 1.2x.
    exposure = grid.Ticks(periods + 1) > second ? grid.Ticks(periods) : grid.Ticks(periods + 1);
    gain = GainFor(second, exposure);
  } else if (period != 0 && flicker.flickerStatus == kPhotometerFlickers && main >= period / 2) {
    // Under flickering light the second exposure grows towards a whole period, at the cost of its ratio.
    const float share = static_cast<float>(main - period / 2) / static_cast<float>(period - period / 2);
    // With `main` at 0.75 of a period and a ratio of 0.25, the share is 0.5 and the time about
    // 0.47 of a period.
    exposure = main >= period ? period : Saturate<std::uint64_t>(share * main + (1 - share) * second);
    gain = kUnityGain;
  }
  update->sifrExposure = Saturate<std::uint32_t>(exposure);
  update->sifrAnalogGain = Saturate<std::uint16_t>(gain);
  update->sifrIspGain = update->ispGain;
}

std::uint64_t CAEAFE::SifrTurnoffByRegions() const {
  const std::uint64_t room = limits.Lines(DifferenceOrZero(limits.maxVirtFrmHeight, sifr.sifrBlankLines));
  // If even the longest exposure fits beside the blank lines, the full gain range can be used
  // before the second exposure has to go. Otherwise it goes where maxAGC is spent and the main
  // exposure starts to lengthen the frame.
  const bool alwaysFits =
      Quotient(limits.maxEITExtFrame, limits.virtFrmWidth) + sifr.sifrBlankLines <= limits.maxVirtFrmHeight;
  return alwaysFits ? WithGain(room, limits.maxHighAGC)
                    : WithGain(std::max(limits.maxEITOfOneFrame, room), limits.maxAGC);
}

void CAEAFE::ComputeFrameSize(EITUpdateParams* update, std::uint32_t frameSize, bool noFrameLimit) const {
  const bool hasSecond = HasSecondExposure(*update);
  const std::uint64_t readout = std::uint64_t{limits.minVBlankLines} + frame.activeLines;
  const std::uint64_t integration =
      std::uint64_t{limits.expMarginLines} + QuotientNearest(update->exposure, limits.virtFrmWidth);
  update->sifrBlankLines = hasSecond ? sifr.sifrBlankLines : 0;
  // The frame holds the blank lines plus the longer of readout and integration: 500 blank lines
  // with 3000 and 3500 make 4000. A `frameSize` of 0 stands for the nominal height as the lower
  // bound.
  const std::uint64_t lines = std::max<std::uint64_t>(update->sifrBlankLines + std::max(readout, integration),
                                                      frameSize != 0 ? frameSize : limits.virtFrmHeight);
  update->vFrameSize = std::min<std::uint64_t>(lines, noFrameLimit ? kFrameLinesMax : limits.maxVirtFrmHeight);
  if (noFrameLimit) return FitSecondExposure(*update);

  // With the short-exposure table the sensor runs only at its two extreme frame rates.
  if (tables.tableSplitMode() == kTableShortExposure && update->vFrameSize > limits.virtFrmHeight)
    update->vFrameSize = hasSecond ? limits.virtFrmHeight : limits.maxVirtFrmHeight;
  AdjustExposureToBlank(update);
}

void CAEAFE::AdjustExposureToBlank(EITUpdateParams* update) const {
  const bool hasSecond = HasSecondExposure(*update);
  const bool isNominal = hasSecond && tables.tableSplitMode() == kTableShortExposure;
  const std::uint64_t reserved = std::uint64_t{limits.expMarginLines} + (hasSecond ? sifr.sifrBlankLines : 0);
  std::uint64_t limit =
      limits.Lines(DifferenceOrZero(isNominal ? limits.virtFrmHeight : limits.maxVirtFrmHeight, reserved));
  const std::uint64_t period = flicker.flickerPeriod;
  // The limit drops to whole periods only when the rest exceeds 1% of one, so 3.4 periods become 3
  // but 3.005 stay.
  if (hasSecond && period != 0 && limit >= period && limit % period * 100 > period) limit -= limit % period;
  CutTo(limit, update->exposure, update->analogGain, limits.GainCap());
  FitSecondExposure(*update);
}

void CAEAFE::FitSecondExposure(EITUpdateParams& update) const {
  if (!HasSecondExposure(update)) return;
  // The second exposure has to fit into the blank lines less the margin, whatever the main one
  // does. Its gain is bounded only by its 16 bits.
  CutTo(limits.Lines(DifferenceOrZero(sifr.sifrBlankLines, limits.expMarginLines)), update.sifrExposure,
        update.sifrAnalogGain, UINT16_MAX);
}

std::uint64_t CAEAFE::ComputeEIT(const EITUpdateParams* update, std::uint32_t evMinusGain) {
  return WithGain(WithGain(WithGain(update->exposure, update->analogGain), update->ispGain), evMinusGain);
}
