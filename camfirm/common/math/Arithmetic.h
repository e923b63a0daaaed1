#pragma once

#include <cmath>
#include <concepts>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "camfirm/ffw64_rtxc/ffw/Rounding.h"

// Operations that C++ leaves undefined for some operands, defined for all of them and with the same result on both
// processors. Use them wherever an operand comes from the host, a calibration or a measurement.

// Truncating division that gives 0 for a divisor of 0. The most negative value divided by -1 stays as it is.
template <std::integral T>
constexpr T Quotient(T dividend, std::type_identity_t<T> divisor) {
  if (divisor == 0) return 0;
  if constexpr (std::is_signed_v<T>) {
    if (divisor == -1) return static_cast<T>(0 - static_cast<std::make_unsigned_t<T>>(dividend));
  }
  return dividend / divisor;
}

// Floating-point division that gives 0 for a divisor of 0.
template <std::floating_point T>
constexpr T Quotient(T dividend, std::type_identity_t<T> divisor) {
  return divisor == 0 ? 0 : dividend / divisor;
}

// What an integer Quotient leaves over: the dividend itself for a divisor of 0.
template <std::integral T>
constexpr T Remainder(T dividend, std::type_identity_t<T> divisor) {
  if constexpr (std::is_signed_v<T>) {
    if (divisor == -1) return 0;
  }
  return divisor == 0 ? dividend : dividend % divisor;
}

// Division that rounds up, and division that rounds to nearest with halves up. Both give 0 for a divisor of 0.
template <std::unsigned_integral T>
constexpr T QuotientUp(T dividend, std::type_identity_t<T> divisor) {
  return divisor == 0 ? 0 : dividend / divisor + (dividend % divisor != 0);
}
template <std::unsigned_integral T>
constexpr T QuotientNearest(T dividend, std::type_identity_t<T> divisor) {
  return divisor == 0 ? 0 : dividend / divisor + (dividend % divisor >= divisor - divisor / 2);
}

// Shifts by any count. Bits beyond the type's width are lost; a right shift of a negative value ends at -1.
template <std::integral T>
constexpr T ShiftLeft(T value, std::uint32_t count) {
  return count >= 8 * sizeof(T) ? 0 : static_cast<T>(static_cast<std::uint64_t>(value) << count);
}
template <std::integral T>
constexpr T ShiftRight(T value, std::uint32_t count) {
  if (count < 8 * sizeof(T)) return static_cast<T>(value >> count);
  if constexpr (std::is_signed_v<T>) return value < 0 ? -1 : 0;
  return 0;
}

// Converts to To, truncating towards zero and stopping at the type's limits. NaN gives 0.
template <std::integral To, std::floating_point From>
constexpr To Saturate(From value) {
  using Limits = std::numeric_limits<To>;
  if (value != value) return 0;
  if (value <= static_cast<From>(Limits::min())) return Limits::min();
  if (value >= static_cast<From>(Limits::max())) return Limits::max();
  return static_cast<To>(value);
}
template <std::integral To, std::integral From>
constexpr To Saturate(From value) {
  using Limits = std::numeric_limits<To>;
  const __int128 wide = value;
  return wide < Limits::min() ? Limits::min() : wide > Limits::max() ? Limits::max() : static_cast<To>(value);
}

// The two roundings to an integer, both saturating: halves away from zero, and halves to the even neighbour.
template <std::integral To = std::int32_t, std::floating_point From>
To RoundAway(From value) {
  return Saturate<To>(std::round(value));
}
template <std::integral To = std::int32_t, std::floating_point From>
To RoundEven(From value) {
  return Saturate<To>(std::nearbyint(value));
}

// Limits a value to a range. Unlike std::clamp it accepts low > high, which gives high. NaN stays NaN.
template <typename T>
constexpr T Clamp(T value, std::type_identity_t<T> low, std::type_identity_t<T> high) {
  const T raised = value < low ? low : value;
  return raised > high ? high : raised;
}

template <std::unsigned_integral T>
constexpr T AbsoluteDifference(T a, std::type_identity_t<T> b) {
  return a > b ? a - b : b - a;
}
