// Measures how bright a frame is, by tiles, zones, windows or faces, and estimates the light in lux.

#include <algorithm>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace AE;

namespace {

constexpr char kLogSource[] = "drivers/Algorithm/3A/CAEAFE";

// This is the ceiling of EstimateLuxLevel and also the largest value that 16 bits hold.
// EstimateFlashByTiles relies on that when it narrows a mean lux to 16 bits.
constexpr float kLuxMax = 65535;
constexpr float kLuxDivisor = 100'000;
constexpr float kZoomMax = 4;

// All channels share these; their filter runs them one after another.
constinit CentreWeights centreWeights = {};

void CopyCentreWeights(TileMatrix& to) {
  for (std::uint32_t row = 0; row < kWeightGridSize; ++row) std::ranges::copy(centreWeights[row], to[row]);
}

// The shift is a power of two that extends the scale's range, and it is made in 64 bits.
// EstimateLuxLevel multiplies by this factor and AssumeForcedLux divides by it, so both must take
// it from here.
float LuxScale(const Options& options) {
  return static_cast<float>(ShiftLeft<std::uint64_t>(1, options.luxCalcShift)) *
         static_cast<float>(options.luxCalcScale);
}

}  // namespace

// The last estimate has to move to prevSceneBrightnessEstimate first, because the filter in the
// overload below reads it as its history. The result is at least 1, so a black frame does not hand
// a zero to the gain calculation in Plan.
void CAEAFE::EstimateCurrentBrightness() {
  if (metering.forcedLux != 0) return AssumeForcedLux();
  metering.prevSceneBrightnessEstimate = metering.curSceneBrightnessEstimate;
  metering.curSceneBrightnessEstimate = std::max(EstimateCurrentBrightness(frame.curTiles), 1u);
}

// Turns EstimateLuxLevel round, with binning taken as unity, to find the brightness that the
// forced lux would give at the current EIT. Present and previous values are set alike, so the
// filters have no old scene to blend in once the forcing ends. The tiles are not measured.
void CAEAFE::AssumeForcedLux() {
  const float light = static_cast<float>(currentEIT()) * kLuxDivisor * static_cast<float>(metering.forcedLux);
  const float brightness = Quotient(Quotient(light, static_cast<float>(limits.eitClock)), LuxScale(options));
  metering.luxMean = metering.luxP25 = metering.luxP75 = metering.forcedLux;
  metering.avgBrightness = metering.prevAvgBrightness = {brightness, brightness, brightness};
  metering.prevSceneBrightnessEstimate = metering.curSceneBrightnessEstimate = metering.weightedBrightness =
      Saturate<std::uint32_t>(brightness);
}

std::uint32_t CAEAFE::EstimateCurrentBrightness(const _TILE_Stat_Elem* tiles) {
  // A frame without tiles says nothing about the scene, and counts as being on target so that the exposure stays.
  const bool hasTiles = tiles && metering.grid.numTiles() != 0;
  // MeterWindows writes weightedBrightness itself when it succeeds. The metadata must be tested
  // before it, because its luma weights are read from there.
  const bool byWindows = frame.curMetaData && metering.meteringMode == kMeteringWindows && MeterWindows();
  if (!frame.curMetaData || (!hasTiles && !byWindows)) return BiasedTarget();
  // Tiles are measured in window mode too, so that the lux, the tile extremes and the tile history
  // stay current.
  if (hasTiles) {
    MeasureTiles(tiles);
    MeasureLux();
  }

  // On a first frame there is no history worth blending in, and one-step convergence wants the
  // plain measurement, so both leave out the filter at the end.
  const bool atOnce = convergence.firstFrame || convergence.oneStepConvergence;
  switch (metering.meteringMode) {
    case kMeteringScene:
      // This call fills sceneZoneWeights from the tiles just measured, so it has to come before
      // the sum that uses them.
      SceneAE();
      metering.weightedBrightness = ComputedWeightedSum(metering.tileBrightness, metering.sceneZoneWeights);
      break;
    case kMeteringFaces:
      target.inputTargetBrightness = fdAE(atOnce, &metering.weightedBrightness, target.inputTargetBrightness);
      break;
    default:
      // Window mode without a usable window ends up here as well and is metered by the ordinary
      // tile weights.
      if (!byWindows) metering.weightedBrightness = ComputedWeightedSum(metering.tileBrightness, metering.tileWeights);
  }
  if (atOnce) return metering.weightedBrightness;
  return IIRFilterBrightness(metering.weightedBrightness, metering.prevSceneBrightnessEstimate,
                             metering.brightnessConvSpeed);
}

// The statistics are gathered before the gains for range, colour calibration and EV-minus, so these are applied here.
LumaWeights CAEAFE::FrameLumaWeights() const {
  const sMetaData& meta = *frame.curMetaData;
  const auto weight = [&](std::uint64_t calibration, std::uint16_t share) {
    // Calibration has 14 fraction bits, and the shift takes them out after the multiplication so
    // that little precision is lost. With unity calibration and both gains at unity, a share of
    // 512 gives 16384 * 512 >> 14 = 512.
    return WithGain(WithGain(calibration, meta.ae.rangeGain), meta.ae.evMinusGain) * share >> 14;
  };
  // Green has no calibration gain of its own here; red and blue are set relative to it.
  constexpr std::uint32_t kUnityCalibration = 1 << 14;
  return {weight(meta.awb.calGainR, metering.pseudoYWeights[0]), weight(kUnityCalibration, metering.pseudoYWeights[1]),
          weight(meta.awb.calGainB, metering.pseudoYWeights[2]), meta.shadingGain};
}

// The pointer advances once per visited tile, so the buffer must hold the tiles without gaps in
// the order in which ForEach goes through the grid. The metadata must be present.
void CAEAFE::MeasureTiles(const _TILE_Stat_Elem* tiles) {
  const LumaWeights luma = FrameLumaWeights();
  metering.minTileBrightness = UINT32_MAX;
  metering.maxTileBrightness = metering.maxTileChange = 0;
  metering.grid.ForEach([&](auto row, auto column) {
    const std::uint32_t value = luma.Brightness(*tiles++);
    std::uint32_t& previous = metering.prevTileBrightness[row][column];
    // The change has to be taken before the line below overwrites the previous value with the new
    // one.
    metering.maxTileChange = std::max(metering.maxTileChange, AbsoluteDifference(value, previous));
    metering.minTileBrightness = std::min(metering.minTileBrightness, value);
    metering.maxTileBrightness = std::max(metering.maxTileBrightness, value);
    metering.tileBrightness[row][column] = previous = value;
  });
}

// Needs the tiles of this frame, and the binning factor and EIT with which it was exposed. Process
// sets the binning factor before it starts the estimate.
void CAEAFE::MeasureLux() {
  Averages& now = metering.avgBrightness;
  Averages& before = metering.prevAvgBrightness;
  CalculateAverageBrightness(now.mean, now.p25, now.p75);
  // With the history equal to the new averages, the blend below returns them unchanged.
  if (convergence.firstFrame) before = now;
  if (!convergence.oneStepConvergence) {
    const float speed = metering.brightnessConvSpeed;
    // A speed of 255 takes the new value alone and 0 keeps the old one. With speed 51, a new mean
    // of 200 after 100 becomes (200 * 51 + 100 * 204) / 255 = 120.
    for (const auto part : {&Averages::mean, &Averages::p25, &Averages::p75})
      now.*part = (now.*part * speed + before.*part * (255 - speed)) / 255;
  }
  // The filtered value is stored, not the raw one, so older frames fade out gradually.
  before = now;

  const auto lux = [this](float brightness) {
    return Saturate<std::uint32_t>(EstimateLuxLevel(brightness, contextSwitch.binningFactor, currentEIT()));
  };
  metering.luxMean = lux(now.mean);
  metering.luxP25 = lux(now.p25);
  metering.luxP75 = lux(now.p75);
}

// Returns false if the host has set no window. The tiles then tell the brightness, or exposure would follow an old one.
bool CAEAFE::MeterWindows() {
  if (!frame.windows) return false;
  const LumaWeights luma = FrameLumaWeights();
  std::uint32_t sum = 0, count = 0;
  for (std::uint32_t i = kFEStatsFirstMeteringWindow; i < kFEStatsAEAWBWindows; ++i) {
    // A window of size zero is unset and must not pull the average down. Set windows count alike,
    // however large they are.
    if (frame.curStats->aeWindowSize[i].Word() == 0) continue;
    sum += luma.Brightness(frame.windows[i]);
    ++count;
  }
  if (count != 0) metering.weightedBrightness = sum / count;
  return count != 0;
}

void CAEAFE::CalculateAverageBrightness(float& mean, float& p25, float& p75) const {
  const Averages averages = AveragesOf(metering.grid, metering.tileBrightness);
  mean = averages.mean;
  p25 = averages.p25;
  p75 = averages.p75;
}

void CAEAFE::RankWindows(const TileMatrix& values, TileMatrix& ranks) const { RankTiles(metering.grid, values, ranks); }

// Returns a weighted average, despite the name. If clipping is on, the tiles that rank last are
// left out: with 64 tiles and a clip count of 4, a tile of rank 60 or higher is skipped. The ranks
// go into metering.tileRank, which a later call overwrites.
std::uint32_t CAEAFE::ComputedWeightedSum(const TileMatrix& values, const TileMatrix& weights) {
  const bool clips = metering.outlierClipCnt != 0;
  if (clips) RankWindows(values, metering.tileRank);
  const std::uint64_t kept = DifferenceOrZero(metering.grid.numTiles(), metering.outlierClipCnt);
  // Brightness times weight can exceed 32 bits, so the products and sums are kept in 64.
  std::uint64_t weightedSum = 0, weightSum = 0, plainSum = 0;
  metering.grid.ForEach([&](auto row, auto column) {
    if (clips && metering.tileRank[row][column] >= kept) return;
    weightedSum += std::uint64_t{values[row][column]} * weights[row][column];
    weightSum += weights[row][column];
    plainSum += values[row][column];
  });
  if (weightSum != 0) return weightedSum / weightSum;
  if (kept == 0 && LogsErrors()) FFW_ERROR("%s: The sum of weights is 0.", Name());
  // Reached when the kept tiles all weigh nothing. Their plain average then stands in, which still
  // follows the scene.
  return Quotient(plainSum, kept);
}

// Restores the weights for an uncropped frame, and replaces tile weights from the host too.
void CAEAFE::ResetCentreWeights() {
  MakeCentreWeights(1, 1, centreWeights);
  CopyCentreWeights(metering.tileWeights);
}

void CAEAFE::AdjustTileWeightingMatrix(std::uint16_t statsHeight, std::uint16_t statsWidth, std::uint16_t cropHeight,
                                       std::uint16_t cropWidth) {
  // The zoom is the ratio of the whole to the crop, taken separately for height and width. A crop
  // of 500 out of 1000 gives 2, and one of 100 out of 1000 is held at 4.
  const auto zoom = [](float whole, float part) { return Clamp(Quotient(whole, part), 1, kZoomMax); };
  MakeCentreWeights(zoom(statsHeight, cropHeight), zoom(statsWidth, cropWidth), centreWeights);
  // Weights from the host survive a new crop. The shared centre weights are renewed all the same,
  // because EstimateBrightnessForCS uses those.
  if (!options.customTileWeights) CopyCentreWeights(metering.tileWeights);
}

std::uint32_t CAEAFE::SceneAE() {
  metering.sceneAEResult =
      WeightZones(metering.grid, metering.tileBrightness, metering.sceneMeteringParams, metering.sceneZoneWeights);
  return metering.sceneAEResult.brightZones;
}

void CAEAFE::SetSceneDynamicMeteringParams(const sCAESceneDynamicMeteringParams* params) {
  metering.sceneMeteringParams = *params;
}

void CAEAFE::EstimateBrightnessForCS(std::uint64_t eit) {
  const sEITParams& now = eitParams[contextSwitch.csConfig];
  const sEITParams& lowLight = eitParams[CONTEXT_LOW_LIGHT];
  // Brightness is carried over from the given EIT to maxHighEIT, then corrected for how the
  // running configuration differs from the low-light one in binning and highest gain. If
  // maxHighEIT is twice the EIT and the other ratios are 1, the predicted brightness doubles.
  const auto factor =
      static_cast<std::uint32_t>(GainFor(limits.maxHighEIT, eit) * Quotient(now.binning, lowLight.binning) *
                                 Quotient(lowLight.maxHighGain, now.maxHighGain));
  const bool byWindows = metering.meteringMode == kMeteringWindows && metering.floatingWindowEnabled;
  contextSwitch.csBrightness = byWindows
                                   ? WithGain(metering.weightedBrightness, factor)
                                   : PredictBrightness(metering.grid, metering.tileBrightness, centreWeights, factor);
}

// Lux rises with brightness and falls with the EIT that was needed to reach it. At unity binning,
// a brightness of 50, a LuxScale of 1000 and an EIT of a tenth of eitClock give 50000 / (0.1 *
// 100000) = 5 lux.
float CAEAFE::EstimateLuxLevel(float brightness, std::uint16_t binning, std::uint64_t eit) const {
  const float light = static_cast<float>(limits.eitClock) * std::trunc(brightness * LuxScale(options));
  return std::min(kLuxMax,
                  Quotient(static_cast<float>(binning) / kUnityGain * light, static_cast<float>(eit) * kLuxDivisor));
}

// The two shares add up to 255, so the result lies between sample and previous. The division
// rounds down: with speed 51, a sample of 101 after 100 stays at 100.
std::uint32_t CAEAFE::IIRFilterBrightness(std::uint32_t sample, std::uint32_t previous, std::uint8_t speed) {
  return (std::uint64_t{sample} * speed + std::uint64_t{previous} * (255u - speed)) / 255;
}

void CAEAFE::CalculateFlashLTMAdjustment() {
  flash.flashLTMRatio = 1;
  if (!flash.slowSync.use) return;
  // The floor of 1 keeps a black frame from dividing by zero. An expected brightness of 300
  // against a measured 200 gives a ratio of 1.5.
  const std::uint32_t brightness = std::max(ComputedWeightedSum(metering.tileBrightness, flash.flashTileWeights), 1u);
  flash.flashLTMRatio = slowSync.report.ssExpectedBrightness / static_cast<float>(brightness);
}
