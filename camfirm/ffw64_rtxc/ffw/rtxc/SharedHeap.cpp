/*
 * Lays one general heap over the whole shared window; until sm_init has run, allocation gives null
 * and freeing does nothing.
 */
#include "camfirm/ffw64_rtxc/ffw/rtxc/SharedHeap.h"

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/GeneralHeap.h"

namespace {
constinit sHeap* sharedHeap = nullptr;
}

void sm_init() {
  sharedHeap = general_heap_init(WriteBackDataCacheRange, ArmDataCacheLineLength(), kSharedBase, kSharedSize);
}

// Reports the whole window, not what is free, and works before sm_init.
void sm_info(std::uint64_t* base, std::uint64_t* size) {
  *base = kSharedBase;
  *size = kSharedSize;
}

void* sm_malloc(std::uint64_t size) { return sharedHeap ? general_malloc(*sharedHeap, size) : nullptr; }

void sm_free(void* memory) {
  if (sharedHeap) general_free(*sharedHeap, memory);
}
