#pragma once

#include <concepts>

#include "camfirm/drivers/NVMParser/NvmBytes.h"

// The number formats of modules whose memory has a fixed layout in place of sections. They are big-endian.
namespace Legacy {

// The low `bits` of a value, with the sign of the highest of them.
constexpr std::int64_t SignExtend(std::uint64_t value, int bits) {
  return bits == 0 ? 0 : static_cast<std::int64_t>(value << (64 - bits)) >> (64 - bits);
}
constexpr std::uint64_t LowBits(std::uint64_t value, int bits) { return value & ((std::uint64_t{1} << bits) - 1); }

// The signed number that is made of the low bits of one word and then the top bits of another.
constexpr std::int32_t ConvertWord(std::uint16_t high, int highBits, std::uint16_t low, int lowBits) {
  return static_cast<std::int32_t>(
      SignExtend(LowBits(high, highBits) << lowBits | low >> (16 - lowBits), highBits + lowBits));
}

// Two's complement with `whole` and `fraction` bits, divided by 2 to the power of `shift`.
template <std::floating_point Real = float>
constexpr Real ConvertQS(std::uint64_t raw, int whole, int fraction, int shift = 0) {
  const Real part = static_cast<Real>(LowBits(raw, fraction)) / static_cast<Real>(std::uint64_t{1} << fraction);
  return (static_cast<Real>(SignExtend(raw >> fraction, whole)) + part) / static_cast<Real>(std::uint64_t{1} << shift);
}

// A sign bit, which is set for positive, above `whole` and `fraction` bits. The fraction is stored one step too high,
// and has the sign only when there is no whole part.
template <std::floating_point Real = float>
constexpr Real ConvertAS(std::uint64_t raw, int whole, int fraction, Real scale = 1, Real offset = 0) {
  const Real sign = raw >> (whole + fraction) & 1 ? 1 : -1;
  const Real part = static_cast<Real>(static_cast<std::int64_t>(LowBits(raw, fraction)) - 1) /
                    static_cast<Real>(std::uint64_t{1} << fraction);
  if (whole == 0) return part * scale * sign + offset;
  return part * scale + static_cast<Real>(LowBits(raw >> fraction, whole)) * sign + offset;
}

// An image, or a block of it, that is read by offsets.
struct Fields : Nvm::Bytes {
  Fields(Nvm::Bytes bytes) : Bytes(bytes) {}

  std::uint16_t Word(std::size_t at) const { return As<Nvm::BeU16>(at); }
  std::uint16_t LittleWord(std::size_t at) const { return As<Nvm::U16>(at); }
  std::int16_t Signed(std::size_t at) const { return As<Nvm::BeS16>(at); }
  float Unsigned8_8(std::size_t at) const { return Word(at) / 256.0f; }
  float QS(std::size_t at, int whole, int fraction, int shift = 0) const {
    return ConvertQS(Word(at), whole, fraction, shift);
  }
  float QS24(std::size_t at, int whole, int fraction, int shift = 0) const {
    return ConvertQS(As<Nvm::BeU24>(at), whole, fraction, shift);
  }
  float AS(std::size_t at, int whole, int fraction, float offset = 0) const {
    return ConvertAS(As<Nvm::BeU32>(at), whole, fraction, 1.0f, offset);
  }
  template <typename Word16>
  void WordsCopy(std::size_t at, Word16* out, std::size_t count) const {
    for (std::size_t i = 0; i < count; ++i) out[i] = static_cast<Word16>(Word(at + 2 * i));
  }
};

}  // namespace Legacy
