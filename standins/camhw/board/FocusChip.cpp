/*
 * Stands for several lens drivers in one object, whose Kind decides how written bytes become a
 * ten-bit lens code. Chips with registers leave the bytes to I2CRegisters, and the others gather
 * two bytes into a word. code() hides the difference from the board.
 */
#include "standins/camhw/board/FocusChip.h"

#include <algorithm>
#include <stdexcept>

namespace camhw {
namespace {

constexpr unsigned kCodeMask = 0x3FF;

}  // namespace

const FocusChip::Kind& FocusChip::kindOf(std::uint32_t number) {
  static constexpr Kind kKinds[] = {
      {0x5816, 0x0E, 5, Kind::kRegisters, 3, 0x2406},
      {0x5820, 0x0C, 3, Kind::kWord},
      {0x5823, 0x0C, 4, Kind::kRegisters, 4},
      {0x9712, 0x0C, 1, Kind::kWord},
      {0x9717A, 0x0C, 5, Kind::kWord},
      {0x64241, 0x0C, 2, Kind::kRohm},
      {0x64742, 0x0C, 6, Kind::kRohm},
      {0x8750, 0x0C, 7, Kind::kRegisters, 0, 0x0140},
  };
  // The table is static, so a Kind's address stays valid for as long as a chip points to it.
  const Kind* kind = std::ranges::find(kKinds, number, &Kind::number);
  if (kind == std::end(kKinds)) throw std::invalid_argument("no such lens driver");
  return *kind;
}

void FocusChip::become(const Kind& kind) {
  kind_ = &kind;
  losePower();
}

void FocusChip::losePower() {
  std::ranges::fill(registers_, 0);
  registers_[0] = kind_->identity >> 8;
  registers_[1] = kind_->identity & 0xFF;
  wordCode_ = 0;
}

void FocusChip::start(bool read) {
  I2CRegisters::start(read);
  // Half a word left by an earlier transfer is dropped, but the lens code stays.
  received_ = 0;
}

void FocusChip::write(std::uint8_t byte) {
  if (kind_->protocol == Kind::kRegisters) return I2CRegisters::write(byte);
  if (received_ == std::size(word_)) return;
  word_[received_++] = byte;
  if (received_ < std::size(word_)) return;
  const unsigned word = word_[0] << 8 | word_[1];
  if (kind_->protocol == Kind::kWord) {
    constexpr unsigned kPowerDown = 0x8000, kSetting = 0x4000;
    // Word 0x1310 gives code 0x131, or 305. Bit 15 sets the code to 0, and a word with bit 14
    // leaves it alone.
    if (!(word & kSetting)) wordCode_ = word & kPowerDown ? 0 : word >> 4 & kCodeMask;
  } else {
    constexpr unsigned kOutputOn = 0x8000, kFirstSetting = 0xCC00;
    // Word 0x8131 gives 305, and 0x0131 switches the output off. Words from 0xCC00 up don't touch
    // the code.
    if (word < kFirstSetting) wordCode_ = word & kOutputOn ? word & kCodeMask : 0;
  }
}

unsigned FocusChip::code() const {
  if (kind_->protocol != Kind::kRegisters) return wordCode_;
  // The high byte comes first. With code register 0 the identity lies in the same place, so a
  // 0x8750 reads 0x140 until a code is written.
  return (registers_[kind_->codeRegister] << 8 | registers_[kind_->codeRegister + 1]) & kCodeMask;
}

}  // namespace camhw
