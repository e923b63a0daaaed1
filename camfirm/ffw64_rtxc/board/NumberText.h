#pragma once

#include <cstddef>
#include <cstdint>

// Digits of serial numbers: I and O are left out.
constexpr char kBase34Digits[] = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZ";
constexpr int kBase34 = 34;

// Writes a little-endian number of at most 16 bytes in base 34, least significant digit first and without a terminator.
// Returns the number of characters (none for the number 0), or -2 when the number is too long.
int stringDecodeBase34(const std::uint8_t* number, std::size_t length, char* text, std::size_t capacity);

constexpr std::size_t kFtoaSize = 42;  // the longest text with its terminator

// Writes the value with `precision` decimals (0 to 19; negative means 6). Rounding never carries into the integer part;
// what rounds to nothing is "0", and what has no 64-bit integer part is "!OVERFLOW!". Returns the text.
char* ftoa(char* text, int precision, float value);
