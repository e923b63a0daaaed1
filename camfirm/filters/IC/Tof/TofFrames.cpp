/*
 * Converts cycle counts to seconds and back, keeps enough blanking after an exposure, and lays out
 * frame configurations in the sensor's byte order. ValidateFrameConfig measures a frame through
 * TofGetFrameDuration and lowers its exposure count if too little time remains; CountsRetime goes
 * the other way, from seconds to counts. The byte-order functions and TofCopyOffsetFrameFields
 * work from tables of byte offsets, so a change to the layout of the records must be carried into
 * those tables. Timing has to be worked out before a record is converted, since it reads the
 * fields in host order.
 */
#include "camfirm/filters/IC/Tof/TofFrames.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace tof {
namespace {

constexpr char kLogSource[] = "filters/IC/CImageCaptureTq6Tof";

// This is 1 / 1.02. The log divides by it to show the periods from before the derating.
constexpr double kDerating = 0.9803921568627451;
constexpr double kMinBlankingMs = 0.33;

// Runs of words, by their offset in a frame's configuration.
struct Words {
  std::uint16_t offset;
  std::uint16_t count;
  std::uint8_t bytes;
};
// Offsets count from the start of the frame, and Swap takes off the part that precedes the bank.
// {4, 1, 2} is therefore the bank's first word.
constexpr Words kCommonWords[] = {{4, 1, 2}, {442, 4 * kTofSpots + 1, 2}, {1596, 2, 4}, {1606, 7, 2}};
constexpr Words kLaterWords = {1620, 4, 4};
constexpr Words kES1Words = {1622, 2, 4};
constexpr std::size_t kBankOffset = offsetof(sCIspTofFrameConfig, bank);

// Where each part of the global configuration begins, for the flags from kIntensity on, and its size.
constexpr struct {
  // Entry 0 belongs to bit 2. kModulation, bit 5, thus selects the 65 bytes at 0, kRepetitions,
  // bit 9, the byte at 137, and bit 14 the nine bytes at 142.
  std::uint8_t offset, bytes;
} kGlobalParts[] = {{130, 2}, {132, 2}, {134, 1}, {0, 65},  {65, 65}, {135, 1}, {136, 1},
                    {137, 1}, {138, 1}, {139, 1}, {140, 1}, {141, 1}, {142, 9}};

// Reversing is its own inverse, so a second pass over the same words would bring back the host's
// order.
void Swap(void* bank, Words words) {
  auto* word = static_cast<std::uint8_t*>(bank) + words.offset - kBankOffset;
  for (std::uint32_t i = 0; i < words.count; ++i, word += words.bytes) std::reverse(word, word + words.bytes);
}

// `last` is an index, so there is at least one entry. The bound keeps a table that IsWellFormed
// rejects from being read past its end.
std::span<const sCIspTofPriModulation::Entry> InUse(const sCIspTofPriModulation& table) {
  return {table.entries, std::min(table.last + 1u, kTofModulationEntries)};
}

// Takes the blanking off the frame's time and counts the cycles that fit in the rest: 187500
// cycles of 42.5 ns last 7.97 ms, which leaves 7.64 ms or about 179735 cycles.
std::uint32_t LongestExposure(std::uint32_t totalCount, double cycleSeconds) {
  const double cycleMs = cycleSeconds * 1000;
  return Saturate<std::uint32_t>(Quotient(cycleMs * totalCount - kMinBlankingMs, cycleMs));
}

bool BlankingCheck(Periods periods) {
  // An exposure longer than its frame gives a negative value, which fails the check as well.
  const double blankingMs = (periods.total - periods.exposure) * 1000.0;
  if (blankingMs >= kMinBlankingMs) return true;
  FFW_WARNING("Blanking time too short: %f < %f", blankingMs, kMinBlankingMs);
  return false;
}

Periods PeriodsOf(const sCIspTofFrameConfig& config, std::uint8_t repetition) {
  const sCIspTofGlobalConfig& global = config.global;
  return {TofGetFrameDuration(config.bank.totalCount, global.modulation, global.repetitions, repetition),
          TofGetFrameDuration(config.bank.exposureCount, global.modulation, global.repetitions, repetition)};
}

}  // namespace

// `last` is an index and must stay below the table's size; `repetitions` is a count and may equal
// it.
bool IsWellFormed(const sCIspTofGlobalConfig& global) {
  return global.modulation.last < kTofModulationEntries && global.dithering.last < kTofModulationEntries &&
         global.repetitions <= kTofModulationEntries;
}

float TofGetFrameDuration(std::uint32_t count, const sCIspTofPriModulation& table, std::uint8_t repetitions,
                          std::uint8_t repetition, double tickSeconds) {
  std::uint64_t ticks = 0;
  for (std::uint32_t i = 0; i < std::min<std::uint32_t>(repetitions, kTofModulationEntries); ++i)
    if (repetition == kAllRepetitions || repetition == i) ticks += std::uint64_t{count} * table.entries[i].period;

  if (repetitions == 0) {
    // With entries of 3 cycles at 50 ticks and 1 cycle at 60, a count of 10 makes two whole
    // patterns and a rest of 2. The rest goes to the first entry: 8 * 50 + 2 * 60 = 520 ticks.
    std::uint64_t patternCycles = 0;
    for (const auto& entry : InUse(table)) patternCycles += entry.cycles;
    const auto patterns = Quotient<std::uint64_t>(count, patternCycles);
    std::uint64_t rest = count - patterns * patternCycles;
    for (const auto& entry : InUse(table)) {
      const auto partial = std::min(rest, std::uint64_t{entry.cycles});
      ticks += (patterns * entry.cycles + partial) * entry.period;
      rest -= partial;
    }
  }
  return static_cast<float>(static_cast<double>(ticks) * tickSeconds);
}

Periods ValidateFrameConfig(sCIspTofFrameConfig& config, std::uint8_t bank, bool derate) {
  // Derating comes first, so the periods, the blanking check and the result all follow from the
  // reduced counts.
  if (derate) {
    config.bank.totalCount = static_cast<std::uint32_t>(config.bank.totalCount * kDerating);
    config.bank.exposureCount = static_cast<std::uint32_t>(config.bank.exposureCount * kDerating);
  }
  const sCIspTofGlobalConfig& global = config.global;
  const std::uint32_t total = config.bank.totalCount;
  const auto cycleNs = [&](Periods periods) { return Quotient<double>(periods.total * 1e9, total); };
  // Measured before any shortening, so the caller gets the exposure that was asked for, not the
  // one that is left in `config`.
  const Periods whole = PeriodsOf(config, kAllRepetitions);

  if (global.repetitions == 0) {
    if (derate)
      CLogger::Print("ValidateFrameConfig ORIG TE=%f ORIG TP=%f\n", whole.exposure * 1000 / kDerating,
                     whole.total * 1000 / kDerating);
    CLogger::Print("ValidateFrameConfig V=%d OM=%d BNK=0x%x TE=%f TP=%f P=%f INT=0x%x\n", config.version,
                   config.operatingMode, bank, whole.exposure * 1000, whole.total * 1000, cycleNs(whole),
                   global.laserIntensity);
    double sum = 0;
    for (const auto& entry : InUse(global.modulation)) sum += entry.period;
    if (!BlankingCheck(whole))
      config.bank.exposureCount = LongestExposure(total, sum / InUse(global.modulation).size() * kTickSeconds);
    return whole;
  }

  CLogger::Print("ValidateFrameConfig V=%d OM=%d BNK=0x%x INT=0x%x\n", config.version, config.operatingMode, bank,
                 global.laserIntensity);
  // One exposure count serves all repetitions, so the tightest limit wins. It is kept aside until
  // the loop ends, so that each repetition is checked with the original exposure.
  std::uint32_t exposure = config.bank.exposureCount;
  for (std::uint8_t i = 0; i < global.repetitions; ++i) {
    const Periods one = PeriodsOf(config, i);
    if (derate)
      CLogger::Print("ValidateFrameConfig REP=%d ORIG TE=%f ORIG TP=%f\n", i, one.exposure * 1000 / kDerating,
                     one.total * 1000 / kDerating);
    CLogger::Print("ValidateFrameConfig REP=%d TE=%f TP=%f P=%f\n", i, one.exposure * 1000, one.total * 1000,
                   cycleNs(one));
    if (!BlankingCheck(one))
      exposure = std::min(exposure, LongestExposure(total, global.modulation.entries[i].period * kTickSeconds));
  }
  config.bank.exposureCount = exposure;
  return whole;
}

Counts CountsRetime(Periods periods, std::uint8_t repetitions, const std::uint32_t (&modulation)[2],
                    std::uint32_t pll) {
  const double tick = Quotient<double>(kNominalPll, pll) * kTickSeconds;
  // One count is spent once in each repetition. With two repetitions of 57 and 59 ticks it costs
  // 58 * 2 = 116 ticks, so 8.328 ms at the nominal clock give 86155 counts again.
  const double cycle = tick * (static_cast<double>(modulation[0]) + modulation[1]) / 2 * std::max<int>(repetitions, 1);
  Counts counts = {Saturate<std::uint32_t>(Quotient<double>(periods.total, cycle)),
                   Saturate<std::uint32_t>(Quotient<double>(periods.exposure, cycle))};
  // The repetition with the shorter period has the least blanking and so sets the limit.
  if (repetitions != 0)
    counts.exposure =
        std::min(counts.exposure, LongestExposure(counts.total, tick * std::min(modulation[0], modulation[1])));
  return counts;
}

void TofCopyOffsetFrameFields(const sCIspTofGlobalConfig& from, sCIspTofGlobalConfig& to, std::uint32_t flags) {
  // kShift and kReferenceSpots lie below this flag and kAbsolute above the last one, so they copy
  // nothing here.
  std::uint32_t flag = kIntensity;
  for (const auto [offset, bytes] : kGlobalParts) {
    if (flags & flag)
      std::memcpy(reinterpret_cast<std::uint8_t*>(&to) + offset, reinterpret_cast<const std::uint8_t*>(&from) + offset,
                  bytes);
    flag <<= 1;
  }
}

// Works in place, so it may run only once on a record.
void TofBankConfigSetHwByteOrder(sCIspTofBankConfig* bank) {
  for (const Words& words : kCommonWords) Swap(bank, words);
  Swap(bank, kLaterWords);
}

void TofFrameConfigSetHwByteOrder(const sCIspTofFrameConfig& config, sCIspTofFrameConfigES1* image) {
  constexpr std::size_t kShared = offsetof(sCIspTofFrameConfigES1, global);
  constexpr std::size_t kMovedToEnd = 2;  // These bytes follow the two words in the first revision.
  constexpr std::size_t kWordBytes = kES1Words.count * kES1Words.bytes;
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(&config);
  std::memcpy(image, bytes, kShared);
  // Must precede the two copies below, as it replaces the whole global part, including the bytes
  // that they fill.
  image->global = GlobalImageES1(config.global);
  // Bytes 1624 to 1631 of the host's record move up to the start of this area, and bytes 1622 and
  // 1623 go behind them.
  std::memcpy(image->global.spec.bytes, bytes + kShared + kMovedToEnd, kWordBytes);
  std::memcpy(image->global.spec.bytes + kWordBytes, bytes + kShared, kMovedToEnd);
  void* bank = reinterpret_cast<std::uint8_t*>(image) + kBankOffset;
  for (const Words& words : kCommonWords) Swap(bank, words);
  Swap(bank, kES1Words);
}

sCIspTofGlobalConfig GlobalImage(sCIspTofGlobalConfig global) {
  // Entries beyond `last` keep the host's byte order.
  for (std::size_t i = 0; i < InUse(global.modulation).size(); ++i)
    global.modulation.entries[i].cycles = __builtin_bswap16(global.modulation.entries[i].cycles);
  global.ditheringWord = __builtin_bswap16(global.ditheringWord);
  return global;
}

sCIspTofGlobalConfigES1 GlobalImageES1(const sCIspTofGlobalConfig& global) {
  sCIspTofGlobalConfigES1 image = {};
  image.modulation.last = global.modulation.last;
  std::ranges::transform(InUse(global.modulation), image.modulation.entries, [](const auto& entry) {
    return sCIspTofPriModulationES1::Entry{entry.period, __builtin_bswap16(entry.cycles)};
  });
  // One copy fills both registers, which relies on their being adjacent and in the same order as
  // the host's fields from laserIntensity on.
  std::memcpy(reinterpret_cast<std::uint8_t*>(&image) + offsetof(sCIspTofGlobalConfigES1, register01F4),
              reinterpret_cast<const std::uint8_t*>(&global) + offsetof(sCIspTofGlobalConfig, laserIntensity),
              sizeof image.register01F4 + sizeof image.register40CE);
  return image;
}

}  // namespace tof
