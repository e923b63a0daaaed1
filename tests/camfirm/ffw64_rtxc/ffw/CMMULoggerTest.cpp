/*
 * Wires and unwires ranges in the logger's table and checks the bits it answers with. On wiring
 * they tell how a range meets those already there. On unwiring kSame means that the range's pages
 * are free, except for a first or last page that kFirst or kLast marks as shared; without kSame
 * the pages are still needed or the range is unknown. Answers depend on the calls before, so the
 * tests work through fixed sequences.
 */
#include "camfirm/ffw64_rtxc/ffw/CMMULogger.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "camfirm/ffw64_rtxc/ffw/CMMU.h"
#include "tests/camfirm/LogCapture.h"
#include "tests/camfirm/NativeHeap.h"
#include "tests/camfirm/Printed.h"

namespace {

constexpr std::uint64_t kPage = 0x4000;
constexpr std::uint64_t kBase = 0x100'0000;
constexpr std::uint32_t kSame = CMMULogger::kSameRange;
constexpr std::uint32_t kInside = CMMULogger::kInside;
constexpr std::uint32_t kFirst = CMMULogger::kFirstPageShared;
constexpr std::uint32_t kLast = CMMULogger::kLastPageShared;

class CMMULoggerTest : public testing::Test {
 protected:
  // Offsets from kBase.
  std::uint32_t wire(std::uint64_t from, std::uint64_t to, std::uint32_t flags = 0, std::uint64_t tag = 0) {
    return log.LogEnter(LOG_WIRED, kBase + from, kBase + from, to - from, flags, tag);
  }
  std::uint32_t unwire(std::uint64_t from, std::uint64_t to, std::uint32_t flags = 0) {
    return log.LogEnter(LOG_UNWIRED, kBase + from, kBase + from, to - from, flags, 0);
  }

  CMMULogger log{true, kPage};
};

TEST_F(CMMULoggerTest, ComparesARangeWithItsNeighbours) {
  const struct {
    std::uint64_t from, to;
    std::uint32_t found;
  } kCases[] = {
      {0x2'1000, 0x2'9000, kSame},          {0x2'2000, 0x2'3000, kInside},
      {0x2'9000, 0x2'a000, kFirst},         {0x2'c000, 0x2'd000, 0},
      {0x2'0000, 0x2'1000, kLast},          {0x1'8000, 0x2'0000, 0},  // ends where the region's first page begins
      {0x2'a000, 0x3'1000, kFirst | kLast},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << std::hex << c.from << ' ' << c.to);
    CMMULogger fresh(true, kPage);
    // The first region covers the pages from 0x2'0000 to 0x2'c000, the second the page at
    // 0x3'0000. So the range from 0x2'a000 to 0x3'1000 overlaps neither, yet shares its first page
    // with one and its last with the other.
    for (const auto& [from, to] : {std::pair(0x2'1000, 0x2'9000), std::pair(0x3'2000, 0x3'3000)})
      fresh.LogEnter(LOG_WIRED, kBase + from, kBase + from, to - from, 0, 0);
    std::uint64_t index, parent;
    EXPECT_EQ(fresh.LogSearchWired(kBase + c.from, c.to - c.from, 0, &index, &parent), c.found);
    // The index is that of the matching entry, or 2, the next free one. A parent of kCapacity
    // means none.
    EXPECT_EQ(index, c.found == kSame ? 0u : 2u);
    EXPECT_EQ(parent, c.found == kInside ? 0u : CMMULogger::kCapacity);
  }
}

TEST_F(CMMULoggerTest, PagesAreFreeAfterTheLastUnwiring) {
  wire(0, 0x8000);
  EXPECT_EQ(wire(0, 0x8000), kSame);
  // Wired twice, so this just lowers the count. The third unwiring finds no such region and
  // answers 0 as well.
  EXPECT_EQ(unwire(0, 0x8000), 0u);
  EXPECT_EQ(unwire(0, 0x8000), kSame);
  EXPECT_EQ(unwire(0, 0x8000), 0u);

  // A neighbour's page stays the neighbour's, whoever was wired first.
  wire(0, 0x5000);
  // 0x5000 lies within the page at 0x4000, which both regions now need.
  wire(0x5000, 0x9000);
  EXPECT_EQ(unwire(0x5000, 0x9000), kSame | kFirst);
  wire(0x5000, 0x9000);
  EXPECT_EQ(unwire(0, 0x5000), kSame | kLast);
  EXPECT_EQ(unwire(0x5000, 0x9000), kSame);
}

TEST_F(CMMULoggerTest, NestedRegionsUseThePagesOfTheOuterOne) {
  EXPECT_EQ(wire(0, 0x8000, CMMU::kBaseRegion), 0u);
  EXPECT_EQ(log.BaseRegionLength(kBase), 0x8000u);
  EXPECT_EQ(wire(0x100, 0x200), kInside);
  EXPECT_EQ(wire(0, 0x8000), kSame);  // a region of its own
  EXPECT_EQ(unwire(0x100, 0x200), kInside);
  // The last plain reference is gone, but the base region still needs the pages.
  EXPECT_EQ(unwire(0, 0x8000), 0u);
  EXPECT_EQ(unwire(0, 0x8000), 0u);  // not the base region
  EXPECT_EQ(unwire(0, 0x8000, CMMU::kBaseRegion), kSame);
  EXPECT_EQ(log.BaseRegionLength(kBase), 0u);
}

TEST_F(CMMULoggerTest, AnOuterRegionLeavesItsPagesToTheInnerOnes) {
  wire(0, 0x8000);
  wire(0x4000, 0x8000);
  EXPECT_EQ(unwire(0, 0x8000), 0u);
  wire(0x1'0000, 0x1'4000);  // takes the place of the outer one
  // The new region sits in the entry that was this one's parent. An answer of kInside would keep
  // the page mapped for a region that lies elsewhere.
  EXPECT_EQ(unwire(0x4000, 0x8000), kSame);
  EXPECT_EQ(unwire(0x1'0000, 0x1'4000), kSame);
}

TEST_F(CMMULoggerTest, PagesAreNeededAsLongAsAnyRegionLiesThere) {
  using Range = std::pair<std::uint64_t, std::uint64_t>;
  const std::vector<Range> kCases[] = {
      {{0x4000, 0x8000}, {0, 0x1'0000}},               // the inner one came first
      {{0x4000, 0x8000}, {0x5000, 0x9000}},            // across each other
      {{0, 0xc000}, {0, 0x1'0000}, {0x4000, 0x8000}},  // the innermost one stays the longest
  };
  // Takes up the overlap reports, which don't matter here.
  LogCapture printed;
  for (const std::vector<Range>& ranges : kCases) {
    for (const auto& [from, to] : ranges) wire(from, to);
    // Ranges go in the order they came, and kSame has to wait for the last. While 0x5000 to 0x9000
    // is wired, for example, unwiring 0x4000 to 0x8000 must keep the page at 0x4000.
    for (const Range& range : ranges)
      EXPECT_EQ(unwire(range.first, range.second) & kSame, range == ranges.back() ? kSame : 0) << range.first;
  }
}

TEST_F(CMMULoggerTest, OverlapsAreReported) {
  wire(0x4000, 0x8000);
  LogCapture printed;
  // The answer is 0, as for a range that meets no other; the log alone tells of the overlap.
  // Parent 2048 is kCapacity, so none.
  EXPECT_EQ(wire(0x5000, 0x9000), 0u);
  EXPECT_EQ(printed.take(),
            "rc: 32768, virtualAddr: 0x0x1005000, length: 16384, flag: 0x0\n"
            "Entry 0: start: 0x1004000, length: 16384, refcount: 1, parent: 2048\n");
  wire(0, 0x1'0000);
  EXPECT_EQ(printed.take().substr(0, 6), "rc: 4,");
}

TEST_F(CMMULoggerTest, AFullTableGoesOnWithoutRecording) {
  for (std::uint64_t i = 0; i < CMMULogger::kCapacity; ++i) wire(i * kPage, i * kPage + 1);
  const std::uint64_t beyond = CMMULogger::kCapacity * kPage;
  // Not recorded, so the unwiring below can't report the page as free. Once another region has
  // left its entry, the same range is recorded and comes back with kSame.
  EXPECT_EQ(wire(beyond, beyond + 1), 0u);
  EXPECT_EQ(unwire(beyond, beyond + 1), 0u);
  EXPECT_EQ(unwire(0, 1), kSame);
  wire(beyond, beyond + 1);
  EXPECT_EQ(unwire(beyond, beyond + 1), kSame);
}

TEST_F(CMMULoggerTest, PrintsTheRegions) {
  log.MmuLog(true, Printed::print);
  EXPECT_EQ(Printed::take(), "  LOG: There no wiring/unwiring operations\n");
  wire(0, 0x4000, CMMU::kHidden);
  wire(0x4000, 0x8000, CMMU::kBaseRegion, 7);
  // False leaves out the hidden region, though the counts include it.
  log.MmuLog(false, Printed::print);
  EXPECT_EQ(Printed::take(),
            "  Buffers operations = 2\n"
            "      Wired: successful = 2, failed = 0\n"
            "    UnWired: successful = 0, failed = 0\n"
            "  LOG: Last 2 operations [total = 2]:\n"
            "  [   1] :[   1]      WIRED : vir = 0x1004000, phy = 0x1004000, len = 0x004000 [16384], 1, 0, 7\n");
  log.MmuLog(true, Printed::print);
  EXPECT_NE(Printed::take().find("  [   0] :[2048] "), std::string::npos);
}

TEST_F(CMMULoggerTest, WithoutTrackingItKeepsTheLastOperations) {
  CMMULogger ring(false, kPage);
  // Two more than fit, so the oldest two are overwritten: operation 2049 goes to place 2049 - 2048
  // = 1, with the address 0x100'0000 + 0x801.
  for (std::uint64_t i = 0; i < CMMULogger::kCapacity + 2; ++i)
    EXPECT_EQ(ring.LogEnter(LOG_UNWIRED, kBase + i, kBase, 1, 0, 0), 0u);
  ring.MmuLog(true, Printed::print);
  const std::string printed = Printed::take();
  EXPECT_NE(printed.find("Last 2048 operations [total = 2050]"), std::string::npos);
  EXPECT_NE(printed.find("  [   1] :[   0]    UNWIRED : vir = 0x1000801"), std::string::npos);
}

}  // namespace
