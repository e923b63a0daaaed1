#pragma once

#include <array>
#include <cstdint>

#include "camfirm/common/misc/sSensorNoiseModel.h"

// The conditions for which a noise table is wanted. Gains are 8.8 fixed point.
struct sNoiseTableRequest {
  bool combineGains = false;  // treats the product of both gains as analog gain
  bool useModelB = false;
  bool quarterDigitalGain = false;
  bool allowPrecomputed = false;
  bool flag = false;       // only part of the cache key
  std::uint16_t word = 0;  // only part of the cache key
  std::uint16_t analogGain = 256;
  std::uint16_t digitalGain = 256;  // 0 counts as 1.0
  std::uint16_t otherGain = 256;    // only part of the cache key
  std::uint16_t levelScale = 256;   // above 1.0, signal and noise have been divided by it

  bool operator==(const sNoiseTableRequest&) const = default;
};

// The arithmetic of CNoiseModel. A table holds the standard deviation at each standard level, in 16.16 fixed point.
namespace noise {

inline constexpr std::uint32_t kUnitGain = 256;
inline constexpr std::array<std::uint16_t, 33> kStandardLevels = {
    0,   16,  32,  48,  64,  80,  96,  112, 128, 144, 160, 176, 192, 208, 224, 240, 256,
    288, 320, 352, 384, 416, 448, 480, 512, 576, 640, 704, 768, 832, 896, 960, 1024};

using Table = std::array<std::uint64_t, kStandardLevels.size()>;
using GainTables = std::array<Table, 5>;  // at analog gains of 1, 2, 4, 8 and 16
using Deviations = std::array<std::uint32_t, kStandardLevels.size()>;

void Precompute(const sSensorNoiseModel& model, GainTables& tables);
// Both apply the request's gains: the first evaluates the model, and the second interpolates precomputed tables.
Table FromModel(const sSensorNoiseModel& model, const sNoiseTableRequest& request);
Table FromTables(const GainTables& tables, const sNoiseTableRequest& request);
// Re-expresses a table for a signal that has been divided by `scale` / 256.
void ScaleLevels(Table& table, std::uint32_t scale, bool nonMonotonic);
Deviations Narrowed(const Table& table);
// Interpolates linearly, and holds the last value beyond the last level.
std::uint32_t At(const Deviations& table, std::uint16_t level);

}  // namespace noise
