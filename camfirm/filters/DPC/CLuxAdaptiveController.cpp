/*
 * Turns a light level into a knob by way of a table per identifier. SetLuxLevel converts the light
 * to the chosen scale and stores it; CalculateKnobFromCurrentLux then applies the table's bias,
 * either to that level before the look-up or to the knob after it. The scale must be chosen before
 * the level is set, because a later change does not convert the stored level.
 */
#include "camfirm/filters/DPC/CLuxAdaptiveController.h"

#include <algorithm>
#include <bit>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

namespace {

// Interpolates between the two points around the level and stays flat beyond the ends. The light
// levels must ascend. With points 10 => 100 and 20 => 200, level 13 gives (3 x 200 + 7 x 100) / 10
// = 130.
std::uint32_t KnobAt(const sLATable& table, std::uint32_t level) {
  if (table.count == 0 || level <= table.lightLevel[0]) return table.knobLevel[0];
  const std::uint32_t last = table.count - 1;
  if (level >= table.lightLevel[last]) return table.knobLevel[last];
  // The level now lies strictly between the first and last points, so there are at least two and
  // the search stops by the last.
  std::uint32_t above = 1;
  while (table.lightLevel[above] < level) ++above;
  const std::uint32_t fromBelow = level - table.lightLevel[above - 1], toAbove = table.lightLevel[above] - level;
  return Quotient(fromBelow * table.knobLevel[above] + toAbove * table.knobLevel[above - 1], fromBelow + toAbove);
}

}  // namespace

void CLuxAdaptiveController::SetLuxLevel(std::uint16_t lux) {
  luxLevel_ = luxScale_ == LUX_SCALE_LOG2 ? EstimateLog2(lux) : lux;
}

int CLuxAdaptiveController::SetLATable(eLATableID id, const sLATable* table) {
  if (id >= kTables || table->count == 0 || table->count > sLATable::kPointsMax) return kFailed;
  laTables_[id] = *table;
  return 0;
}

int CLuxAdaptiveController::GetLATable(eLATableID id, sLATable* table) const {
  if (id >= kTables) return kFailed;
  *table = laTables_[id];
  return 0;
}

int CLuxAdaptiveController::SetLABias(eLATableID id, const sLATableBias* bias) {
  if (id >= kTables) return kFailed;
  laBias_[id] = *bias;
  return 0;
}

int CLuxAdaptiveController::GetLABias(eLATableID id, sLATableBias* bias) const {
  if (id >= kTables) return kFailed;
  *bias = laBias_[id];
  return 0;
}

// The integer part is the position of the highest bit. Each fraction bit comes from squaring: x lies in [r, 2r) for a
// reference r, so the bit is set exactly when x squared reaches twice r squared. Both are scaled down between steps to
// keep the squares small. Five bits are found and rounded to four.
std::uint32_t CLuxAdaptiveController::EstimateLog2(std::uint32_t x) {
  constexpr std::uint32_t kNibbleMax = 15;
  constexpr int kFractionBits = 5;
  // Besides log2(1) = 0, this covers 0, for which the highest bit has no position.
  if (x < 2) return 0;
  const std::uint32_t whole = std::bit_width(x) - 1;
  std::uint64_t value = x, reference = std::uint64_t{1} << whole;
  std::uint32_t fraction = 0;
  for (int bit = 0; bit < kFractionBits; ++bit) {
    value *= value;
    reference *= reference;
    const bool set = value >= 2 * reference;
    fraction = fraction << 1 | set;
    if (set) reference *= 2;
    // The reference is a power of two and stays at 16 or more, so shifting loses precision only in
    // the value.
    while (reference >= 1 << 16) {
      const int shift = reference >= 1 << 24 ? 16 : 12;
      value >>= shift;
      reference >>= shift;
    }
  }
  // Rounding can turn 31 into 16, which would spill into the integer part, so it is capped
  // instead: 63 gives 5 and 15, or 95.
  return std::min(whole, kNibbleMax) << 4 | std::min((fraction + 1) >> 1, kNibbleMax);
}

std::uint32_t CLuxAdaptiveController::CalculateKnobFromCurrentLux(eLATableID id) {
  if (id >= kTables) return 0;
  const sLATableBias& bias = laBias_[id];
  // A negative light offset works by wrapping in the 16-bit level: -10 becomes 65526, and 100 +
  // 65526 is stored as 90.
  const std::uint32_t unsignedBias = static_cast<std::uint16_t>(bias.value);
  if (bias.type == sLATableBias::kLightOffset) luxLevel_ += unsignedBias;
  if (bias.type == sLATableBias::kLightScale) luxLevel_ = unsignedBias * luxLevel_ >> 8;

  const std::uint32_t knob = KnobAt(laTables_[id], luxLevel_);
  if (bias.type == sLATableBias::kKnobScale) return Saturate<std::uint8_t>(unsignedBias * knob >> 8);
  // Takes the signed value, so a bias of -50 turns a knob of 200 into 150.
  if (bias.type == sLATableBias::kKnobOffset) return Saturate<std::uint8_t>(bias.value + static_cast<int>(knob));
  return knob;
}

int CLuxAdaptiveController::Info() const {
  CObject::Info();
  outputter_("  TABLES: ColorSat (%d), Sharpness (%d), DRC (%d)\n", LA_TABLE_COLOR_SAT, LA_TABLE_SHARPNESS,
             LA_TABLE_DRC);
  outputter_(" m_luxLevel=%d, LuxScale=%s\n", luxLevel_, luxScale_ == LUX_SCALE_LINEAR ? "Linear" : "Log2");
  for (std::uint32_t id = 0; id < kTables; ++id) {
    const sLATable& table = laTables_[id];
    outputter_("  TABEL %d: \n", id);
    outputter_("      Mode=%s, ManualLevel=%d\n", laMode[id].mode == sLAMode::kAuto ? "AUTO" : "MANAUAL",
               laMode[id].manualLevel);
    outputter_("      BiasType=%d, value=%d\n", laBias_[id].type, laBias_[id].value);
    for (int i = 0; i < table.count; ++i)
      outputter_("      #%d, lightLevel (%d) => knobLevel (%d)\n", i, table.lightLevel[i], table.knobLevel[i]);
  }
  return 0;
}
