/*
 * Turns the raw fuse bytes into the values that the driver works with: trims, gains, cells and the
 * serial number. The bytes are indexed by their fuse address, and the revision among them decides
 * where some values stand and how they are read. Nothing here talks to the chip, and fuses left at
 * zero are accepted, which readSerialNumber() relies on.
 */
#include "sensfirm/TarvekFirmwareLIB/VL62L0ChipInfo.h"

#include <algorithm>

namespace {

using Fuses = VL62L0ChipInfo::Fuses;

constexpr std::uint32_t kBlockB = 60;

constexpr std::uint8_t inverted(std::uint8_t value) { return static_cast<std::uint8_t>(~value); }

// The two highest bits of four bytes.
std::uint8_t pack(const std::uint8_t* b) {
  // {0xc0, 0x40, 0x80, 0xc0} gives the bit pairs 11, 01, 10 and 11, thus 0xdb.
  return static_cast<std::uint8_t>((b[0] & 0xc0) | (b[1] >> 2 & 0x30) | (b[2] >> 4 & 0x0c) | b[3] >> 6);
}

char serialCharacter(std::uint8_t fuse, std::uint8_t revision) {
  static constexpr char kDigits[] = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZZZ";
  constexpr std::uint8_t kLast = sizeof kDigits - 2;
  const std::uint8_t value = fuse & 0x3f;
  return revision < 33 ? static_cast<char>(value + ' ') : kDigits[std::min(value, kLast)];
}

// Where a channel's trim stands; the deviation follows it.
std::uint32_t trimOffset(std::uint32_t channel, std::uint8_t revision) {
  static constexpr std::uint8_t kNewest[] = {14, 10, 16};
  static constexpr std::uint8_t kOlder[] = {14, 16, 18};
  constexpr std::uint8_t kCommon = 4;
  // The last channel has to leave here, as the tables have only three entries. They follow the
  // frequency: 12.83 MHz stands at 16 both as channel 1 of revision 37 and as channel 2 of later
  // ones.
  if (channel == VL62L0ChipInfo::kChannels - 1 || revision < 37) return kCommon;
  return revision == 37 ? kOlder[channel] : kNewest[channel];
}

// The best cells first, as many as the chip needs of those that work.
void selectCells(VL62L0ChipInfo& info, const Fuses& fuses) {
  static constexpr std::uint8_t kOrder[] = {83, 86, 82, 87, 81, 84, 80, 85, 77, 88, 76, 89,
                                            73, 92, 72, 93, 79, 90, 78, 91, 75, 94, 74, 95};
  constexpr std::uint32_t kBankBytes = 6;
  VL62L0ChipInfo::Cells working = {};
  // A cleared fuse means a working cell. Bank 2 fills bytes 6 to 11, where the cells of kOrder
  // lie; with bank 0 none works.
  if (const std::uint32_t bank = fuses[67] >> 6)
    std::transform(&fuses[54], &fuses[54 + kBankBytes], &working[(bank - 1) * kBankBytes], inverted);
  const std::uint8_t wanted = fuses[info.revision() <= 38 ? 88 : 69];
  info.cellCount = 0;
  info.cells = {};
  for (const std::uint8_t cell : kOrder) {
    const auto bit = static_cast<std::uint8_t>(1 << cell % 8);
    // Checked before a cell is taken, so that 0 selects none. With too few working cells,
    // cellCount stays below the wanted number.
    if (info.cellCount == wanted) return;
    if (!(working[cell / 8] & bit)) continue;
    info.cells[cell / 8] |= bit;
    ++info.cellCount;
  }
}

}  // namespace

VL62L0ChipInfo VL62L0ChipInfo::from(const Fuses& fuses) {
  constexpr std::uint8_t kUsualMinimum = 10;
  const std::uint8_t* const b = &fuses[kBlockB];
  VL62L0ChipInfo info = {};
  // Has to come first, since revision() reads from it.
  std::copy_n(&fuses[8], kChannels, info.revisionControl.begin());
  const std::uint8_t revision = info.revision();
  info.scale = (revision > 32 ? 0.5f : 0.2f) * static_cast<std::int8_t>(b[8]);
  std::transform(&fuses[36], &fuses[54], info.blockA.begin(), inverted);
  info.usualGain = b[7] & 0x3f;
  // The upper five bits; zero means that the fuses give no minimum.
  info.minimumGain = b[6] >> 3 ? b[6] >> 3 : kUsualMinimum;
  info.frequencies =
      revision >= 38 ? std::array{11.91f, 12.09f, 12.83f, 13.09f} : std::array{11.91f, 12.83f, 12.9f, 13.09f};
  for (std::uint32_t i = 0; i < kChannels; ++i) {
    const std::uint32_t offset = trimOffset(i, revision);
    info.trims[i] = b[offset];
    info.deviations[i] = b[offset + 1];
    // Rounded, because a float such as 12.09 times 100 may fall just below the whole number. 1191
    // gives a rate of 127,040,000, and the product before the division still fits into 32 bits.
    const auto hundredths = static_cast<std::uint32_t>(info.frequencies[i] * 100 + 0.5f);
    info.rates[i] = hundredths * 64 * 10'000 / 6;
  }
  selectCells(info, fuses);
  info.code118 = inverted(fuses[118]) & 7;
  info.packed96 = pack(&fuses[96]);
  info.packed92 = pack(&fuses[92]);
  std::transform(&fuses[92], &fuses[92 + kSerialNumberLength], info.serialNumber.begin(),
                 [=](std::uint8_t fuse) { return serialCharacter(fuse, revision); });
  return info;
}
