#pragma once

#include <bit>
#include <cstdint>

// The smallest power of two that is not below n; 2 when n is not positive.
constexpr std::uint32_t MGB2(int n) { return n <= 0 ? 2 : std::bit_ceil(static_cast<std::uint32_t>(n)); }
