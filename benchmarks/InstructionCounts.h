#pragma once

#include <cstddef>
#include <cstdint>

namespace benchmark {

// A file of 64-bit numbers: how often the instruction at each word of memory ran. The images lie within these.
inline constexpr std::size_t kCountedWords = (32 << 20) / 4;
inline constexpr std::size_t kCountsBytes = kCountedWords * sizeof(std::uint64_t);

// The registers through which a kernel's image tells what it measures.
inline constexpr std::uint64_t kRegisters = 0x2'2A00'0000;
inline constexpr std::uint64_t kRegisterBytes = 0x1000;
enum Register : std::uint64_t {
  kBegin = 0,
  kEnd = 8,  // the value is the address of what was measured's name; an empty one is the cost of measuring
  kDone = 16,
};

}  // namespace benchmark
