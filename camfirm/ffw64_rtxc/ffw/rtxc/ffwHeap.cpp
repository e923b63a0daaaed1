/*
 * Keeps the single heap record behind the framework's allocation calls and leaves the work on it
 * to the general heap. BSP_heap_init must come before the first allocation, because it starts the
 * record afresh; further regions are then appended to it.
 */
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

#include <cstring>

#include "camfirm/ffw64_rtxc/board/Cache.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/GeneralHeap.h"

namespace {
constinit sHeap frameworkHeap{};
}

int BSP_heap_init(std::uintptr_t start, std::size_t size) {
  BSP_heap_multitasking(nullptr, nullptr, 0);
  // Replaces the whole record: a second call would forget every region added so far and the blocks
  // still in use there.
  frameworkHeap = {.unit = ArmDataCacheLineLength()};
  return general_heap_append(frameworkHeap, start, size);
}

int BSP_heap_append(std::uintptr_t start, std::size_t size) { return general_heap_append(frameworkHeap, start, size); }

int _ffwHeapInit(std::uintptr_t start, std::size_t size) { return BSP_heap_init(start, size); }
int _ffwHeapAddExtra(std::uintptr_t start, std::size_t size) { return BSP_heap_append(start, size); }

void* _ffwMalloc(std::size_t size) { return general_malloc(frameworkHeap, size); }
void _ffwFree(void* memory) { general_free(frameworkHeap, memory); }

void* _ffwCalloc(std::size_t count, std::size_t size) {
  std::size_t bytes;
  // A wrapped product would pass for a small request: 2^63 items of 2 bytes come to 0.
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* memory = _ffwMalloc(bytes);
  return memory ? std::memset(memory, 0, bytes) : nullptr;
}

std::uint64_t heap_space_free() { return general_heap_state(frameworkHeap).free; }
std::uint64_t heap_space_allocated() { return general_heap_state(frameworkHeap).allocated; }

void heap_stats(int (*outputter)(const char* format, ...)) {
  // One copy serves all the lines, so allocations made by the outputter itself don't alter the
  // later figures.
  const sHeap heap = general_heap_state(frameworkHeap);
  outputter("\n    HEAP head node: %p\n", heap.head);
  outputter("         last node: %p\n", heap.rover);
  outputter("       free memory: %zu [%#zx]\n", heap.free, heap.free);
  outputter("  allocated memory: %zu [%#zx]\n", heap.allocated, heap.allocated);
  outputter("     memory blocks: %zu\n", heap.blocks);
  outputter("  allocated blocks: %zu\n", heap.usedBlocks);
  outputter("      allocated wm: %zu [%#zx]\n", heap.allocatedWatermark, heap.allocatedWatermark);
  outputter("    used blocks wm: %zu\n", heap.usedBlocksWatermark);
}
