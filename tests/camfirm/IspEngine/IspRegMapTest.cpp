/*
 * Holds the register map against tables that are kept apart from it. The blocks must ascend
 * without overlap, table ports and grouped registers must resolve to the section their own tables
 * name, and the critical registers must match the companding ports of the DMA map.
 */
#include "camfirm/IspEngine/IspRegMap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "camfirm/IspEngine/IspDmaMap.h"
#include "camfirm/IspEngine/IspTableMap.h"

namespace {

TEST(IspRegMapTest, BlocksDoNotOverlapAndHoldTheirSectionsWindows) {
  std::uint32_t end = 0;
  for (const sIspRegBlockDesc& block : IspRegMap::Blocks()) {
    EXPECT_GE(block.range.first, end) << std::hex << block.range.first;
    end = block.range.End();
  }
  for (const sIspTableDesc& table : kIspTableMap) EXPECT_EQ(IspRegMap::SectionOf(table.DataPort()), table.section);
  EXPECT_EQ(IspRegMap::SectionOf(0x5E8), IspSection::TopLevel);
  EXPECT_EQ(IspRegMap::SectionOf(0x5EC), IspSection::RawMerge);
  EXPECT_EQ(IspRegMap::SectionOf(0x634), kNoSection);
  EXPECT_EQ(IspRegMap::SectionOf(0x7'CC90), kNoSection);
}

// The groups and the DMA map are written down apart, so this holds each against the other.
TEST(IspRegMapTest, EveryRegisterOfAGroupLiesInABlockOfItsSection) {
  for (std::uint32_t number = 0; number < kIspRegGroups; ++number) {
    const sIspRegGroupDesc& group = IspRegMap::Group(number);
    for (const sIspRegRange& segment : group.segments) {
      for (std::uint32_t offset = segment.first; offset < segment.End(); offset += 4) {
        // The subtraction is unsigned, so an offset below the base wraps to a huge value and one
        // comparison checks both ends: 0x7'8B7C to 0x7'8B84 pass, 0x7'8B78 does not. These words
        // belong to a group but to no block.
        const bool onlyGrouped = offset - 0x7'8B7C < 12 || offset - 0x7'8DDC < 12;
        ASSERT_EQ(IspRegMap::SectionOf(offset), onlyGrouped ? kNoSection : group.section) << std::hex << offset;
      }
    }
  }
}

TEST(IspRegMapTest, TheCriticalRegistersAreTheCompandingControlWords) {
  std::set<std::uint32_t> controls;
  for (const sIspDmaDesc& dma : kIspDmaMap)
    if (dma.kind == eDmaKind::Companding && dma.bytes == 12) controls.insert(dma.offset);
  // Compared as sets, so order and repeats in the list do not matter.
  EXPECT_EQ(controls, std::set(std::begin(kCriticalRegisters), std::end(kCriticalRegisters)));
}

}  // namespace
