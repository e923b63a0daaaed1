#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

// The number formats of a module's memory. Each type has the size of its stored form and no alignment, and converts to
// its value, so a structure of them describes a piece of the memory. They are little-endian unless their name says Be.
namespace Nvm {

template <typename Value, std::size_t kBytes = sizeof(Value), std::endian kOrder = std::endian::little>
struct Integer {
  constexpr operator Value() const {
    std::uint64_t bits = 0;
    for (std::size_t i = 0; i < kBytes; ++i) bits = bits << 8 | bytes[kOrder == std::endian::big ? i : kBytes - 1 - i];
    return static_cast<Value>(bits);
  }
  std::uint8_t bytes[kBytes];
};
using U8 = std::uint8_t;
using U16 = Integer<std::uint16_t>;
using S16 = Integer<std::int16_t>;
using U32 = Integer<std::uint32_t>;
using BeU16 = Integer<std::uint16_t, 2, std::endian::big>;
using BeS16 = Integer<std::int16_t, 2, std::endian::big>;
using BeU24 = Integer<std::uint32_t, 3, std::endian::big>;
using BeU32 = Integer<std::uint32_t, 4, std::endian::big>;

// Widens a float of a sign, a biased exponent and a fraction. Subnormal numbers become zero and NaN becomes infinity.
constexpr float WidenFloat(std::uint32_t bits, int exponentBits, int fractionBits) {
  constexpr std::uint32_t kInfinity = 0x7F80'0000, kBias = 127;
  const std::uint32_t largest = (1u << exponentBits) - 1;
  const std::uint32_t exponent = bits >> fractionBits & largest;
  const std::uint32_t sign = bits >> (exponentBits + fractionBits) << 31;
  if (exponent == 0 || exponent == largest) return std::bit_cast<float>(sign | (exponent == 0 ? 0 : kInfinity));
  const std::uint32_t fraction = bits & ((1u << fractionBits) - 1);
  return std::bit_cast<float>(sign | (exponent + kBias - largest / 2) << 23 | fraction << (23 - fractionBits));
}
constexpr float Float16ToFloat32(std::uint16_t bits) { return WidenFloat(bits, 5, 10); }
constexpr float Float24ToFloat32(std::uint32_t bits) { return WidenFloat(bits, 7, 16); }
constexpr float Fixed8_8ToFloat32(std::int16_t value) { return static_cast<float>(value / 256.0); }

struct tagRCAM_FLOAT_16 {
  constexpr operator float() const { return Float16ToFloat32(bits); }
  U16 bits;
};
struct tagRCAM_FLOAT_24 {
  constexpr operator float() const { return Float24ToFloat32(bits); }
  Integer<std::uint32_t, 3> bits;
};
template <typename Value, typename Bits>
struct Ieee {
  constexpr operator Value() const { return std::bit_cast<Value>(static_cast<Bits>(bits)); }
  Integer<Bits> bits;
};
using F16 = tagRCAM_FLOAT_16;
using F24 = tagRCAM_FLOAT_24;
using F32 = Ieee<float, std::uint32_t>;
using F64 = Ieee<double, std::uint64_t>;

// A colour ratio. It is stored with 11 fraction bits and used with 14, which loses its three top bits.
struct Ratio {
  constexpr operator std::uint16_t() const { return static_cast<std::uint16_t>(stored << 3); }
  U16 stored;
};

// CRC-8, high bit first, starting at 0. The polynomial is given without its lowest term.
inline constexpr std::uint8_t kCrcPolynomial = 0xEA;  // CRC-8/DVB-S2, which all modules use
constexpr std::uint8_t ComputeCRC8(const std::uint8_t* data, std::size_t length,
                                   std::uint8_t polynomial = kCrcPolynomial) {
  const int feedback = polynomial << 1 | 1;
  std::uint8_t crc = 0;
  for (std::size_t i = 0; i < length; ++i) {
    crc ^= data[i];
    for (int bit = 0; bit < 8; ++bit) crc = static_cast<std::uint8_t>(crc << 1 ^ (crc & 0x80 ? feedback : 0));
  }
  return crc;
}

}  // namespace Nvm
