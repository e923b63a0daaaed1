#pragma once

#include <cstdint>

// What is to be mapped, and where.
struct _sMemInfo {
  enum eType : std::uint32_t { Shared = 1 };  // no other type can be mapped
  enum eMapping : std::uint32_t { Identity = 0, CachedView = 1 };

  std::uint32_t type;
  std::uint32_t mapping;
};

inline constexpr std::uint32_t kMMUInvalidRequest = 99;
inline constexpr std::uint32_t kMMUFailed = 0xFFFF'FFFF;

void _ffwMMUInit(bool wiring);
// Addresses and lengths are whole pages. 0: done.
std::uint32_t _ffwMMUWire(std::uint64_t virtualAddress, std::uint64_t physicalAddress, std::uint64_t length,
                          const _sMemInfo* info);
std::uint32_t _ffwMMUUnwire(std::uint64_t virtualAddress, std::uint64_t length, const _sMemInfo* info);
std::uint64_t _ffwMMUGetPageSize();
std::uint64_t _ffwMMUGetCacheLineSize();
