// The sequences that the firmware composes itself: one frame for each bank, scans of the spots, and the pulse trains
// with which the laser's compliance is measured.

#include <algorithm>
#include <array>
#include <cstring>

#include "camfirm/common/misc/Records.h"
#include "camfirm/filters/IC/Tof/CTofSequencer.h"

namespace {

// The last digit of a scan's identifier.
enum eFamily : std::uint32_t { kCoarseRaster = 1, kFineRaster = 2, kReferenceSweep = 3, kArraySplit = 4 };

constexpr std::uint32_t kStaticSoftwareSync = 101;
constexpr std::uint32_t kStaticExternalSync = 102;
// An identifier is one of these bases plus a family: 202 is the fine raster of the stored presets,
// 303 the reference sweep over the banks' current configurations.
constexpr std::uint32_t kStoredScans = 200;
constexpr std::uint32_t kCurrentScans = 300;
constexpr std::uint32_t kStaticIds[] = {10000, 20000};
// Indexed by family. A fine raster of four banks takes 720 identifiers, 11264 to 11983, and so
// ends well before the next range begins.
constexpr std::uint32_t kFamilyIds[] = {0, 0, 11264, 50176, 53248};
constexpr std::uint32_t kComplianceId = 100;

constexpr std::uint32_t kGridColumns = 12;
constexpr std::uint16_t kSpotOn = 0x0fff;
constexpr std::size_t kTuningOffset = 1620;  // Four bytes; the host may replace the last two.
constexpr std::size_t kScanWordsOffset = 1610;
constexpr std::size_t kScanWordsBytes = 8;
constexpr std::uint32_t kScanRegisters = 1u << 14;  // An offset frame's flag for the last nine registers.
constexpr std::uint8_t kSweepSteps = 70;

struct Preset {
  std::uint16_t version;
  std::uint16_t mode;
  tof::Counts counts;
  std::array<std::uint8_t, 10> periods;  // The list ends at a 0.
  std::uint16_t intensity;
  std::uint8_t repetitions;
  std::uint8_t referenceSpots[2];
  std::array<std::uint8_t, 4> tuning;
  std::uint8_t arrays;  // A bit for each per-spot array that is on.
};

// All ten periods are given, but with two repetitions only the first two set the time: 86155
// cycles of 57 + 59 ticks last 8.33 ms, so four banks fill 33.3 ms.
constexpr Preset kStatic = {
    6, 256, {86155, 73519}, {57, 59, 48, 46, 52, 49, 54, 55, 56, 57}, 170, 2, {0, 138}, {19, 221, 1, 16}, 0xf};
constexpr Preset kFamilies[] = {
    {},
    {6, 0, {187500, 175000}, {51}, 52, 0, {0, 138}, {209, 221, 6, 12}, 0xf},
    {6, 0, {187500, 175000}, {51}, 170, 0, {0, 138}, {209, 221, 16, 31}, 0x1},
    {5, 0, {187500, 175000}, {51}, 170, 0, {0, 70}, {209, 221, 0, 31}, 0xf},
    {5, 0, {761843, 738757}, {52}, 0, 0, {46, 93}, {19, 221, 0, 31}, 0x1},
};
constexpr Preset kCompliance = {6, 0, {}, {48}, 170, 0, {0, 138}, {209, 221, 0, 31}, 0xf};

// A row has one position more than `steps`, since the move back to its start is a frame too. The
// coarse raster thus visits 9 by 5 positions and the fine one 18 by 10.
struct Raster {
  std::int8_t step;
  std::int8_t steps;
  std::int8_t rows;
};
constexpr Raster kCoarse = {2, 8, 5};
constexpr Raster kFine = {1, 17, 10};

sCIspTofBankCommandParams ParamsOf(std::uint32_t bank) { return {std::uint8_t(bank), std::uint8_t(bank), 0, 0, 0}; }

void ArraysSet(sCIspTofFrameConfig& config, std::uint32_t arrays) {
  for (std::uint32_t array = 0; array < std::size(config.bank.spotValues); ++array)
    for (std::uint32_t spot = 0; spot < kTofSpots; ++spot)
      config.bank.spotValues[array][spot] = arrays >> array & 1 ? kSpotOn : 0;
}

// The spots form a regular grid that leaves room for the rasters. Each bank's is offset by half a pitch.
void PresetLoad(const Preset& preset, std::uint32_t bank, sCIspTofFrameConfig& config) {
  constexpr std::uint32_t kPitchX = 10, kPitchY = 14;
  // The same records serve one sequence after another, so what a preset does not name must not
  // remain from an earlier use.
  RecordClear(config);
  config.version = preset.version;
  config.operatingMode = preset.mode;
  config.bank.totalCount = preset.counts.total;
  config.bank.exposureCount = preset.counts.exposure;
  for (std::uint32_t spot = 0; spot < kTofSpots; ++spot) {
    // Spot 13 of bank 3 lies at x = 2 + 10 + 5 = 17 and y = 2 + 14 + 7 = 23. The bank's low bit
    // moves the grid in x, its high bit in y.
    config.bank.spots.spx[spot] = 2 + spot % kGridColumns * kPitchX + bank % 2 * kPitchX / 2;
    config.bank.spots.spy[spot] = 2 + spot / kGridColumns * kPitchY + bank / 2 * kPitchY / 2;
  }
  std::ranges::copy(preset.referenceSpots, config.bank.spots.refSpx);
  std::ranges::fill(config.bank.reserved0, 1);
  std::ranges::copy(preset.tuning, &tof::ByteAt(config, kTuningOffset));
  ArraysSet(config, preset.arrays);
  // `last` is the index of the final entry, not a count, and therefore follows i.
  for (std::uint8_t i = 0; i < preset.periods.size() && preset.periods[i]; ++i) {
    config.global.modulation.last = i;
    config.global.modulation.entries[i] = {0, preset.periods[i], 1};
  }
  config.global.laserIntensity = preset.intensity;
  config.global.repetitions = preset.repetitions;
}

// Gives a bank's own configuration the spots and the modulation of a scan. Its counts, laser
// intensity and tuning bytes stay as they are, unless BuiltinFramesAdd replaces some of them
// afterwards.
void SpotPatternTake(sCIspTofFrameConfig& pattern, sCIspTofFrameConfig& config) {
  config.operatingMode = 0;
  std::ranges::copy(pattern.bank.spots.spx, config.bank.spots.spx);
  std::ranges::copy(pattern.bank.spots.spy, config.bank.spots.spy);
  std::memcpy(config.bank.spotValues, pattern.bank.spotValues, sizeof config.bank.spotValues);
  std::copy_n(&tof::ByteAt(pattern, kScanWordsOffset), kScanWordsBytes, &tof::ByteAt(config, kScanWordsOffset));
  tof::TofCopyOffsetFrameFields(pattern.global, config.global, tof::kModulation | tof::kRepetitions | kScanRegisters);
}

// Both settings give the same frame time: 761843 cycles of 52 ticks and 900360 cycles of 44 ticks
// each last 33.01 ms, 1 ms of it unexposed. A change to the period therefore needs new counts.
void RevisionAdjust(sCIspTofFrameConfig& config, std::uint64_t revision) {
  const bool known = revision == 1 || revision == 2;
  config.bank.spots.refSpx[0] = 0x40;
  config.bank.spots.refSpx[1] = 0x4a;
  tof::ByteAt(config, kTuningOffset) = !known ? 0xd1 : revision == 1 ? 0x21 : 0x13;
  config.global.modulation.entries[0].period = known ? 0x34 : 0x2c;
  config.bank.totalCount = known ? 0x0b9ff3 : 0x0dbd08;
  config.bank.exposureCount = known ? 0x0b45c5 : 0x0d5275;
}

// The last identifier is inclusive, so `frames` must be at least 1.
sCIspTofFrameSequences OneSequence(std::uint32_t firstId, std::uint32_t frames) {
  return {1, kTofBanks, {{std::uint16_t(firstId), std::uint16_t(firstId + frames - 1), 1}}};
}

// Counts are cycles of 40 ns.
struct PulseTrain {
  tof::Counts frames[4];
  std::uint32_t firstPeriodMs;
  std::uint32_t periodMs;
  std::uint32_t oneShotId = kComplianceId;
  bool alternatesDark = false;  // Every other frame has no light.
  bool shortCycle = false;      // The sensor runs it with 47 ticks instead of 48.
};

// Up to mode 35, three pulse lengths alternate within each bank. Modes 12 to 23 pause 100 ms after
// a pulse and modes 24 to 35 pause 10 ms; the last four modes have one pulse of 7 ms for each
// bank.
PulseTrain PulseTrainOf(std::uint32_t mode) {
  constexpr std::uint32_t kMs = 25'000;
  constexpr std::uint32_t kExposures[] = {kMs, 10 * kMs, 100 * kMs};
  if (mode < 12) {
    // Mode 4, for example, has a long pulse of 10 ms and frames of 6, 15, 6 and 14 ms. They add up
    // to 41 ms, and the period is 1 ms longer.
    const std::uint32_t pulse = mode % 3 == 2 ? 50 * kMs : kExposures[mode % 3];
    return {{{6 * kMs, kMs}, {pulse + 5 * kMs, pulse}, {6 * kMs, kMs}, {pulse + 4 * kMs, pulse}},
            pulse / kMs + 29,
            2 * pulse / kMs + 22,
            kComplianceId + 1};
  }
  const std::uint32_t pulse = mode < 36 ? kExposures[mode % 3] : 7 * kMs;
  const std::uint32_t pause = mode < 24 ? 100 * kMs : 10 * kMs;
  const std::uint32_t period = pulse + pause;
  if (mode < 24 && mode % 3 == 2) {
    // Pulse and pause are 100 ms each here. A lit frame of 120 ms and a dark one of 80 ms make up
    // one period; the second lit frame is 10 ms shorter, so the train takes 390 of its 400 ms.
    const tof::Counts dark = {pause - 20 * kMs, pause - 30 * kMs};
    return {.frames = {{pulse + 20 * kMs, pulse}, dark, {pulse + 10 * kMs, pulse}, dark},
            .firstPeriodMs = (dark.total + 4 * (pulse + 20 * kMs)) / kMs,
            .periodMs = 2 * period / kMs,
            .alternatesDark = true};
  }
  // The third frame gives up 5 ms of its pause, so the train ends before its period does: mode 36
  // has 17 + 17 + 12 + 17 = 63 ms of 68.
  return {.frames = {{period, pulse}, {period, pulse}, {period - 5 * kMs, pulse}, {period, pulse}},
          .firstPeriodMs = 5 * period / kMs,
          .periodMs = 4 * period / kMs,
          .shortCycle = mode >= 24};
}

}  // namespace

// All frames of a train go to one bank, under the identifiers 100 to 103. An unknown mode adds no
// frames and returns an empty result.
CTofSequencer::Compliance CTofSequencer::ComplianceFramesAdd(std::uint32_t mode) {
  constexpr std::uint32_t kModes = 40;
  constexpr std::uint16_t kAlternatingIntensity = 141;
  constexpr std::uint8_t kShortPeriod = 47;
  if (mode >= kModes) return {};
  // Modes 3 to 5, 15 to 17 and 27 to 29 all measure bank 1, as does mode 37.
  const std::uint32_t bank = (mode < 36 ? mode / 3 : mode) % kTofBanks;
  const PulseTrain train = PulseTrainOf(mode);
  const auto cycles = [&](std::uint32_t count) {
    // A cycle of 47 ticks lasts 3.9167e-5 ms. The first division is in integers, which loses
    // nothing because these trains are made of whole milliseconds: 25000 cycles become 25531.
    return train.shortCycle ? static_cast<std::uint32_t>(count / 25'000 / 3.9166666666666665e-5) : count;
  };
  for (std::uint32_t i = 0; i < std::size(train.frames); ++i) {
    PresetLoad(kCompliance, bank, pattern_);
    pattern_.bank.totalCount = cycles(train.frames[i].total);
    pattern_.bank.exposureCount = cycles(train.frames[i].exposure);
    if (train.shortCycle) pattern_.global.modulation.entries[0].period = kShortPeriod;
    if (train.alternatesDark) pattern_.global.laserIntensity = i % 2 ? 0 : kAlternatingIntensity;
    store.AddFrame(ParamsOf(bank), pattern_, kComplianceId + i, /*derate=*/false, /*running=*/false);
  }
  return {OneSequence(kComplianceId, std::size(train.frames)), train.firstPeriodMs, train.periodMs, train.oneShotId};
}

// A preloaded configuration takes precedence over the base, so sequences made from the current
// settings start from it.
const sCIspTofFrameConfig& CTofSequencer::CurrentConfig(std::uint32_t bank) const {
  return banks_[bank].preloaded ? banks_[bank].preload.config : banks_[bank].base;
}

// These two return the number of frames. The frames are for a new sequence, even if one with their identifiers runs.
std::uint32_t CTofSequencer::FourFramesAdd(std::uint32_t firstId) {
  for (std::uint32_t bank = 0; bank < kTofBanks; ++bank)
    store.AddFrame(ParamsOf(bank), work_[bank], firstId + bank, /*derate=*/false, /*running=*/false);
  return kTofBanks;
}

// A raster's shifts add up, so its last one takes the spots back to where they began.
std::uint32_t CTofSequencer::ScanAdd(std::uint32_t family, std::uint32_t firstId, std::uint32_t chosen) {
  // Any value from kTofBanks on selects all banks.
  const std::uint32_t begin = chosen < kTofBanks ? chosen : 0;
  const std::uint32_t end = chosen < kTofBanks ? chosen + 1 : kTofBanks;
  std::uint32_t frames = 0;
  const auto round = [&](int dx, int dy, const std::uint8_t* spots) {
    // All banks take a step before any takes the next. With four banks, position p has the
    // identifiers firstId + 4p to firstId + 4p + 3.
    for (std::uint32_t bank = begin; bank < end; ++bank)
      store.AddOffsetFrame(ParamsOf(bank), {std::int8_t(dx), std::int8_t(dy)},
                           spots ? spots : work_[bank].bank.spots.refSpx, work_[bank].global, firstId + frames++,
                           spots ? tof::kShift | tof::kReferenceSpots : tof::kShift);
  };
  // Offset frames carry only changes, so each bank of the scan needs its whole configuration
  // before the first of them.
  for (std::uint32_t bank = begin; bank < end; ++bank) Preload(ParamsOf(bank), work_[bank], false);

  if (family == kReferenceSweep) {
    // The pairs run from (0, 70) to (69, 139), so the two spots together cover 140 positions. The
    // temporary array lives until `round` returns.
    for (std::uint8_t k = 0; k < kSweepSteps; ++k) round(0, 0, std::array{k, std::uint8_t(k + kSweepSteps)}.data());
    return frames;
  }
  const auto [step, steps, rows] = family == kCoarseRaster ? kCoarse : kFine;
  for (int row = 1; row <= rows; ++row) {
    for (int i = 0; i < steps; ++i) round(step, 0, nullptr);
    // In the coarse raster this undoes eight steps of 2 with a shift of -16 and goes on to the
    // next row. After the fifth row it shifts by -8 in y, which undoes the four row changes.
    round(-step * steps, row < rows ? step : -step * (rows - 1), nullptr);
  }
  return frames;
}

std::optional<sCIspTofFrameSequences> CTofSequencer::BuiltinFramesAdd(std::uint32_t id, std::uint32_t intensity,
                                                                      std::uint32_t paramA, std::uint32_t paramB,
                                                                      std::uint32_t chosen) {
  const std::uint32_t family = id % 100;
  const bool isStatic = id == kStaticSoftwareSync || id == kStaticExternalSync;
  const bool fromCurrent = id - family == kCurrentScans;
  if (!isStatic && (family < kCoarseRaster || family > kArraySplit || (!fromCurrent && id - family != kStoredScans)))
    return std::nullopt;

  const bool scans = !isStatic && family != kArraySplit;
  // Loaded for bank 0 whatever the bank, so all banks of a scan start on the same spots. For a
  // static sequence the loop replaces it with kStatic.
  PresetLoad(kFamilies[family], 0, pattern_);
  for (std::uint32_t bank = 0; bank < kTofBanks; ++bank) {
    sCIspTofFrameConfig& config = work_[bank];
    config = fromCurrent ? CurrentConfig(bank) : pattern_;
    if (isStatic) {
      PresetLoad(kStatic, bank, config);
    } else if (scans) {
      if (fromCurrent) SpotPatternTake(pattern_, config);
      if (intensity != kKeep) config.global.laserIntensity = intensity;
      if (paramA != kKeep) tof::ByteAt(config, kTuningOffset + 2) = paramA;
      if (paramB != kKeep) tof::ByteAt(config, kTuningOffset + 3) = paramB;
    } else {
      // Only the stored preset is fitted to the sensor; current configurations keep their own
      // timing.
      if (!fromCurrent) RevisionAdjust(config, sensor_.SpecialFn(kTofFnRevision, 0, 0, 0));
      std::ranges::fill(config.bank.reserved0, bank % 2 + 1);
      // Bank 2 gets the mask 4, which turns on the third array alone. The banks thus show a
      // different array each.
      ArraysSet(config, 1u << bank);
    }
  }

  // The two static ranges take turns, so a static sequence that directly follows another does not
  // reuse its identifiers.
  const std::uint32_t firstId = isStatic ? kStaticIds[usesSecondIds_] : kFamilyIds[family];
  usesSecondIds_ = !usesSecondIds_;
  return OneSequence(firstId, scans ? ScanAdd(family, firstId, chosen) : FourFramesAdd(firstId));
}
