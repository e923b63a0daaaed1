/*
 * Tests an allocator that works in memory handed to it, first on a heap object directly and then
 * through the C functions inside a running kernel. The fixture gives its heap one pool, and the
 * direct tests deduce how blocks are cut, split and merged from the count of free bytes and from
 * returned addresses. A long random run compares the contents of blocks with a model kept in a
 * map. The last tests cover the panics on misuse, and aligned or overflowing requests.
 */
#include "sensfirm/kernel/MVK_heap.h"

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <random>

#include "sensfirm/kernel/MVKHeap.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

constexpr std::size_t kPool = 4096;
constexpr std::size_t kUsable = kPool - MVKHeap::kMinBlockSize;  // the rest marks the pool's end

struct HeapTest : KernelTest {
  HeapTest() { heap.addPool(pools, kPool); }
  // Takes the drop in free bytes as the block's real size. The block stays allocated, so the next
  // call starts with a smaller heap.
  std::size_t costOf(std::size_t request) {
    const std::size_t before = heap.freeBytes();
    heap.allocate(request);
    return before - heap.freeBytes();
  }

  alignas(16) std::uint8_t pools[8 * kPool];
  MVKHeap heap;
};

TEST_F(HeapTest, RequestsBecomeBlocks) {
  EXPECT_EQ(costOf(1), 32u);
  // A block is the request plus 8 bytes, rounded up to a multiple of 8 and at least 32: 24 + 8 is
  // just 32, while 25 + 8 is 33 and becomes 40.
  EXPECT_EQ(costOf(24), 32u);
  EXPECT_EQ(costOf(25), 40u);
  EXPECT_EQ(heap.allocate(kPool), nullptr);
  // The request is 2^64 - 8, so adding the 8 bytes of overhead would wrap around to 0.
  EXPECT_EQ(heap.allocate(~std::size_t{0} - 7), nullptr);
}

TEST_F(HeapTest, ARestTooSmallForABlockGoesWithTheAllocation) {
  for (const std::size_t rest : {24u, 32u}) {
    void* gap = heap.allocate(56 + rest);
    // Stands between the gap and the remaining free space, which would otherwise merge when the
    // gap is released.
    heap.allocate(1);
    const std::size_t others = heap.freeBytes();
    heap.release(gap);
    void* fitting = heap.allocate(56);
    // The gap has 64 + rest bytes and the new block needs 64 of them. A rest of 32 can stand as a
    // free block, one of 24 cannot.
    EXPECT_EQ(heap.freeBytes(), rest == 32 ? others + 32 : others);
    heap.release(fitting);
    EXPECT_EQ(heap.allocate(56 + rest), gap) << "the parts are one again";
  }
}

TEST_F(HeapTest, GrowsIntoFreeSpaceBehindOrMoves) {
  // Leaves 216 free bytes, just three blocks of 72. Blocks are cut from the upper end of the free
  // space, so the one allocated last lies lowest, with the second behind it.
  heap.allocate(kUsable - 3 * 72 - 8);
  void* third = heap.allocate(64);
  void* second = heap.allocate(64);
  auto* first = static_cast<char*>(heap.allocate(64));
  std::strcpy(first, "kept");
  heap.release(second);
  EXPECT_EQ(heap.reallocate(first, 136), first);
  // 136 + 8 fills the two blocks of 72 exactly. 137 needs 152, and the failure must leave the old
  // block as it was.
  EXPECT_EQ(heap.reallocate(first, 137), nullptr) << "there is no room for a copy";
  heap.release(third);
  EXPECT_EQ(heap.reallocate(first, 64), first);
  EXPECT_STREQ(first, "kept");
  EXPECT_EQ(heap.freeBytes(), 2 * 72u);
}

TEST_F(HeapTest, NeighbouringPoolsAreOne) {
  heap.addPool(pools + 2 * kPool, kPool);
  heap.addPool(pools + 2 * kPool, 2 * kPool);  // overlaps
  heap.addPool(pools + 7 * kPool, kPool - 1);  // too small
  EXPECT_EQ(heap.poolBytes(), 2 * kPool);
  EXPECT_EQ(heap.allocate(kPool), nullptr);

  heap.addPool(pools + 3 * kPool, kPool);  // above
  heap.addPool(pools + kPool, kPool);      // between
  EXPECT_EQ(heap.poolBytes(), 4 * kPool);
  // With its overhead this takes 8152 bytes, so it has to span pools of 4096.
  EXPECT_TRUE(heap.allocate(2 * kPool - 48));
  EXPECT_TRUE(heap.allocate(2 * kPool - 48));
  EXPECT_LT(heap.freeBytes(), 64u);
}

TEST_F(HeapTest, KeepsWhatItHoldsThroughAnyOrderOfCalls) {
  std::mt19937 random(1);
  std::map<std::uint8_t*, std::size_t> held;
  const auto isKept = [](const std::uint8_t* at, std::size_t size) {
    return std::all_of(at, at + size, [&](std::uint8_t byte) { return byte == static_cast<std::uint8_t>(size); });
  };
  for (int i = 0; i < 20000; ++i) {
    const std::size_t size = 1 + random() % 300;
    auto chosen = held.lower_bound(pools + random() % kPool);
    std::uint8_t* at = nullptr;
    if (chosen == held.end()) {
      at = static_cast<std::uint8_t*>(heap.allocate(size));
    } else {
      // Copied because the entry is erased before its size is needed again. If the reallocation
      // fails, the entry stays and its contents are still expected.
      const std::size_t old = chosen->second;
      ASSERT_TRUE(isKept(chosen->first, old));
      if (random() % 2)
        heap.release(chosen->first);
      else if (!(at = static_cast<std::uint8_t*>(heap.reallocate(chosen->first, size))))
        continue;
      held.erase(chosen);
      if (at) {
        // Just the first min(old, size) bytes are the heap's to keep. Filling the rest with the
        // old pattern lets one check cover the block.
        std::fill_n(at + std::min(old, size), size - std::min(old, size), static_cast<std::uint8_t>(old));
        ASSERT_TRUE(std::all_of(at, at + size, [&](std::uint8_t b) { return b == static_cast<std::uint8_t>(old); }));
      }
    }
    if (!at) continue;
    // The pattern is the size's low byte: a block of 300 bytes is filled with 44.
    std::memset(at, static_cast<int>(size), size);
    held[at] = size;
  }
  for (const auto& [at, size] : held) heap.release(at);
  EXPECT_EQ(heap.freeBytes(), kUsable);
  EXPECT_TRUE(heap.allocate(kUsable - 8)) << "all of it is one block again";
}

TEST_F(HeapTest, StopsAtWhatWouldDestroyIt) {
  runToPanic("heap:", [] {
    void* memory = MVK_malloc(8);
    MVK_free(memory);
    MVK_free(memory);
  });
  runToPanic("isAligned(block)", [] { MVK_free(static_cast<char*>(MVK_malloc(8)) + 4); });
  runToPanic("heap:", [] {
    void* memory = MVK_malloc(8);
    MVK_free(memory);
    MVK_realloc(memory, 100);
  });
  runToPanic("isAligned(result)", [] {
    void* memory = MVK_malloc(8);
    MVK_malloc(8);
    MVK_free(memory);
    // The heap reads an address from the start of a released block. Bytes of 0x79 make an odd one,
    // which the next search trips over.
    std::memset(memory, 'y', 8);
    MVK_malloc(100);
  });
}

TEST_F(HeapTest, AlignedMemoryIsFreedAndMovedLikeOther) {
  run([] {
    const std::size_t before = MVK_heap_free_bytes();
    for (const std::size_t alignment : {1u, 8u, 16u, 64u, 4096u}) {
      auto* memory = static_cast<char*>(MVK_memalign(alignment, 10));
      ASSERT_TRUE(memory);
      EXPECT_EQ(reinterpret_cast<std::uintptr_t>(memory) % alignment, 0u);
      std::strcpy(memory, "123456789");
      memory = static_cast<char*>(MVK_realloc(memory, 1000));
      EXPECT_STREQ(memory, "123456789");
      MVK_free(memory);
    }
    EXPECT_EQ(MVK_heap_free_bytes(), before);
    EXPECT_EQ(MVK_memalign(0, 8), nullptr);
    EXPECT_EQ(MVK_memalign(24, 8), nullptr);
    EXPECT_EQ(MVK_memalign(16, ~std::size_t{0} - 16), nullptr);
    // The product is 2^66, which wraps around to 0 in 64 bits and would look like a tiny request.
    EXPECT_EQ(MVK_calloc(std::size_t{1} << 33, std::size_t{1} << 33), nullptr);
  });
}

}  // namespace
