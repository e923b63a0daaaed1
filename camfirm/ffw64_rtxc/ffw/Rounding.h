#pragma once

#include <concepts>
#include <cstdint>

// To multiples of a unit.
template <std::unsigned_integral T>
constexpr T RoundDown(T value, std::type_identity_t<T> unit) {
  return value / unit * unit;
}
template <std::unsigned_integral T>
constexpr T RoundUp(T value, std::type_identity_t<T> unit) {
  return RoundDown<T>(value + unit - 1, unit);
}
