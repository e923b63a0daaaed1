#pragma once

#include <cstddef>
#include <cstdint>

#include "sensfirm/kernel/MVK_status.h"

// Attribute codes of pages.
inline constexpr std::uint32_t MVK_PAGE_NONE = 0;
inline constexpr std::uint32_t MVK_PAGE_DATA = 0x11b;
inline constexpr std::uint32_t MVK_PAGE_READ_ONLY = 0x109;
inline constexpr std::uint32_t MVK_PAGE_CODE = 0x12d;
inline constexpr std::uint32_t MVK_PAGE_DEVICE = 0x21b;
inline constexpr std::uint32_t MVK_PAGE_UNCACHED = 0x41b;
inline constexpr std::uint32_t MVK_PAGE_UNCACHED_READ_ONLY = 0x409;
inline constexpr std::uint32_t MVK_PAGE_TRANSIENT = 0x401b;
inline constexpr std::uint32_t MVK_PAGE_TRANSIENT_READ_ONLY = 0x4009;

// Parts of an attribute code.
inline constexpr std::uint32_t MVK_PAGE_EXECUTABLE = 4;  // by the kernel
inline constexpr std::uint32_t MVK_PAGE_SHAREABILITY = 0xc0;
inline constexpr std::uint32_t MVK_PAGE_TYPE = 0xff00;

inline constexpr std::uint64_t MVK_PAGE_BYTES = 4096;

// Pages are numbered by address / MVK_PAGE_BYTES. Mapping needs interrupts masked or the callers' own lock.
MVK_status MVK_mmu_map_pages(std::uint64_t physical_page, std::uint64_t virtual_page, std::size_t count,
                             std::uint32_t attributes);

// Whether there are tables enough to map that. When they run out, mapping is a panic.
bool MVK_mmu_has_tables(std::uint64_t physical_page, std::uint64_t virtual_page, std::size_t count);

// 0 outside the translated ranges. Otherwise the attribute code, with the shareability of normal memory filled in, and
// the size of the entry as a power of two from bit 16 on. A page that can't be reached has an address, but no code.
std::uint32_t MVK_mmu_query(std::uint64_t virtual_page, std::uint64_t* physical_address);

// Makes every page of the transient type ordinary or device memory, without mapping it anew.
void MVK_mmu_set_transient(bool ordinary);

// Two ranges of addresses are translated: one from 0 up, and one down from the top.
enum MVK_mmu_half : unsigned { MVK_MMU_LOWER, MVK_MMU_UPPER };
struct MVK_page_range {
  std::uint64_t first;
  std::uint64_t count;  // 0: not translated
};
MVK_page_range MVK_mmu_range(MVK_mmu_half half);

// For start-up. Tables are taken one by one and never given back; all lie so far from their physical addresses.
inline constexpr std::size_t MVK_MMU_ENTRIES = 512;
using MVK_mmu_table = std::uint64_t[MVK_MMU_ENTRIES];
void MVK_mmu_set_pool(MVK_mmu_table* tables, std::size_t count, std::uint64_t virtual_to_physical);

// A half of 2^size_log2 bytes, at most 2^40, with a root table of its own or a given one. Returns the root.
std::uint64_t* MVK_mmu_open(MVK_mmu_half half, unsigned size_log2, std::uint64_t* root = nullptr);
