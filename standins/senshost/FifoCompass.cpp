/*
 * Models a compass that measures at a set pace and queues 16-byte records, which are read byte by
 * byte through one data register. Writes to the control register set the pace, and measure() adds
 * a record and raises the line once enough are waiting.
 */
#include "standins/senshost/FifoCompass.h"

namespace senshost {
namespace {

enum Register : std::uint8_t { kIdentity = 0x01, kFifo = 0x16, kControl = 0x17 };

constexpr std::uint64_t kPeriods[] = {5'000, 10'000, 20'000, 100'000};  // microseconds
constexpr std::size_t kCapacity = 64;                                   // records

}  // namespace

FifoCompass::FifoCompass(machine::Clock& clock, std::function<void()> raise) : MeasuringChip(clock, std::move(raise)) {
  registers_[kIdentity] = 0x40;
}

std::uint8_t FifoCompass::readRegister(std::uint8_t number) {
  constexpr std::uint8_t kNothing = 0x7f;
  // Only the data register changes by being read. When the queue is empty it gives kNothing.
  if (number != kData) return registers_[number];
  if (fifo_.empty()) return kNothing;
  const std::uint8_t byte = fifo_.front();
  fifo_.pop_front();
  return byte;
}

void FifoCompass::writeRegister(std::uint8_t number, std::uint8_t value) {
  constexpr std::uint8_t kFlush = 0x80;
  constexpr std::uint8_t kMode = 0x0c;
  registers_[number] = value;
  if (number == kFifo && value & kFlush) fifo_.clear();
  // With both mode bits clear the period is 0. A value of 0x06 has a mode bit set and rate 2, so
  // it measures every 20'000 microseconds.
  if (number == kControl) measureEvery(value & kMode ? kPeriods[value & 3] : 0);
}

void FifoCompass::measure() {
  constexpr double kPerCount = 0.075;  // µT
  if (body) {
    const Vector field = body->field();
    for (std::size_t axis = 0; axis < 3; ++axis) feels.field[axis] = toCounts(field[axis], kPerCount);
  }
  // Works on a copy, or the rate bits would be flipped into feels again at each measurement. With
  // status 3 and rate 2 the record carries 0x23.
  Record record = feels;
  record.status ^= (registers_[kControl] & 3) << 4;
  const auto* bytes = reinterpret_cast<const std::uint8_t*>(&record);
  fifo_.insert(fifo_.end(), bytes, bytes + sizeof record);
  // Makes room by dropping the oldest 16 bytes, which keeps the queue at 1024 bytes or less.
  if (fifo_.size() > kCapacity * sizeof record) fifo_.erase(fifo_.begin(), fifo_.begin() + sizeof record);
  const std::size_t wanted = registers_[kFifo] & 0x3f;
  // A wanted count of 0 raises the line at every measurement.
  if (fifo_.size() >= wanted * sizeof record) raiseLine();
}

}  // namespace senshost
