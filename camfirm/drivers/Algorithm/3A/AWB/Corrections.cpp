/*
 * Adjusts a white point that has already been estimated, using the chroma histogram and tuning
 * that depends on lux. Separate steps score mixed lighting and blend towards a warmer mean, find
 * the centre of mass in a window, derive a tint, and pull the white to an edge of the tuned
 * polygon when plausible counts are scarce. These keep nothing between calls. TemporalCoherence
 * does: it compares each histogram with that of the call before, so it depends on being called in
 * sequence.
 */
#include "camfirm/drivers/Algorithm/3A/AWB/Corrections.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"

namespace awb {
namespace {

float TintAtNode(const Histogram& histogram, const Tuning& tuning, int node, float whiteX) {
  // Selects the columns whose centres are not to the right of the white: 10.7 gives 10, and 10.3
  // gives 9.
  const int lastColumn = Saturate<int>(whiteX - 0.5f);
  float inside = 0, outside = 0;
  ForEachFilledBin(histogram, [&](int i, int column, int) {
    if (tuning.weightMaps[node][i] != 0)
      inside += histogram[i];
    else if (column <= lastColumn)
      outside += histogram[i];
  });
  // Also catches an empty histogram, so that the division is defined. With 300 inside, 100
  // outside, offset 1024, slope 32 and a white at 16, the tint is 2/3 * 512 / 256 = 1.33.
  if (inside <= outside) return 0;
  const auto& tint = tuning.tint[node];
  return std::max(0.0f, (1 - outside / inside) * (tint.offset - whiteX * tint.slope) / 256);
}

// The point of an edge at the mean height of the mass beside it.
Point OnEdge(const Centroid& mass, Point lower, Point upper) {
  // The mass must not be 0. Clamping keeps the point on the edge instead of its extension.
  const float y = Clamp(mass.Get().y, lower.y, upper.y);
  return {LineAt(y, lower.y, upper.y, lower.x, upper.x), y};
}

float WeightAt(const sTuningCurvePoint& curve, float value) {
  return calculateWeightFromTuningTable(curve, Rounded<std::uint32_t>(value * 256));
}

using StrengthTable = std::array<std::int32_t, 256>;
constexpr StrengthTable StrengthsThrough(const std::array<std::int32_t, 9>& strengths) {
  constexpr std::int32_t kEntropies[] = {0, 64, 80, 96, 112, 128, 160, 192, 208};
  StrengthTable table = {};
  for (std::size_t i = 0; i < table.size(); ++i) table[i] = PiecewiseLinear(kEntropies, strengths, i);
  return table;
}
constexpr StrengthTable relativeEntropy2IIRFilterStrengthLowLux =
    StrengthsThrough({19, 40, 56, 89, 122, 152, 173, 191, 192});
constexpr StrengthTable relativeEntropy2IIRFilterStrengthHighLux =
    StrengthsThrough({3, 7, 18, 54, 92, 126, 161, 190, 192});

}  // namespace

float calcMixLightingScore(const Histogram& histogram, const WeightMap& map,
                           const std::array<std::uint16_t, 3>& locations) {
  const auto [daylightEnd, warmStart, middleStart] = std::array<int, 3>{locations[0], locations[1], locations[2]};
  std::array<float, kSide> columns = {};
  ForEachFilledBin(histogram, [&](int i, int column, int) { columns[column] += histogram[i]; });
  // The mean of the two 8.8 limits, as a column. Limiting it to 1..30 gives it a neighbour on both
  // sides. The emptiest of the three is compared with the fullest column of all; at half of that
  // or more, cold and warm light are not separate enough to score.
  const int valley = Clamp((daylightEnd + middleStart) >> 9, 1, kSide - 2);
  const float peak = std::ranges::max(columns);
  const float depth = Quotient(std::min({columns[valley - 1], columns[valley], columns[valley + 1]}), peak);
  if (peak == 0 || depth >= 0.5f) return 0;

  const int split = valley * 256;
  float total = 0, plausible = 0, middle = 0, ends = 0, cold = 0, warm = 0;
  ForEachFilledBin(histogram, [&](int i, int column, int) {
    total += histogram[i];
    if (map[i] == 0) return;
    plausible += histogram[i];
    const float mass = static_cast<float>(histogram[i]) * map[i];
    const int x = column * 256 + 128;
    if (x > std::max(middleStart, split) && x < warmStart) middle += mass;
    if (x < daylightEnd || x > warmStart) ends += mass;
    if (x < std::min(daylightEnd, split)) cold += mass;
    if (x > std::max(warmStart, split)) warm += mass;
  });
  if (ends == 0) return 0;
  const float coldScore = std::min(1.0f, std::sqrt(cold / ends));
  // Warm mass has to exceed the middle by only a tenth of `ends` for the full score. With cold 40,
  // warm 60, middle 50, ends 100, depth 0.25 and all counts plausible, the result is 1 * 1 * 0.5 *
  // 0.63 = 0.32.
  const float warmScore = Clamp(10 * (warm - middle) / ends, 0, 1);
  return Clamp(plausible / total * warmScore * (1 - 2 * depth) * coldScore, 0, 1);
}

Point blendGrayWorldforMixLighting(const Histogram& histogram, const WeightMap& map, Point white, float score) {
  Centroid plausible;
  ForEachFilledBin(histogram, [&](int i, int column, int row) {
    if (map[i] != 0) plausible.Add(histogram[i], column, row);
  });
  // The mass is tested first because Get divides by it. A mean on the cold side is ignored, so
  // this step can only make the white warmer.
  return plausible.mass > 0 && plausible.Get().x > white.x ? Mix(white, plausible.Get(), score) : white;
}

Centroid WindowCentroid(const Histogram& histogram, Point centre, float halfWidth, float halfHeight) {
  const auto covered = [](int bin, float middle, float half) {
    const float from = std::max(middle - half, 0.0f), to = std::min<float>(middle + half, kSide - 1);
    // The overlap of [bin, bin + 1) with the window: around 10.5 with a half width of 1, bins 9,
    // 10 and 11 count 0.5, 1 and 0.5. The window is cut off at 31, so the last row and column add
    // nothing, and the sum can end up without mass.
    return std::max(0.0f, std::min<float>(bin + 1, to) - std::max<float>(bin, from));
  };
  Centroid centroid;
  for (int row = 0; row < kSide; ++row) {
    const float height = covered(row, centre.y, halfHeight);
    for (int column = 0; height > 0 && column < kSide; ++column) {
      const float area = height * covered(column, centre.x, halfWidth);
      centroid.Add(Rounded<std::uint32_t>(area * histogram[row * kSide + column]), column, row);
    }
  }
  return centroid;
}

float postWPCalcTinting(const Histogram& histogram, const Tuning& tuning, int lux, float whiteX) {
  const auto [lower, upper, share] = tuning.nodes.Find(lux);
  // Each node judges the histogram with its own weight map; the two tints are interpolated, not
  // the maps.
  return LineAt<float, float>(lux, tuning.nodes.lux[lower], tuning.nodes.lux[upper],
                              TintAtNode(histogram, tuning, lower, whiteX),
                              TintAtNode(histogram, tuning, upper, whiteX));
}

std::optional<Point> calculateWPNoEnoughStats(const Histogram& histogram, const Tuning& tuning, int lux, Point current,
                                              std::uint32_t count, std::uint32_t minimum) {
  static constexpr sTuningCurvePoint kByPlausibleMass = {2, {128, 256}, {256, 0}};
  static constexpr sTuningCurvePoint kByStripMass = {2, {256, 512}, {0, 128}};
  static constexpr sTuningCurvePoint kColdByDistance = {3, {0, 1024, 2048}, {128, 128, 51}};
  static constexpr sTuningCurvePoint kColdByLux = {2, {60, 20000}, {255, 255}};
  static constexpr sTuningCurvePoint kWarmByDistance = {3, {0, 512, 2048}, {255, 255, 0}};
  static constexpr sTuningCurvePoint kWarmByLux = {3, {60, 300, 400}, {255, 96, 0}};
  constexpr int kDark = 60, kWarmLuxEnd = 400, kColdLuxEnd = 20000;
  if (lux <= kDark || lux >= kColdLuxEnd) return std::nullopt;

  const LuxNodes::Segment segment = tuning.nodes.Find(lux);
  const float share = LineAt<float, float>(lux, tuning.nodes.lux[segment.lower], tuning.nodes.lux[segment.upper], 0, 1);
  const auto vertex = [&](Corner corner) {
    const auto of = [&](int node) {
      const Vertex point = tuning.polygons[node * kCorners + corner];
      return Point{FixedToFloat<8>(point.x), FixedToFloat<8>(point.y)};
    };
    return Mix(of(segment.lower), of(segment.upper), share);
  };
  const Point topLeft = vertex(kTopLeft), bottomLeft = vertex(kBottomLeft);
  const Point topRight = vertex(kTopRight), right = vertex(kRight);

  std::uint64_t total = 0;
  Centroid cold, warm;
  ForEachBin([&](int i, int column, int row) {
    total += histogram[i];
    if (row > bottomLeft.y && row < topLeft.y && column < (topLeft.x + bottomLeft.x) / 2)
      cold.Add(histogram[i], column, row);
    // Unlike the cold strip, this one takes every row, but only below 400 lux, where kWarmByLux
    // reaches 0.
    if (lux < kWarmLuxEnd && column > (topRight.x + right.x) / 2) warm.Add(histogram[i], column, row);
  });
  const auto majority = Rounded<std::uint64_t>(0.6f * total);
  const auto byMass = [&](const Centroid& strip) {
    // Both ratios are in units of `minimum`, which must not be 0. A count of 300 against 400 gives
    // the key 192, midway between the curve's points at 256 and 0.
    return WeightAt(kByPlausibleMass, static_cast<float>(count) / minimum) *
           WeightAt(kByStripMass, static_cast<float>(strip.mass) / minimum);
  };

  // An empty histogram has a majority of 0, which neither strip exceeds, so OnEdge is not called
  // with a mass of 0.
  if (warm.mass > majority) {
    const Point edge = OnEdge(warm, right, topRight);
    // The lux curve is keyed in whole lux, so it is read directly and not through WeightAt, which
    // multiplies by 256.
    return Mix(current, edge,
               byMass(warm) * WeightAt(kWarmByDistance, std::abs(edge.x - current.x)) *
                   calculateWeightFromTuningTable(kWarmByLux, lux));
  }
  if (cold.mass <= majority) return std::nullopt;
  const Point edge = OnEdge(cold, bottomLeft, topLeft);
  const float dx = edge.x - current.x, dy = edge.y - current.y;
  Point white = Mix(current, edge,
                    byMass(cold) * WeightAt(kColdByDistance, std::sqrt(dx * dx + dy * dy)) *
                        calculateWeightFromTuningTable(kColdByLux, lux));
  // A white already to the left of the edge keeps its x: the pull may then change its tint, but
  // not make it warmer.
  if (current.x < edge.x) white.x = current.x;
  return white;
}

// Empty blocks count as 1, so that every logarithm exists.
void TemporalCoherence::MakeHalfResProbHist(const Histogram& histogram, Probabilities& out) {
  out.fill(0);
  ForEachBin([&](int i, int column, int row) { out[row / 2 * (kSide / 2) + column / 2] += histogram[i]; });
  for (float& block : out) block = std::max(block, 1.0f);
  const float total = std::accumulate(out.begin(), out.end(), 0.0f);
  for (float& block : out) block /= total;
}

Point TemporalCoherence::TemporalCoherenceGainFiltering(const Histogram& histogram, int lux, Point current,
                                                        Point target) {
  constexpr float kEntropyThreshold = 0.2f;
  constexpr int kLowLux = 100, kHighLux = 5000;
  // The two buffers swap roles on every call, so what is stored now is `before` in the next one.
  // That is why the first call also fills its buffer before it returns.
  Probabilities& now = buffers_[next_];
  next_ ^= 1;
  const Probabilities& before = buffers_[next_];
  MakeHalfResProbHist(histogram, now);
  if (!primed_) {
    primed_ = true;
    speed_ = 128;
    entropy = 0;
    return target;
  }

  float divergence = 0;
  // The Kullback-Leibler divergence from the previous distribution to this one: 0 if they are
  // equal, and growing as the scene's colours change.
  for (std::size_t i = 0; i < now.size(); ++i) divergence += before[i] * std::log(before[i] / now[i]);
  entropy = Rounded<std::uint32_t>(divergence * kUnity);

  // Saturation makes this a ramp: a divergence up to 0.2 gives index 0, and one from 1.2 gives
  // 255.
  const auto index = Rounded<std::uint8_t>((divergence - kEntropyThreshold) * 255);
  const std::int32_t low = relativeEntropy2IIRFilterStrengthLowLux[index];
  const std::int32_t high = relativeEntropy2IIRFilterStrengthHighLux[index];
  const std::int32_t brightness = ((Clamp(lux, kLowLux, kHighLux) - kLowLux) << 12) / (kHighLux - kLowLux);
  // Three parts of the new strength and one of the old speed. Index 64 at 2550 lux has low 40,
  // high 7 and brightness 2048, which gives 23; with an old speed of 128 that makes (69 + 128) >>
  // 2 = 49, a step of 49/256 towards the target.
  speed_ = (3 * (((low << 12) + (high - low) * brightness) >> 12) + speed_) >> 2;
  return Mix(current, target, speed_ / 256.0f);
}

}  // namespace awb
