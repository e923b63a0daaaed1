#pragma once

#include <cstddef>
#include <cstdint>

// Decimal, or hexadecimal after "0x". Reads up to the first character that is no digit; 0 when there is none.
int NewAtoi(const char* text);

constexpr std::size_t kSerialBytes = 11;
constexpr std::size_t kSerialTextSize = 18;  // with the terminator

// Writes a module's serial number in base 34. Tells (1 or 0) whether its last character checks the others; a text that
// is too small stays empty.
int Base34SNString(const std::uint8_t* serial, char* text, std::size_t textSize);
