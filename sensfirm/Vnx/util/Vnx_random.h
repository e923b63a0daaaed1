#pragma once

#include <cstddef>
#include <cstdint>

std::uint32_t Vnx_random_bytes(std::size_t count);    // at most 4 in the value, the first in the lowest byte
std::uint32_t Vnx_random_below(std::uint32_t bound);  // each value equally likely; any value when the bound is 0
