#include "camfirm/drivers/STROBE/FlashPlanner.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"
#include "camfirm/common/misc/BoardDesign.h"

namespace strobe {
namespace {

constexpr std::uint32_t kPerMille = 1000;
constexpr float kMinWarmShareLimit = 0.1f;
constexpr float kBestColor = 19;
constexpr float kMaxColorDistance = 100;

// The weight of the least warm share, by the scene's brightness.
constexpr float kBlendLevels[] = {0, 1, 2, 5};
constexpr float kBlendWeights[] = {1, 0.5f, 0.25f, 0};

// Copies a table whose first column rises, or nothing.
template <typename Entry, std::size_t capacity>
bool TableCopy(Entry (&to)[capacity], const void* table, std::uint32_t count) {
  if (!table || count < 2 || count > capacity) return false;
  const auto keyAt = [table](std::uint32_t row) {
    std::uint16_t key;
    std::memcpy(&key, static_cast<const std::uint8_t*>(table) + row * sizeof(Entry), sizeof key);
    return key;
  };
  for (std::uint32_t row = 1; row < count; ++row)
    if (keyAt(row) <= keyAt(row - 1)) return false;
  std::memcpy(to, table, count * sizeof(Entry));
  return true;
}

std::uint32_t DivideRounded(std::uint32_t dividend, std::uint32_t divisor) {
  return Quotient(dividend + divisor / 2, divisor);
}

}  // namespace

float CurrentScale::WarmShare(std::uint32_t pair) const {
  const Colors<std::uint32_t> currents = Currents(pair);
  return Quotient(static_cast<float>(currents.warm), static_cast<float>(currents.Sum()));
}

std::uint32_t CurrentScale::NearestCode(double milliamps) const {
  return std::min(Saturate<std::uint32_t>(std::max(milliamps - base, 0.0) / step + 0.5), codeMask);
}

FlashPlanner::FlashPlanner(const CurrentModel& currentModel, const FlashTables& tables) : model(currentModel) {
  ColorTableSet(tables.minCct, tables.maxCct, static_cast<std::uint32_t>(tables.colors.size()), tables.colors.data());
  LumaTableSet(tables.warmLumaFactor, static_cast<std::uint32_t>(tables.luma.size()), tables.luma.data());
}

bool FlashPlanner::ColorTableSet(std::uint32_t minCct, std::uint32_t maxCct, std::uint32_t count, const void* table) {
  if (!TableCopy(colors_, table, count)) return false;
  colorCount_ = static_cast<std::int32_t>(count);
  cctRange_[0] = static_cast<std::uint16_t>(minCct);
  cctRange_[1] = static_cast<std::uint16_t>(maxCct);
  cctStep_ = colors_[1].cct - colors_[0].cct;

  flash_ = RangeFind(&ColorEntry::flash);
  fullScaleMa_ = model.flash.Currents(flash_.maxPair).cool;
  const std::int32_t bestFlash = BestEntry(&ColorEntry::flash, flash_, flash_.low);
  flash_.minWarmShare = std::min(model.flash.WarmShare(colors_[bestFlash].flash.pair), kMinWarmShareLimit);

  torch_ = RangeFind(&ColorEntry::torch);
  const std::int32_t bestTorch = BestEntry(&ColorEntry::torch, torch_, bestFlash);
  torch_.minWarmShare = std::min(model.torch.WarmShare(colors_[bestTorch].torch.pair), kMinWarmShareLimit);
  return true;
}

bool FlashPlanner::LumaTableSet(std::uint32_t warmFactor, std::uint32_t count, const void* table) {
  if (!TableCopy(luma_, table, count)) return false;
  lumaCount_ = count;
  warmLumaFactor_ = static_cast<std::uint16_t>(warmFactor);
  return true;
}

FlashPlanner::Range FlashPlanner::RangeFind(LightColumn column) const {
  Range range{.low = colorCount_ - 1};
  for (std::int32_t i = 0; i < colorCount_; ++i) {
    const std::uint16_t pair = (colors_[i].*column).pair;
    if (!pair) continue;
    if (colors_[i].cct >= cctRange_[0]) range.low = std::min(range.low, i);
    if (colors_[i].cct <= cctRange_[1]) range.high = i;
    range.maxPair = pair;
  }
  return range;
}

std::int32_t FlashPlanner::BestEntry(LightColumn column, const Range& range, std::int32_t start) const {
  std::int32_t best = start;
  float least = kMaxColorDistance;
  for (std::int32_t i = range.low; i < range.high; ++i) {
    const float distance = std::fabs(static_cast<float>((colors_[i].*column).color[1]) / kPerMille - kBestColor);
    if (distance >= least) continue;
    least = distance;
    best = i;
  }
  return best;
}

std::int32_t FlashPlanner::IndexOf(std::uint16_t cct) const {
  return Quotient(cct - colors_[0].cct + cctStep_ / 2, cctStep_);
}

FlashPlanner::Pairs FlashPlanner::TablePairs(std::uint16_t cct) const {
  const ColorEntry& entry = colors_[Clamp(IndexOf(cct), 0, colorCount_ - 1)];
  return {entry.torch.pair, entry.flash.pair};
}

FlashPlanner::Pairs FlashPlanner::MapCCT(std::uint16_t cct, std::uint32_t blend) const {
  const std::int32_t index = IndexOf(cct);
  const float weight = PiecewiseLinear(kBlendLevels, kBlendWeights, static_cast<float>(blend));
  return {Blend(&ColorEntry::torch, model.torch, torch_, index, weight),
          Blend(&ColorEntry::flash, model.flash, flash_, index, weight)};
}

std::uint32_t FlashPlanner::Blend(LightColumn column, const CurrentScale& scale, const Range& range, std::int32_t index,
                                  float weight) const {
  const std::uint32_t pair = (colors_[Clamp(index, range.low, range.high)].*column).pair;
  const auto total = static_cast<float>(scale.Currents(pair).Sum());
  const float share = std::max(range.minWarmShare * weight + scale.WarmShare(pair) * (1 - weight),
                               scale.WarmShare((colors_[range.high].*column).pair));
  const float warm = std::trunc(share * total + 0.5f);
  return CodePair({scale.NearestCode(total - warm), scale.NearestCode(warm)});
}

// From full scale on, luminance and current are taken to be the same.
std::uint32_t FlashPlanner::LumaLookup(LumaColumn from, LumaColumn to, std::uint32_t value) const {
  if (value >= kPerMille) return value;
  std::uint32_t k = 1;
  while (k < lumaCount_ - 1 && luma_[k].*from < value) ++k;
  const LumaEntry &below = luma_[k - 1], &above = luma_[k];
  constexpr std::int64_t kOne = kFixedOne<8>;
  const std::int64_t fraction = (std::int64_t{value} - below.*from) * kOne / std::max(above.*from - below.*from, 1);
  return Saturate<std::uint16_t>(FixedRound<8>(fraction * (above.*to) + (kOne - fraction) * (below.*to)));
}

Colors<std::uint16_t> FlashPlanner::RegisterToNormalizedLuminance(eLight light, std::uint32_t pair) const {
  const Colors<std::uint32_t> currents = ScaleOf(light).Currents(pair);
  const auto luminance = [this](std::uint32_t milliamps, LumaColumn led) {
    return Saturate<std::uint16_t>(
        LumaLookup(&LumaEntry::current, led, DivideRounded(milliamps * kPerMille, fullScaleMa_)));
  };
  const std::uint32_t warm = DivideRounded(luminance(currents.warm, &LumaEntry::warm) * warmLumaFactor_, kPerMille);
  return {luminance(currents.cool, &LumaEntry::cool), Saturate<std::uint16_t>(warm)};
}

std::uint32_t FlashPlanner::NormalizedLuminanceToRegister(eLight light, Colors<std::uint16_t> luminance) const {
  const auto code = [&](std::uint32_t value, LumaColumn led) {
    const std::uint64_t current = LumaLookup(led, &LumaEntry::current, value);
    return ScaleOf(light).NearestCode(Saturate<std::uint16_t>(QuotientNearest(current * fullScaleMa_, kPerMille)));
  };
  return CodePair({code(luminance.cool, &LumaEntry::cool),
                   code(DivideRounded(luminance.warm * kPerMille, warmLumaFactor_), &LumaEntry::warm)});
}

std::uint32_t FlashPlanner::FlashScale(std::uint32_t pair, std::uint16_t factor) const {
  const Colors<std::uint16_t> luminance = RegisterToNormalizedLuminance(eLight::Flash, pair);
  const auto scaled = [factor](std::uint32_t value) { return Saturate<std::uint16_t>(FixedRound<8>(value * factor)); };
  return NormalizedLuminanceToRegister(eLight::Flash, {scaled(luminance.cool), scaled(luminance.warm)});
}

std::uint32_t FlashPlanner::LuminanceRatio(std::uint32_t torchPair, std::uint32_t flashPair) const {
  const Colors<std::uint16_t> torch = RegisterToNormalizedLuminance(eLight::Torch, torchPair);
  const Colors<std::uint16_t> flash = RegisterToNormalizedLuminance(eLight::Flash, flashPair);
  return static_cast<std::uint16_t>(FixedRatio<8>(flash.cool + flash.warm, torch.cool + torch.warm));
}

void LedCalibrationParse(const std::uint8_t* data, std::uint32_t platform, sPerModuleLEDCalibData* calibration) {
  constexpr std::uint8_t kVersionMask = 0x3F, kPresent = 0x80, kFirstVersionWithChecksum = 2;
  struct Limits {
    std::uint16_t low, high;
  };
  static constexpr Limits kLimitsParvo[] = {{8192, 16384}, {1638, 8192}, {4915, 11469}, {4915, 11469}};
  static constexpr Limits kLimits162[] = {{17945, 20909}, {1283, 3119}, {6809, 7853}, {5397, 8085}};
  static constexpr Limits kOtherLimits[] = {{4096, 24576}, {1024, 8192}, {2048, 16384}, {2048, 16384}};
  const eBoard board = BoardDesignOf(platform);
  const Limits* limits = board == eBoard::Parvo ? kLimitsParvo : board == eBoard::Board162 ? kLimits162 : kOtherLimits;

  struct {
    std::uint8_t header;
    std::uint8_t reserved;
    std::uint16_t ratios[4];  // 2.14; the second LED's come first
    std::uint16_t checksum;
  } stored;
  std::memcpy(&stored, data, sizeof stored);
  calibration->version = stored.header & kVersionMask;
  calibration->valid = 0;
  if (!(stored.header & kPresent)) return;

  std::uint32_t sum = 0;
  for (std::size_t i = 0; i < std::size(stored.ratios); ++i) {
    if (stored.ratios[i] < limits[i].low || stored.ratios[i] > limits[i].high) return;
    sum += stored.ratios[i];
  }
  if (sum > 0x1'0000) sum -= 0x1'0000;
  if (calibration->version >= kFirstVersionWithChecksum && sum != stored.checksum) return;

  calibration->valid = 1;
  calibration->led[0] = {FixedToFloat<14>(stored.ratios[2]), FixedToFloat<14>(stored.ratios[3])};
  calibration->led[1] = {FixedToFloat<14>(stored.ratios[0]), FixedToFloat<14>(stored.ratios[1])};
}

}  // namespace strobe
