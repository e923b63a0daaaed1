#include "camfirm/filters/Algorithm/3A/ShadingModulation.h"

#include <algorithm>
#include <span>

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"
#include "camfirm/drivers/Algorithm/3A/CAdaptiveLS.h"

namespace {

constexpr sLSCModulationTable kBuiltInTable = {3, 128, {110, 40, 10}, {256, 64, 16}};
constexpr std::uint8_t kFlashFrames = 3;
constexpr float kLowLightGain = 16;
constexpr std::uint32_t kSnapDistance = 4;
constexpr float kLuxFilterWeight = 0.6f;

// The built-in mode's limit on the strength, by the total gain.
constexpr float kGains[] = {1, 8, 64, 120};
constexpr float kGainLimits[] = {1, 1, 0.8f, 0.5f};

bool HasPoints(const auto* table) { return table && table->count >= 1 && table->count <= table->kPointsMax; }

}  // namespace

void ShadingModulation::TablesSet(const sLSCModulationTable* table, const sLSCLuxModulationTable* luxTable) {
  if (!HasPoints(table)) return;
  table_ = table;
  luxTable_ = HasPoints(luxTable) ? luxTable : nullptr;
  reportedBrightness[0] = table->brightness[0];
  reportedBrightness[1] = table->brightness[table->count - 1];
  reportedWeight[0] = table->weight[0];
  reportedWeight[1] = table->weight[table->count - 1];
}

const sLSCModulationTable& ShadingModulation::ActiveTable() const {
  return mode == LS_MODULATION_BUILT_IN || !table_ ? kBuiltInTable : *table_;
}

std::uint32_t ShadingModulation::ComputeModulationWeight(std::uint32_t brightness) const {
  const sLSCModulationTable& table = ActiveTable();
  if (brightness >= table.brightness[0]) return table.weight[0];
  for (std::uint32_t i = 1; i < table.count; ++i)
    if (brightness > table.brightness[i])
      return LineAt(brightness, table.brightness[i], table.brightness[i - 1], table.weight[i], table.weight[i - 1]);
  return table.weight[table.count - 1];
}

void ShadingModulation::Modulate(const sLsConfigMeta& frame, std::uint32_t brightness, bool startsStream,
                                 sLensShadingState& state) const {
  const float gain =
      FixedToFloat<8>(frame.analogGain) * FixedToFloat<8>(frame.sensorDigitalGain) * FixedToFloat<8>(frame.ispGain);
  const std::uint32_t previous = startsStream ? brightness : state.brightnessTarget;
  const std::uint32_t target = gain >= kLowLightGain ? brightness : kFullBrightness;
  const std::uint32_t weight = ActiveTable().filterWeight;
  const std::uint32_t filtered = FixedRound<8>(previous * (kFixedOne<8> - weight) + weight * target);
  state.brightnessTarget = AbsoluteDifference(filtered, target) > kSnapDistance ? filtered : target;
  state.strength = ComputeModulationWeight(state.brightnessTarget);

  if (luxTable_) {
    const float factor = PiecewiseLinear(std::span(luxTable_->lux, luxTable_->count), luxTable_->factor, frame.lux);
    state.luxStrength = Saturate<std::uint32_t>(factor * kFullStrength * kLuxFilterWeight +
                                                state.luxStrength * (1 - kLuxFilterWeight) + 0.5f);
    state.strength = std::min(state.strength, state.luxStrength);
  }
  if (mode == LS_MODULATION_BUILT_IN) {
    const float limit = PiecewiseLinear(kGains, kGainLimits, gain);
    state.strength = std::min(state.strength, Saturate<std::uint32_t>(limit * kFullStrength + 0.5f));
  }
}

void ShadingModulation::Update(const sLsConfigMeta& frame, bool startsStream, bool fixed, sLensShadingState& state) {
  const std::uint32_t brightness = std::min(frame.brightness, kFullBrightness);
  flashCountdown_ = frame.flash == 1 ? kFlashFrames : std::max(flashCountdown_ - 1, 0);
  const bool active = !state.perNodeNormalization && (enabled || state.modulationEnable);
  const bool held = suspended || flashCountdown_ > 0 || state.modulationSuspend;

  if (manual || !active) {
    state.strength = manual ? manualStrength : kFullStrength;
    state.brightnessTarget = brightness;
    state.alsActive = false;
  } else if (!fixed && !held) {
    Modulate(frame, brightness, startsStream, state);
  }
  state.modulationEnable = enabled;
  state.modulationMode = mode;
  state.modulationSuspend = suspended;
}
