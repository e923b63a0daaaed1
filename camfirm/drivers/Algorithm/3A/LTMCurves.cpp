/*
 * Samples, smooths and reshapes tone curves that are stored as tables. The lookups rest on two
 * steps: finding a value's fractional index in a rising table, and sampling a table at such an
 * index. The global RGB curve is built in place from a shoulder, a power, a toe for the flare and
 * finally the encoding. The HLG conversion then rewrites finished curves through the transfer
 * tables, so it must run once per curve.
 */
#include "camfirm/drivers/Algorithm/3A/LTMCurves.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/common/math/Lookup.h"
#include "camfirm/drivers/Algorithm/3A/TransferFunctions.h"

namespace ltm {
namespace {

// A quintic through the tuned points of the rendering curve, from the fifth power down to the first.
constexpr double kHlgRendering[] = {0.42233194238021193, -1.2369088692294694, 2.065198903834328, -0.7090402265628176,
                                    0.45841824957774724};

// Reads each knot before writing it, so `xi` and `out` may be the same curve. The ends are fixed
// whatever the table holds.
void KnotsLookUp(std::pair<float, float> range, auto lookUp, const Curve& xi, Curve& out) {
  constexpr float kBias = 0.000001f;
  for (int k = 1; k < kBins; ++k) out[k] = lookUp(xi[k]) - (xi[k] > range.first && xi[k] < range.second ? kBias : 0);
  out.front() = 0;
  out.back() = 1;
}

// Smooths `count` curves that lie `step` apart.
void LineSmooth(Curve* first, int count, int step, float side) {
  for (int knot = 1; knot < kBins; ++knot) {
    // Lines run along rows and down columns, so kColumnsMax bounds the grid's rows too.
    float line[kColumnsMax];
    for (int i = 0; i < count; ++i) line[i] = first[i * step][knot];
    Smooth({line, static_cast<std::size_t>(count)}, side);
    for (int i = 0; i < count; ++i) first[i * step][knot] = line[i];
  }
}

}  // namespace

float SampleAt(std::span<const float> table, float index) {
  // The negated test also catches a NaN; the next one keeps whole + 1 inside the table.
  if (!(index > 0)) return table.front();
  if (index >= table.size() - 1) return table.back();
  const auto whole = static_cast<std::size_t>(index);
  return Lerp(table[whole], table[whole + 1], index - whole);
}

float IndexOf(std::span<const float> table, float value) {
  if (!(value > table.front())) return 0;
  // Here i is at least 1 and table[i - 1] < value <= table[i], so the divisor is above 0 even
  // beside flat stretches. In {0, 2, 6}, a value of 3 gives 1.25.
  const std::size_t i = std::ranges::lower_bound(table, value) - table.begin();
  return i == table.size() ? i - 1 : i - 1 + (value - table[i - 1]) / (table[i] - table[i - 1]);
}

float interpolate(std::span<const float> x, std::span<const float> y, float xi) { return SampleAt(y, IndexOf(x, xi)); }

void interpLTC(std::span<const float> x, std::span<const float> y, const Curve& xi, Curve& out) {
  KnotsLookUp(
      {x.front(), x.back()}, [=](float position) { return interpolate(x, y, position); }, xi, out);
}

void interpLTC(const Curve& y, const Curve& xi, Curve& out) {
  KnotsLookUp(
      {0, 1}, [&](float position) { return SampleAt(y, kBins * position); }, xi, out);
}

// Works in place, with `before` carrying the previous entry's old value. The end values stand in
// for their missing neighbours: with a side of 0.25, {0, 4, 0} becomes {1, 2, 1}.
void Smooth(std::span<float> values, float side) {
  float before = values.front();
  const auto blend = [&](float& value, float after) {
    const float own = value;
    value = side * (before + after) + (1 - 2 * side) * own;
    before = own;
  };
  for (std::size_t i = 0; i + 1 < values.size(); ++i) blend(values[i], values[i + 1]);
  blend(values.back(), values.back());
}

void Compensate(Curve& curve, float bias) {
  // A bias above 1 reads knots that the loop has already rewritten, hence the copy. With a bias of
  // 2, knot 10 becomes twice the metered knot 5.
  const Curve metered = curve;
  for (int k = 1; k < kBins; ++k) {
    const float metering = k / bias;
    curve[k] = metering < kBins ? std::min(bias * SampleAt(metered, metering), 1.0f) : kKnotPositions[k];
  }
}

// The first row and the first column are smoothed twice.
void levelSmooth(std::span<Curve> curves, Grid grid, bool strong) {
  const float side = strong ? 1 / 3.0f : 1 / 4.0f;
  for (int pass = 0; pass < (strong ? 2 : 1); ++pass) {
    for (int row = -1; row < grid.rows; ++row)
      LineSmooth(&curves[std::max(row, 0) * grid.columns], grid.columns, 1, side);
    for (int column = -1; column < grid.columns; ++column)
      LineSmooth(&curves[std::max(column, 0)], grid.rows, grid.columns, side);
  }
}

// Lowers the value at `level` by the share `strength`, with a parabola below and a straight line
// to 1 above. Value and slope match at the join: for a value of 0.5 and a strength of 0.1, the
// line's slope is 1.1 and the toe is v * (0.7 + 0.4 * v), which gives 0.45.
void makeScaleGTC(GlobalCurve& curve, float level, float strength) {
  const float from = SampleAt(curve, kGlobalSteps * level);
  if (!(level > 0 && from > 0 && from < 1)) return;
  const float to = (1 - strength) * from;
  const float slope = (1 - to) / (1 - from);
  float linear = 2 * to / from - slope, quadratic = (slope - to / from) / from;
  // A negative linear term would take the curve below 0 near black, so the slope match is given up
  // for a plain square through the same point.
  if (linear < 0) {
    linear = 0;
    quadratic = to / (from * from);
  }
  curve[0] = 0;
  for (int i = 1; i <= kGlobalSteps; ++i)
    curve[i] = i < kGlobalSteps * level ? curve[i] * (linear + quadratic * curve[i]) : slope * curve[i] - (slope - 1);
}

void generateRGBToneCurve(const Flare& flare, float brightness, std::span<const Curve> blockCurves,
                          const GlobalCurve& globalLut, GlobalCurve& out) {
  constexpr float kShoulderStrength = 0.1f, kGamma = 1.11f;
  float highest = 0, mean = 0;
  for (const Curve& curve : blockCurves) {
    const float lifted = SampleAt(curve, flare.effectiveLevel);
    highest = std::max(highest, lifted);
    mean += lifted / blockCurves.size();
  }
  // The more the blocks disagree, the more the mean counts, so that the darker ones are not crushed.
  const float towardsMean = Clamp((highest - mean) * 30 - 0.5f, 0.45f, 1);
  const float level = SampleAt(globalLut, Lerp(highest, mean, towardsMean) * kGlobalSteps);
  float strength = flare.strength;
  // For a strength below 1, a larger exponent weakens the toe, so a higher level is darkened less.
  if (flare.effectiveLevel > 0)
    strength = std::pow(strength, Clamp(std::min(Quotient(level, flare.level) * kBins, 30 * level), 1, 3));

  // The shoulder is a toe, turned about the curve's centre.
  out = kGlobalPositions;
  // The shoulder's level is 0.42 at a brightness of 0. At 1 it is 0, which makeScaleGTC ignores,
  // so there is no shoulder.
  makeScaleGTC(out, (2.8f - 0.8f * brightness) * 0.15f * (1 - std::sqrt(brightness)), kShoulderStrength);
  std::ranges::reverse(out);
  for (float& value : out) value = std::pow(std::max(1 - value, 0.0f), kGamma);
  makeScaleGTC(out, level, strength);
  for (float& value : out) value = Bt709Encode(value);
}

TransferTables::TransferTables() {
  for (int i = 0; i <= kGlobalSteps; ++i) {
    double rendered = 0;
    // Horner's scheme without a constant term, so 0 stays 0. The coefficients add up to 1 apart
    // from rounding, which keeps white in place.
    for (const double coefficient : kHlgRendering) rendered = (rendered + coefficient) * kGlobalPositions[i];
    hlgRendering[i] = static_cast<float>(rendered);
    bt709[i] = Bt709Encode(kGlobalPositions[i]);
  }
}

void modifyGlobalCurvesForHLGEncoding(const TransferTables& tables, GlobalCurve& globalLut, GlobalCurve& rgbCurve) {
  const auto rendered = [&](float value) { return SampleAt(tables.hlgRendering, value * kGlobalSteps); };
  for (float& value : globalLut) value = rendered(value);
  // Exchanging the table and the positions looks up the inverse of the rendering, which works
  // because the table rises.
  for (float& value : rgbCurve)
    value = HlgEncode(interpolate(tables.hlgRendering, kGlobalPositions, rendered(SrgbDecode(value))));
}

}  // namespace ltm
