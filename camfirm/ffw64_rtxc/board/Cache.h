#pragma once

#include <cstdint>

// Data-cache maintenance by address, before and after somebody else touches the memory. Each returns the address.
void* WriteBackDataCacheRange(const void* address, std::uint64_t length);
void* WriteBackInvalidateDataCacheRange(const void* address, std::uint64_t length);
void* InvalidateDataCacheRange(const void* address, std::uint64_t length);

std::uint64_t ArmDataCacheLineLength();
std::uint64_t ArmDataCacheSize();
std::uint64_t ArmInstructionCacheSize();
std::uint64_t ArmInstructionCacheLineLength();
