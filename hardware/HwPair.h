#pragma once

#include <cstdint>

// Two neighbouring 64-bit registers that are accessed with one instruction. The address is that of the first, and is a
// multiple of 16.
struct HwPair {
  std::uint64_t first;
  std::uint64_t second;
};

HwPair HwReadPair(std::uint64_t address);
void HwWritePair(std::uint64_t address, HwPair pair);
