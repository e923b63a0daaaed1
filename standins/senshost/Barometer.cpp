/*
 * Models the barometer's registers and its queue of results. A write to the measurement register
 * starts measuring through the base class, measure() then appends six bytes to the queue, and
 * reads of the data register take them out one at a time. An empty queue reads 0.
 */
#include "standins/senshost/Barometer.h"

#include <cmath>
#include <cstring>

namespace senshost {
namespace {

enum Register : std::uint8_t {
  kIdentity = 128,
  kCoefficients = 139,
  kRevision = 163,
  kInterrupt = 240,
  kWatermark = 242,
  kMeasurement = 244,
  kConfiguration = 245,
  kData = 255,
};

constexpr std::uint64_t kPauses[] = {40'000, 100'000, 200'000, 300'000, 500'000, 1'000'000, 2'000'000, 4'000'000};
constexpr std::uint64_t kMeasuringTime = 20'000;  // microseconds, as the pauses

}  // namespace

Barometer::Barometer(machine::Clock& clock, std::function<void()> raise) : MeasuringChip(clock, std::move(raise)) {
  constexpr std::uint16_t kValues[] = {27504, 26435, 0xfc18, 36477, 0xd643, 3024,
                                       2855,  140,   0xfff9, 15500, 0xc6f8, 6000};
  // The 12 values take up 24 registers, 139 to 162, and so end right below the revision.
  std::memcpy(&registers_[kCoefficients], kValues, sizeof kValues);
  registers_[kIdentity] = 228;
  registers_[kIdentity + 1] = 40;
  registers_[kRevision] = 3;
}

bool Barometer::isFifo(std::uint8_t number) const { return number == kData; }

std::uint8_t Barometer::readRegister(std::uint8_t number) {
  if (number != kData) return registers_[number];
  if (fifo_.empty()) return 0;
  const std::uint8_t byte = fifo_.front();
  fifo_.pop_front();
  return byte;
}

void Barometer::writeRegister(std::uint8_t number, std::uint8_t value) {
  registers_[number] = value;
  if (number == kWatermark && !value) fifo_.clear();
  if (number != kMeasurement) return;
  // Mode 1 measures once, and 2 or 3 repeatedly. The upper three bits of the configuration pick
  // the pause: 0xa0 >> 5 is 5, a second. They are read only here, so a later change waits for the
  // next mode write.
  const std::uint8_t mode = value & 3;
  if (mode == 1)
    measureOnce(kMeasuringTime);
  else
    measureEvery(mode ? kPauses[registers_[kConfiguration] >> 5] : 0);
}

void Barometer::measure() {
  constexpr double kCountsPerMetre = 69.2;  // with these coefficients, near sea level
  const auto here = static_cast<std::uint32_t>(pressure + (body ? std::lround(body->height() * kCountsPerMetre) : 0));
  // Each value is shifted to 24 bits and goes out low byte first: 415,148 is 0x655ac, which
  // becomes 0xc0, 0x5a, 0x65.
  for (const std::uint32_t value : {here, temperature})
    for (int shift = 0; shift < 24; shift += 8) fifo_.push_back(value << 4 >> shift & 0xff);
  if (registers_[kInterrupt]) raiseLine();
}

}  // namespace senshost
