/*
 * Serves all allocations from one static pool behind one lock. Each call goes through a
 * short-lived Access object, which takes the lock, gives the heap its pool on first use, and
 * releases the lock when the statement ends. Memory with a larger alignment lies inside an
 * ordinary block, with two words in front that lead back to it; freeing and resizing look for them
 * first.
 */
#include "sensfirm/kernel/MVK_heap.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

#include "sensfirm/kernel/MVKHeap.h"
#include "sensfirm/kernel/MVK_lock.h"
#include "sensfirm/kernel/MVK_panic.h"

alignas(16) std::uint8_t _mvk_heap[MVK_HEAP_BYTES];

namespace {

MVKHeap heap;
MVK_lock lock;

class Access {
 public:
  Access() : lock_status_(MVK_lock_acquire(&lock)) {
    MVK_assert(!MVK_ST_IS_ERROR(lock_status_), "!MVK_ST_IS_ERROR(lock_status)", "malloc");
    if (heap.poolBytes()) return;
    heap.addPool(_mvk_heap, sizeof _mvk_heap);
    MVK_assert(heap.poolBytes(), "gMemoryAllocator != 0", "malloc");
    MVK_assert(heap.poolBytes() >= MVKHeap::kMinPoolBlockSize, "MVK_heap_size() >= MVKHeap::kMinPoolBlockSize",
               "malloc");
  }
  ~Access() {
    // If this thread had the lock already, the outer holder releases it, not this object.
    if (lock_status_ == MVK_ST_OK) MVK_lock_release(&lock);
  }
  MVKHeap* operator->() const { return &heap; }

 private:
  MVK_status lock_status_;
};

// Below aligned memory stand the address of the block that it lies in, and this tag, which can't be a block's own.
constexpr std::uint64_t kAlignedTag = 0xab5c155a;
constexpr std::size_t kAlignedBytes = 2 * sizeof(std::uint64_t);
constexpr std::size_t kUsualAlignment = 8;

bool is_aligned_specially(const void* pointer) {
  const bool is_ours = reinterpret_cast<std::uintptr_t>(pointer) % kUsualAlignment == 0;  // else the heap refuses it
  // Reads the word in front of the pointer, so it must come from this heap.
  return is_ours && static_cast<const std::uint64_t*>(pointer)[-1] == kAlignedTag;
}

void* block_of(void* pointer) {
  if (!is_aligned_specially(pointer)) return pointer;
  return reinterpret_cast<void*>(static_cast<std::uintptr_t>(static_cast<std::uint64_t*>(pointer)[-2]));
}

// Its new place has the usual alignment.
void* move_aligned(void* pointer, std::size_t size) {
  const auto* block = static_cast<const char*>(block_of(pointer));
  // What counts is the room behind the pointer, not the whole block: with 200 usable bytes and a
  // pointer 56 bytes in, 144 are left.
  const std::size_t old = MVKHeap::usableSize(block) - (static_cast<const char*>(pointer) - block);
  void* moved = MVK_malloc(size);
  // As with realloc, the old memory stays valid on failure.
  if (!moved) return nullptr;
  std::memcpy(moved, pointer, std::min(size, old));
  MVK_free(pointer);
  return moved;
}

}  // namespace

void* MVK_malloc(std::size_t size) { return Access()->allocate(size); }

void* MVK_calloc(std::size_t count, std::size_t size) {
  std::size_t bytes;
  // A product that overflows would otherwise give a block far smaller than asked for.
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* memory = MVK_malloc(bytes);
  return memory ? std::memset(memory, 0, bytes) : nullptr;
}

void* MVK_realloc(void* pointer, std::size_t size) {
  if (!pointer) return MVK_malloc(size);
  return is_aligned_specially(pointer) ? move_aligned(pointer, size) : Access()->reallocate(pointer, size);
}

void* MVK_memalign(std::size_t alignment, std::size_t size) {
  if (!std::has_single_bit(alignment)) return nullptr;
  if (alignment <= kUsualAlignment) return MVK_malloc(size);
  // Room for the two words and for rounding. For alignment 64 this is 79: a block at 0x1008 gives
  // (0x1008 + 79) & ~63 = 0x1040, which leaves 56 bytes in front. There are never fewer than 16.
  const std::size_t extra = alignment + kAlignedBytes - 1;
  if (size > ~std::size_t{0} - extra) return nullptr;
  const auto block = reinterpret_cast<std::uintptr_t>(MVK_malloc(size + extra));
  if (!block) return nullptr;
  auto* memory = reinterpret_cast<std::uint64_t*>((block + extra) & ~(alignment - 1));
  memory[-2] = block;
  memory[-1] = kAlignedTag;
  return memory;
}

void MVK_free(void* pointer) {
  if (pointer) Access()->release(block_of(pointer));
}

void MVK_heap_init() { Access(); }
std::size_t MVK_heap_size() { return Access()->poolBytes(); }
std::size_t MVK_heap_free_bytes() { return Access()->freeBytes(); }
