#pragma once

#include <cstddef>
#include <cstdint>

// Hamming codes with an overall parity bit: one wrong bit is found and repaired, two are noticed.
//
// Data and parity bits share positions that count from 1. The powers of two belong to the parity bits (bit k of the
// check word to position 2^k), the others to the data, byte 0 bit 0 first. The check word's highest bit is the overall
// parity.
constexpr std::size_t kEcc8MaxLength = 15;
constexpr std::size_t kEcc16MaxLength = 4094;

constexpr int kEccUncorrectable = -1;

// 0: no error found; positive: the position of the one wrong bit; kEccUncorrectable: two wrong bits, or more data than
// the code covers.
int eccCheck8(const std::uint8_t* data, std::size_t length, std::uint8_t check);
int eccCheck16(const std::uint8_t* data, std::size_t length, std::uint16_t check);

// Flips the bit at the position that the check reported, in the data or in the check word. Returns 1 when it did, else
// 0.
int eccFix8(std::uint8_t* data, std::size_t length, std::uint8_t* check, int position);
int eccFix16(std::uint8_t* data, std::size_t length, std::uint16_t* check, int position);
