#pragma once

#include <cstddef>
#include <cstdint>

// Polynomial 0x04C11DB7, most significant bit first, preset and inverted at the end; 0 for no data.
std::uint32_t CRC32(const std::uint8_t* data, std::size_t length);
