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

FlashChip::Drive FlashChip::driveOf(unsigned output, double strobe) const {
  const std::uint8_t enable = registers_[kEnable];
  if (!(enable >> output & 1)) return {};
  if (enable & kTorchMode) return {(registers_[kTorchCodes + output] & 0x7F) * 1.4 + 0.977, 1};
  if (enable & kStrobeInput) return {(registers_[kFlashCodes + output] & 0x7F) * 11.725 + 10.9, strobe};
  return {};
}

double FlashChip::milliamps(double strobe) const {
  const Drive cool = driveOf(0, strobe), warm = driveOf(1, strobe);
  return cool.share * cool.milliamps + warm.share * warm.milliamps;
}

// An LED is twice as efficient at a low current as at its full one, and the warm LED half as efficient as the cool one.
FlashLight FlashChip::light(double strobe) const {
  constexpr double kFullMilliamps = 950, kCoolLuxPerMilliamp = 1, kWarmLuxPerMilliamp = 0.52;
  const auto lux = [](const Drive& led, double luxPerMilliamp) {
    return led.share * luxPerMilliamp * led.milliamps / (1 + led.milliamps / kFullMilliamps);
  };
  return {lux(driveOf(0, strobe), kCoolLuxPerMilliamp), lux(driveOf(1, strobe), kWarmLuxPerMilliamp)};
}

}  // namespace camhw
