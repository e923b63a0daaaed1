/*
 * Wires buffers through CMMU and then reads the translation tables, so that the tests see which
 * pages are mapped and not just the status, 0 for accepted and 99 for refused. A CMMU gets
 * InitLogger() after its construction and before it wires anything. The last test goes below it
 * and calls the mapping functions directly.
 */
#include "camfirm/ffw64_rtxc/ffw/CMMU.h"

#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwMMU.h"
#include "tests/camfirm/FrameworkTest.h"
#include "tests/camfirm/LogCapture.h"

namespace {

constexpr std::uint64_t kPage = 0x4000;
constexpr std::uint64_t kBuffer = 0x800'0000;

class CMMUTest : public FrameworkTest {
 protected:
  // The pages that are mapped from kBuffer on, as "x" or ".".
  static std::string mapped() {
    std::string pages;
    for (std::uint64_t page = kBuffer; page < kBuffer + 6 * kPage; page += kPage) pages += isMapped(page) ? 'x' : '.';
    return pages;
  }
  static bool isMapped(std::uint64_t address) {
    // Walks the tables for 16 KB pages: a master entry covers 2048 pages, which is 32 MB or 2^25
    // bytes, and holds the address of their table. Bit 0 of a page's entry marks it as valid.
    const auto* master = reinterpret_cast<const std::uint64_t*>(ArmGetTranslationTableBaseAddress());
    const auto* table = reinterpret_cast<const std::uint64_t*>(master[address >> 25] & 0xF'FFFF'C000);
    return table[address / kPage % 2048] & 1;
  }
};

TEST_F(CMMUTest, MapsWhatIsWired) {
  CMMU mmu("MMUManager", nullptr, true, true);
  mmu.InitLogger();
  EXPECT_EQ(mmu.WireShared(kBuffer + 0x100, 0x1000, 0), 0u);
  EXPECT_EQ(mapped(), "x.....");
  EXPECT_EQ(mmu.WireShared(kBuffer + 0x1100, 0x4000, 0), 0u);  // shares the first page
  EXPECT_EQ(mapped(), "xx....");
  EXPECT_EQ(mmu.WireShared(kBuffer + 3 * kPage, 2 * kPage, CMMU::kBaseRegion), 0u);
  EXPECT_EQ(mmu.WireShared(kBuffer + 3 * kPage, kPage, 0), 0u);
  EXPECT_EQ(mapped(), "xx.xx.");

  // The second buffer still needs page 0 and the base region page 3, so neither call changes the
  // map.
  EXPECT_EQ(mmu.UnwireShared(kBuffer + 0x100, 0x1000, 0), 0u);
  EXPECT_EQ(mmu.UnwireShared(kBuffer + 3 * kPage, kPage, 0), 0u);
  EXPECT_EQ(mapped(), "xx.xx.");
  EXPECT_EQ(mmu.UnwireShared(kBuffer + 0x1100, 0x4000, 0), 0u);
  // The length has to be asked for while the region is still wired.
  EXPECT_EQ(mmu.UnwireShared(kBuffer + 3 * kPage, mmu.BaseRegionLength(kBuffer + 3 * kPage), CMMU::kBaseRegion), 0u);
  EXPECT_EQ(mapped(), "......");
}

TEST_F(CMMUTest, TakesOnlyRangesOfTheSharedWindow) {
  constexpr std::uint64_t kEnd = kSharedBase + kSharedSize;
  CMMU mmu("MMUManager", nullptr, true, true);
  mmu.InitLogger();
  // The last length makes the end wrap round to kBuffer - 1, which a check of the end address
  // alone would let through.
  const struct {
    std::uint64_t address, length;
    std::uint32_t status;
  } kCases[] = {{0, 1, 99},   {kBuffer, 0, 0},   {0xff'ffff, 2, 0},
                {kEnd, 1, 0}, {kEnd - 1, 2, 99}, {kBuffer, ~std::uint64_t{0}, 99}};
  for (const auto& c : kCases) {
    EXPECT_EQ(mmu.WireShared(c.address, c.length, 0), c.status) << std::hex << c.address;
    EXPECT_EQ(mmu.UnwireShared(c.address, c.length, 0), c.status) << std::hex << c.address;
  }
  LogCapture log;
  CObject& object = mmu;
  object.Info(CLogger::Print);
  // No call got as far as the log, not even those answered with 0, so that status doesn't prove
  // that something was mapped.
  EXPECT_NE(log.take().find("There no wiring/unwiring operations"), std::string::npos);
}

TEST_F(CMMUTest, OtherTasksAreServedAfterEveryAnswer) {
  CMMU mmu("MMUManager", nullptr, true, true);
  mmu.InitLogger();
  mmu.WireShared(kBuffer, 0x100, 0);
  mmu.WireShared(kBuffer + 0x100, 0x100, 0);  // no page of its own
  mmu.UnwireShared(kBuffer + 0x100, 0x100, 0);
  std::uint32_t status = ~0u;
  // If a call above had kept other tasks out, even one with no page to map or unmap, this task
  // would block and leave the status at ~0.
  spawn(50, [&] { status = mmu.UnwireShared(kBuffer, 0x100, 0); });
  EXPECT_EQ(status, 0u);
  EXPECT_EQ(mapped(), "......");
}

TEST_F(CMMUTest, WithoutWiringEverythingIsMappedFromTheStart) {
  // Callers needn't know that wiring is off, as both calls still answer 0.
  CMMU mmu("MMUManager", nullptr, false, false);
  mmu.InitLogger();
  EXPECT_EQ(mmu.WireShared(kBuffer, kPage, 0, 0, true), 0u);
  EXPECT_EQ(mmu.UnwireShared(kBuffer, kPage, 0), 0u);
}

TEST_F(CMMUTest, TheLayerRefusesWhatItCannotMap) {
  CMMU mmu("MMUManager", nullptr, true, true);
  // Unlike WireShared(), this layer takes neither half a page nor an address off a page boundary.
  const struct {
    std::uint64_t address, length;
    _sMemInfo info;
    const char* log;
  } kCases[] = {{kBuffer, kPage / 2, {1, 0}, ""},
                {kBuffer + 1, kPage, {1, 0}, ""},
                {kBuffer, kPage, {1, 2}, ""},
                {kBuffer, kPage, {3, 0}, ""},
                {kBuffer, kPage, {2, 0}, "iring is currently disabled for mem type 2"}};
  LogCapture log;
  for (const auto& c : kCases) {
    EXPECT_EQ(_ffwMMUWire(c.address, c.address, c.length, &c.info), 99u);
    EXPECT_EQ(_ffwMMUUnwire(c.address, c.length, &c.info), 99u);
    const std::string line = log.take();
    // An empty string is found in any line, so the next check makes sure that cases without a
    // message log nothing.
    EXPECT_NE(line.find(c.log), std::string::npos);
    EXPECT_EQ(line.empty(), *c.log == 0) << line;
  }
  EXPECT_EQ(_ffwMMUWire(kBuffer, kBuffer, kPage, nullptr), 99u);
}

}  // namespace
