// Takes the limits of the sensor and the host, and the settings of the target, of metering and of stability.

#include <algorithm>

#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace AE;

void CAEAFE::SetGainCap(const std::uint32_t* gain) {
  limits.maxHighAGC = *gain;
  // maxAGCWithoutCap is left alone, so a later, higher cap can give gain back. With 8x uncapped, a
  // cap of 4x gives 4x, and a following cap of 16x gives 8x.
  limits.maxAGC = std::min(limits.maxAGCWithoutCap, *gain);
  FollowNewLimits();
  // Makes FollowSifr work out the turn-off EIT again, which depends on the limits.
  sifr.boundariesChanged = true;
}

void CAEAFE::SetGainCapMin(std::uint64_t, const std::uint32_t* gain) {
  // The minimum may not pass the present maximum gain. Unity is applied last, so it wins even if
  // that maximum were lower.
  limits.minAG = std::max<std::uint32_t>(kUnityGain, std::min(*gain, limits.maxAGC));
  FollowNewLimits();
}

void CAEAFE::SetMaxGainCapInIntegration(const std::uint32_t* gain) {
  // Zero is stored as zero instead of being raised to the minimum gain, which keeps it distinct
  // from a real cap. Other values are raised to at least minAG and unity.
  limits.maxGainCapInIntegration = *gain == 0 ? 0 : std::max<std::uint32_t>({limits.minAG, kUnityGain, *gain});
  FollowNewLimits();
}

void CAEAFE::SetMinEITwGainCapInMicroSec(const std::uint32_t* microseconds) {
  limits.minEITwGainCapInMicroSec = *microseconds;
  FollowNewLimits();
}

void CAEAFE::SetMaxFrameRateGainLimit(const std::uint32_t* gain) {
  // Replaces the uncapped maximum along with the current one, so a cap from SetGainCap no longer
  // holds down maxAGC.
  limits.maxAGC = limits.maxAGCWithoutCap = *gain;
  FollowNewLimits();
}

// Just stores the values. Unlike the setters above, it does not call FollowNewLimits.
void CAEAFE::SetAGCs(std::uint32_t maxAGC, std::uint32_t maxHighAGC) {
  limits.maxAGC = limits.maxAGCWithoutCap = maxAGC;
  limits.maxHighAGC = maxHighAGC;
}

// The second limit is derived from the first, so the order matters. One frame's limit of 30000
// ticks at height 1000 stretches to 120000 at a maximum height of 4000, and a request of 100000
// ticks then cuts that to 100000 while leaving the 30000 alone.
void CAEAFE::LimitIntegration(std::uint64_t ticks) {
  limits.maxEITOfOneFrame = std::min(limits.minEIT + limits.Lines(limits.virtFrmHeight), ticks);
  limits.maxEITExtFrame =
      std::min(Quotient(limits.maxEITOfOneFrame * limits.maxVirtFrmHeight, limits.virtFrmHeight), ticks);
}

void CAEAFE::SetMaxIntegrationTime(const std::uint32_t* microseconds) {
  limits.maxIntegrationTimeUs = *microseconds;
  // The tick limits must be in place before FollowNewLimits acts on them.
  LimitIntegration(TicksOf(*microseconds));
  FollowNewLimits();
  sifr.boundariesChanged = limits.useBoundariesCap = true;
}

// Reports the limit for a stretched frame, which can be shorter than the host asked for. Rounding
// to the nearest keeps ticks just short of a whole microsecond from being reported as one less.
void CAEAFE::GetMaxIntegrationTime(std::uint32_t* microseconds) const {
  *microseconds =
      Saturate<std::uint32_t>(QuotientNearest(limits.maxEITExtFrame * kMicrosecondsPerSecond, limits.eitClock));
}

void CAEAFE::SetVirtualFrameSize(std::uint32_t width, std::uint32_t height, std::uint32_t maxHeight,
                                 std::uint32_t clockHz) {
  // A clock of zero keeps the present one. The clock has to be set first, since it is copied into
  // the configuration below.
  if (clockHz != 0) SetClock(clockHz);
  // The frame size is kept twice, in the limits and in the running configuration's entry. Both
  // must change together, before Configure runs.
  sEITParams& params = eitParams[contextSwitch.csConfig];
  params.lineLength = limits.virtFrmWidth = width;
  params.minFrameSize = limits.virtFrmHeight = height;
  params.maxFrameSize = limits.maxVirtFrmHeight = maxHeight;
  params.clock = limits.eitClock;
  sifr.boundariesChanged = true;
  Configure();
}

void CAEAFE::SetVirtualFrameOffsets(std::uint32_t first, std::uint32_t second) {
  limits.virtFrmOffset1 = first;
  limits.virtFrmOffset2 = second;
  Configure();
}

// Stores the two values without calling Configure, unlike the setters for the frame size and
// offsets.
void CAEAFE::SetSensorBlanking(std::uint32_t marginLines, std::uint32_t blankLines) {
  limits.expMarginLines = marginLines;
  limits.minVBlankLines = blankLines;
}

void CAEAFE::SetFlickerDetectionData(std::uint32_t frequency, std::uint32_t clockHz) {
  // FollowFlicker compares the frequency it derives from each request with this one, and rebuilds
  // the ranges when they differ.
  flicker.flickerFreq = frequency;
  SetClock(clockHz);
}

void CAEAFE::EVMinusMinMaxGet(std::uint16_t& lowerUs, std::uint16_t& upperUs) const {
  lowerUs = evMinus.evMinusLimits.lowerUs;
  upperUs = evMinus.evMinusLimits.upperUs;
}

// The exposure here is the limit within one ordinary frame, in milliseconds, whereas
// GetMaxIntegrationTime gives the limit for a stretched frame.
void CAEAFE::GetControlParam(sAEControlParam* answer) const {
  *answer = {
      .convergenceSpeed = metering.brightnessConvSpeed,
      .stableRange = convergence.stableRangeGoOut,
      .outlierClipCount = metering.outlierClipCnt,
      .maxExposureMilliseconds = Saturate<std::uint32_t>(Quotient(limits.maxEITOfOneFrame * 1000, limits.eitClock)),
      .lineLength = limits.virtFrmWidth,
      .minFrameSize = limits.virtFrmHeight,
      .maxFrameSize = limits.maxVirtFrmHeight,
      .maxGain = limits.maxAGC,
      .maxHighGain = limits.maxHighAGC,
      .flickerFrequency = flicker.flickerFreq,
      .meteringMode = metering.meteringMode,
      .luxScale = options.luxCalcScale,
      .luxShift = options.luxCalcShift,
  };
}

void CAEAFE::SetTargetBrightness(std::uint32_t brightness) {
  // Metering by faces may replace inputTargetBrightness. The normal target keeps the host's value,
  // and SetMeteringMode goes back to it.
  target.inputTargetBrightness = target.normalTargetBrightness = brightness;
}

void CAEAFE::SetExposureBias(std::uint16_t bias, std::uint32_t request, bool relative) {
  // The host's own bias is remembered apart, since SetExposureBiasInternal can change the bias in
  // force without touching it.
  target.hostExposureBias = bias;
  SetExposureBiasInternal(bias, request, relative);
}

void CAEAFE::SetExposureBiasInternal(std::uint16_t bias, std::uint32_t request, bool relative) {
  target.exposureBias = bias;
  if (!relative) target.exposureBiasRef = bias;
  // An absolute bias becomes the new reference, with a step of unity. A relative one leaves the
  // reference and is expressed against it: 512 after a reference of 256 gives twice unity. The
  // floor of 1 avoids a division by zero.
  target.exposureBiasStep = relative ? GainFor(bias, std::max(target.exposureBiasRef, 1u)) : kUnityGain;
  target.expBiasState = request;
  // The new bias must be acted on even if the brightness already lies within the stable band.
  convergence.forceUpdate = true;
}

void CAEAFE::SetStabilityToUnstable(const std::uint32_t* range) {
  // With both ranges equal, IsInBand uses the same band whether exposure is stable or not, because
  // half of the outer range is never the larger.
  convergence.stableRangeGoIn = convergence.stableRangeGoOut = *range;
}

void CAEAFE::GetStability(bool& stable, bool& down, bool& up) const {
  stable = convergence.isStable;
  down = convergence.convergingDown;
  up = convergence.convergingUp;
}

void CAEAFE::SetPreFrame(const std::uint32_t*) { CLogger::Print("%s: TO BE IMPLEMENTED!\n", "SetPreFrame"); }

void CAEAFE::GetPreFrame(std::uint32_t*) { CLogger::Print("%s: TO BE IMPLEMENTED!\n", "GetPreFrame"); }

int CAEAFE::SetTileWeights(std::uint32_t columns, std::uint32_t rows, const std::uint8_t* weights) {
  const TileGrid grid{columns, rows};
  // A grid that is too large is refused before anything is written, so the old weights stay whole.
  if (!grid.Fits()) return kFailed;
  // The host's buffer must hold columns times rows weights, in the order in which ForEach visits
  // the tiles.
  grid.ForEach([&](auto row, auto column) { metering.tileWeights[row][column] = *weights++; });
  // From now on AdjustTileWeightingMatrix leaves the tile weights alone when the crop changes.
  options.customTileWeights = true;
  return 0;
}

void CAEAFE::SetLuxCalcParams(const sLuxCalcParams* params) {
  options.luxCalcScale = params->luxCalcScale;
  options.luxCalcShift = params->luxCalcShift;
}

// Metering by faces chooses the target itself, lower in the dark.
void CAEAFE::SetMeteringMode(MeteringMode mode) {
  if (metering.meteringMode == kMeteringFaces && mode != kMeteringFaces)
    target.inputTargetBrightness = target.normalTargetBrightness;
  metering.meteringMode = mode;
  // The zone result belongs to the mode that was just left and would be stale in the new one.
  metering.sceneAEResult = {};
}

// FrameLumaWeights reads these for each measurement and combines them with the gains of that
// frame, so no further step is needed after a change.
void CAEAFE::SetPseudoYWeight(std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
  metering.pseudoYWeights[0] = red;
  metering.pseudoYWeights[1] = green;
  metering.pseudoYWeights[2] = blue;
}

void CAEAFE::SetPreSceneBrightness(std::uint32_t brightness) {
  // Serves as a starting value. Once Adjust has cleared firstFrame, a running estimate is not
  // overwritten.
  if (convergence.firstFrame) metering.curSceneBrightnessEstimate = brightness;
}
