/*
 * Models a light sensor that, once enabled, measures at intervals of its integration time, writes
 * the channels into its result registers and raises its line.
 */
#include "standins/senshost/LightSensor.h"

#include <algorithm>

namespace senshost {
namespace {

enum Register : std::uint8_t { kGain = 0x87, kIntegration = 0x88, kEnable = 0x89, kResult = 0x8a, kIdentity = 0xa4 };

constexpr std::uint64_t kCycle = 2'780;  // microseconds

}  // namespace

LightSensor::LightSensor(machine::Clock& clock, std::function<void()> raise) : MeasuringChip(clock, std::move(raise)) {
  registers_[kIdentity] = 0xf8;
}

void LightSensor::writeRegister(std::uint8_t number, std::uint8_t value) {
  registers_[number] = value;
  // The period is set here only, so the integration time must be written before the sensor is
  // enabled. 0xf6 means 10 cycles, 27800 microseconds.
  if (number == kEnable) measureEvery(value ? (256 - registers_[kIntegration]) * kCycle : 0);
}

void LightSensor::measure() {
  constexpr std::uint8_t kValid = 2;
  constexpr float kMost = 0xffff;
  // With 10 cycles and a gain code of 2 the factor is 10 << 2 = 40.
  const int factor = (256 - registers_[kIntegration]) << registers_[kGain];
  std::uint8_t* out = &registers_[kResult];
  *out++ = kValid;
  for (const float channel : light) {
    // Limited before the cast, as a float beyond the range of 16 bits has no defined conversion.
    const auto count = static_cast<std::uint16_t>(std::min(channel * static_cast<float>(factor), kMost));
    *out++ = count & 0xff;
    *out++ = count >> 8;
  }
  raiseLine();
}

}  // namespace senshost
