#pragma once

#include <cstdint>

#include "hardware/Hw.h"

// A run of bits in a 32-bit word of a register, a shadow image or a packed record.
struct RegisterField {
  std::uint8_t shift;  // position of the lowest bit
  std::uint8_t width;  // 1 to 32

  constexpr std::uint32_t Max() const { return ~0u >> (32 - width); }
  constexpr std::uint32_t Mask() const { return Max() << shift; }
  constexpr std::uint32_t Get(std::uint32_t word) const { return word >> shift & Max(); }
  // The value in its place with all other bits 0. Bits that don't fit are dropped.
  constexpr std::uint32_t Of(std::uint32_t value) const { return (value & Max()) << shift; }
  // The word with this field replaced.
  constexpr std::uint32_t With(std::uint32_t word, std::uint32_t value) const { return (word & ~Mask()) | Of(value); }
};

// Bits `low` to `high` inclusive, and a single bit.
constexpr RegisterField FieldBits(unsigned low, unsigned high) {
  return {static_cast<std::uint8_t>(low), static_cast<std::uint8_t>(high - low + 1)};
}
constexpr RegisterField FieldBit(unsigned bit) { return FieldBits(bit, bit); }

inline std::uint32_t HwFieldRead(std::uint64_t address, RegisterField field) { return field.Get(HwRead32(address)); }

// Reads, modifies and writes the register. Not for registers with write-1-to-clear bits.
inline void HwFieldWrite(std::uint64_t address, RegisterField field, std::uint32_t value) {
  HwWrite32(address, field.With(HwRead32(address), value));
}
