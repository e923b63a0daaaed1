#pragma once

#include <algorithm>
#include <cstdint>

#include "camfirm/IspEngine/IspRegMap.h"
#include "camfirm/IspEngine/IspTableMap.h"
#include "camfirm/IspEngine/driver/PIODMARegisters.h"
#include "camfirm/ffw64_rtxc/board/Cache.h"

// The memory through which a register image talks to the PIO-DMA. The engine writes only to `readback`, which has a
// cache line of its own.
struct PacketSlots {
  // A section's commit takes a packet for each of its segments, and two for each component of its tables.
  static constexpr std::uint32_t kPacketsMax = [] {
    std::uint32_t components[kIspSections] = {};
    for (const sIspTableDesc& table : kIspTableMap) components[table.section] += table.components;
    return SegmentList::kCapacity + 2 * std::ranges::max(components);
  }();
  static constexpr std::uint32_t kComponentsMax =
      std::ranges::max(kIspTableMap, {}, &sIspTableDesc::components).components;

  alignas(kCacheLineBytes) std::uint32_t readback[4];
  alignas(kCacheLineBytes) PIODMA_Generic_PacketHeader_u packets[kPacketsMax];
  std::uint32_t controlWords[1 + kComponentsMax];  // of table windows, by the component that they select
};
