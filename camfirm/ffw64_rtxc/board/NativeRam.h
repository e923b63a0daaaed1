#pragma once

#include "camfirm/ffw64_rtxc/board/BuildInformation.h"
#include "standins/machine/Memory.h"

// Native builds have the image's RAM at the image's own addresses, so that the low half of a pointer names an object.
// What the image itself would fill is left out. Whoever starts the firmware maps it first.
inline constexpr std::uint64_t kNativeHeapBase = 0x10'0000;

inline void MapNativeRam(machine::Memory& memory) {
  memory.map(kNativeHeapBase, CoreDumpBase() + kCoreDumpBytes - kNativeHeapBase);
}
