/*
 * Turns the histograms of a frame into a tone curve that follows the scene without jumping.
 * BuildHistogram has to run first in a frame, because it accumulates the counts that Process reads
 * and depends on the first-frame flag that Process clears. Process then picks parameters by light
 * level and gain, derives a target shape, and rebuilds the curve only if the shape has to move.
 * The getters copy out what the last calls left in the members. Shapes and parameters are 8.8, so
 * 256 stands for 1.
 */
#include "camfirm/drivers/Algorithm/3A/CToneCurveDrv.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/Algorithm/3A/TransferFunctions.h"

struct CToneCurveDrv::Defaults {
  sToneCurveLuxAdapationTable tables[kToneCurveParams];
  Params params;
};

namespace {

constexpr int kOne = 256;
constexpr int kSlopeMin = 25, kSlopeMax = 307;

// Positions in the histogram are in 1/65536 of a bin.
constexpr std::int64_t kBlackPositionMax = 94372, kWhitePositionMin = 10568984, kTopPosition = 1 << 24;

// What counts as a change of the target, and how far the curve follows in one frame.
constexpr int kBlackThreshold = 6, kSlopeThreshold = 6, kScaleThreshold = 262;
constexpr int kBlackStep = 2, kSlopeStep = 4;

// Returns where the cumulative histogram reaches `count`, in 1/256 of a bin. The scan goes on from `bin`.
std::int64_t Percentile(const std::uint32_t (&cumulative)[sRGBHistStats::kBins], std::uint32_t count,
                        std::uint32_t& bin) {
  while (bin + 1 < std::size(cumulative) && cumulative[bin] < count) ++bin;
  // Interpolates linearly within the bin. With 100 pixels below the bin, 300 up to its end and a
  // count of 150, the result lies 64/256 into it. Since `bin` never moves back, a later call needs
  // a count at least as high.
  const std::int64_t below = bin ? cumulative[bin - 1] : 0;
  return kOne * bin + Quotient(kOne * (count - below), cumulative[bin] - below);
}

// A slope is 1.2 less the share of pixels near its end, blended towards 1 by the linearity.
std::int16_t SlopeFor(int linearity, int share) {
  const std::int64_t slope = (std::int64_t{kOne - linearity} * (kSlopeMax - share) + kOne * linearity) >> 8;
  return static_cast<std::int16_t>(Clamp(slope, kSlopeMin, kSlopeMax));
}

// Returns 4.12.
int GammaEncoded(std::int64_t position) {
  return Saturate<int>(4096 * std::pow(FixedToFloat<12>(position >> 12), 0.45454544f) + 0.5f);
}

std::int16_t Towards(int from, int to, int step) {
  return static_cast<std::int16_t>(Clamp(to, from - step, from + step));
}

// Rec. 709 at k/256, with 255 * 256 as full scale.
constexpr auto kBaseCurve = [] {
  // With 255 * 256 as full scale, the high byte is an index into cubic_ and the low byte
  // interpolates to the next entry. Every k / 256 is below 1, so that next index stays within
  // cubic_.
  std::array<std::uint16_t, sRGBHistStats::kBins> curve = {};
  for (std::size_t k = 0; k < curve.size(); ++k) curve[k] = 65280 * Bt709Encode(k / 256.0) + 0.5;
  return curve;
}();

}  // namespace

CToneCurveDrv::CToneCurveDrv(const char* name, CObject* parent) : CObject(name, parent) { Reset(); }

int CToneCurveDrv::Info() const {
  static constexpr const char* kFormats[kToneCurveParams] = {
      "  TONE_CURVE_PARAM_BLACKLEVEL %4d  %8d  %8d\n",     "  TONE_CURVE_PARAM_WHITEWEIGHT %4d  %8d  %8d\n",
      "  TONE_CURVE_PARAM_LINEARITYWHITE %4d  %8d  %8d\n", "  TONE_CURVE_PARAM_MAXADJUSTMENT %4d  %8d  %8d\n",
      "  TONE_CURVE_PARAM_LINEARITYBLACK %4d  %8d  %8d\n",
  };
  CObject::Info();
  outputter_("  state.black=%d, state.scale=%d, state.slope0=%d state.slope1=%d\n", state_.black, state_.scale,
             state_.slope0, state_.slope1);
  for (std::uint32_t param = 0; param < kToneCurveParams; ++param) {
    const sToneCurveLuxAdapationTable& table = tables_[param];
    outputter_("\n");
    for (int i = 0; i < table.count; ++i) outputter_(kFormats[param], i, table.lux[i], table.value[i]);
  }
  return 0;
}

// Drops the shape reached under the previous tables, as the next Process takes its target in one
// go. Biases, light scale and manual control stay as they were; only Reset touches those.
void CToneCurveDrv::DefaultsLoad(const Defaults& defaults) {
  std::ranges::copy(defaults.tables, tables_);
  SetCurveParam(defaults.params);
  firstFrame_ = true;
  converging_ = false;
}

// The tables' light levels are logarithmic, in 4.4: 160 means 2^10 = 1024 lux. That is why the
// scale is set along with them.
void CToneCurveDrv::Reset() {
  static constexpr Defaults kDefaults = {{{3, {0, 160, 256}, {0, 12, 16}},
                                          {3, {0, 160, 256}, {128, 80, 80}},
                                          {2, {0, 256}, {192, 192}},
                                          {2, {0, 256}, {260, 260}},
                                          {3, {0, 160, 256}, {128, 72, 72}}},
                                         {12, 160, 192, 260, 72}};
  DefaultsLoad(kDefaults);
  std::ranges::fill(biases_, sToneCurveLuxAdapationTableBias{});
  manualControl_ = false;
  luxScale_ = LUX_SCALE_LOG2;
}

void CToneCurveDrv::Initialize(int mode) {
  static constexpr Defaults kNormal = {{{3, {0, 160, 256}, {6, 12, 12}},
                                        {3, {0, 160, 256}, {80, 112, 128}},
                                        {2, {0, 256}, {256, 256}},
                                        {2, {0, 256}, {260, 260}},
                                        {3, {0, 160, 256}, {128, 112, 96}}},
                                       {12, 160, 256, 260, 96}};
  static constexpr Defaults kMultiFrame = {{{4, {0, 64, 160, 256}, {0, 6, 12, 12}},
                                            {4, {0, 64, 160, 256}, {255, 224, 128, 128}},
                                            {2, {0, 256}, {192, 192}},
                                            {2, {0, 256}, {260, 260}},
                                            {3, {0, 160, 256}, {112, 88, 72}}},
                                           {12, 160, 192, 260, 72}};
  DefaultsLoad(mode == kModeMultiFrame ? kMultiFrame : kNormal);
}

void CToneCurveDrv::SetLuxAdaptationTable(eToneCurveParam param, const sToneCurveLuxAdapationTable* table,
                                          const sToneCurveLuxAdapationTableBias* bias) {
  // The checks and the store use one copy, so the count that was checked is the one kept.
  // LuxAdaptation relies on that: a count of 0 would make its last index -1.
  const sToneCurveLuxAdapationTable copy = *table;
  if (param >= kToneCurveParams || copy.count == 0 || copy.count > copy.kPointsMax) return;
  tables_[param] = copy;
  biases_[param] = *bias;
}

void CToneCurveDrv::GetLuxAdaptationTable(eToneCurveParam param, sToneCurveLuxAdapationTable* table,
                                          sToneCurveLuxAdapationTableBias* bias) const {
  if (param >= kToneCurveParams) return;
  *table = tables_[param];
  *bias = biases_[param];
}

// Squaring the mantissa doubles its logarithm, which brings one more bit of that before the point.
std::uint8_t CToneCurveDrv::EstimateLog2(std::uint32_t x) {
  if (x < 2) return 0;
  const std::uint32_t exponent = std::bit_width(x) - 1;
  std::uint64_t numerator = x, denominator = std::uint64_t{1} << exponent;
  std::uint32_t fraction = 0;
  for (int round = 0; round < 5; ++round) {
    // The ratio of numerator to denominator starts in [1, 2) and returns there in each round,
    // since a ratio of 2 or more yields a 1 bit and doubles the denominator. For x = 1000 the bits
    // are 11110, so the result is 9 * 16 + (30 + 1) / 2 = 159.
    numerator *= numerator;
    denominator *= denominator;
    const bool bit = numerator >= 2 * denominator;
    fraction = fraction << 1 | bit;
    denominator <<= bit;
    const int excess = denominator >= 1 << 24 ? 16 : denominator >= 1 << 16 ? 12 : 0;
    numerator >>= excess;
    denominator >>= excess;
  }
  return static_cast<std::uint8_t>(std::min(exponent, 15u) * 16 + std::min((fraction + 1) / 2, 15u));
}

std::int16_t CToneCurveDrv::LuxAdaptation(const sToneCurveLuxAdapationTable* table,
                                          const sToneCurveLuxAdapationTableBias* bias, std::uint16_t lux) {
  using Bias = sToneCurveLuxAdapationTableBias;
  if (bias->mode == Bias::kLuxOffset) lux = Saturate<std::uint16_t>(lux + bias->value);
  if (bias->mode == Bias::kLuxFactor) lux = FixedMultiply<8>(lux, static_cast<std::uint16_t>(bias->value));

  const int last = table->count - 1;
  std::int16_t value = table->value[lux <= table->lux[0] ? 0 : last];
  if (lux > table->lux[0] && lux < table->lux[last]) {
    int i = 0;
    while (table->lux[i + 1] < lux) ++i;
    // Weighs each neighbour by the distance to the other one. Between levels 160 and 256 with
    // values 12 and 16, level 184 gives (72 * 12 + 24 * 16) / 96 = 13.
    const std::int64_t toNext = table->lux[i + 1] - lux, fromThis = std::abs(lux - table->lux[i]);
    value = static_cast<std::int16_t>(
        Quotient(toNext * table->value[i] + fromThis * table->value[i + 1], toNext + fromThis));
  }

  if (bias->mode == Bias::kValueOffset) return Saturate<std::int16_t>(value + bias->value);
  return bias->mode == Bias::kValueFactor ? FixedMultiply<8>(value, bias->value) : value;
}

void CToneCurveDrv::BuildHistogram(const sRGBHistStats* stats, eHistSelSrc source, bool histogramOnly) {
  for (std::uint32_t bin = 0; bin < kBins; ++bin) sum_[bin] = stats->red[bin] + stats->green[bin] + stats->blue[bin];
  if (histogramOnly) return;

  const auto blend = [&](std::uint32_t& stored, std::uint64_t current) {
    // After the first frame, a count takes 5/16 of the new value and 11/16 of the old one: 1600
    // stored and 3200 new give 2100. The blended counts still never decrease from bin to bin,
    // which Percentile needs.
    stored = static_cast<std::uint32_t>(firstFrame_ ? current : (5 * current + 11 * std::uint64_t{stored} + 4) >> 4);
  };
  std::uint32_t colours = 0, luminance = 0;
  for (std::uint32_t bin = 0; bin < kBins; ++bin) {
    colours += sum_[bin];
    luminance += source == HIST_SOURCE_COLOUR_PROCESSING ? sum_[bin] + stats->green[bin] : stats->luminance[bin];
    blend(cumulativeSum_[bin], colours);
    blend(cumulativeLuminance_[bin], luminance);
  }
}

// Each doubling of the gain lowers the black level by 4, since its noise would be clipped.
void CToneCurveDrv::ParamsLookUp(std::uint16_t lux, std::uint16_t gain) {
  if (luxScale_ == LUX_SCALE_LOG2) lux = EstimateLog2(lux);
  for (std::uint32_t i = 0; i < kToneCurveParams; ++i) params_[i] = LuxAdaptation(&tables_[i], &biases_[i], lux);
  // A gain of 0 has no logarithm and changes nothing. A gain of 1024, which is 4.0, takes off 8,
  // so a black level of 12 becomes 4. A gain well below 256 raises the level instead.
  const int forGain = gain ? Saturate<int>(4 * std::log2(FixedToFloat<8>(gain)) + 0.5f) : 0;
  params_[TONE_CURVE_PARAM_BLACKLEVEL] =
      Saturate<std::int16_t>(std::max(0, params_[TONE_CURVE_PARAM_BLACKLEVEL] - forGain));
}

CToneCurveDrv::Shape CToneCurveDrv::TargetCompute() const {
  const std::uint64_t samples = cumulativeSum_[kBins - 1];
  std::uint32_t bin = 0;
  const std::int64_t dark = Percentile(cumulativeSum_, (samples + 511) >> 10, bin);
  const std::int64_t bright = Percentile(cumulativeSum_, samples - (15 * samples >> 10), bin);
  const std::int64_t weight = params_[TONE_CURVE_PARAM_WHITEWEIGHT];
  const std::int64_t black = Clamp(dark * params_[TONE_CURVE_PARAM_BLACKLEVEL], 0, kBlackPositionMax);
  // A weight of 0 puts white at the bright point, and 256 puts it at the top; 128 with a bright
  // point at 200 bins gives 228. The lower limit keeps white well above the highest possible black
  // and bounds how far a dark scene is stretched.
  const std::int64_t white = std::max((kOne - weight) * bright + weight * (kTopPosition / kOne), kWhitePositionMin);

  // The pixels are counted up to 1/23, 1/3, 2.8 and 22.5 times the mid-tone.
  const std::int64_t midTone = black + ((white - black) * 23 >> 7);
  // With black at 0 and white at the top, the mid-tone lies at 46 bins. The four limits then round
  // to bins 2, 16, 129 and 1035, and the last is cut to the final bin.
  const auto upTo = [&](int factor, int shift) {
    const std::int64_t at = (midTone * factor + (1 << (shift - 1)) - 1) >> shift;
    return std::int64_t{cumulativeLuminance_[std::min<std::int64_t>(at, kBins - 1)]};
  };
  const auto share = [&](std::int64_t count) {
    return static_cast<std::int16_t>(Quotient(kOne * count, cumulativeLuminance_[kBins - 1]));
  };
  const std::int64_t shadowsStart = upTo(11, 24), midStart = upTo(90, 24), midEnd = upTo(45, 20), end = upTo(45, 17);
  // The middle range counts towards both slopes. A scene crowded around the mid-tone thus gets
  // flatter ends, and so a steeper middle, unless the linearity is full.
  const int middle = share(midEnd - midStart);

  const int encodedBlack = GammaEncoded(black), encodedWhite = GammaEncoded(white);
  return {static_cast<std::int16_t>((encodedBlack + 7) >> 4),
          static_cast<std::int16_t>(Quotient(kOne * 4096, encodedWhite - encodedBlack)),
          SlopeFor(params_[TONE_CURVE_PARAM_LINEARITYBLACK], middle + share(midStart - shadowsStart)),
          SlopeFor(params_[TONE_CURVE_PARAM_LINEARITYWHITE], middle + share(end - midEnd))};
}

bool CToneCurveDrv::HasMoved() const {
  // The scales are compared as a ratio, multiplied out to avoid a division: from 256, the target
  // must fall to 250 or rise to 263 to count.
  return std::abs(target_.black - state_.black) > kBlackThreshold ||
         target_.scale * kScaleThreshold < state_.scale * kOne ||
         state_.scale * kScaleThreshold < target_.scale * kOne ||
         std::abs(target_.slope0 - state_.slope0) > kSlopeThreshold ||
         std::abs(target_.slope1 - state_.slope1) > kSlopeThreshold;
}

CToneCurveDrv::Shape CToneCurveDrv::NextStep() const {
  const std::int64_t most = params_[TONE_CURVE_PARAM_MAXADJUSTMENT];
  const std::int64_t ratio = Quotient(target_.scale * kOne, state_.scale);
  // The adjustment limit bounds the ratio both ways. At 260, a scale of 256 heading for 300 goes
  // to 260, and one heading for 200 goes to 65536 / 260 = 252. A target within the bound is taken
  // as it is.
  const std::int64_t scale = ratio > most                 ? most * state_.scale >> 8
                             : ratio * most < kOne * kOne ? Quotient<std::int64_t>(state_.scale * kOne, most)
                                                          : target_.scale;
  return {Towards(state_.black, target_.black, kBlackStep), Saturate<std::int16_t>(scale),
          Towards(state_.slope0, target_.slope0, kSlopeStep), Towards(state_.slope1, target_.slope1, kSlopeStep)};
}

void CToneCurveDrv::CurveGenerate() {
  // The curve runs from 0 to 1, so the two slopes fix it: slope0 * t + (1 - slope0 - cubic) * t^2
  // + cubic * t^3. If both are 256, a straight line is left.
  const std::int64_t slope0 = state_.slope0, cubic = slope0 + state_.slope1 - 2 * kOne;
  for (int i = 0; i < static_cast<int>(kBins); ++i) {
    const std::int64_t t = Clamp((i * state_.scale + 128) / 255 - state_.black, 0, kOne);
    const std::int64_t secant = (slope0 << 16 | 127) + (cubic * t + kOne * (kOne - slope0 - cubic)) * t;
    cubic_[i] = Saturate<std::uint16_t>(((secant >> 8) * t + 127) >> 8);
  }
  for (std::uint32_t k = 0; k < kBins; ++k) {
    const std::uint32_t encoded = kBaseCurve[k], whole = encoded >> 8, fraction = encoded & 0xff;
    output_[k] = FixedRound<8>((kOne - fraction) * cubic_[whole] + fraction * cubic_[whole + 1]);
  }
}

int CToneCurveDrv::Process(std::uint16_t lux, std::uint16_t gain) {
  if (manualControl_)
    params_ = manualParams_;
  else
    ParamsLookUp(lux, gain);
  reported_ = target_ = TargetCompute();
  reportedBlackLevel_ = params_[TONE_CURVE_PARAM_BLACKLEVEL];
  // Movement starts only past a threshold, but then goes on until the state equals the target.
  // Black going from 10 to 17 passes 12, 14 and 16 and arrives in the fourth frame, although 12 is
  // already within the threshold.
  reportedChanged_ = firstFrame_ || HasMoved();
  if (!reportedChanged_ && !converging_) return 0;

  reported_ = state_ = firstFrame_ ? target_ : NextStep();
  converging_ = state_ != target_;
  reportedChanged_ |= converging_;
  firstFrame_ = false;
  CurveGenerate();
  return 1;
}

// Puts full scale after the kBins entries, because the last of those stands for an input just
// below 1.
void CToneCurveDrv::GetMetaData(sToneCurveMetaData* out) const {
  *std::ranges::copy(output_, out->curve).out = UINT16_MAX;
}

void CToneCurveDrv::GetHostMetaData(sCIspMetaDataSharedToneCurve* out) const {
  if (!out) return;
  out->changed = reportedChanged_;
  out->blackLevel = reportedBlackLevel_;
  out->black = reported_.black;
  out->scale = reported_.scale;
  out->slope0 = reported_.slope0;
  out->slope1 = reported_.slope1;
  out->whiteWeight = params_[TONE_CURVE_PARAM_WHITEWEIGHT];
  out->linearityWhite = params_[TONE_CURVE_PARAM_LINEARITYWHITE];
  out->maxAdjustment = params_[TONE_CURVE_PARAM_MAXADJUSTMENT];
  out->linearityBlack = params_[TONE_CURVE_PARAM_LINEARITYBLACK];
}

// Expects the `stats` that BuildHistogram last received, since the sum is taken from that call and
// not computed again.
void CToneCurveDrv::MakeRGBYHistogram(const sRGBHistStats* stats, sCIspHistMetaData* out) const {
  constexpr std::uint8_t kFormat[] = {1, 0, 1};
  out->valid = 1;
  std::ranges::copy(kFormat, out->format);
  std::ranges::copy(stats->red, out->red);
  std::ranges::copy(stats->green, out->green);
  std::ranges::copy(stats->blue, out->blue);
  std::ranges::copy(sum_, out->sum);
}
