#pragma once

#include <cstdint>
#include <span>

#include "camfirm/bases/ExposureModes.h"
#include "camfirm/bases/ExposureParams.h"
#include "camfirm/drivers/Algorithm/3A/FlickerGrid.h"

struct sExposureGainLUTEntry {
  std::uint64_t timeNs;
  std::uint32_t gain;      // The gain that is reached at this time, 8.8.
  std::uint64_t eitTicks;  // `timeNs` at the clock of the moment at which the table was loaded.
};

namespace AE {

enum eTableSource : std::uint8_t {
  kTableDefault = 0,
  kTableFromHost = 1,
  kTableVariant = 2,
  kTableShortExposure = 3,  // For AE_TABLE_CUSTOM only.
};

// Says how a growing EIT is spent: on time up to an entry's time, then on gain up to its gain, and so on.
struct ExposureGainTable {
  static constexpr std::uint32_t kEntriesMax = 16;

  // Takes at most kEntriesMax entries.
  void Load(std::span<const sCAEExpGainEntry> from, std::uint8_t newSource, std::uint32_t clock);
  std::span<const sExposureGainLUTEntry> Used() const { return {entries, count}; }

  std::uint8_t source = kTableDefault;
  std::uint16_t count = 0;
  sExposureGainLUTEntry entries[kEntriesMax] = {};
};

struct TableEntries {
  std::span<const sCAEExpGainEntry> main;
  std::span<const sCAEExpGainEntry> secondExposure;  // Empty if the second exposure shares the main table.
};

// Returns the built-in entries of a table, which are empty for a type that has none.
TableEntries BuiltInTable(eCAETableType type, std::uint64_t camera, std::uint8_t source, bool usesOtherTables);

struct LookUpLimits {
  FlickerGrid flicker;
  std::uint64_t flickerPeriod;
  std::uint32_t lineLength;
  std::uint32_t gainCap;
  std::uint32_t maxHighGain;
  std::uint64_t minTime;  // 0 for no limit, as with the next two.
  std::uint64_t maxTime;
  std::uint64_t penultimateTime;  // The last entry but one is not rounded up beyond it.
};

struct TimeAndGain {
  std::uint32_t time;
  std::uint16_t gain;
};

// Splits an EIT by a table of 1 to 16 entries. Any other table gives zeros.
TimeAndGain LookUp(std::uint64_t eit, std::span<const sExposureGainLUTEntry> table, const LookUpLimits& limits);

// Reads a table as a curve of gain over EIT, with straight lines on logarithmic axes. An empty table gives 256.
float GainOnLogCurve(std::uint64_t eit, std::span<const sExposureGainLUTEntry> table);

}  // namespace AE
