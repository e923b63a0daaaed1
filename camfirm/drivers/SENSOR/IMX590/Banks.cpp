// Banks, global settings and the monitor of the breakdown voltage.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/SENSOR/IMX590/CImageSensorIMX590.h"
#include "camfirm/drivers/SENSOR/IMX590/IMX590RegSetting.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace IMX590;

// The host's tools know these messages by their line numbers.
#define TOF_ERROR(line, ...) (LogsErrors() ? CLogger::Error("ERR: ", kLogSource, line, __VA_ARGS__) : 0)

namespace {

constexpr unsigned kArrayColumns = 140;

// Bits of the mask that both TofGlobalConfigSet methods take. The parts that need only single
// bytes have their bits in kByteSettings.
enum GlobalPart : std::uint32_t {
  kPartWord = 0x08,
  // Stands for register 0x01F6 on the later revision and for 0x40CE on the first. In kByteSettings
  // it also marks the place where the word register has its turn.
  kPartFirstByte = 0x10,
  kPartModulation = 0x20,
  kPartDithering = 0x40,
  kAllParts = 0xFFFF'FFFF,
};
constexpr std::uint16_t kWordRegister = 0x01F4, kDitheringWord = 0x0064, kLastModulation = 0x012F;

// The settings of one byte, in the order in which they are written.
constexpr struct ByteSetting {
  // Entries may share a bit: 0x4000 selects nine registers, which are then compared and written
  // one by one.
  std::uint32_t part;
  std::uint16_t reg;
  // The offset is used on the caller's settings and on the shadow alike, so both must have the
  // layout of sCIspTofGlobalConfig.
  std::size_t offset;
} kByteSettings[] = {
    {kPartFirstByte, 0x01F6, offsetof(sCIspTofGlobalConfig, register01F6)},
    {0x0080, 0x0177, offsetof(sCIspTofGlobalConfig, register0177)},
    {0x0100, 0x0176, offsetof(sCIspTofGlobalConfig, register0176)},
    {0x0200, 0x01E0, offsetof(sCIspTofGlobalConfig, repetitions)},
    {0x0400, 0x0079, offsetof(sCIspTofGlobalConfig, register0079)},
    {0x0800, 0x0078, offsetof(sCIspTofGlobalConfig, register0078)},
    {0x1000, 0x01F1, offsetof(sCIspTofGlobalConfig, register01F1)},
    {0x2000, 0x007F, offsetof(sCIspTofGlobalConfig, register007F)},
    {0x4000, 0x0068, offsetof(sCIspTofGlobalConfig, registers0068[0])},
    {0x4000, 0x0069, offsetof(sCIspTofGlobalConfig, registers0068[1])},
    {0x4000, 0x006A, offsetof(sCIspTofGlobalConfig, registers0068[2])},
    {0x4000, 0x006B, offsetof(sCIspTofGlobalConfig, registers0068[3])},
    {0x4000, 0x006C, offsetof(sCIspTofGlobalConfig, registers0068[4])},
    {0x4000, 0x006D, offsetof(sCIspTofGlobalConfig, registers0068[5])},
    {0x4000, 0x485F, offsetof(sCIspTofGlobalConfig, register485F)},
    {0x4000, 0x0128, offsetof(sCIspTofGlobalConfig, register0128)},
    {0x4000, 0x0129, offsetof(sCIspTofGlobalConfig, register0129)},
};

// Gives a view of the record and no copy, so the record must outlive it. A const record gives
// read-only bytes.
template <typename Record>
auto BytesOf(Record& record) {
  using Byte = std::conditional_t<std::is_const_v<Record>, const std::uint8_t, std::uint8_t>;
  return std::span<Byte>(reinterpret_cast<Byte*>(&record), sizeof record);
}

// Low bit first, starting at 0.
std::uint16_t BankCrc(std::span<const std::uint8_t> bytes) {
  // The polynomial is in reflected form, to match the shift to the right. A single byte 0x01 gives
  // 0xB400 after the first bit and 0x0168 after the other seven.
  constexpr std::uint16_t kPolynomial = 0xB400;
  std::uint16_t crc = 0;
  for (const std::uint8_t byte : bytes) {
    crc ^= byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? kPolynomial : 0);
  }
  return crc;
}

// The bank sits from bit 16 upwards and the context in the lowest three bits: bank 2 with context
// 2 adds 0x20002 to the opcode.
std::uint32_t OpenCommand(std::uint32_t bank, std::uint32_t context) { return kOpenBank | bank << 16 | (context & 7); }

// The cycles that are left for recharging once the monitor has had its millisecond of a 1.2 GHz clock.
std::uint32_t RechargeCycles(std::uint32_t cycles, std::uint32_t modulation) {
  constexpr std::uint32_t kMostCycles = 15'000;
  constexpr double kNeededTicks = 1'200'000;
  // One cycle lasts modulation * 8 / 9.6 ticks. At a modulation of 12 that is 10 ticks, so the
  // needed 1,200,000 ticks take 120,000 cycles.
  const auto ticksOf = [modulation](std::uint32_t count) {
    return static_cast<float>(count) * static_cast<float>(modulation) * 8 / 9.6;
  };
  if (ticksOf(cycles - kMostCycles) >= kNeededTicks) return kMostCycles;
  if (ticksOf(cycles) >= kNeededTicks)
    return Saturate<std::uint32_t>((cycles * modulation * 8 / 9.6 - kNeededTicks) / modulation * 8 / 9.6 + 0.5);
  CLogger::Log("Out of bounds while calculating VBDRCHG_PRI: %f < %f\n", ticksOf(cycles), kNeededTicks);
  return 0;
}

}  // namespace

// TofTbcSeqSet compares with this value and writes whatever differs from it, so the next real
// sequence goes out again even if it equals the last one.
void CImageSensorIMX590::BankSequenceForget() { bankSequence_ = {{4, 4, 4, 4, 0}}; }

// Brings the shadows in line with the sensor. What can be read byte by byte is read back, while
// the tables keep the 0xFF filling, which makes their next setting go out whole. It uses the bus,
// so the sensor must be powered.
void CImageSensorIMX590::InitCache() {
  std::ranges::fill(BytesOf(bankCaches_), 0);
  std::ranges::fill(bankConfigured_, false);
  std::ranges::fill(BytesOf(shadows_), 0xFF);
  monitorPeriod_ = 0;  // The next bank sets the monitor up.
  for (const ByteSetting& setting : kByteSettings) {
    BytesOf(shadows_.global)[setting.offset] = ReadOneByte(setting.reg);
    // Only one entry carries this part, so the word is read once, at the place where
    // TofGlobalConfigSet would write it.
    if (setting.part != kPartFirstByte) continue;
    // The sensor keeps the high byte of this word at the lower address: 0x12 at 0x01F4 and 0x34 at
    // 0x01F5 make 0x1234.
    const std::uint8_t high = ReadOneByte(kWordRegister);
    shadows_.global.register01F4 = static_cast<std::uint16_t>(high << 8 | ReadOneByte(kWordRegister + 1));
  }
  // This word has its low byte first, unlike the one above. TofDitheringSet relies on that when it
  // sends the value just as it lies in memory.
  const std::uint8_t low = ReadOneByte(kDitheringWord);
  shadows_.global.ditheringWord = static_cast<std::uint16_t>(ReadOneByte(kDitheringWord + 1) << 8 | low);
}

// Two columns share a range of addresses, and each row has its own. Spots that share a read-out must keep a distance.
int CImageSensorIMX590::TofValidateBankConfig(const sCIspTofBankSpCfg& spots) const {
  // The steps are both the offset between neighbouring address ranges and the least distance
  // between spots that are compared below.
  constexpr unsigned kStepX = 14, kRangeX = 69, kStepY = 9, kRangeY = 80, kSide = kGridSide;
  for (unsigned i = 0; i < kTofSpots; ++i) {
    const unsigned row = i / kSide, column = i % kSide, x = spots.spx[i], y = spots.spy[i];
    // Columns 2 and 3 may use x from 14 to 83, and row 2 may use y from 19 to 99, both ends
    // included.
    const unsigned firstX = column / 2 * kStepX, firstY = 1 + row * kStepY;
    if (x < firstX || x > firstX + kRangeX) {
      TOF_ERROR(1704, "Error in SPX address range for SP: %u (row: %u, col: %u)\n", i, row, column);
      TOF_ERROR(1705, "spx:%u, spXAddressRanges[%u]={%u, %u}\n", x, column, firstX, firstX + kRangeX);
      return 1;
    }
    if (y < firstY || y > firstY + kRangeY) {
      TOF_ERROR(1712, "Error in SPY address range for SP: %u (row: %u, col: %u)\n", i, row, column);
      TOF_ERROR(1713, "spy:%u, spXAddressRanges[%u]={%u, %u}\n", y, row, firstY, firstY + kRangeY);
      return 1;
    }
    // The neighbour two columns on is the next one of the same parity. It must lie at least 14 to
    // the right, so x = 20 needs 34 or more there. The first condition keeps i + 2 from running
    // into the next row.
    if (column + 2 < kSide && spots.spx[i + 2] < x + kStepX) {
      TOF_ERROR(1721, "Error in horizontal spot spacing for SP: %u (row: %u, col: %u)\n", i, row, column);
      TOF_ERROR(1722, "spCfg->spx[%u] = %u, spCfg->spx[%u] = %u\n", i, x, i + 2, spots.spx[i + 2]);
      return 1;
    }
    // The spot below must be at least 9 further down. The last row has none below it, and the
    // first condition keeps the index inside the array.
    if (row + 1 < kSide && spots.spy[i + kSide] < y + kStepY) {
      TOF_ERROR(1730, "Error in vertical spot spacing for SP: %u (row: %u, col: %u)\n", i, row, column);
      TOF_ERROR(1731, "spCfg->spy[%u] = %u, spCfg->spy[%u] = %u\n", i, y, i + kSide, spots.spy[i + kSide]);
      return 1;
    }
  }
  for (unsigned i = 0; i < std::size(spots.refSpx); ++i) {
    // Reference spots have only their x checked, which may run from 0 to 139.
    if (spots.refSpx[i] < kArrayColumns) continue;
    TOF_ERROR(1740, "Error in SPX address range for REF SP: %u, spx = %u\n", i, spots.refSpx[i]);
    return 1;
  }
  return 0;
}

// The sequence goes on if the sensor stays busy or does not answer.
int CImageSensorIMX590::BankCommand(std::uint32_t command) {
  const int result = WriteValue(kBankCommand, command, sizeof command);
  // BitsWait gives up after 100 ms, so a sensor that stays busy holds up each bank command for
  // that long. The result that goes back is that of the write alone.
  if (BitsWait(kBankBusy, 0xFF, false) != 0) TOF_ERROR(1630, "Error reading from TBCBSY (0x%x)\n", kBankBusy);
  return result;
}

// The checksum travels in the low bits of the commit command itself. Without a check the sensor
// gets another opcode.
int CImageSensorIMX590::BankCommit(bool check, std::uint16_t crc) {
  return BankCommand((check ? kCommitChecked : kCommitUnchecked) | crc);
}

// Gives the error of the bus if the read fails, and otherwise 1 if the sensor reports an error, or
// 0.
int CImageSensorIMX590::BankErrorTake() {
  std::uint8_t error = 0;
  if (const int result = ReadBytes(kBankError, {&error, 1})) {
    TOF_ERROR(1647, "Error reading from TBCERR (0x%x)\n", kBankError);
    return result;
  }
  // The error is cleared here so that it is not taken for one of the next bank.
  if (error) WriteValue(kBankError, 0);
  return error != 0;
}

// Runs of changed words go out as bursts, and the bytes behind the last whole word one by one.
int CImageSensorIMX590::WriteBankCached(Bytes block, std::uint8_t bank, bool* changed) {
  // The longest run is rounded down to whole words. A burst limit of 30 bytes, for instance, would
  // allow runs of 28.
  constexpr std::size_t kWord = 4, kMaxRun = kMaxBurstBytes / kWord * kWord;
  std::uint8_t* const cache = BytesOf(bankCaches_[bank]).data();
  const std::size_t wholeWords = block.size() / kWord * kWord;
  // False behind the last whole word, which also ends a run there and keeps the comparison inside
  // the block.
  const auto differs = [&](std::size_t at) { return at < wholeWords && std::memcmp(&block[at], cache + at, kWord); };
  for (std::size_t at = 0, length = 0; at < block.size(); at += length) {
    length = at < wholeWords ? kWord : 1;
    // If the words at 0, 4 and 12 have changed, 0 to 7 go out as one burst, 8 is passed over and
    // 12 gets a burst of its own. An unchanged word still reaches WriteIfChanged, which then
    // writes nothing.
    if (differs(at)) {
      while (length < kMaxRun && differs(at + length)) length += kWord;
    }
    const auto reg = static_cast<std::uint16_t>(kBank + at);
    if (const int result = WriteIfChanged(reg, cache + at, &block[at], length, changed)) {
      TOF_ERROR(1609, "Error writing to 0x%x\n", reg);
      return result;
    }
  }
  return 0;
}

// A bank that has failed counts as not configured, so that it is written whole the next time.
int CImageSensorIMX590::BankWrite(const sCIspTofBankCommandParams& params, bool* changed, Bytes block,
                                  const sCIspTofBankSpCfg& spots) {
  // The size of the block tells the revisions apart, so the two bank structures must never become
  // equally long.
  const bool firstRevision = block.size() == sizeof(sCIspTofBankConfigES1);
  const std::uint8_t bank = params.bank;
  *changed = false;
  // A refused bank costs nothing: no command has gone out yet, and the cache and its flag stay as
  // they were.
  if (bank >= kTofBanks || TofValidateBankConfig(spots) != 0) return 1;
  // With each cached byte inverted, no byte of the block can equal the cache, so WriteBankCached
  // sends the whole bank.
  if (!bankConfigured_[bank])
    std::ranges::transform(block, BytesOf(bankCaches_[bank]).data(), [](std::uint8_t byte) { return ~byte; });
  // Cleared before the first command and set again at the very end, so each early return below
  // leaves the bank marked for a full write.
  bankConfigured_[bank] = false;

  // kContextOfBank is a placeholder for the context that has the bank's own number.
  const std::uint32_t open = OpenCommand(bank, params.context == params.kContextOfBank ? bank : params.context);
  // The first revision gets the command without the wait for the busy flag that BankCommand adds.
  if (const int result = firstRevision ? WriteValue(kBankCommand, open, sizeof open) : BankCommand(open)) return result;
  if (const int result = WriteBankCached(block, bank, changed)) return result;
  // The cache holds the count with its high byte first: 00 01 86 A0 becomes 100,000 after the
  // swap. It must be read after WriteBankCached, which has just brought the cache up to date.
  if (!firstRevision) TofVbdMonitorParamsSet(__builtin_bswap32(bankCaches_[bank].exposureCount), nullptr);
  // The checksum covers the whole block, including the words that were not sent because the sensor
  // already has them.
  if (const int result = BankCommit(params.checksum, params.checksum ? BankCrc(block) : 0)) return result;
  if (const int result = params.checksum ? BankErrorTake() : 0) {
    TOF_ERROR(firstRevision ? 1878 : 1814, "Checksum verification failed\n");
    return result;
  }
  bankConfigured_[bank] = true;
  return 0;
}

// The overload fixes the length of the block, and BankWrite derives the revision from that length.
int CImageSensorIMX590::TofBankConfigSet(const sCIspTofBankCommandParams* bank, bool* changed,
                                         const sCIspTofBankConfig* config) {
  return BankWrite(*bank, changed, BytesOf(*config), config->spots);
}

int CImageSensorIMX590::TofBankConfigSet(const sCIspTofBankCommandParams* bank, bool* changed,
                                         const sCIspTofBankConfigES1* config) {
  return BankWrite(*bank, changed, BytesOf(*config), config->spots);
}

int CImageSensorIMX590::TofBankXyShiftSet(const sCIspTofBankCommandParams* bank, bool* changed,
                                          const sCIspTofBankXyShiftParams* shift, const std::uint8_t* referenceSpots,
                                          std::uint32_t id, std::uint32_t flags,
                                          sCIspTofOffsetFrameInternal* durations) {
  // An id has 16 bits, so 0x10000 can't be a real one and means that the id stays.
  constexpr std::uint32_t kShift = 1 << 0, kReplaceReferences = 1 << 1, kKeepId = 0x1'0000;
  constexpr std::uint16_t kReferences = kBank + offsetof(sCIspTofBankConfig, spots.refSpx);
  constexpr std::size_t kCounts = offsetof(sCIspTofBankConfig, totalCount);
  *changed = false;
  if (bank->bank >= kTofBanks) return 1;
  // Shift and reference spots are read only if their flag is set, so the caller needs to supply
  // them only then. A shift by 0 and 0 counts as none.
  const bool replaces = flags & kReplaceReferences, shifts = (flags & kShift) && (shift->dx || shift->dy);
  if (replaces && std::max(referenceSpots[0], referenceSpots[1]) >= kArrayColumns) {
    TOF_ERROR(1913, "Error in SPX address range for REF SP: (0: %u, 1: %u)\n", referenceSpots[0], referenceSpots[1]);
    return 1;
  }
  sCIspTofBankConfig& cache = bankCaches_[bank->bank];
  BankCommand(OpenCommand(bank->bank, bank->context));
  // The casts keep a negative shift inside its own byte: dx = -1 and dy = -2 give 0xFF00FE,
  // without a sign that spills into the opcode.
  if (shifts)
    BankCommand(kShiftSpots | static_cast<std::uint8_t>(shift->dx) << 16 | static_cast<std::uint8_t>(shift->dy));
  // The cache takes the id with its high byte first, as the sensor stores it, and only if the
  // write went through. Otherwise the next BankWrite would compare with a wrong header.
  if (id != kKeepId && WriteValue(kBank, id, 2) == 0) {
    cache.header[0] = static_cast<std::uint8_t>(id >> 8);
    cache.header[1] = static_cast<std::uint8_t>(id);
  }
  // The counts go out as they lie in memory, and BankWrite swaps the cached exposure count when it
  // reads it. They must therefore arrive here in the sensor's byte order.
  if (durations && (durations->flags & durations->kReplaceCounts)) {
    const std::uint32_t counts[] = {durations->totalCount, durations->exposureCount};
    WriteIfChanged(kBank + kCounts, &BytesOf(cache)[kCounts], counts, sizeof counts, nullptr);
  }
  if (replaces) WriteBytes(kReferences, {referenceSpots, 2});
  *changed = shifts || replaces || id != kKeepId;

  // The checksum comes from the caller, whereas BankWrite computes its own. The error is then
  // fetched even if no checksum was asked for, because a shift can push spots out of range.
  BankCommit(bank->checksum, bank->crc);
  if (const int result = BankErrorTake()) {
    bankConfigured_[bank->bank] = false;  // The sensor may have shifted its spots.
    TOF_ERROR(1981, "Invalid super pixel coordinates (rc=%u)\n", result);
    return result;
  }
  // The sensor moves its spots by itself, so the cache has to follow, but only once the commit is
  // accepted. The next BankWrite compares with these coordinates.
  for (std::size_t i = 0; shifts && i < kTofSpots; ++i) {
    cache.spots.spx[i] += shift->dx;
    cache.spots.spy[i] += shift->dy;
  }
  if (replaces) std::copy_n(referenceSpots, 2, cache.spots.refSpx);
  return 0;
}

// The monitor divides its period, which counts cycles of the shortest modulation, into settling, measuring and a guard.
int CImageSensorIMX590::TofVbdMonitorParamsSet(std::uint32_t period, const sCIspTofPriModulation* modulation) {
  constexpr std::uint16_t kSettling = 0x011C, kMeasuring = 0x0038, kEnd = 0x0030, kRecharge = 0x4408;
  // The two inputs come from different callers: BankWrite knows the period and TofPriModulationSet
  // the modulation. Each passes 0 or null for the other, which then keeps its last value.
  if (period == 0 && !modulation) return 1;
  // With a table, the search starts above any real entry and takes in the entry at last itself.
  std::uint8_t shortest = modulation ? 0xFF : shortestModulation_;
  for (std::size_t i = 0; modulation && i <= modulation->last; ++i)
    shortest = std::min(shortest, modulation->entries[i].period);
  if (period == 0) period = monitorPeriod_;
  if (shortest == shortestModulation_ && period == monitorPeriod_) return 0;
  // Stored even if the other half is still unknown, so that the call which brings it finds both.
  shortestModulation_ = shortest;
  monitorPeriod_ = period;
  if (period == 0 || shortest == 0) return 0;

  // One cycle lasts shortest / 48 units of time. With 12 that is a quarter, so settling takes
  // 116,000 cycles and the guard 12,000.
  const auto cyclesOf = [shortest](float time) {
    return static_cast<std::uint32_t>(std::ceil(time / (static_cast<float>(shortest) / 48)));
  };
  const std::uint32_t settling = cyclesOf(29'000), guard = cyclesOf(3000);
  // For a period of 200,000 and the cycles above, 71,999 remain for measuring, and the end written
  // below comes to 199,999, one less than the period.
  const auto measuring = Saturate<std::uint32_t>(std::int64_t{period - settling} - guard - 1);
  int result = WriteValue(kSettling, settling, 4);
  if (result == 0) result = WriteValue(kMeasuring, measuring, 4);
  if (result == 0) result = WriteValue(kEnd, guard + measuring + settling, 4);
  if (result == 0) result = WriteValue(kRecharge, RechargeCycles(measuring, shortest), 4);
  if (result != 0) monitorPeriod_ = 0;  // The next bank tries again.
  return result;
}

// A shadow takes only what the sensor has accepted.
int CImageSensorIMX590::WriteIfChanged(std::uint16_t reg, void* shadow, const void* value, std::size_t bytes,
                                       bool* changed) {
  if (std::memcmp(shadow, value, bytes) == 0) return 0;
  if (const int result = WriteBytes(reg, {static_cast<const std::uint8_t*>(value), bytes})) return result;
  std::memcpy(shadow, value, bytes);
  if (changed) *changed = true;
  return 0;
}

int CImageSensorIMX590::WordWriteIfChanged(void* shadow, std::uint16_t value, bool* changed) {
  if (std::memcmp(shadow, &value, sizeof value) == 0) return 0;
  // The value goes through WriteValue and not out as raw bytes, because the sensor wants the high
  // byte of this word first while the shadow keeps it in the host's order.
  if (const int result = WriteValue(kWordRegister, value, sizeof value)) return result;
  std::memcpy(shadow, &value, sizeof value);
  *changed = true;
  return 0;
}

// Writes the index of the last entry and then the entries up to it. The comparison covers the
// whole table, so a change behind the last entry also causes a write.
template <typename Table>
int CImageSensorIMX590::TableWrite(const Table& table, Table& shadow, std::uint16_t lastRegister,
                                   std::uint16_t firstRegister, bool* changed) {
  // Entries start four registers apart, whatever their size: entry 3 of a table at 0x0130 goes to
  // 0x013C.
  constexpr std::size_t kEntryStride = 4;
  if (table.last >= kTofModulationEntries) return 1;
  if (std::memcmp(&table, &shadow, sizeof table) == 0) return 0;
  shadow.last = 0xFF;  // No table equals it until this one is complete.
  int result = WriteValue(lastRegister, table.last);
  for (std::size_t i = 0; result == 0 && i <= table.last; ++i)
    result = WriteBytes(static_cast<std::uint16_t>(firstRegister + i * kEntryStride), BytesOf(table.entries[i]));
  if (result != 0) return result;
  shadow = table;
  *changed = true;
  return 0;
}

// The monitor is told even if the table was unchanged. It compares for itself and returns at once
// if nothing is new for it.
int CImageSensorIMX590::TofPriModulationSet(const sCIspTofPriModulation& modulation, bool* changed) {
  if (const int result = TableWrite(modulation, shadows_.global.modulation, kLastModulation, 0x0130, changed))
    return result;
  return TofVbdMonitorParamsSet(0, &modulation);
}

int CImageSensorIMX590::TofDitheringSet(const sCIspTofDithering& dithering, std::uint16_t word, bool* changed) {
  if (const int result = TableWrite(dithering, shadows_.global.dithering, 0x017B, 0x017C, changed)) return result;
  // The shadow is addressed as bytes, in the same order in which InitCache assembled it, so that
  // it can be compared with the word as it is sent.
  std::uint8_t* shadow = &BytesOf(shadows_.global)[offsetof(sCIspTofGlobalConfig, ditheringWord)];
  return WriteIfChanged(kDitheringWord, shadow, &word, sizeof word, changed);
}

int CImageSensorIMX590::TofSpecConfigSet(const sCIspTofSpecConfigES1& spec, bool* changed) {
  // Bytes 0 and 4 of the settings have no register here. They still take part in the comparison,
  // so a change to them alone sends all four pieces again.
  constexpr struct {
    std::uint16_t reg;
    std::size_t offset, bytes;
  } kPieces[] = {{0x01C1, 1, 3}, {0x01C5, 5, 3}, {0x01C9, 8, 1}, {0x01CA, 9, 1}};
  if (std::ranges::equal(spec.bytes, shadows_.globalES1.spec.bytes)) return 0;
  for (const auto& piece : kPieces) {
    if (const int result = WriteBytes(piece.reg, {spec.bytes + piece.offset, piece.bytes})) return result;
  }
  // Taken over only after the last piece, so a failure in between makes the next call send all of
  // them again.
  shadows_.globalES1.spec = spec;
  *changed = true;
  return 0;
}

int CImageSensorIMX590::TofGlobalConfigSet(const sCIspTofGlobalConfig* config, bool* changed, std::uint32_t mask) {
  *changed = false;
  // Checked before anything is sent, because the modulation goes out first and a refusal by
  // TableWrite would come too late to leave the sensor untouched.
  if ((mask & kPartDithering) && config->dithering.last >= kTofModulationEntries) return 1;
  int result = mask & kPartModulation ? TofPriModulationSet(config->modulation, changed) : 0;
  if (result == 0 && (mask & kPartDithering))
    result = TofDitheringSet(config->dithering, config->ditheringWord, changed);
  const std::span<std::uint8_t> shadow = BytesOf(shadows_.global);
  // After a failure the loop runs on without writing, and the first error is what the caller gets.
  for (const auto& [part, reg, offset] : kByteSettings) {
    if (result == 0 && (mask & part))
      result = WriteIfChanged(reg, &shadow[offset], &BytesOf(*config)[offset], 1, changed);
    // The word follows the byte at 0x01F6 if both are wanted, yet does not depend on that byte's
    // bit in the mask.
    if (result == 0 && part == kPartFirstByte && (mask & kPartWord))
      result = WordWriteIfChanged(&shadow[offsetof(sCIspTofGlobalConfig, register01F4)], config->register01F4, changed);
  }
  return result;
}

int CImageSensorIMX590::TofGlobalConfigSet(const sCIspTofGlobalConfigES1* config, bool* changed, std::uint32_t mask) {
  sCIspTofGlobalConfigES1& shadow = shadows_.globalES1;
  if ((mask & kPartModulation) && config->modulation.last >= kTofModulationEntries) return 1;
  if (mask & kPartModulation) *changed = false;
  // The special settings have no bit of their own and go out only if the caller asks for
  // everything.
  int result = mask == kAllParts ? TofSpecConfigSet(config->spec, changed) : 0;
  if (result == 0 && (mask & kPartModulation))
    result = TableWrite(config->modulation, shadow.modulation, kLastModulation, 0x0131, changed);
  if (result == 0 && (mask & kPartFirstByte))
    result = WriteIfChanged(0x40CE, &shadow.register40CE, &config->register40CE, 1, changed);
  if (result != 0 || !(mask & kPartWord)) return result;
  return WordWriteIfChanged(&BytesOf(shadow)[offsetof(sCIspTofGlobalConfigES1, register01F4)], config->register01F4,
                            changed);
}

// The shadow is the one that BankSequenceForget resets, so a repeated sequence costs no bus
// traffic until then.
int CImageSensorIMX590::TofTbcSeqSet(const sCIspTofTransmitterBankContext* sequence) {
  return WriteIfChanged(0x01CC, &bankSequence_, sequence, sizeof *sequence, nullptr);
}

int CImageSensorIMX590::TofTbcConfigSet(std::uint8_t first, std::uint8_t second) {
  const std::uint16_t reg = IsES2() ? 0x01C8 : 0x01D1;
  WriteValue(reg, first);
  WriteValue(reg + 1, second);
  return 0;
}

void CImageSensorIMX590::TofEnableI2CCutoffDetection() { WriteValue(0xD2A2, 1); }

int CImageSensorIMX590::TofI2CCutoffDetectionVerify() {
  constexpr std::uint16_t kTimedOut = 0xD2A0, kCheck = 0xD2A3;
  // A code of its own, so that the caller can tell a cut-off from the errors of the bus.
  constexpr int kCutOff = 4;
  WriteValue(kCheck, 1);
  std::uint8_t timedOut = 0;
  if (const int result = ReadBytes(kTimedOut, {&timedOut, 1})) {
    TOF_ERROR(1676, "Error reading from TIMEOUT_I2C_CUTOFF (0x%x)\n", kTimedOut);
    return result;
  }
  if (!timedOut) return 0;
  TOF_ERROR(1683, "TIMEOUT_I2C_CUTOFF == 1\n");
  // The flag is cleared once it has been reported, or the next check would report it again.
  WriteValue(kTimedOut, 0);
  return kCutOff;
}

// The factors turn ticks into nanoseconds at the nominal multiplier.
int CImageSensorIMX590::MiscOutputParamGet(eTofOutputParam parameter, float* value, std::uint8_t bank) {
  const float clockRatio = Quotient(IsES2() ? 800.0f : 400.0f, TofPllVtMpyGet());
  if (parameter == TOF_OUTPUT_RAW) {
    *value = ReadOneByte(0x01E7);
  } else if (parameter == TOF_OUTPUT_MODULATION) {
    // Taken from the shadow without a read. A period of 12 gives 10 ns at the nominal multiplier.
    const std::uint8_t period =
        IsES2() ? shadows_.global.modulation.entries[0].period : shadows_.globalES1.modulation.entries[0].period;
    *value = period * 0.8333333f * clockRatio;
  } else if (parameter == TOF_OUTPUT_BANK && bank < kTofBanks) {
    *value = static_cast<float>(bankCaches_[bank].complianceValue + 4) * 0.104166664f * clockRatio;
  } else {
    // An unknown parameter or a bank out of range leaves the caller's value as it was.
    return 0;
  }
  return 1;
}
