/*
 * Gives a block's driver access to its registers in an image, by offsets from the block's base.
 * The pair, region, bit and downsampling helpers all come down to loads and stores of single words
 * or fields there. Partial writes start from what the image holds, not from the hardware. The
 * image is held by pointer only, so it must outlive this object.
 */
#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/FEStatsImage.h"

template <typename ImageType>
std::uint32_t RegistersOf<ImageType>::Get(std::uint32_t offset, RegisterField field) const {
  return field.Get(image_->Register(base_ + offset));
}

template <typename ImageType>
void RegistersOf<ImageType>::Set(std::uint32_t offset, std::uint32_t value) const {
  image_->RegisterStore(base_ + offset, value);
}

template <typename ImageType>
void RegistersOf<ImageType>::Set(std::uint32_t offset, RegisterField field, std::uint32_t value) const {
  image_->FieldStore(base_ + offset, field, value);
}

template <typename ImageType>
void RegistersOf<ImageType>::Set(std::span<const Setting> settings) const {
  for (const Setting& setting : settings) Set(setting.offset, setting.value);
}

template <typename ImageType>
void RegistersOf<ImageType>::BitsSet(std::uint32_t offset, std::initializer_list<std::uint8_t> bits,
                                     std::initializer_list<int> values) const {
  std::uint32_t word = Get(offset);
  const int* value = values.begin();
  // The values are taken in step with the bits, so `values` must be at least as long as `bits`.
  // The bits change in a local word, which reaches the image in one store.
  for (const std::uint8_t bit : bits) word = FieldBit(bit).With(word, *value++ != 0);
  Set(offset, word);
}

template <typename ImageType>
void RegistersOf<ImageType>::Clear(std::uint32_t first,
                                   std::uint32_t last) const requires std::same_as<ImageType, CIspHWRegConfigTq11> {
  constexpr std::uint32_t kDataPortDistance = kIspTableMap[0].DataPort() - kIspTableMap[0].window;
  for (std::uint32_t offset = first; offset <= last; offset += 4) {
    // A register that is already zero is not written, which keeps it from being marked for the
    // next commit.
    if (Get(offset) == 0) continue;
    // A table's data port lies at a fixed distance from its window. The distance comes from the
    // first table and is applied to all, so that both registers of a table are left alone.
    if (!image_->IsMemConfigReg(base_ + offset) && !image_->IsMemConfigReg(base_ + offset - kDataPortDistance))
      Set(offset, 0);
  }
}

template <typename ImageType>
void RegistersOf<ImageType>::PairSet(std::uint32_t offset, std::uint32_t x, std::uint32_t y, Pair pair) const {
  Set(offset, pair.y.With(pair.x.With(Get(offset), x), y));
}

template <typename ImageType>
void RegistersOf<ImageType>::RegionSet(std::uint32_t start, sBTRegion region, Pair pair,
                                       std::uint32_t endDistance) const {
  PairSet(start, region.x0, region.y0, pair);
  PairSet(start + endDistance, region.x1, region.y1, pair);
}

template <typename ImageType>
sBTRect RegistersOf<ImageType>::RegionGet(std::uint32_t start, Pair pair, std::uint32_t endDistance) const {
  const std::uint32_t x = Get(start, pair.x), y = Get(start, pair.y);
  // The end counts as exclusive: a region from 10 to 110 has a width of 100.
  return {x, y, Get(start + endDistance, pair.x) - x, Get(start + endDistance, pair.y) - y};
}

template <typename ImageType>
void RegistersOf<ImageType>::DownsampleSet(std::uint32_t offset, std::uint16_t factorX, std::uint16_t factorY,
                                           unsigned reciprocalBits) const {
  const std::uint32_t x = factorX & ~1u, y = factorY & ~1u;
  Set(offset + 4, PairOf(x, y));
  // The phase is about half the factor, made even: a factor of 5 becomes 4 and gets phase 2, a
  // factor of 6 gets phase 4.
  Set(offset, PairOf((x / 2 + 1) & ~1u, (y / 2 + 1) & ~1u));
  Set(offset + 8, static_cast<std::uint32_t>(Quotient(std::uint64_t{1} << reciprocalBits, x * y)));
}

// The members are defined in this file, so an image type needs an instantiation here before other
// files can link against it. The constraint on Clear leaves it out for FEStatsImage.
template class RegistersOf<CIspHWRegConfigTq11>;
template class RegistersOf<FEStatsImage>;
