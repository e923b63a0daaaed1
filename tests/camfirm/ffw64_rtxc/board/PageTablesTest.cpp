/*
 * Builds translation tables with MMUInit, BSP_mmu_init and MMUReconfigure, then reads them back as
 * the hardware would. Translation starts from the table base address and decodes one entry;
 * expectMap compares its attributes and physical address with a list of cases and asks
 * MMUPhysicalAddress for a second answer. Other tests cover overlapping regions, the heap use of a
 * second map, and regions that must stop the core before the base address changes.
 */
#include "camfirm/ffw64_rtxc/board/PageTables.h"

#include <gtest/gtest.h>

#include "camfirm/ffw64_rtxc/board/MemoryMap.h"
#include "camfirm/ffw64_rtxc/board/Processor.h"
#include "camfirm/ffw64_rtxc/board/SharedWindow.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"
#include "standins/machine/NativeProcessor.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

constexpr std::uint64_t kUnmapped = 0;

// As the processor walks the tables: an entry's attributes, or kUnmapped.
struct Translation {
  explicit Translation(std::uint64_t address) {
    const auto* master = reinterpret_cast<const std::uint64_t*>(ArmGetTranslationTableBaseAddress());
    // Each master slot covers 32 MiB and each page 16 KiB: 0x100'4000 is in slot 0, page 1025.
    std::uint64_t entry = master[address >> 25];
    isBlock = (entry & 3) == 1;
    // Type 3 in the master points to a table of 2048 pages, whose entry replaces it; type 1 maps
    // the whole slot.
    if ((entry & 3) == 3) entry = reinterpret_cast<const std::uint64_t*>(entry & 0xF'FFFF'C000)[address >> 14 & 2047];
    if (!(entry & 1)) return;
    attributes = entry & ~0xF'FFFF'C000 & ~std::uint64_t{3};
    // A block keeps the low 25 bits of the address, a page the low 14.
    physicalAddress =
        isBlock ? (entry & 0xF'FE00'0000) + (address & 0x1FF'FFFF) : (entry & 0xF'FFFF'C000) + (address & 0x3FFF);
  }
  bool isBlock;
  std::uint64_t attributes = kUnmapped;
  std::uint64_t physicalAddress = 0;
};

// Bits 53 and 54 forbid execution at the privileged and the unprivileged level.
constexpr std::uint64_t kNeverExecutable = std::uint64_t{3} << 53;
constexpr std::uint64_t kUncached = 0x448 | kNeverExecutable;
constexpr std::uint64_t kCached = 0x640 | kNeverExecutable;
constexpr std::uint64_t kDevice = 0x454 | kNeverExecutable;
constexpr std::uint64_t kCode = 0x600;

struct Case {
  std::uint64_t address;
  std::uint64_t attributes;
  std::uint64_t physicalAddress;
};

void expectMap(std::initializer_list<Case> cases) {
  for (const Case& c : cases) {
    const Translation translation(c.address);
    EXPECT_EQ(translation.attributes, c.attributes) << std::hex << c.address;
    if (c.attributes == kUnmapped) continue;
    EXPECT_EQ(translation.physicalAddress, c.physicalAddress) << std::hex << c.address;
    EXPECT_EQ(MMUPhysicalAddress(c.address), c.physicalAddress) << std::hex << c.address;
  }
}

TEST(MemoryMapTest, HoldsRamSharedWindowAndRegisters) {
  constexpr std::uint64_t kLastShared = kSharedBase + kSharedSize - 1;
  BSP_mmu_init(false);
  // The same RAM shows up twice, at its own address and 0x1'0000'0000 above it: the code is
  // uncached data there, and the shared window is cached. The lowest page is absent from both
  // views.
  expectMap({
      {0x0, kUnmapped, 0},
      {0x3fff, kUnmapped, 0},
      {0x4000, kCode, 0x4000},
      {0xff'ffff, kCode, 0xff'ffff},
      {0x1'0000'0000, kUnmapped, 0},
      {0x1'0000'4000, kUncached, 0x4000},
      {0x100'0000, kUncached, 0x100'0000},
      {kLastShared, kUncached, kLastShared},
      {kLastShared + 1, kUnmapped, 0},
      {0x1'0100'0000, kCached, 0x100'0000},
      {0x1'0000'0000 + kLastShared, kCached, kLastShared},
      {0xf100'0000, kDevice, 0xf100'0000},
      {0xffef'ffff, kDevice, 0xffef'ffff},
      {0x2'2baa'411c, kDevice, 0x2'2baa'411c},
      {0x2'3520'4000, kDevice, 0x2'3520'4000},
      {0x2'1003'0000, kDevice, 0x2'1003'0000},
  });
  EXPECT_FALSE(Translation(0x100'0000).isBlock);  // it shares its slot with the code
  EXPECT_TRUE(Translation(0x200'0000).isBlock);
}

TEST(MemoryMapTest, WiringMapsThePagesOfTheWindowOneByOne) {
  BSP_mmu_init(true);
  constexpr std::uint64_t kPage = 0x1234'4000;
  constexpr std::uint64_t kView = 0x1'0000'0000;
  // The bytes next to the two pages on either side must stay unmapped, in both views.
  const Case outside[] = {{0x100'0000, kUnmapped, 0}, {kPage - 1, kUnmapped, 0}, {kPage + 0x8000, kUnmapped, 0}};
  for (const Case& c : outside) expectMap({c, {c.address | kView, c.attributes, 0}});

  // The first address is the physical one, the second the virtual one.
  sMMURegion region{kPage, kPage | kView, 0x8000, sMMURegion::Data, false, sMMURegion::Cached};
  EXPECT_EQ(MMUReconfigure(region), 0);
  expectMap(
      {{kPage, kUnmapped, 0}, {kPage | kView, kCached, kPage}, {(kPage | kView) + 0x7fff, kCached, kPage + 0x7fff}});
  for (const Case& c : outside) expectMap({{c.address | kView, c.attributes, 0}});

  region.type = sMMURegion::NoAccess;
  MMUReconfigure(region);
  expectMap({{kPage | kView, kUnmapped, 0}});
  // The address can still be translated after access is taken away.
  EXPECT_EQ(MMUPhysicalAddress(kPage | kView), kPage);
}

TEST(PageTablesTest, TheFirstRegionCountsWhereTheyOverlap) {
  using Region = sMMURegion;
  // The device page lies inside the later code region and wins; the last region is empty, so its
  // odd address doesn't matter.
  const Region regions[] = {
      {0x8000, 0x8000, 0x4000, Region::Data, true, Region::Device},
      {0x0, 0x0, 0x10000, Region::PrivilegedCode, true, Region::Cached},
      {0x200'0000, 0x200'0001, 0, Region::Data, true, Region::Cached},
  };
  MMUInit(regions, std::size(regions));
  expectMap({{0x7fff, kCode, 0x7fff},
             {0x8000, kDevice, 0x8000},
             {0xc000, kCode, 0xc000},
             {0x10000, kUnmapped, 0},
             {0x200'0000, kUnmapped, 0}});
}

// A kernel's worth of memory would be lost with each map otherwise.
TEST(PageTablesTest, ANewMapReplacesTheOldOne) {
  BSP_mmu_init(false);
  const std::uint64_t allocated = heap_space_allocated();
  BSP_mmu_init(false);
  EXPECT_EQ(heap_space_allocated(), allocated);
}

// Global, since the processor's lambda captures nothing.
constinit sMMURegion impossible{};

TEST(PageTablesTest, AnImpossibleMapStopsTheCoreBeforeAnythingChanges) {
  using Region = sMMURegion;
  // In turn: a length that isn't whole pages, a misaligned physical and virtual address, an end
  // past 36 bits, and code in device memory.
  for (const Region& region : {
           Region{0, 0, 0x4001, Region::Data, true, Region::Cached},
           Region{0x100, 0, 0x4000, Region::Data, true, Region::Cached},
           Region{0, 0x100, 0x4000, Region::Data, true, Region::Cached},
           Region{0, 0xF'FFFF'C000, 0x8000, Region::Data, true, Region::Cached},
           Region{0, 0, 0x4000, Region::PrivilegedCode, true, Region::Device},
       }) {
    static bool done;
    done = false;
    impossible = region;
    const std::uint64_t before = ArmGetTranslationTableBaseAddress();
    machine::Machine machine;
    machine::NativeProcessor processor([] {
      MMUInit(&impossible, 1);
      done = true;
      StopCore();
    });
    machine.attach(processor);
    EXPECT_FALSE(machine.run(1000, [] { return done; }));
    EXPECT_EQ(ArmGetTranslationTableBaseAddress(), before);
  }
}

}  // namespace
