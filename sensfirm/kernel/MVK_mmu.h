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

// Pages are numbered by address >> 12.
MVK_status MVK_mmu_map_pages(std::uint64_t physical_page, std::uint64_t virtual_page, std::size_t count,
                             std::uint32_t attributes);
std::uint32_t MVK_mmu_query(std::uint64_t virtual_page, std::uint64_t* physical_address);
