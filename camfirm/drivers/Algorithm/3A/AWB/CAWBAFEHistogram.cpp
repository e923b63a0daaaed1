// The chroma histogram of the white-balance driver: how it is built, filtered over time and trimmed.

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/AWB/CAWBAFE.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace awb;

namespace {

constexpr int kHardwareSide = 64;
constexpr int kHardwareMargin = (kHardwareSide - kSide) / 2;
constexpr float kReferenceLuma = 138;  // A tile of this level counts once for each of its pixels.
constexpr int kBrightestTrimNode = 3;

// Spreads a mass over the four bins that a unit square round the point touches. The column and row are the rounded
// point.
void Splat(Histogram& histogram, Point point, int column, int row, float mass) {
  const auto shares = [](float position, int edge) {
    return std::array{edge - std::max(position - 0.5f, 0.0f), std::min<float>(position + 0.5f, kSide) - edge};
  };
  const auto across = shares(point.x, column), down = shares(point.y, row);
  for (int dy = 0; dy < 2; ++dy) {
    for (int dx = 0; dx < 2; ++dx) {
      const float share = across[dx] * down[dy];
      if (share > 0) histogram[(row - 1 + dy) * kSide + column - 1 + dx] += Rounded<std::uint32_t>(mass * share);
    }
  }
}

float MeanColumn(const Histogram& histogram, const WeightMap& map, float fallback) {
  Centroid centroid;
  ForEachBin([&](int i, int column, int row) { centroid.Add(std::uint64_t{histogram[i]} * map[i], column, row); });
  return centroid.mass != 0 ? centroid.Get().x : fallback;
}

std::uint32_t Scaled(std::uint64_t weightedSum) { return Saturate<std::uint32_t>(FixedRound<8>(weightedSum)); }

// Clears what lies left and right of the polygon: only colours of another tint are trimmed.
void SidesClear(Histogram& histogram, const Polygon& polygon) {
  constexpr int kHalfBin = 128;
  const auto bin = [](int coordinate) { return std::min((coordinate - kHalfBin) >> 8, kSide - 1); };
  const int leftEnd = std::max(bin(polygon[kTopLeft].x) + 1, 0);
  const int rightStart = std::max(bin(std::min(polygon[kTopRight].x, polygon[kRight].x)), 0);
  for (int row = std::max(bin(polygon[kBottom].y), 0); row < kSide; ++row) {
    std::uint32_t* const bins = &histogram[row * kSide];
    if (row <= bin(polygon[kTopLeft].y)) std::fill(bins, bins + leftEnd, 0);
    if (row <= bin(polygon[kTopRight].y)) std::fill(bins + rightStart, bins + kSide, 0);
  }
}

// Replaces each row by a weighted sum of the rows below it, and then blurs it sideways.
void Spread(Histogram& histogram, const Tuning& tuning) {
  constexpr int kReach = 6;
  const std::uint32_t left = tuning.trimFilterH[0], centre = tuning.trimFilterH[1], right = tuning.trimFilterH[2];
  for (int row = kSide - 1; row >= 0; --row) {
    std::array<std::uint64_t, kSide> sums = {};
    for (int k = 1; k <= std::min(kReach, row); ++k) {
      const std::uint32_t weight = tuning.trimFilterV[kReach + k];
      const std::uint32_t* const below = &histogram[(row - k) * kSide];
      for (int column = 0; column < kSide; ++column) sums[column] += std::uint64_t{weight} * below[column];
    }
    std::array<std::uint32_t, kSide + 2> padded = {};
    for (int column = 0; column < kSide; ++column) padded[column + 1] = Scaled(sums[column]);
    for (int column = 0; column < kSide; ++column)
      histogram[row * kSide + column] =
          Scaled(std::uint64_t{left} * padded[column] + std::uint64_t{centre} * padded[column + 1] +
                 std::uint64_t{right} * padded[column + 2]);
  }
}

}  // namespace

Point CAWBAFE::GetBinIndices(const Rgb& colour, eAWBStatState state) const {
  if (state == AWB_STAT_GAINS && std::ranges::count(colour, 0) != 0 && LogsErrors()) {
    CLogger::Log("CAWBAFETq9::calculateC1C2FromWBGain: input WBGain = %f %f %f \n", colour[kRed], colour[kGreen],
                 colour[kBlue]);
  }
  return plane_.Locate(colour, state);
}

// In low light, the more tiles the dark filter finds nearly black in red or blue, the more that filter counts.
float CAWBAFE::ComputePixelFilterBlendingFactor() const {
  const auto [gainThreshold, level] = tuning_.pixelFilterMix;
  if (digitalGain_ < gainThreshold) return 1;
  std::uint32_t darkRed = 0, darkBlue = 0;
  for (const _TILE_Stat_Elem& tile : statistics_.tiles) {
    const Rgb mean = MeanOf(tile, kDarkFilter);
    darkRed += mean[kRed] < level >> 8;
    darkBlue += mean[kBlue] < level >> 8;
  }
  const float dark = Quotient<float>(std::max(darkRed, darkBlue), statistics_.tiles.size());
  return 1 - Clamp((dark - 0.1f) * 1.25f, 0, 1);
}

std::uint32_t CAWBAFE::ComputeChromaHistfromTile() { return TilesAdd(0); }

// Each tile of a usable level adds its mean colour, weighted by its light. `bias` is added to the main filter's means.
std::uint32_t CAWBAFE::TilesAdd(float bias) {
  const int thresholdUnit = tuning_.tileLumaRange[1] > 256 ? 256 : 1;
  const int darkest = tuning_.tileLumaRange[0] / thresholdUnit, brightest = tuning_.tileLumaRange[1] / thresholdUnit;
  std::uint32_t plausiblePixels = 0;
  for (std::uint32_t index = 0; index < statistics_.tiles.size(); ++index) {
    const _TILE_Stat_Elem& tile = statistics_.tiles[index];
    std::uint32_t pixels = tile.N[kMainFilter];
    Rgb colour = MeanOf(tile, kMainFilter);
    for (float& mean : colour) mean += pixels != 0 ? bias : 0;

    if (const float blend = pixelFilterBlend_; blend < 1) {
      const Rgb dark = MeanOf(tile, kDarkFilter);
      const std::uint32_t darkPixels = tile.N[kDarkFilter];
      if (colour[kBlue] > dark[kBlue] || 0.1f * darkPixels > pixels) {
        for (const Colour each : {kRed, kGreen, kBlue}) colour[each] = Mix(dark[each], colour[each], blend);
        pixels = Saturate<std::uint32_t>(((blend + 1) * pixels + (1 - blend) * darkPixels) / 2);
      }
    }
    if (std::ranges::max(colour) > kFullScale + bias && LogsErrors()) {
      CLogger::Log("CAWBAFE::ComputeChromaHistfromTile Tile ID: x=%d y=%d \n", index % statistics_.columns,
                   index / statistics_.columns);
      FilterSumsLog(tile);
    }

    const float level = TableLog(colour[kGreen]), mass = colour[kGreen] * pixels / kReferenceLuma;
    if (level < darkest || level > brightest || !(mass > 0)) continue;
    const Point point = GetBinIndices({TableLog(colour[kRed]), level, TableLog(colour[kBlue])}, AWB_STAT_LOGARITHMS);
    if (!(point.x >= 0 && point.x <= kSide - 1 && point.y >= 0 && point.y <= kSide - 1)) continue;
    const int column = Rounded(point.x), row = Rounded(point.y);
    Splat(current_, point, column, row, mass);
    if (activeMap_[row * kSide + column] != 0) plausiblePixels += pixels / 2;
  }
  return plausiblePixels;
}

void CAWBAFE::ComputeSkinColor_fdProbApproach(Histogram& histogram) {
  CAWBAFEFDAssist::GetfdWindowRGB(faces_, statistics_);
  CAWBAFEFDAssist::GetfdTileRGB_fdProbApproach(faces_, statistics_.tiles);
  CAWBAFEFDAssist::UpdateFDTileProbTable(faces_, statistics_);
  std::uint16_t kept = 0;
  for (const Rgb& colour : std::span(faces_.colours).first(faces_.count)) {
    const Point point = GetBinIndices(colour, AWB_STAT_LUMA);
    if (point.x > 0 && point.x < kSide && point.y > 0 && point.y < kSide) faces_.points[kept++] = point;
  }
  faces_.count = kept;
  faceAssist_.ModifyColorHistogramFD_fdProbApproach(faces_, tuning_.skinToWhite, histogram, flashChanged_);
}

bool CAWBAFE::HistogramBuild() {
  current_ = {};
  if (const std::uint32_t* measured = statistics_.colourHistogram)
    ForEachBin([&](int i, int column, int row) {
      current_[i] = measured[(row + kHardwareMargin) * kHardwareSide + column + kHardwareMargin];
    });
  if (useTileHistogram_) ComputeChromaHistfromTile();
  tuning_.faces ? ComputeSkinColor_fdProbApproach(current_) : faces_.SkinForget(fdAWBMetaData::kNotRun);
  if (!Steady()) filtered_ = current_;
  return Steady();
}

// The filter is longer at high frame rates, and from eight times analogue gain on.
std::uint32_t CAWBAFE::TemporalLength(std::uint16_t gain) const {
  constexpr std::uint16_t kHighGain = 8 << 8;
  const float stretch = std::max(1.0f, std::sqrt(FixedToFloat<8>(frameRate_) / 30));
  return static_cast<std::uint32_t>((gain < kHighGain ? 20 : 40) * stretch);
}

void CAWBAFE::ComputeAWBChromaHistogram(std::uint16_t lux, std::uint16_t gain) {
  if (!HistogramBuild()) return;
  std::uint64_t length = TemporalLength(gain);
  if (tuning_.photometer) {
    // A jump of the light level shortens the filter.
    static constexpr sTuningCurvePoint kLengthByLuxRatio = {3, {2, 5, 10}, {256, 128, 0}};
    const std::uint32_t now = std::max<int>(lux, 1), before = std::max<int>(previousLux_, 1);
    const std::uint32_t ratio = std::max(now, before) / std::min(now, before);
    if (ratio < 2 && flicker_.state == Flicker::kArtificial) return FlickerFilter();
    length = Mix(kNewFrameWeight, length, calculateWeightFromTuningTable(kLengthByLuxRatio, ratio));
  }
  for (int i = 0; i < kBins; ++i)
    filtered_[i] =
        (length / 2 + kNewFrameWeight * std::uint64_t{current_[i]} + (length - kNewFrameWeight) * filtered_[i]) /
        length;
}

// Under steady artificial light the histogram remembers its peaks: bins rise at once and decay slowly. They decay
// faster when the scene gets warmer, and rise less when it gets colder.
void CAWBAFE::FlickerFilter() {
  static constexpr sTuningCurvePoint kKeepByWarming = {3, {1, 4, 10}, {256, 224, 192}};
  static constexpr sTuningCurvePoint kRiseByCooling = {3, {0, 2, 4}, {256, 224, 192}};
  const auto weight = [](const sTuningCurvePoint& curve, float bins) {
    return static_cast<std::uint64_t>(256 * calculateWeightFromTuningTable(curve, Saturate<std::uint32_t>(bins)));
  };
  const float before = MeanColumn(filtered_, activeMap_, white_.x), now = MeanColumn(current_, activeMap_, before);
  const bool warming = before <= now;
  const std::uint64_t rise = warming ? 256 : weight(kRiseByCooling, before - now);
  const std::uint64_t keep = warming ? weight(kKeepByWarming, now - before) : 252;
  for (int i = 0; i < kBins; ++i)
    filtered_[i] = Scaled(std::max(Scaled(rise * current_[i]), filtered_[i]) * keep + current_[i] * (256 - keep));
}

void CAWBAFE::ActiveMapSelect(std::uint16_t lux) {
  const LuxNodes::Segment segment = StartingUp() ? LuxNodes::Segment{} : tuning_.nodes.Find(lux);
  if (segment.lower == segment.upper)
    activeMap_ = tuning_.weightMaps[segment.lower];
  else
    ActiveMapBlend(segment.lower, segment.share);
}

// Mixes a stored map with `share` (4.12) of the next one. A bin of the lower map stays plausible.
void CAWBAFE::ActiveMapBlend(int lower, std::uint32_t share) {
  const WeightMap &from = tuning_.weightMaps[lower], &to = tuning_.weightMaps[lower + 1];
  for (int i = 0; i < kBins; ++i)
    activeMap_[i] = std::max<std::uint32_t>(FixedRound<12>((kUnity - share) * from[i] + share * to[i]), from[i] != 0);
}

// A strongly coloured cluster below the weight map, such as foliage, has a tail that reaches into it. The tail is
// modelled by spreading the implausible bins upwards, and subtracted. `histogram` must not be `current_`. Bins are
// masked by a factor, because the compiler vectorises only loops without branches.
void CAWBAFE::TrimHistogram(const Histogram& histogram, std::uint16_t lux) {
  const LuxNodes& nodes = tuning_.nodes;
  const WeightMap& map = lux < nodes.lux[kBrightestTrimNode] ? activeMap_ : tuning_.weightMaps[kBrightestTrimNode];
  Histogram& tail = current_;
  for (int i = 0; i < kBins; ++i) tail[i] = histogram[i] * (map[i] == 0);
  if (nodes.count >= 3) SidesClear(tail, PolygonAt(tuning_.polygons, Clamp<int>(lux, nodes.lux[1], nodes.FromLast(1))));
  Spread(tail, tuning_);
  ForEachBin([&](int i, int column, int) {
    const std::uint32_t excess = Scaled(std::uint64_t{tail[i]} * tuning_.trimScale[column]) * (map[i] != 0);
    current_[i] = histogram[i] - std::min(histogram[i], excess);
  });
}
