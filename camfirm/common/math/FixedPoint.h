#pragma once

#include <concepts>
#include <cstdint>

#include "camfirm/common/math/Arithmetic.h"

// Fixed-point numbers are plain integers; the template argument is the number of fraction bits (8 for 8.8, 16
// for 16.16).

template <unsigned bits>
inline constexpr std::uint32_t kFixedOne = std::uint32_t{1} << bits;

template <unsigned bits>
constexpr float FixedToFloat(std::integral auto value) {
  return static_cast<float>(value) / static_cast<float>(kFixedOne<bits>);
}

// Truncates towards zero and saturates.
template <unsigned bits, std::integral To = std::int32_t, std::floating_point From>
constexpr To FloatToFixed(From value) {
  return Saturate<To>(value * static_cast<From>(kFixedOne<bits>));
}

// Drops `bits` fraction bits, rounding to nearest with halves up.
template <unsigned bits, std::integral T>
constexpr T FixedRound(T value) {
  static_assert(bits > 0);
  return static_cast<T>((value >> bits) + ((value >> (bits - 1)) & 1));
}

// Multiplies by a fixed-point factor in 64 bits and rounds down. The result keeps the low bits that fit T.
template <unsigned bits, std::integral T>
constexpr T FixedMultiply(T value, std::type_identity_t<T> factor) {
  using Wide = std::conditional_t<std::is_signed_v<T>, std::int64_t, std::uint64_t>;
  return static_cast<T>(static_cast<Wide>(value) * static_cast<Wide>(factor) >> bits);
}

// The ratio of two 32-bit values as a fixed-point number, rounded down; 0 for a denominator of 0.
template <unsigned bits>
constexpr std::uint64_t FixedRatio(std::uint32_t numerator, std::uint32_t denominator) {
  return Quotient(std::uint64_t{numerator} << bits, denominator);
}

// Reads the low `width` bits as a two's-complement number.
template <unsigned width>
constexpr std::int32_t SignExtend(std::uint32_t value) {
  static_assert(width > 0 && width <= 32);
  return static_cast<std::int32_t>(value << (32 - width)) >> (32 - width);
}
