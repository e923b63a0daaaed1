// Grey world, tap-to-white-balance and manual white balance, and what the driver measures beside its scheme.

#include <algorithm>
#include <cmath>
#include <numeric>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFE.h"

using namespace awb;

namespace {

constexpr float kGreyLevel = 200;

// Keeps a point one bin from the histogram's edges. A coordinate that is no number goes to the first edge.
Point Inside(Point point) {
  const auto limited = [](float value) { return value > 1 ? std::min<float>(value, kSide - 2) : 1; };
  return {limited(point.x), limited(point.y)};
}

// The colour that these gains, the smallest of which is 1, turn into grey.
Rgb GreyUnder(const Rgb& gains) {
  return {kGreyLevel / gains[kRed], kGreyLevel / gains[kGreen], kGreyLevel / gains[kBlue]};
}

Rgb Normalised(Rgb gains) {
  const float least = std::ranges::min(gains);
  for (float& gain : gains) gain /= least;
  return gains;
}

// Red, luma and blue at whole levels.
Rgb WholeLevels(const ChromaPlane& plane, const Rgb& colour) {
  const auto whole = [](float level) -> float { return Rounded<std::uint8_t>(level); };
  return {whole(colour[kRed]), whole(plane.Luma(colour)), whole(colour[kBlue])};
}

}  // namespace

void CAWBAFE::WhitePointSet(Point white) {
  target_ = white_ = white;
  cct_ = CctAt(white);
}

void CAWBAFE::ProcessScheme2dHist(std::uint16_t lux, std::uint16_t gain) {
  stable_ = ComputeAWBGains(lux, gain);
  std::ranges::copy(gains_, appliedGains_.begin());
}

void CAWBAFE::ProcessSchemeGrayworld() {
  ComputeAWBGainsGrayworld();
  stable_ = true;
}

void CAWBAFE::ProcessSchemeTapToWB() {
  if (StartingUp())
    ProcessSchemeGrayworld();
  else
    stable_ = ComputeNeutralTargetAWB();
}

void CAWBAFE::ProcessSchemeManualWB() {
  if (manual_.source == Manual::kCct) return ComputeAWBGainsfromCCT();
  if (manual_.source == Manual::kGains) {
    appliedGains_ = manual_.gains;
  } else if (suspended_) {  // This frame's gains hold, whichever camera leads in the meantime.
    manual_.source = Manual::kGains;
    manual_.gains = appliedGains_;
  }
  ApplyManualWBGains();
}

// Takes the mean of all tiles for grey.
void CAWBAFE::ComputeAWBGainsGrayworld() {
  constexpr Rgb kDefaultGrey = {107.63369f, 200, 89.20832f};
  Rgb sum = {};
  float count = 0;
  for (const _TILE_Stat_Elem& tile : statistics_.tiles) {
    const Rgb mean = MeanOf(tile, kMainFilter);
    const float green = plane_.Green(mean);
    if (!(green > 0 && green <= kFullScale)) continue;
    sum = {sum[kRed] + mean[kRed], sum[kGreen] + green, sum[kBlue] + mean[kBlue]};
    ++count;
  }
  if (count == 0) {
    sum = kDefaultGrey;
    count = 1;
  }
  relativeGains_ = {sum[kGreen] / std::max(sum[kRed], 1.0f), sum[kGreen] / std::max(sum[kBlue], 1.0f)};
  gains_ = relativeGains_.Fixed(kUnity);
  for (float& level : sum) level = std::min(level / count, kFullScale);
  WhitePointSet(Inside(GetBinIndices(WholeLevels(plane_, sum), AWB_STAT_LUMA)));
}

Rgb CAWBAFE::GetMeanColour() const {
  Rgb mean = {};
  for (const _TILE_Stat_Elem& tile : statistics_.tiles) {
    const Rgb colour = MeanOf(tile, kAllPixels);
    for (std::size_t i = 0; i < mean.size(); ++i) mean[i] += colour[i] / static_cast<float>(statistics_.tiles.size());
  }
  return mean;
}

// The grey-world gains of the central tiles, without the module's calibration. As that depends on the colour
// temperature, a first pass estimates the temperature.
void CAWBAFE::ComputeAWBGainsGrayworld(std::uint32_t windowX, std::uint32_t windowY) {
  const auto centred = [](std::uint32_t tiles, std::uint32_t share) {
    const std::uint32_t count = std::min(tiles, std::max(tiles * share >> 8, 2u));
    return std::pair{(tiles - count) / 2, (tiles - count) / 2 + count};
  };
  const auto [left, right] = centred(statistics_.columns, windowX);
  const auto [top, bottom] = centred(statistics_.rows, windowY);
  Rgb sum = {};
  for (std::uint32_t row = top; row < bottom; ++row) {
    for (std::uint32_t column = left; column < right; ++column) {
      const Rgb mean = MeanOf(statistics_.tiles[row * statistics_.columns + column], kAllPixels);
      if (mean[kGreen] > kFullScale) continue;
      for (const Colour each : {kRed, kGreen, kBlue}) sum[each] += mean[each];
    }
  }
  for (float& level : sum) level = std::max(level, 1.0f);

  const auto gainsAt = [&](std::uint32_t cct) {
    const CalibrationGains calibration = GetNewCSensorCalGains(cct, calibration_);
    return Normalised({sum[kGreen] / sum[kRed] / calibration.red * kCalibrationOne, 1,
                       sum[kGreen] / sum[kBlue] / calibration.blue * kCalibrationOne});
  };
  const Rgb gains = gainsAt(CctAt(Inside(GetBinIndices(GreyUnder(gainsAt(cct_)), AWB_STAT_LINEAR))));
  std::ranges::transform(gains, greyWorldGains_.begin(), [](float gain) { return FixedGain(gain, kUnity); });
}

// Moves the white point, in whole bins, a quarter of the way to the colour of the window that the user tapped.
bool CAWBAFE::ComputeNeutralTargetAWB() {
  constexpr std::int64_t kStrength = 64, kFullStrength = 255;
  if (!statistics_.windows) return false;
  const _AEAWB_Stat_Elem& window = statistics_.windows[FrameStatistics::kTapWindow];
  const sFEStatsSize size = statistics_.tapWindowSize;
  if (window.N[kAllPixels] < std::uint32_t{size.width} * size.height >> 6) return false;
  const Rgb colour = WholeLevels(plane_, MeanOf(window, kAllPixels));
  if (colour[kGreen] < 1) return false;

  const Point tapped = GetBinIndices(colour, AWB_STAT_LUMA);
  const auto approach = [](float from, float to) -> float {
    return (kStrength * Saturate<std::int32_t>(to) + (kFullStrength - kStrength) * Saturate<std::int32_t>(from)) /
           kFullStrength;
  };
  WhitePointSet({approach(white_.x, tapped.x), approach(white_.y, tapped.y)});
  ComputeChannelGainsfromHistWP();
  return true;
}

void CAWBAFE::ApplyManualWBGains() {
  for (std::uint16_t& gain : appliedGains_) gain = std::max<std::uint16_t>(gain, kUnity);
  Rgb gains;
  std::ranges::copy(appliedGains_, gains.begin());
  gains = Normalised(gains);
  WhitePointSet(Inside(GetBinIndices(GreyUnder(gains), AWB_STAT_LINEAR)));
  relativeGains_ = {gains[kRed], gains[kBlue]};
  std::ranges::transform(gains, gains_.begin(), [](float gain) { return FixedGain(gain); });
}

void CAWBAFE::ComputeAWBGainsfromCCT() {
  cct_ = Clamp(manual_.cct, kCctMin, kCctMax);
  target_ =
      white_ = {GetColorRatioXFromCCT(cct_, tuning_.Illuminants()), GetColorRatioYFromCCT(cct_, tuning_.Illuminants())};
  ComputeChannelGainsfromHistWP();
}

void CAWBAFE::ProcessRawHistogram() {
  constexpr std::uint64_t kLevels = 256;
  rawMeans_ = {};
  if (!statistics_.rawHistograms) return;
  for (std::size_t channel = 0; channel < rawMeans_.size(); ++channel) {
    const std::uint32_t* counts = statistics_.rawHistograms + channel * kLevels;
    std::uint64_t pixels = 0, moment = 0;
    for (std::uint64_t level = 0; level < kLevels; ++level) {
      pixels += counts[level];
      moment += level * counts[level];
    }
    rawMeans_[channel] = Quotient(moment << 8, pixels);
  }
}

// Exposure does not measure a flash frame, so its light levels come from the tiles, by exposure's own method: the
// quartiles, and the mean without the brightest tiles. A frame without tiles keeps the last levels.
void CAWBAFE::EstimateCurrentSceneLuxLevel(const sMetaData& meta) {
  const std::size_t count = std::min<std::size_t>(statistics_.tiles.size(), kLuxTilesMax);
  if (count == 0) return;
  const sAEMetaData& ae = meta.ae;
  const auto weight = [&](std::uint64_t calibration, Colour colour) {
    const std::uint64_t gain = ((meta.shadingGain * calibration >> 13) * ae.rangeGain >> 8) * ae.evMinusGain >> 8;
    return gain * ae.pseudoYWeights[colour] >> 14;
  };
  const std::uint64_t red = weight(meta.awb.calGainR, kRed), green = weight(kCalibrationOne, kGreen),
                      blue = weight(meta.awb.calGainB, kBlue);
  const std::span levels(tileLevels_.data(), count);
  std::ranges::transform(statistics_.tiles.first(count), levels.begin(), [&](const _TILE_Stat_Elem& tile) {
    const std::uint64_t sum = tile.R[kAllPixels] * red + tile.G[kAllPixels] * green + tile.B[kAllPixels] * blue;
    return Saturate<std::uint32_t>(Quotient(sum >> 10, tile.N[kAllPixels]));
  });
  std::ranges::sort(levels);

  const std::size_t darker = count - std::min<std::size_t>({statistics_.columns, statistics_.rows, count - 1});
  const std::uint64_t mean = std::accumulate(levels.begin(), levels.begin() + darker, std::uint64_t{0}) / darker;
  const auto lux = [&](std::uint64_t level) {
    constexpr std::uint64_t kLuxDivisor = 100000;
    const std::uint64_t scaled = ShiftLeft(level, ae.luxCalcShift) * ae.luxCalcScale;
    return Saturate<std::uint16_t>(Quotient(scaled * sensorClock_, ae.currentEIT * kLuxDivisor) * ae.binningFactor >>
                                   8);
  };
  lux_ = {lux(mean), lux(levels[(count - 1) / 4]), lux(levels[(count - 1) * 75 / 100])};
}

// The gains for skin lie up to half-way to the faces' own white point. They fade in and out within a third of a second.
void CAWBAFE::calculateSkinOnlyWBGain(std::uint16_t lux) {
  const RelativeGains scene = plane_.GainsAt(white_);
  RelativeGains skin = scene;
  if (Steady()) {
    float step = 3.0f * 256 / std::max<int>(frameRate_, 1);
    if (faces_.status == fdAWBMetaData::kModified) {
      faces_.smoothedWhite = ComputeProjection(lux, faces_.smoothedWhite, tuning_.polygons).point;
      const float distance = (faces_.smoothedWhite.x - white_.x) / 20;
      skin = plane_.GainsAt(Mix(white_, faces_.smoothedWhite, std::max(0.0f, 0.5f - distance * distance)));
    } else {
      skin = {FixedToFloat<12>(skinGains_[kRed]), FixedToFloat<12>(skinGains_[kBlue])};
      step = -step;
    }
    skinWeight_ = Clamp(skinWeight_ + step, 0, 1);
  }
  skinGains_ = RelativeGains{Mix(scene.red, skin.red, skinWeight_), Mix(scene.blue, skin.blue, skinWeight_)}.Fixed();
}
