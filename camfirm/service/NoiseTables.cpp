// The variance of a pixel is the sum of the read noise behind the analog amplifier, the read noise before it times the
// square of the gain, and the shot noise, which grows with the signal. A model gives the total read noise at a gain of
// 1 and, referred to the input, at a gain of 8; the two components follow from those.

#include "camfirm/service/NoiseTables.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"

namespace noise {
namespace {

constexpr std::uint64_t kOne = 65536;  // in 16.16 fixed point
constexpr std::uint32_t kHighestAnalogGain = 16 * kUnitGain;
constexpr std::size_t kLevels = kStandardLevels.size();

float Real(std::uint64_t fixed) { return static_cast<float>(fixed) / kOne; }

// A model that contradicts itself asks for the root of a negative number.
float Root(float value) { return std::sqrt(std::max(value, 0.0f)); }

Table AtAnalogGain(const sSensorNoiseModel& model, float gain) {
  const float conversion = Real(model.conversionGain);
  const float high = Real(model.readNoiseHighGain);
  const float unit = Real(model.readNoiseUnitGain);
  const float before = Root(high * high * (64.0f / 63) - unit * unit / 63);
  const float behind = Root(unit * unit * (64.0f / 63) - high * high * (64.0f / 63));
  const float readVariance = behind * behind + gain * gain * (before * before);
  const float shotVariancePerLevel = Quotient(1.0f, conversion) * gain;

  Table table;
  for (std::size_t i = 0; i < kLevels; ++i) {
    const float deviation = std::sqrt(readVariance + shotVariancePerLevel * kStandardLevels[i]);
    table[i] = Saturate<std::uint64_t>(conversion * 0x1p22f * deviation + 0.5f);
  }
  return table;
}

// A digital gain multiplies all noise, but an output level then stands for less light and so for less shot noise.
std::uint64_t WithDigitalGain(std::uint64_t deviation, std::uint64_t atBlack, std::uint32_t gain) {
  const float black = Real(atBlack);
  const float total = Real(deviation);
  const auto scale = static_cast<float>(gain);
  return Saturate<std::uint64_t>(scale * kUnitGain *
                                 Root(black * black + kUnitGain / scale * (total * total - black * black)));
}

void ApplyDigitalGain(Table& table, std::uint32_t gain) {
  if (gain == 0) gain = kUnitGain;
  const std::uint64_t atBlack = table[0];
  for (std::uint64_t& deviation : table) deviation = WithDigitalGain(deviation, atBlack, gain);
}

Table Interpolated(const GainTables& tables, std::uint32_t gain) {
  if (gain <= kUnitGain) return tables.front();
  if (gain >= kHighestAnalogGain) return tables.back();
  std::size_t below = 0;
  while (gain > kUnitGain << (below + 1)) ++below;
  const std::uint32_t low = kUnitGain << below;
  const std::uint32_t high = 2 * low;
  Table table;
  for (std::size_t i = 0; i < kLevels; ++i)
    table[i] = (tables[below + 1][i] * (gain - low) + tables[below][i] * (high - gain)) / (high - low);
  return table;
}

// Applies the part of a combined gain that lies beyond the last table, as a digital gain on the variances.
void ApplyExcessGain(Table& table, std::uint32_t gain) {
  const std::uint64_t excess = gain > kHighestAnalogGain ? gain * (kOne / kHighestAnalogGain) : kOne;
  const auto variance = [&](std::uint64_t deviation) {
    return (kOne / 2 + deviation * deviation / kOne * excess) / kOne;
  };
  const std::uint64_t addedReadVariance = variance(table[0]) * (excess - kOne) / kOne;
  for (std::uint64_t& deviation : table)
    deviation = Saturate<std::uint64_t>(std::sqrt(Real(variance(deviation) + addedReadVariance)) * kOne);
}

// A piecewise-linear curve of deviation over level, which extends its first and last segments.
class Curve {
 public:
  std::uint16_t LevelFromEnd(std::size_t back) const { return level_[std::max(count_, back) - back]; }

  void Append(std::uint32_t level, std::uint64_t value) {
    level_[count_] = static_cast<std::uint16_t>(level);
    value_[count_++] = value;
  }

  void KeepBelow(std::uint16_t level) { count_ = std::lower_bound(level_, level_ + count_, level) - level_; }

  std::uint64_t At(std::int64_t level) const {
    std::size_t k = 0;
    while (k + 2 < count_ && level > level_[k + 1]) ++k;
    const std::int64_t span = level_[k + 1] - level_[k];
    if (span <= 0) return value_[k];
    const std::int64_t sum = static_cast<std::int64_t>(value_[k]) * (level_[k + 1] - level) +
                             static_cast<std::int64_t>(value_[k + 1]) * (level - level_[k]);
    return static_cast<std::uint64_t>(std::max<std::int64_t>(sum / span, 0));
  }

 private:
  std::uint16_t level_[2 * kLevels] = {};
  std::uint64_t value_[2 * kLevels] = {};
  std::size_t count_ = 0;
};

}  // namespace

void Precompute(const sSensorNoiseModel& model, GainTables& tables) {
  for (std::size_t i = 0; i < tables.size(); ++i) tables[i] = AtAnalogGain(model, static_cast<float>(1 << i));
}

Table FromModel(const sSensorNoiseModel& model, const sNoiseTableRequest& request) {
  Table table = AtAnalogGain(model, static_cast<float>(request.analogGain) / kUnitGain);
  if (request.quarterDigitalGain)
    ApplyDigitalGain(table, request.digitalGain / 4);
  else if (request.digitalGain != 0 && request.digitalGain != kUnitGain)
    ApplyDigitalGain(table, request.digitalGain);
  return table;
}

Table FromTables(const GainTables& tables, const sNoiseTableRequest& request) {
  const std::uint32_t analog = request.analogGain;
  const std::uint32_t digital = request.digitalGain != 0 ? request.digitalGain : kUnitGain;
  const std::uint32_t gain = request.combineGains ? analog * digital / kUnitGain : analog;
  Table table = Interpolated(tables, gain);
  if (request.combineGains)
    ApplyExcessGain(table, gain);
  else
    ApplyDigitalGain(table, analog > kHighestAnalogGain ? digital * analog / kHighestAnalogGain : digital);
  return table;
}

// The table's points shrink towards the origin by the scale, and the first few, which then crowd together, are dropped.
// In a sensor whose noise is not monotonic, the levels above the shrunk range come from a second readout with the noise
// of a digital gain of 2, and a segment over the last points joins the two.
void ScaleLevels(Table& table, std::uint32_t scale, bool nonMonotonic) {
  constexpr std::size_t kJoinStart = 5;  // points from the end
  constexpr std::size_t kJoinEnd = 2;
  const std::size_t dropped = std::min<std::size_t>((scale / 4 + kUnitGain / 2) / kUnitGain, kLevels - 2);
  Curve curve;
  for (std::size_t i = dropped; i < kLevels; ++i)
    curve.Append(kStandardLevels[i] * kUnitGain / scale, table[i] * kUnitGain / scale);

  if (nonMonotonic) {
    const std::uint16_t joinEnd = curve.LevelFromEnd(kJoinEnd);
    curve.KeepBelow(curve.LevelFromEnd(kJoinStart));
    for (std::size_t i = 0; i < kLevels; ++i)
      if (kStandardLevels[i] > joinEnd)
        curve.Append(kStandardLevels[i], WithDigitalGain(table[i], table[0], 2 * kUnitGain));
  }
  for (std::size_t i = 0; i < kLevels; ++i) table[i] = curve.At(kStandardLevels[i]);
}

Deviations Narrowed(const Table& table) {
  Deviations narrow;
  for (std::size_t i = 0; i < kLevels; ++i) narrow[i] = Saturate<std::uint32_t>(table[i]);
  return narrow;
}

std::uint32_t At(const Deviations& table, std::uint16_t level) {
  if (level == 0) return table.front();
  if (level >= kStandardLevels.back()) return table.back();
  const std::size_t k = std::ranges::lower_bound(kStandardLevels, level) - kStandardLevels.begin();
  const std::uint64_t toAbove = kStandardLevels[k] - level;
  const std::uint64_t fromBelow = level - kStandardLevels[k - 1];
  return static_cast<std::uint32_t>((table[k - 1] * toAbove + table[k] * fromBelow) / (toAbove + fromBelow));
}

}  // namespace noise
