/*
 * Turns the register settings of two kinds of flash driver into LED currents and the light they
 * give. driveOf() decodes one output into a current and a share of time, and lightOf() converts a
 * cool and a warm drive into a FlashLight. The strobe share comes from the caller, because the
 * chips don't know the exposure.
 */
#include "standins/camhw/board/FlashChip.h"

#include <algorithm>
#include <utility>

namespace camhw {
namespace {

constexpr std::uint8_t kTorchMode = 0x08;
constexpr std::uint8_t kStrobeInput = 0x20;

struct Leds {
  double halvingMilliamps;    // At this current an LED is half as efficient as at a low one.
  double warmLuxPerMilliamp;  // at a low current, where the cool LED gives 1
};
constexpr Leds kLM3566Leds = {950, 0.52};
constexpr Leds kLM3567Leds = {3430, 0.83};

// At 950 mA an LM3566 LED gives 950 / (1 + 1) = 475, half of what a linear one would. The share
// multiplies the result afterwards, so efficiency depends on the current during the pulse and not
// on its mean.
FlashLight lightOf(const Leds& leds, const LedDrive& cool, const LedDrive& warm) {
  const auto lux = [&](const LedDrive& led) {
    return led.share * led.milliamps / (1 + led.milliamps / leds.halvingMilliamps);
  };
  return {lux(cool), leds.warmLuxPerMilliamp * lux(warm)};
}

}  // namespace

void FlashChip::losePower() {
  std::ranges::fill(registers_, 0);
  registers_[kEnable] = 0x80;
  registers_[kRevision] = 3;
}

std::uint8_t FlashChip::readRegister(std::uint8_t number) {
  // The exchange returns the flags and leaves zero, so a second read finds them cleared.
  return number == kFlags || number == kFlags + 1 ? std::exchange(registers_[number], 0) : registers_[number];
}

void FlashChip::writeRegister(std::uint8_t number, std::uint8_t value) {
  registers_[number] = value;
  // The register already holds the new value when the callback runs.
  if (onWrite) onWrite(number, value);
}

LedDrive FlashChip::driveOf(unsigned output, double strobe) const {
  const std::uint8_t enable = registers_[kEnable];
  if (!(enable >> output & 1)) return {};
  // Torch is tested first and wins if both mode bits are set. Its current flows all the time,
  // whatever the strobe does.
  if (enable & kTorchMode) return {(registers_[kTorchCodes + output] & 0x7F) * 1.4 + 0.977, 1};
  // Code 63 gives 749.575 mA, but for the strobe's share of the time. An enabled output with
  // neither mode bit gives nothing.
  if (enable & kStrobeInput) return {(registers_[kFlashCodes + output] & 0x7F) * 11.725 + 10.9, strobe};
  return {};
}

double FlashChip::milliamps(double strobe) const {
  const LedDrive cool = driveOf(0, strobe), warm = driveOf(1, strobe);
  return cool.share * cool.milliamps + warm.share * warm.milliamps;
}

FlashLight FlashChip::light(double strobe) const {
  return lightOf(kLM3566Leds, driveOf(0, strobe), driveOf(1, strobe));
}

void FourOutputFlashChip::losePower() {
  std::ranges::fill(registers_, 0);
  registers_[kConfiguration] = 0x80;
  registers_[kRevision] = 65;
}

std::uint8_t FourOutputFlashChip::readRegister(std::uint8_t number) {
  return number >= kFlags && number < kFlags + 3 ? std::exchange(registers_[number], 0) : registers_[number];
}

// Each output is on or off, and has two bits for its mode.
LedDrive FourOutputFlashChip::driveOf(unsigned output, double strobe) const {
  constexpr unsigned kTorch = 2, kFlash = 3;
  if (!(registers_[kEnable] >> output & 1)) return {};
  // Modes 0x0B put output 0 in flash mode (3) and output 1 in torch mode (2).
  const unsigned mode = registers_[kModes] >> 2 * output & 3;
  if (mode == kTorch) return {(registers_[kTorchCodes + output] & 0x7F) * 1.41 + 0.525, 1};
  if (mode == kFlash) return {registers_[kFlashCodes + output] * 7.8 + 7.325, strobe};
  return {};
}

FlashLight FourOutputFlashChip::light(double strobe) const {
  // Outputs 0 and 1 take the cool place and 2 and 3 the warm one. The loss of efficiency is worked
  // out for each output's own current.
  FlashLight light = lightOf(kLM3567Leds, driveOf(0, strobe), driveOf(2, strobe));
  return light += lightOf(kLM3567Leds, driveOf(1, strobe), driveOf(3, strobe));
}

}  // namespace camhw
