/*
 * Decodes bus traffic byte by byte. start() rewinds the byte count but keeps the address, so a
 * read can follow the write that named its register. write() takes the first word as the address
 * and passes later ones to store().
 */
#include "standins/senshost/Amplifier.h"

namespace senshost {
namespace {
constexpr unsigned kWordBytes = 4;
}

void Amplifier::start(bool) { bytes_ = 0; }

void Amplifier::write(std::uint8_t byte) {
  word_ = word_ << 8 | byte;
  if (++bytes_ % kWordBytes) return;
  if (bytes_ == kWordBytes) {
    address_ = word_;
    return;
  }
  store(word_);
  address_ += kWordBytes;
}

void Amplifier::store(std::uint32_t word) {
  constexpr std::uint32_t kCoreControl = 0x0c00;
  constexpr std::uint32_t kCoreEvents = 0x2824;
  constexpr std::uint32_t kCalibrated = 1u << 27;
  if (isInReset) return;
  if (lostWrites) {
    --lostWrites;
    return;
  }
  registers[address_] = word;
  if (address_ == kCoreControl && word & 1) registers[kCoreEvents] |= kCalibrated;
}

std::uint8_t Amplifier::read() {
  const std::uint32_t word = isInReset ? 0 : registers[address_ + bytes_ / kWordBytes * kWordBytes];
  // With bytes_ at 5, the shift is 8 * (3 - 1) = 16: the second byte of the second register.
  return static_cast<std::uint8_t>(word >> 8 * (kWordBytes - 1 - bytes_++ % kWordBytes));
}

}  // namespace senshost
