/*
 * Simulates the radar's registers, in which writing certain numbers starts an action. A
 * measurement runs on the timer of the base class, then puts its sums and repetition counts into
 * the result registers, sets the status and raises the line. Fuse reads, cycle counts and level
 * measurements finish within the write itself. Sleep and reset clear the registers but not the
 * public fields, which describe the chip and its surroundings.
 */
#include "standins/senshost/Radar.h"

#include <algorithm>

namespace senshost {
namespace {

enum Register : std::uint8_t {
  kIdentity = 0,
  kRevision = 1,
  kWake = 16,
  kSleep = 17,
  kFuseWord = 45,
  kFuseRead = 46,
  kFuseData = 47,
  kGain = 102,
  kMeasureLevel = 103,
  kRate = 109,
  kMeasure = 113,
  kResult = 118,
  kStatus = 148,
  kLevel = 154,
  kTemperature = 166,
  kCountCycles = 170,
  kCycles = 171,
  kReset = 254,
};

constexpr std::uint8_t kStart = 22;
constexpr std::uint8_t kDone = 2;
constexpr std::uint8_t kReady = 0x20;

}  // namespace

Radar::Radar(machine::Clock& clock, std::function<void()> raise) : MeasuringChip(clock, std::move(raise)) {
  fuses.fill(0);
  fuses[10] = 40;           // revision
  fuses[64] = 50;           // oscillator's trim code
  fuses[66] = 8 << 3;       // lowest gain
  fuses[67] = 2 << 6 | 12;  // second bank of cells; usual gain above the lowest
  fuses[68] = 4;            // offset of the distance
  fuses[69] = 4;            // cells in use
  forget();
}

void Radar::forget() {
  std::ranges::fill(registers_, 0);
  registers_[kStatus] = registers_[kStatus + 1] = kReady;
}

std::uint8_t Radar::readRegister(std::uint8_t number) {
  constexpr std::uint8_t kThisChip = 0xd0;
  // An absent or sleeping chip shows identity 0, so a probe does not recognise it.
  if (number == kIdentity) return isPresent && !isAsleep_ ? kThisChip : 0;
  if (number == kRevision) return 0x20;
  if (number >= kTemperature && number < kTemperature + temperature.size()) return temperature[number - kTemperature];
  return registers_[number];
}

void Radar::writeRegister(std::uint8_t number, std::uint8_t value) {
  constexpr std::uint8_t kOff = 3;
  constexpr double kCycle = 16.5;  // microseconds
  registers_[number] = value;
  if (number == kWake) isAsleep_ = false;
  if (number == kSleep && value == kOff) isAsleep_ = true;
  // This comes after the value is stored, so a write to a sleeping chip is wiped again. Only kWake
  // gets through, because it clears isAsleep_ first.
  if (number == kReset || isAsleep_) forget();
  if (number == kFuseRead && value) readFuses();
  // The default 13,090,000 Hz gives 13,090, or 0x3322, so register 171 gets 0x33 and 172 gets
  // 0x22.
  if (number == kCountCycles && value) put(kCycles, oscillatorHz / 1000, 2);
  if (number == kMeasureLevel && value == kStart) measureLevel();
  if (number != kMeasure || value != kStart || isAsleep_ || !isPresent) return;
  // Drops kDone from the previous measurement, so that a poll does not take the old result for the
  // new one.
  registers_[kStatus] = kReady;
  // 511 repetitions take 512 * 16.5 = 8448 microseconds. Starting again before that begins the
  // wait anew.
  measureOnce(static_cast<std::uint64_t>((repetitions() + 1) * kCycle));
}

void Radar::readFuses() {
  const std::size_t first = registers_[kFuseWord] * 4u;
  // Word 16 is bytes 64 to 67. Words above 31 lie outside the fuses and leave the data registers
  // as they were.
  if (first + 4 <= fuses.size()) std::copy_n(&fuses[first], 4, &registers_[kFuseData]);
}

void Radar::measureLevel() {
  constexpr std::uint32_t kStep = 48;
  put(kLevel, registers_[kGain] * kStep, 4);
}

// The count is register 110 shifted left by register 109: 4 and 3 give 32. With the shift held to
// 15 the largest is 255 << 15, which fits the three bytes that measure() writes.
std::uint32_t Radar::repetitions() const { return registers_[kRate + 1] << std::min<int>(registers_[kRate], 15); }

void Radar::measure() {
  std::uint8_t number = kResult;
  // The six sums fill registers 118 to 141. The two counts follow in 142 to 147, right up to
  // kStatus at 148.
  for (const std::uint32_t sum : echo) {
    put(number, sum * (repetitions() + 1), 4);
    number += 4;
  }
  put(number, repetitions(), 3);
  put(number + 3, repetitions(), 3);
  // A failed measurement still counts and raises the line, and only the absence of kDone shows the
  // failure.
  registers_[kStatus] = kReady | (fails ? 0 : kDone);
  ++measurements;
  raiseLine();
}

void Radar::put(std::uint8_t number, std::uint32_t value, unsigned bytes) {
  while (bytes--) registers_[number++] = static_cast<std::uint8_t>(value >> 8 * bytes);
}

}  // namespace senshost
