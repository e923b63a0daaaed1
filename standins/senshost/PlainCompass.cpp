/*
 * Copies the current sample into the data registers at the rate set in the control register, then
 * raises the line. Each sample overwrites the one before.
 */
#include "standins/senshost/PlainCompass.h"

#include <cstring>

namespace senshost {
namespace {

enum Register : std::uint8_t { kIdentity = 0x00, kData = 0x04, kControl = 0x13 };

constexpr std::uint64_t kPeriods[] = {100'000, 20'000, 10'000, 5'000};  // microseconds

}  // namespace

PlainCompass::PlainCompass(machine::Clock& clock, std::function<void()> raise)
    : MeasuringChip(clock, std::move(raise)) {
  registers_[kIdentity] = 0x49;
}

void PlainCompass::writeRegister(std::uint8_t number, std::uint8_t value) {
  registers_[number] = value;
  // The low two bits have to be 2 for measuring, and the next two choose the period: 6 gives index
  // 1, a sample every 20,000 microseconds. Other modes stop it.
  if (number == kControl) measureEvery((value & 3) == 2 ? kPeriods[value >> 2 & 3] : 0);
}

void PlainCompass::measure() {
  // Four values of two bytes fill registers 4 to 11, in the host's byte order.
  std::memcpy(&registers_[kData], feels, sizeof feels);
  raiseLine();
}

}  // namespace senshost
