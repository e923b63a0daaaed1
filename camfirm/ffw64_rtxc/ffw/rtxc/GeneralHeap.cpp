/*
 * Hands out memory from a list of blocks, each with its header one unit before the payload. A
 * search starts at the rover, goes round the list once and takes the first free block that is
 * large enough, cutting off what is left over. Freeing joins a block with free neighbours of the
 * same region. Public functions that walk or change the list hold the one lock, and the helpers
 * rely on that. Changed headers go to the heap's hook, if it has one.
 */
#include "camfirm/ffw64_rtxc/ffw/rtxc/GeneralHeap.h"

#include <algorithm>
#include <limits>

#include "camfirm/ffw64_rtxc/ffw/Rounding.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/HeapShadow.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

// Its 32 bytes fit the smallest unit. With larger units the rest of the header's unit is unused.
struct sHeapBlock {
  std::uintptr_t tag;  // the payload's address with the flags below
  sHeapBlock* previous;
  sHeapBlock* next;
  std::uint64_t size;  // of the payload
};

namespace {

constexpr std::uintptr_t kUsed = 1;
constexpr std::uintptr_t kFollows = 2;  // begins where the previous block ends; the first of a region never does

struct Lock {
  HeapLockFunction lock;
  HeapLockFunction unlock;
  long handle;
};
// Both functions are null at first, so heaps work without a lock until one is installed.
constinit Lock heapLock{};

class Locked {
 public:
  Locked() {
    if (heapLock.lock) heapLock.lock(heapLock.handle);
  }
  ~Locked() {
    if (heapLock.unlock) heapLock.unlock(heapLock.handle);
  }
  Locked(const Locked&) = delete;
  Locked& operator=(const Locked&) = delete;
};

std::uintptr_t payload(const sHeap& heap, const sHeapBlock* block) {
  return reinterpret_cast<std::uintptr_t>(block) + heap.unit;
}

// Takes a null header, so callers can pass a neighbour that may not exist.
void writeBack(const sHeap& heap, const sHeapBlock* header) {
  if (heap.headerHook && header) heap.headerHook(header, heap.unit);
}

// With units of 64, a block at 0x1000 has tag 0x1040 when free and 0x1041 when used. As the
// address must match too, a header that was overwritten hardly passes for a free one.
TOUCHES_HEADERS bool isFree(const sHeap& heap, const sHeapBlock* block) {
  return (block->tag & ~kFollows) == payload(heap, block);
}

TOUCHES_HEADERS sHeapBlock* lastBlock(const sHeap& heap) {
  sHeapBlock* block = heap.rover;
  while (block && block->next) block = block->next;
  return block;
}

TOUCHES_HEADERS sHeapBlock* findFree(const sHeap& heap, std::uint64_t size) {
  sHeapBlock* block = heap.rover;
  if (!block) return nullptr;
  do {
    if (block->size >= size && isFree(heap, block)) return block;
    block = block->next ? block->next : heap.head;
  } while (block != heap.rover);
  return nullptr;
}

// Cuts a free block to `size` and makes the rest a free block of its own.
TOUCHES_HEADERS void split(sHeap& heap, sHeapBlock* block, std::uint64_t size) {
  // With units of 64, cutting a free block of 961 to 128 leaves a rest of 961 - 128 - 64 = 769.
  // The new header's unit comes off the heap's free bytes.
  auto* rest = reinterpret_cast<sHeapBlock*>(payload(heap, block) + size);
  *rest = {payload(heap, rest) | kFollows, block, block->next, block->size - size - heap.unit};
  if (rest->next) rest->next->previous = rest;
  block->next = rest;
  block->size = size;
  ++heap.blocks;
  heap.free -= heap.unit;
  writeBack(heap, rest);
  writeBack(heap, rest->next);
}

// Joins a free block with the next one, if that is free and follows it in memory.
TOUCHES_HEADERS void joinNext(sHeap& heap, sHeapBlock* block) {
  const sHeapBlock* next = block->next;
  // Neighbours in the list may lie in different regions. kFollows keeps those apart, as the memory
  // between them isn't the heap's.
  if (!next || !(next->tag & kFollows) || !isFree(heap, next)) return;
  // The next block's header becomes payload, too: 128 and 769 with units of 64 make 961 again.
  block->size += heap.unit + next->size;
  block->next = next->next;
  if (block->next) block->next->previous = block;
  --heap.blocks;
  heap.free += heap.unit;
  writeBack(heap, block);
  writeBack(heap, block->next);
}

}  // namespace

// To be called while nobody is in a heap: a caller inside would leave through an unlock that
// doesn't belong to its lock.
void BSP_heap_multitasking(HeapLockFunction lock, HeapLockFunction unlock, long handle) {
  heapLock = {lock, unlock, handle};
}

TOUCHES_HEADERS int general_heap_append(sHeap& heap, std::uintptr_t start, std::uint64_t size) {
  Locked locked;
  const std::uintptr_t begin = RoundUp(start, heap.unit);
  const std::uint64_t skipped = begin - start;
  // There must be room for a header and one unit of payload after aligning. The first test keeps
  // the unsigned subtraction from wrapping.
  if (size < skipped || size - skipped < 2 * heap.unit) return -1;

  auto* block = reinterpret_cast<sHeapBlock*>(begin);
  // A free region counts one byte more than there is. No request gets it, as long as it doesn't complete a unit.
  std::uint64_t room = size - skipped - heap.unit;
  if ((room + 1) % heap.unit != 0) ++room;
  HideFromUsers(block, size - skipped);
  sHeapBlock* last = lastBlock(heap);
  *block = {payload(heap, block), last, nullptr, room};
  (last ? last->next : heap.head) = block;
  if (!heap.rover) heap.rover = block;
  heap.free += room;
  ++heap.blocks;
  writeBack(heap, block);
  writeBack(heap, last);
  return 0;
}

sHeap* general_heap_init(sHeap::HeaderHook hook, std::uint64_t unit, std::uintptr_t start, std::uint64_t size) {
  auto* heap = static_cast<sHeap*>(_ffwMalloc(sizeof(sHeap)));
  if (!heap) return nullptr;
  *heap = {.unit = unit, .headerHook = hook};
  if (general_heap_append(*heap, start, size) == 0) return heap;
  _ffwFree(heap);
  return nullptr;
}

TOUCHES_HEADERS void* general_malloc(sHeap& heap, std::uint64_t size) {
  // Rounding up a size this close to the maximum would wrap to a small one.
  if (size > std::numeric_limits<std::uint64_t>::max() - heap.unit) return nullptr;
  const std::uint64_t wanted = RoundUp(size, heap.unit);
  Locked locked;
  sHeapBlock* block = findFree(heap, wanted);
  if (!block) return nullptr;

  // With units of 64 and 128 wanted, a block of 193 is split, but one of 192 is handed out whole.
  // That is why the counters below use the block's size, not the wanted one.
  if (block->size > wanted + heap.unit) split(heap, block, wanted);
  block->tag |= kUsed;
  writeBack(heap, block);
  // The next search starts behind this block, or at the head after the last one.
  heap.rover = block->next ? block->next : heap.head;
  heap.free -= block->size;
  heap.allocated += block->size;
  heap.allocatedWatermark = std::max(heap.allocatedWatermark, heap.allocated);
  heap.usedBlocksWatermark = std::max(heap.usedBlocksWatermark, ++heap.usedBlocks);
  auto* memory = reinterpret_cast<void*>(payload(heap, block));
  // Only the bytes asked for are opened, not those added by rounding.
  ShowToUser(memory, size);
  return memory;
}

TOUCHES_HEADERS void general_free(sHeap& heap, void* memory) {
  const auto address = reinterpret_cast<std::uintptr_t>(memory);
  if (!memory || address % heap.unit != 0) return;
  Locked locked;
  auto* block = reinterpret_cast<sHeapBlock*>(address - heap.unit);
  // The tag must hold this very address and kUsed, so a second free of the same block is ignored.
  // The header is read to find out, so the unit before the address must be readable.
  if ((block->tag & ~kFollows) != (address | kUsed)) return;

  HideFromUsers(memory, block->size);
  block->tag &= ~kUsed;
  writeBack(heap, block);
  --heap.usedBlocks;
  heap.allocated -= block->size;
  heap.free += block->size;
  // The next block is joined first, so that joining the previous one takes in all three.
  joinNext(heap, block);
  sHeapBlock* previous = block->previous;
  const bool joins = previous && (block->tag & kFollows) && isFree(heap, previous);
  if (joins) joinNext(heap, previous);
  // The rover may have been at a header that was just swallowed, so it moves to the block that
  // remains.
  heap.rover = joins ? previous : block;
}

sHeap general_heap_state(const sHeap& heap) {
  Locked locked;
  // Copied before the lock is released. The pointers in the copy still lead to the live blocks.
  return heap;
}
