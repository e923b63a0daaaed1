#pragma once

#include <cstdint>

struct sHeapBlock;

// A heap of one or more regions, in each of which the blocks follow one another in address order. A header takes one
// unit and payloads begin and end with one, so that no two allocations share a cache line.
struct sHeap {
  // Writes a changed header back for another user of the memory.
  using HeaderHook = void* (*)(const void* header, std::uint64_t length);

  std::uint64_t unit = 0;           // in bytes, a power of two from 32 up
  HeaderHook headerHook = nullptr;  // may be null
  sHeapBlock* head = nullptr;
  sHeapBlock* rover = nullptr;  // where the next search starts
  std::uint64_t allocated = 0;
  std::uint64_t allocatedWatermark = 0;
  std::uint64_t free = 0;
  std::uint64_t blocks = 0;
  std::uint64_t usedBlocks = 0;
  std::uint64_t usedBlocksWatermark = 0;
};

// One lock serves every heap; both functions null: none.
using HeapLockFunction = void (*)(long handle);
void BSP_heap_multitasking(HeapLockFunction lock, HeapLockFunction unlock, long handle);

// Adds memory to a heap, which may still be empty. All ones: it has no room for a block.
int general_heap_append(sHeap& heap, std::uintptr_t start, std::uint64_t size);
// A heap whose control block lies on the framework's. Null: no room for one.
sHeap* general_heap_init(sHeap::HeaderHook hook, std::uint64_t unit, std::uintptr_t start, std::uint64_t size);

void* general_malloc(sHeap& heap, std::uint64_t size);  // null when no block fits
void general_free(sHeap& heap, void* memory);           // ignores what isn't an allocation of this heap

sHeap general_heap_state(const sHeap& heap);  // a copy in which the fields agree
