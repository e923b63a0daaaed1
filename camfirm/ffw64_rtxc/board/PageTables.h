#pragma once

#include <cstdint>

// A range of the firmware's address space. Addresses and size are multiples of a page.
struct sMMURegion {
  enum eAccess : std::uint32_t {
    Data,            // never executable
    PrivilegedCode,  // readable, writable and executable by the firmware only
  };
  enum eType : std::uint32_t { NoAccess = 0, Uncached = 1, Cached = 2, Device = 5 };

  std::uint64_t physicalAddress;
  std::uint64_t virtualAddress;
  std::uint64_t size;  // 0: unused
  eAccess access;
  bool blocks;  // false: its pages can be changed one by one later
  eType type;
};

inline constexpr std::uint64_t kMMUPageBytes = 16 * 1024;

// Builds the translation tables and turns the MMU and the caches on. Where regions overlap, the first one counts. A map
// that can't be built stops the core.
void MMUInit(const sMMURegion* regions, std::uint64_t count);

// Gives the pages of a virtual range other attributes. The range must not have been mapped with blocks.
int MMUReconfigure(const sMMURegion& region);

std::uint64_t MMUPhysicalAddress(std::uint64_t virtualAddress);

// Attributes in 16 bits: 0-10 as in a table's entry, 11-13 for its bits 52-54.
inline constexpr std::uint16_t kMMUNoAccess = 0x8000;
inline constexpr std::uint16_t kMMUInvalid = 0xffff;
std::uint16_t MMUEntryShortAttributes(const sMMURegion& region);
