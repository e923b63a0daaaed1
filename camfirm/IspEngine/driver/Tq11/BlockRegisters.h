#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <span>

#include "camfirm/common/misc/Rectangles.h"
#include "hardware/RegisterField.h"

class CIspHWRegConfigTq11;

// The registers of one block in an image, by their offsets from the block's base. Every write marks the register for
// the next commit; reads see only the image.
template <typename ImageType>
class RegistersOf {
 public:
  // The fields of a register that holds a position or a size.
  struct Pair {
    RegisterField x;
    RegisterField y;
  };
  static constexpr Pair kXY = {FieldBits(0, 12), FieldBits(16, 28)};
  static constexpr Pair kShortXY = {FieldBits(0, 11), FieldBits(16, 27)};
  static constexpr RegisterField kHalf = FieldBits(0, 15);
  static constexpr RegisterField kWord = FieldBits(0, 31);

  struct Setting {
    std::uint32_t offset;
    std::uint32_t value;
  };

  explicit RegistersOf(ImageType* image, std::uint32_t base = 0) : image_(image), base_(base) {}

  ImageType& Image() const { return *image_; }
  std::uint32_t Base() const { return base_; }

  std::uint32_t Get(std::uint32_t offset, RegisterField field = kWord) const;
  void Set(std::uint32_t offset, std::uint32_t value) const;
  void Set(std::uint32_t offset, RegisterField field, std::uint32_t value) const;  // keeps the other bits
  void Set(std::span<const Setting> settings) const;
  void Touch(std::uint32_t offset) const { Set(offset, Get(offset)); }
  // Gives each of the listed bits the truth of its value.
  void BitsSet(std::uint32_t offset, std::initializer_list<std::uint8_t> bits, std::initializer_list<int> values) const;
  // Zeroes the registers from `first` to `last` inclusive, except for table windows.
  void Clear(std::uint32_t first, std::uint32_t last) const requires std::same_as<ImageType, CIspHWRegConfigTq11>;

  // Consecutive registers, each with one value in `field` and zeros elsewhere.
  template <typename T>
  void ArraySet(std::uint32_t offset, const T* values, std::uint32_t count, RegisterField field = kHalf) const {
    for (std::uint32_t i = 0; i < count; ++i) Set(offset + 4 * i, field.Of(static_cast<std::uint32_t>(values[i])));
  }
  template <typename T>
  void ArrayGet(std::uint32_t offset, T* values, std::uint32_t count, RegisterField field = kHalf) const {
    for (std::uint32_t i = 0; i < count; ++i) values[i] = static_cast<T>(Get(offset + 4 * i, field));
  }

  static constexpr std::uint32_t PairOf(std::uint32_t x, std::uint32_t y, Pair pair = kXY) {
    return pair.x.Of(x) | pair.y.Of(y);
  }
  void PairSet(std::uint32_t offset, std::uint32_t x, std::uint32_t y, Pair pair = kXY) const;  // keeps the other bits

  // A region is its start register and its end register, which is the next one unless `endDistance` says otherwise.
  void RegionSet(std::uint32_t start, sBTRegion region, Pair pair = kXY, std::uint32_t endDistance = 4) const;
  sBTRect RegionGet(std::uint32_t start, Pair pair = kXY, std::uint32_t endDistance = 4) const;

  // Sets the three registers of a thumbnail generator's box filter: its phase, its even factors, and the reciprocal of
  // its area with `reciprocalBits` fraction bits.
  void DownsampleSet(std::uint32_t offset, std::uint16_t factorX, std::uint16_t factorY, unsigned reciprocalBits) const;

 private:
  ImageType* image_;
  std::uint32_t base_;
};

using BlockRegisters = RegistersOf<CIspHWRegConfigTq11>;
