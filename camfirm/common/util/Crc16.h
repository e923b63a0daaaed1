#pragma once

#include <cstdint>

// The check word of host metadata records: an XOR of their 32-bit words, folded to 16 bits. It covers whole words
// within the length and the limit, both in bytes.
std::uint16_t CRC16Truncated(const std::uint32_t* words, std::uint32_t length, std::uint32_t limit);
