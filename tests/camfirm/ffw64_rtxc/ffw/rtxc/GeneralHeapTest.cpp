#include "camfirm/ffw64_rtxc/ffw/rtxc/GeneralHeap.h"

#include <gtest/gtest.h>

#include <cstring>
#include <limits>
#include <random>
#include <vector>

#include "camfirm/ffw64_rtxc/ffw/rtxc/HeapShadow.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

constexpr std::uint64_t kUnit = 64;

class GeneralHeapTest : public testing::Test {
 protected:
  static constexpr std::uint64_t kBytes = 16 * 1024;  // of each of two regions, one right behind the other

  GeneralHeapTest() { append(0, kBytes); }

  int append(std::uint64_t offset, std::uint64_t size) {
    return general_heap_append(heap, reinterpret_cast<std::uintptr_t>(memory) + offset, size);
  }
  // What no sequence of operations changes.
  std::uint64_t total(unsigned regions) const { return heap.allocated + heap.free + kUnit * (heap.blocks - regions); }
  void* allocate(std::uint64_t size) { return general_malloc(heap, size); }
  void release(void* allocation) { general_free(heap, allocation); }

  alignas(kUnit) std::byte memory[2 * kBytes];
  sHeap heap{.unit = kUnit};
};

TEST_F(GeneralHeapTest, AllocationsTakeWholeUnits) {
  for (const auto& [size, taken] : {std::pair{1, 64}, {64, 64}, {65, 128}, {0, 0}}) {
    const std::uint64_t before = heap.allocated;
    void* allocation = allocate(size);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(allocation) % kUnit, 0u);
    EXPECT_EQ(heap.allocated - before, static_cast<std::uint64_t>(taken)) << size;
  }
}

TEST_F(GeneralHeapTest, NeighboursJoinWhateverIsFreedFirst) {
  const sHeap fresh = heap;
  void* blocks[] = {allocate(100), allocate(100), allocate(100)};
  for (int i : {1, 0, 2}) release(blocks[i]);
  EXPECT_EQ(heap.blocks, fresh.blocks);
  EXPECT_EQ(heap.free, fresh.free);
  EXPECT_EQ(heap.usedBlocksWatermark, 3u);
}

TEST_F(GeneralHeapTest, FindsRoomBehindTheSearchsStart) {
  constexpr std::uint64_t kSize = 1024;
  void* first = allocate(kSize);
  allocate(kUnit);
  release(first);
  ASSERT_NE(allocate(heap.free - kSize - kSize / 2), nullptr);  // the next search starts in the little that is left
  EXPECT_EQ(allocate(kSize), first);
  EXPECT_EQ(allocate(kSize), nullptr);
}

TEST_F(GeneralHeapTest, RegionsStayApart) {
  const std::uint64_t free = heap.free;
  ASSERT_EQ(append(kBytes, kBytes), 0);
  EXPECT_EQ(allocate(kBytes), nullptr);
  void* first = allocate(kBytes - kUnit);
  void* second = allocate(kBytes - kUnit);
  ASSERT_TRUE(first && second);
  release(first);
  release(second);
  EXPECT_EQ(heap.blocks, 2u);
  EXPECT_EQ(heap.free, 2 * free);
}

TEST_F(GeneralHeapTest, IgnoresWhatIsNoAllocation) {
  auto* allocation = static_cast<std::byte*>(allocate(4 * kUnit));
  std::memset(allocation, 0, 4 * kUnit);
  auto* freed = allocate(kUnit);
  release(freed);
  const sHeap before = heap;
  for (void* wrong :
       {static_cast<void*>(nullptr), freed, static_cast<void*>(allocation + 1), static_cast<void*>(allocation + kUnit)})
    release(wrong);
  EXPECT_EQ(std::memcmp(&heap, &before, sizeof heap), 0);
}

TEST_F(GeneralHeapTest, RefusesSizesThatWrapAround) {
  constexpr auto kMost = std::numeric_limits<std::uint64_t>::max();
  for (std::uint64_t size : {kMost, kMost - 62, kMost - 63, kMost - 64, kMost / 2}) EXPECT_EQ(allocate(size), nullptr);
  EXPECT_EQ(_ffwCalloc(kMost / 8, 16), nullptr);
}

// The host chooses where an extra region lies and how long it is.
TEST_F(GeneralHeapTest, RegionsOfAnySizeHoldTheirBlocks) {
  for (std::uint64_t size = 0; size < 6 * kUnit; ++size)
    for (std::uint64_t offset : {0, 1, 63}) {
      heap = {.unit = kUnit};
      const std::uint64_t skipped = offset ? kUnit - offset : 0;
      const bool fits = size >= skipped + 2 * kUnit;
      ASSERT_EQ(append(offset, size), fits ? 0 : -1) << size;
      while (void* allocation = fits ? allocate(kUnit) : nullptr)
        ASSERT_LE(static_cast<std::byte*>(allocation) + kUnit, memory + offset + size) << size;
    }
}

TEST_F(GeneralHeapTest, SurvivesRandomUse) {
  struct Allocation {
    std::uint8_t* memory;
    std::uint64_t size;
    std::uint8_t content;
  };
  ASSERT_EQ(append(kBytes, kBytes), 0);
  const sHeap fresh = heap;
  const std::uint64_t sum = total(2);
  std::vector<Allocation> allocations;
  std::mt19937 random(1);
  const auto check = [](const Allocation& allocation) {
    for (std::uint64_t i = 0; i < allocation.size; ++i) ASSERT_EQ(allocation.memory[i], allocation.content);
  };
  for (int i = 0; i < 20'000; ++i) {
    if (random() % 2) {
      const std::uint64_t size = random() % 1500;
      auto* allocation = static_cast<std::uint8_t*>(allocate(size));
      if (!allocation) continue;
      allocations.push_back({allocation, size, static_cast<std::uint8_t>(i)});
      std::memset(allocation, i & 0xff, size);
    } else if (!allocations.empty()) {
      std::swap(allocations[random() % allocations.size()], allocations.back());
      check(allocations.back());
      release(allocations.back().memory);
      allocations.pop_back();
    }
    ASSERT_EQ(total(2), sum);
    ASSERT_EQ(heap.usedBlocks, allocations.size());
  }
  for (const Allocation& allocation : allocations) release(allocation.memory);
  EXPECT_EQ(heap.blocks, fresh.blocks);
  EXPECT_EQ(heap.free, fresh.free);
}

TEST_F(GeneralHeapTest, WritesChangedHeadersBack) {
  static std::vector<const void*> written;
  heap.headerHook = [](const void* header, std::uint64_t length) {
    EXPECT_EQ(length, kUnit);
    written.push_back(header);
    return const_cast<void*>(header);
  };
  auto* first = static_cast<std::byte*>(allocate(kUnit));
  EXPECT_EQ(written, (std::vector<const void*>{first + kUnit, first - kUnit}));
}

TEST(FrameworkHeapTest, LocksAroundEachOperation) {
  static int depth;
  static int locks;
  const std::uint64_t allocated = heap_space_allocated();
  BSP_heap_multitasking(
      [](long resource) {
        EXPECT_EQ(resource, 7);
        EXPECT_EQ(++depth, 1);
        ++locks;
      },
      [](long) { --depth; }, 7);
  auto* memory = static_cast<std::uint8_t*>(_ffwCalloc(3, 5));
  for (int i = 0; i < 15; ++i) EXPECT_EQ(memory[i], 0);
  EXPECT_EQ(heap_space_allocated(), allocated + kUnit);
  _ffwFree(memory);
  EXPECT_EQ(locks, 3);
  EXPECT_EQ(depth, 0);
  BSP_heap_multitasking(nullptr, nullptr, 0);
}

#ifdef SANITIZED
TEST(FrameworkHeapTest, OverrunsAreSeenByTheSanitizer) {
  auto* memory = static_cast<std::uint8_t*>(_ffwMalloc(10));
  for (int i : {-1, 10, 63}) EXPECT_TRUE(__asan_address_is_poisoned(memory + i)) << i;
  EXPECT_EQ(__asan_region_is_poisoned(memory, 10), nullptr);
  _ffwFree(memory);
  EXPECT_TRUE(__asan_address_is_poisoned(memory));
}
#endif

}  // namespace
