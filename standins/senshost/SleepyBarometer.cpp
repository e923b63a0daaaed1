/*
 * Models a barometer through its registers. Writing 6 to the mode register asks for a measurement
 * every 31,250 microseconds, 32 a second; any other value sets the period to 0.
 */
#include "standins/senshost/SleepyBarometer.h"

namespace senshost {
namespace {

enum Register : std::uint8_t { kIdentity = 15, kMode = 32, kData = 36 };

constexpr std::uint8_t kMeasuring = 6;
constexpr std::uint64_t kPeriod = 31'250;  // microseconds

}  // namespace

SleepyBarometer::SleepyBarometer(machine::Clock& clock, std::function<void()> raise)
    : MeasuringChip(clock, std::move(raise)) {
  registers_[kIdentity] = 185;
}

bool SleepyBarometer::isMeasuring() const { return registers_[kMode] == kMeasuring; }

void SleepyBarometer::writeRegister(std::uint8_t number, std::uint8_t value) {
  registers_[number] = value;
  if (number == kMode) measureEvery(isMeasuring() ? kPeriod : 0);
}

// Fills registers 39 to 44 with status, pressure and temperature, low bytes first: 6,400,000 is
// 0x61a800 and is stored as 00, a8, 61. The line is raised last, when the data is complete.
void SleepyBarometer::measure() {
  constexpr std::uint8_t kComplete = 3;
  std::uint8_t* out = &registers_[kData + 3];
  *out++ = kComplete;
  for (int shift = 0; shift < 24; shift += 8) *out++ = pressure >> shift & 0xff;
  *out++ = temperature & 0xff;
  *out = temperature >> 8;
  raiseLine();
}

}  // namespace senshost
