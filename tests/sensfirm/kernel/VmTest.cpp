/*
 * Checks the map of device windows: sharing, splitting and merging of blocks, the rules for adding
 * regions, and the layout derived from the available address room. Mappings are checked by writing
 * through the virtual address and reading the physical one on the simulated bus. Counting the
 * blocks before and after shows whether freed pages were merged again. Regions are given in page
 * numbers, mappings in bytes.
 */
#include "sensfirm/kernel/MVK_vm.h"

#include "hardware/Hw.h"
#include "sensfirm/kernel/MVK_vm_layout.h"
#include "sensfirm/kernel/MVK_vm_region.h"
#include "tests/sensfirm/KernelTest.h"

namespace {

constexpr std::uint64_t kPage = 4096;
constexpr std::uint64_t kRegisters = 0x2'2B44'C000;

class VmTest : public KernelTest {
 protected:
  static MVK_vm_region* devices() { return MVK_vm_find_region(0xffff'ffff'c100'0000 / kPage, 1); }
  // Walks the linked list of the device region, where free stretches and windows are blocks alike;
  // a count that has grown at the end of a case means that a split was not undone.
  static std::size_t countBlocks() {
    std::size_t count = 0;
    for (const MVK_vm_block* block = devices()->blocks(); block; block = block->next) ++count;
    return count;
  }
};

TEST_F(VmTest, DriversShareAWindowUntilTheLastOneLeaves) {
  run([] {
    const std::size_t before = countBlocks();
    const std::uint64_t whole = MVK_vm_map_io(kRegisters, 4 * kPage);
    const std::uint64_t part = MVK_vm_map_io(kRegisters + kPage + 0x10, 8);
    // The second request lies within the first, so it gets the same window and keeps its offset:
    // one page plus 0x10.
    EXPECT_EQ(part, whole + kPage + 0x10);
    HwWrite32(part, 5);
    EXPECT_EQ(machine().bus.read(kRegisters + kPage + 0x10, 4), 5u);

    // The range is still covered by the first mapping, so this drops one use and leaves the page
    // readable.
    EXPECT_EQ(MVK_vm_unmap(part, 8), MVK_ST_STILL_USED);
    EXPECT_EQ(HwRead32(part), 5u);
    EXPECT_EQ(MVK_vm_unmap(whole, 4 * kPage), MVK_ST_OK);
    EXPECT_EQ(MVK_vm_unmap(whole, 4 * kPage), MVK_ST_NOT_READY);
    EXPECT_EQ(countBlocks(), before);
  });
}

TEST_F(VmTest, PagesCutOutOfAWindowLeaveTheOthersMapped) {
  run([] {
    const std::size_t before = countBlocks();
    const std::uint64_t window = MVK_vm_map_io(kRegisters, 3 * kPage);
    // Cutting out the middle page leaves two separate windows, which is why the next call finds
    // none that spans all three pages.
    EXPECT_EQ(MVK_vm_unmap(window + kPage, kPage), MVK_ST_OK);
    EXPECT_EQ(MVK_vm_unmap(window, 3 * kPage), MVK_ST_NOT_FOUND);
    HwWrite32(window + 2 * kPage, 7);
    EXPECT_EQ(machine().bus.read(kRegisters + 2 * kPage, 4), 7u);
    EXPECT_EQ(MVK_vm_map_io(0x2'4A00'0000, 8), window + kPage) << "the smallest gap is used first";

    // The middle page now belongs to the other device. Once all three are gone, the pieces must
    // have joined into one free block again.
    for (const std::uint64_t page : {2, 1, 0}) EXPECT_EQ(MVK_vm_unmap(window + page * kPage, kPage), MVK_ST_OK);
    EXPECT_EQ(countBlocks(), before);
  });
}

TEST_F(VmTest, RefusesRangesThatDontFitIntoTheMap) {
  run([] {
    constexpr std::uint64_t kFree = 0xffff'ffff'e600'0000 / kPage;
    const std::uint64_t taken = devices()->first();
    // The fourth row overlaps the device region by one page. The last three fill pages 0 to 15,
    // collide on page 15, and then continue directly at page 16.
    struct {
      std::uint32_t index;
      std::uint64_t first;
      std::size_t pages;
      MVK_status status;
    } const cases[] = {
        {9, kFree, 1, MVK_ST_BAD_ARGUMENT},
        {2, kFree, 0, MVK_ST_BAD_ARGUMENT},
        {2, 0xffff'0000'0000'0000 / kPage, 1, MVK_ST_BAD_ARGUMENT},  // beyond the translation tables
        {2, taken - 1, 2, MVK_ST_ALREADY_ATTACHED},
        {2, kFree, 16, MVK_ST_OK},
        {2, kFree + 15, 1, MVK_ST_ALREADY_ATTACHED},
        {2, kFree + 16, 16, MVK_ST_OK},
    };
    for (const auto& row : cases)
      EXPECT_EQ(MVK_vm_region_add(row.index, row.first, row.pages, MVK_VM_FREE), row.status) << row.first;
    // Two adjoining regions with the same index are found as one stretch of 32 pages; a 33rd page
    // would lie outside.
    EXPECT_TRUE(MVK_vm_find_region(kFree, 32));
    EXPECT_FALSE(MVK_vm_find_region(kFree, 33));
    EXPECT_EQ(MVK_vm_unmap(0x5000, 1), MVK_ST_BAD_ARGUMENT);
  });
}

class OverlappingVmTest : public KernelTest {
 protected:
  void openDevices() override {
    // The ranges share the addresses from c200'0000 to c300'0000. An empty entry ends the list,
    // which is static because the kernel keeps only a pointer to it.
    static const MVK_vm_range ranges[] = {
        {1, 0xffff'ffff'c100'0000, 0xffff'ffff'c300'0000}, {2, 0xffff'ffff'c200'0000, 0xffff'ffff'c400'0000}, {}};
    _mvk_vm_ranges = ranges;
    // Must come after the assignment, since the start reads the ranges.
    KernelTest::openDevices();
  }
};

TEST_F(OverlappingVmTest, StopsTheStart) {
  runToPanic("bd vm", [] {});
}

TEST(VmLayoutTest, FollowsFromWhatTheTablesReach) {
  constexpr std::uint64_t kMB = 1 << 20;
  constexpr std::uint64_t kUpper = 0xffff'ffff'8000'0000;
  const MVK_image_part text{16 * kMB, 18 * kMB}, data{18 * kMB, 19 * kMB};
  // In the first row the small devices end with the 32 MB of room, and the rest moves to the upper
  // half, with 512 MB for devices. The second row has no upper half: small devices get 32 MB from
  // 19 MB plus a page, and devices get 1024 MB from 1992 MB.
  struct {
    MVK_vm_room room;
    std::uint64_t small_end, buffers, devices, devices_end;
  } const cases[] = {
      {{{0, 32 * kMB}, {kUpper, 0}, text, data}, 32 * kMB, kUpper, kUpper + 200 * kMB, kUpper + 712 * kMB},
      {{{0, 16384 * kMB}, {}, text, data}, 51 * kMB + kPage, 1024 * kMB, 1992 * kMB, 3016 * kMB},
  };
  for (const auto& row : cases) {
    MVK_vm_range ranges[MVK_VM_REGIONS + 1];
    _mvk_vm_derive_ranges(row.room, ranges);
    // The list ends with an entry whose start is 0; a missing region returns that entry and fails
    // the comparison.
    const auto find = [&](std::uint32_t region) {
      const MVK_vm_range* range = ranges;
      while (range->start && range->region != region) ++range;
      return *range;
    };
    EXPECT_EQ(find(MVK_VM_SMALL_DEVICES).start, 19 * kMB + kPage);
    EXPECT_EQ(find(MVK_VM_SMALL_DEVICES).end, row.small_end);
    EXPECT_EQ(find(MVK_VM_HOST_BUFFERS).start, row.buffers);
    EXPECT_EQ(find(MVK_VM_DEVICES).start, row.devices);
    EXPECT_EQ(find(MVK_VM_DEVICES).end, row.devices_end);
  }
}

}  // namespace
