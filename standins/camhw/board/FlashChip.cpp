#include "standins/camhw/board/FlashChip.h"

#include <algorithm>
#include <utility>

namespace camhw {
namespace {

constexpr std::uint8_t kTorchMode = 0x08;
constexpr std::uint8_t kStrobeInput = 0x20;

}  // namespace

void FlashChip::losePower() {
  std::ranges::fill(registers_, 0);
  registers_[kEnable] = 0x80;
  registers_[kRevision] = 3;
}

std::uint8_t FlashChip::readRegister(std::uint8_t number) {
  return number == kFlags || number == kFlags + 1 ? std::exchange(registers_[number], 0) : registers_[number];
}

void FlashChip::writeRegister(std::uint8_t number, std::uint8_t value) {
  registers_[number] = value;
  if (onWrite) onWrite(number, value);
}

double FlashChip::milliamps(double strobe) const {
  const std::uint8_t enable = registers_[kEnable];
  double sum = 0;
  for (const unsigned output : {0, 1}) {
    if (!(enable >> output & 1)) continue;
    if (enable & kTorchMode)
      sum += (registers_[kTorchCodes + output] & 0x7F) * 1.4 + 0.977;
    else if (enable & kStrobeInput)
      sum += strobe * ((registers_[kFlashCodes + output] & 0x7F) * 11.725 + 10.9);
  }
  return sum;
}

}  // namespace camhw
