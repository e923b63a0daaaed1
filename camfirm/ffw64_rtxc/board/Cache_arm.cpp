#include "camfirm/ffw64_rtxc/board/Cache.h"

// Each works down to the memory that everybody shares.
#define DEFINE_RANGE_OPERATION(name, instruction)                                                 \
  void* name(const void* address, std::uint64_t length) {                                         \
    ForEachCacheLine(reinterpret_cast<std::uintptr_t>(address), length, [](std::uintptr_t line) { \
      asm volatile(instruction ", %0" : : "r"(line) : "memory");                                  \
    });                                                                                           \
    asm volatile("dsb ish\n\tisb" : : : "memory");                                                \
    return const_cast<void*>(address);                                                            \
  }

DEFINE_RANGE_OPERATION(WriteBackDataCacheRange, "dc cvac")
DEFINE_RANGE_OPERATION(WriteBackInvalidateDataCacheRange, "dc civac")
DEFINE_RANGE_OPERATION(InvalidateDataCacheRange, "dc ivac")
