// The split by tables, each a curve of times and gains for a growing EIT. The EIT up to which the second exposure fits
// into the frame is found here, too.

#include <algorithm>

#include "camfirm/drivers/Algorithm/3A/CAEAFE.h"
#include "camfirm/drivers/Algorithm/3A/ExposureArithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace AE;

// Loads exposure tables, from the host or built in, and splits a target EIT by looking it up in
// them. Each table type has its own main table and a pointer, in tables.sifrTables, to the one its
// second exposure uses. The split looks up the main exposure, then the second if there is one,
// then has ComputeFrameSize fit them into the frame; a type without a table goes to the split by
// regions. DetermineSifrTurnoffEIT searches with the same lookup, so its answer depends on the
// tables, and loading one marks the boundaries as changed.
int CAEAFE::ExposureGainTableSet(std::uint64_t camera, eCAETableType type, std::uint16_t count,
                                 const sCAEExpGainEntry* entries, std::uint8_t source) {
  if (type >= AE_TABLES) return kFailed;
  // A custom table is the host's only if its source says exactly that; the other types take any
  // source but the default as the host's.
  const bool isFromHost = type == AE_TABLE_CUSTOM ? source == kTableFromHost : source != kTableDefault;
  if (isFromHost && (!entries || count == 0 || count > ExposureGainTable::kEntriesMax)) return kFailed;
  const TableEntries chosen =
      isFromHost ? TableEntries{{entries, count}, {}} : BuiltInTable(type, camera, source, tables.usesOtherTables);
  // With no built-in table to load, the table already in place stays and the call still succeeds.
  if (chosen.main.empty()) return 0;

  tables.byType[type].Load(chosen.main, source, limits.eitClock);
  tables.sifrTables[type] = &tables.byType[type];
  if (!chosen.secondExposure.empty()) {
    tables.secondExposure.Load(chosen.secondExposure, source, limits.eitClock);
    tables.sifrTables[type] = &tables.secondExposure;
  }
  sifr.boundariesChanged = convergence.forceUpdate = true;
  return 0;
}

int CAEAFE::ExposureGainTableGet(eCAETableType type, std::uint16_t* count, sCAEExpGainEntry* entries,
                                 std::uint8_t* source) const {
  if (type >= AE_TABLES) return kFailed;
  const ExposureGainTable& table = tables.byType[type];
  *count = table.count;
  *source = table.source;
  // `entries` must have room for all of the table's used entries, since `count` is only written.
  for (const sExposureGainLUTEntry& entry : table.Used()) *entries++ = {entry.timeNs, entry.gain};
  return 0;
}

void CAEAFE::LookUpExposureParamsFromTable(std::uint64_t eit, const sExposureGainLUTEntry* table, std::uint64_t count,
                                           std::uint32_t* time, std::uint16_t* gain, std::uint64_t maxTime,
                                           std::uint32_t minTime, std::uint32_t flickerFreq) const {
  const FlickerGrid grid =
      flickerFreq != 0 ? FlickerGridAt(flickerFreq) : FlickerGrid{flicker.flickerFreq, limits.eitClock};
  const LookUpLimits within = {
      .flicker = grid,
      .flickerPeriod = flickerFreq != 0 ? grid.Period() : flicker.flickerPeriod,
      .lineLength = limits.virtFrmWidth,
      .gainCap = limits.GainCap(),
      .maxHighGain = limits.maxHighAGC,
      .minTime = minTime,
      .maxTime = maxTime,
      .penultimateTime = tables.tableSplitMode() == kTableShortExposure ? limits.Lines(limits.virtFrmHeight) : 0,
  };
  const TimeAndGain result = LookUp(eit, {table, count}, within);
  *time = result.time;
  *gain = result.gain;
}

// Returns the type of the table that splits a stream's exposures, or Tables::kNoTable.
std::uint32_t CAEAFE::StreamTable() const {
  return tables.tableSplitMode() != kTableDefault ? AE_TABLE_CUSTOM : tables.sifrTableType;
}

std::uint64_t CAEAFE::TableTimeLimit() const {
  // One line more than the longest frame passes here; ComputeFrameSize later cuts the time to the
  // frame less its margin.
  return std::min(limits.maxEITExtFrame, limits.Lines(std::uint64_t{limits.maxVirtFrmHeight} + 1));
}

void CAEAFE::SetParamsToMeetTargetEIT(std::uint64_t eit, eCAETableType type, EITUpdateParams* update,
                                      const TableSplitOptions& how) {
  if (!how.noEITClamp) eit = Usable(eit);
  // Of the remaining options, only the frame size reaches the split by regions.
  if (!HasTable(type)) return SetParamsToMeetTargetEIT(eit, update, how.frameSize);

  const ExposureGainTable& table = tables.byType[type];
  const std::uint64_t maxTime = how.noFrameLimit ? 0 : TableTimeLimit();
  LookUpExposureParamsFromTable(eit, table.entries, table.count, &update->exposure, &update->analogGain, maxTime, 0,
                                UsableFlickerFreq(flicker.flickerFreq));
  update->ispGain = kUnityGain;
  split.gainAtCap = std::min(table.Used().back().gain, limits.maxHighAGC) <= update->analogGain;

  // A negative mode leaves the choice to DecideSifr. Any other sets it outright, as long as the
  // second exposure is enabled, with no hysteresis or hold.
  if (how.sifrMode < 0) {
    DecideSifr(eit, *update);
  } else {
    update->sifrOn = frame.sifrEnabled ? how.sifrMode : 0;
    update->sifrHeld = false;
  }
  if (update->sifrOn || update->sifrHeld) {
    SecondExposureFromTable(type, how.sifrRatio > 0 ? how.sifrRatio : sifr.sifrRatio, maxTime, *update);
  } else {
    update->sifrExposure = update->sifrAnalogGain = update->sifrIspGain = 0;
  }

  // Comes after the second exposure is set, as it reserves blank lines for it and may cut it.
  ComputeFrameSize(update, how.frameSize, how.noFrameLimit);
  update->updateFlags = kAEUpdateRegular;
  split.frameSizeAtMax = update->vFrameSize >= limits.maxVirtFrmHeight;
}

void CAEAFE::SecondExposureFromTable(eCAETableType type, float ratio, std::uint64_t maxTime,
                                     EITUpdateParams& update) const {
  const std::uint64_t period = flicker.flickerPeriod, main = WithGain(update.exposure, update.analogGain);
  std::uint64_t aim = Scaled(main, ratio);
  // Under flickering light the second exposure grows to a whole period over the half stop below one.
  const float blendFrom = static_cast<float>(period) / 1.414f;
  // With `main` at 0.85 of a period and a ratio of 0.25, the share is about 0.49 and the aim rises
  // from 0.21 to about 0.52 of a period. A period of 0 skips this, and with it the division.
  if (aim < period && flicker.flickerStatus == kPhotometerFlickers && main >= blendFrom) {
    const float share = (main - blendFrom) / (period - blendFrom);
    aim = main >= period ? period : Saturate<std::uint64_t>(share * main + (1 - share) * aim);
  }
  const ExposureGainTable& table = *tables.sifrTables[type];
  // The aim includes gain, so the table splits it anew and does not take over the main exposure's
  // gain.
  LookUpExposureParamsFromTable(aim, table.entries, table.count, &update.sifrExposure, &update.sifrAnalogGain, maxTime,
                                0, UsableFlickerFreq(flicker.flickerFreq));
  update.sifrIspGain = update.ispGain;
}

std::uint64_t CAEAFE::SifrTurnoff() const {
  if (tables.tableSplitMode() == kTableVariant)
    return Scaled(limits.eitClock, frame.camera == kTeleChannel ? 0.6666667f : 1.0666667f);
  return DetermineSifrTurnoffEIT(static_cast<eCAETableType>(StreamTable()), sifr.sifrRatio);
}

// Bisects on a logarithmic scale, to within 3.5%, for the largest EIT whose main exposure leaves room for the second.
std::uint64_t CAEAFE::DetermineSifrTurnoffEIT(eCAETableType type, float /*ratio*/) const {
  constexpr std::uint32_t kResolution = 265;
  if (!HasTable(type)) return SifrTurnoffByRegions();
  const auto table = tables.byType[type].Used();
  const bool isNominal = tables.tableSplitMode() == kTableShortExposure;
  const std::uint64_t room =
      DifferenceOrZero(isNominal ? limits.virtFrmHeight : limits.maxVirtFrmHeight, sifr.sifrBlankLines);
  // Asks the same lookup, with the same time limit and flicker frequency, as the split itself, so
  // the search sees the times that the split would choose.
  const auto linesAt = [&](std::uint64_t eit) {
    std::uint32_t time;
    std::uint16_t gain;
    LookUpExposureParamsFromTable(eit, table.data(), table.size(), &time, &gain, TableTimeLimit(), 0,
                                  UsableFlickerFreq(flicker.flickerFreq));
    return QuotientNearest(time, limits.virtFrmWidth);
  };

  std::uint64_t low = WithGain(table.front().eitTicks, table.front().gain);
  std::uint64_t high = WithGain(table.back().eitTicks, table.back().gain);
  // These two exits cover a table that fits wholly or not at all, and leave `low` fitting and
  // `high` not fitting for the loop.
  if (linesAt(high) <= room) return high;
  if (linesAt(low) >= room) return low;
  while (high > WithGain(low, kResolution)) {
    // The geometric mean is the midpoint on a logarithmic scale: between 100 and 10000 it tries
    // 1000.
    const auto middle = Saturate<std::uint64_t>(std::sqrt(static_cast<float>(low) * static_cast<float>(high)));
    if (middle <= low || middle >= high) break;  // A host's table may start at or near 0.
    (linesAt(middle) > room ? high : low) = middle;
  }
  return low;
}
