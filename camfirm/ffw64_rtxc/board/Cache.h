#pragma once

#include <cstdint>

// Data-cache maintenance by address, before and after somebody else touches the memory. Each returns the address.
void* WriteBackDataCacheRange(const void* address, std::uint64_t length);
void* WriteBackInvalidateDataCacheRange(const void* address, std::uint64_t length);
void* InvalidateDataCacheRange(const void* address, std::uint64_t length);
void* ffwCacheFlush(const void* address, std::uint64_t length);       // writes back
void* ffwCacheInvalidate(const void* address, std::uint64_t length);  // forgets

inline constexpr std::uint64_t kCacheLineBytes = 64;
std::uint64_t ArmDataCacheLineLength();
std::uint64_t ArmDataCacheSize();
std::uint64_t ArmInstructionCacheSize();
std::uint64_t ArmInstructionCacheLineLength();
const char* BSP_cacheType();
const char* BSP_cacheArchitectureType();

// Calls operation(line) for each cache line that the range touches.
template <typename Operation>
void ForEachCacheLine(std::uintptr_t address, std::uint64_t length, Operation operation) {
  if (length == 0) return;
#pragma GCC unroll 8
  for (std::uintptr_t line = address & ~(kCacheLineBytes - 1); line < address + length; line += kCacheLineBytes)
    operation(line);
}
