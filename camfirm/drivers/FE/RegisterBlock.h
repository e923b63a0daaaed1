#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "hardware/Hw.h"
#include "hardware/RegisterField.h"

class FEStatsImage;

// Many ISP registers hold two values: x or a width from bit 0, y or a height from bit 16.
constexpr std::uint32_t PairMask(unsigned bits) { return FieldBits(0, bits - 1).Mask() * 0x1'0001; }
constexpr std::uint32_t PairWord(std::uint32_t x, std::uint32_t y, unsigned bits = 16) {
  return ((x & 0xFFFF) | y << 16) & PairMask(bits);
}
constexpr std::uint32_t PairX(std::uint32_t word, unsigned bits = 16) { return word & PairMask(bits) & 0xFFFF; }
constexpr std::uint32_t PairY(std::uint32_t word, unsigned bits = 16) { return (word & PairMask(bits)) >> 16; }

// The rectangle between two corners of 13-bit coordinates.
constexpr sBTRect RegionOf(std::uint32_t start, std::uint32_t end) {
  constexpr unsigned kBits = 13;
  const std::uint32_t x = PairX(start, kBits), y = PairY(start, kBits);
  return {x, y, PairX(end, kBits) - x, PairY(end, kBits) - y};
}

// The low word of a buffer's address, which is what the ISP's DMA engines see.
inline std::uint32_t DmaAddress(const void* buffer) {
  return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(buffer));
}

// The live registers of one hardware block, by their offsets; or those of a camera's statistics, which reach the
// hardware with its next frame. Everything but Read and Write is one read followed by one write that keeps the bits
// that are not named.
struct RegisterBlock {
  std::uint64_t base;
  FEStatsImage* image = nullptr;

  RegisterBlock Live() const { return {base}; }
  std::uint32_t Read(std::uint32_t offset) const { return image ? ImageRead(offset) : HwRead32(base + offset); }
  std::uint32_t Read(std::uint32_t offset, RegisterField field) const { return field.Get(Read(offset)); }
  void Write(std::uint32_t offset, std::uint32_t value) const {
    image ? ImageWrite(offset, value) : HwWrite32(base + offset, value);
  }

  // Clears the bits of `clear`, then sets those of `set`.
  void Modify(std::uint32_t offset, std::uint32_t clear, std::uint32_t set) const {
    Write(offset, (Read(offset) & ~clear) | set);
  }
  void Set(std::uint32_t offset, RegisterField field, std::uint32_t value) const {
    Modify(offset, field.Mask(), field.Of(value));
  }
  // For a value that already stands at the field's position, such as an aligned address.
  void SetInPlace(std::uint32_t offset, RegisterField field, std::uint32_t word) const {
    Modify(offset, field.Mask(), word & field.Mask());
  }
  void SetPair(std::uint32_t offset, unsigned bits, std::uint32_t x, std::uint32_t y) const {
    Modify(offset, PairMask(bits), PairWord(x, y, bits));
  }

  // Returns a write-1-to-clear register and clears the bits that it showed.
  std::uint32_t ReadAndClear(std::uint32_t offset) const {
    const std::uint32_t bits = Read(offset);
    Write(offset, bits);
    return bits;
  }

 private:
  std::uint32_t ImageRead(std::uint32_t offset) const;
  void ImageWrite(std::uint32_t offset, std::uint32_t value) const;
};
