#pragma once

#include <cstdint>

inline constexpr std::uint32_t kScriptIntegers = 0;
inline constexpr std::uint32_t kScriptFloats = 10;

// Reads up to `count` numbers, separated by spaces, from one line of a script. The line ends at a newline or a zero.
// `out` is an array of uint32_t for kScriptIntegers and of float for kScriptFloats; any other kind only counts. Returns
// the number of fields, which is 0 for a line that begins with "#" or "/".
std::uint32_t ParseScriptCmd(const char* line, void* out, std::uint32_t count, std::uint32_t kind);
