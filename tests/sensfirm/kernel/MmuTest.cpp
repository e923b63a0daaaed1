/*
 * Tests the code that builds translation tables, from attribute codes to descriptors and back.
 * Each test starts with a new pool of 16 tables, the first of which becomes the root for the upper
 * gigabyte. Mappings are then checked by querying pages or by reading the table entries directly.
 * The later tests cover large blocks, how they split, and what happens when the pool is used up.
 */
#include "sensfirm/kernel/MVK_mmu.h"

#include "tests/sensfirm/KernelTest.h"

namespace {

constexpr std::uint64_t kUpper = 0xffff'ffff'c000'0000 >> 12;  // the first page of the upper gigabyte
constexpr std::size_t kBlockPages = 512;
constexpr std::size_t kTables = 16;

alignas(4096) MVK_mmu_table tables[kTables];

// The kernel's fixture only for panics: the engine itself needs no kernel.
class MmuTest : public KernelTest {
 protected:
  void SetUp() override {
    MVK_mmu_set_pool(tables, kTables, 0);
    root = MVK_mmu_open(MVK_MMU_UPPER, 30);
  }

  struct Page {
    // The low 16 bits hold attributes. Bits 16 to 23 are the binary logarithm of what one entry
    // maps: 0xc for 4 KB, 0x15 for 2 MB and 0x1e for 1 GB.
    std::uint32_t code;
    std::uint64_t address;
    bool operator==(const Page&) const = default;
  };
  static Page query(std::uint64_t page) {
    Page found{};
    found.code = MVK_mmu_query(page, &found.address);
    return found;
  }

  std::uint64_t* root;
};

TEST_F(MmuTest, AttributesBecomeDescriptorsAndReadBack) {
  struct Row {
    std::uint32_t code, read_back;
    std::uint64_t entry;
  };
  constexpr std::uint64_t kPage = 0x123'4000;
  for (const Row& row : {Row{MVK_PAGE_CODE, 0xc016d, 0x4c3},
                         {MVK_PAGE_DATA, 0xc019b, 0x0060'0000'0000'0643},
                         {MVK_PAGE_READ_ONLY, 0xc0189, 0x0060'0000'0000'06c3},
                         {MVK_PAGE_DEVICE, 0xc021b, 0x0060'0000'0000'0447},
                         {MVK_PAGE_TRANSIENT, 0xc4000 + 0x9b, 0x0060'0000'0000'0657},
                         {0x103, 0xc0183, 0x0060'0000'0000'0603},
                         {0x100011b, 0x10c019b, 0x00e0'0000'0000'0643}}) {
    ASSERT_EQ(MVK_mmu_map_pages(kPage >> 12, kUpper + 3, 1, row.code), MVK_ST_OK);
    // The root is table 0, so the first table below it is 1, and page 3 of the range is its entry
    // 3.
    EXPECT_EQ(tables[1][3], kPage | row.entry) << std::hex << row.code;
    EXPECT_EQ(query(kUpper + 3), (Page{row.read_back, kPage}));
  }
}

TEST_F(MmuTest, WhatCannotBeMappedChangesNothing) {
  EXPECT_EQ(MVK_mmu_map_pages(1, kUpper, 1, 0x107), MVK_ST_BAD_ARGUMENT);
  EXPECT_EQ(MVK_mmu_map_pages(1, kUpper, 1, 0x1b), MVK_ST_BAD_ARGUMENT);
  EXPECT_EQ(MVK_mmu_map_pages(1, kUpper - 1, 1, MVK_PAGE_DATA), MVK_ST_NOT_SUPPORTED);
  // 1 << 18 pages fill the gigabyte, so this is one too many. The whole range is checked before
  // anything is written, which leaves the root empty.
  EXPECT_EQ(MVK_mmu_map_pages(1, kUpper, (1 << 18) + 1, MVK_PAGE_DATA), MVK_ST_NOT_SUPPORTED);
  EXPECT_EQ(root[0], 0u);
  EXPECT_EQ(query(kUpper - 1).code, 0u);
}

TEST_F(MmuTest, AlignedRangesBecomeBlocksThatSplitWhenAPageChanges) {
  ASSERT_EQ(MVK_mmu_map_pages(0x4000, kUpper, kBlockPages, MVK_PAGE_DATA), MVK_ST_OK);
  EXPECT_EQ(query(kUpper + 5), (Page{0x15019b, 0x4005000}));
  // One page can't differ within a block, so the block becomes a table of 512 pages. The others
  // must keep their addresses and attributes.
  ASSERT_EQ(MVK_mmu_map_pages(0x4007, kUpper + 7, 1, MVK_PAGE_NONE), MVK_ST_OK);
  for (std::uint64_t page = 0; page < kBlockPages; ++page)
    EXPECT_EQ(query(kUpper + page), (Page{page == 7 ? 0xc0000u : 0xc019bu, (0x4000 + page) << 12}));
}

TEST_F(MmuTest, ARangeMayCrossTables) {
  // 514 pages from 511 to 1024 touch three tables: the last page of the first, all of the second
  // and the first page of the third.
  ASSERT_EQ(MVK_mmu_map_pages(0x9001, kUpper + 511, 2 + kBlockPages, MVK_PAGE_DEVICE), MVK_ST_OK);
  // The size bits are masked out because they may be set for an unmapped page too.
  EXPECT_EQ(query(kUpper + 510).code & 0xffff, 0u);
  EXPECT_EQ(query(kUpper + 511), (Page{0xc021b, 0x9001000}));
  EXPECT_EQ(query(kUpper + 512), (Page{0xc021b, 0x9002000})) << "a block's physical address must be aligned, too";
  EXPECT_EQ(query(kUpper + 1024), (Page{0xc021b, 0x9202000}));
  EXPECT_EQ(query(kUpper + 1025).code & 0xffff, 0u);
}

TEST_F(MmuTest, ALargeLowerHalfStartsWithGigabytes) {
  MVK_mmu_open(MVK_MMU_LOWER, 36);
  // 1 << 18 pages, aligned on both sides to a gigabyte, fit into a single entry.
  ASSERT_EQ(MVK_mmu_map_pages(0x80000, 0x80000, 1 << 18, MVK_PAGE_DATA), MVK_ST_OK);
  EXPECT_EQ(query(0x80001), (Page{0x1e019b, 0x8000'1000}));
  // Splits twice, into blocks of 2 MB and then one of those into pages. The neighbouring block
  // stays whole.
  ASSERT_EQ(MVK_mmu_map_pages(0x80001, 0x80001, 1, MVK_PAGE_NONE), MVK_ST_OK);
  EXPECT_EQ(query(0x80002), (Page{0xc019b, 0x8000'2000}));
  EXPECT_EQ(query(0x80000 + kBlockPages), (Page{0x15019b, 0x8020'0000}));
  // 36 bits of address less 12 for the page leave 24.
  EXPECT_EQ(MVK_mmu_range(MVK_MMU_LOWER).count, 1u << 24);
}

TEST_F(MmuTest, TellsWhetherTheTablesSuffice) {
  constexpr std::size_t kLeft = kTables - 1;  // without the root
  struct {
    std::uint64_t physical_page, virtual_page;
    std::size_t count;
    bool suffice;
  } const cases[] = {
      {1, kUpper, kLeft * kBlockPages, true},
      {1, kUpper, kLeft * kBlockPages + 1, false},
      {0, kUpper, (kLeft + 1) * kBlockPages, true},  // in blocks, which take no tables
      {2, kUpper + 1, kLeft * kBlockPages, false},
  };
  // Physical and virtual pages are offset differently except in the third row, so a table is
  // needed per 512 pages touched. The last row starts one page in and thus touches 16.
  for (const auto& row : cases)
    EXPECT_EQ(MVK_mmu_has_tables(row.physical_page, row.virtual_page, row.count), row.suffice) << row.count;

  ASSERT_EQ(MVK_mmu_map_pages(1, kUpper, kLeft * kBlockPages, MVK_PAGE_DATA), MVK_ST_OK);
  // Tables that exist already count as available, so this range needs no new one.
  EXPECT_TRUE(MVK_mmu_has_tables(7, kUpper + 5, kBlockPages));
  EXPECT_FALSE(MVK_mmu_has_tables(1, kUpper + kLeft * kBlockPages, 1));
}

TEST_F(MmuTest, TablesRunOutInAPanic) {
  runToPanic("MMU out of tables: 16,16,0", [] {
    // Each page lies in another 2 MB and takes a table. With the root, the pool is empty after 15
    // of them and the last one panics.
    for (std::uint64_t i = 0; i < kTables; ++i) MVK_mmu_map_pages(0, kUpper + i * kBlockPages, 1, MVK_PAGE_DATA);
  });
}

}  // namespace
