/*
 * Checks that statistics taken from a host record keep the offsets and sizes that were validated,
 * even if the record changes afterwards.
 */
#include "camfirm/filters/Algorithm/3A/LocalStatistics.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(LocalStatistics, StayAsTheyWereCheckedWhenTheHostChangesItsRecord) {
  std::vector<std::uint64_t> memory(16 * 1024);
  const HostMetaData host(memory.data(), memory.size() * sizeof memory[0]);
  host.Header()->sectionCount = kHostMetaSectionCount;
  host.Header()->offsets[kHostMetaStatistics] = sizeof(sCIspMetaDataShared);
  _FE_3A_Stats_Tq11 copy;
  // The section is still all zeros here, which must not pass as statistics.
  EXPECT_FALSE(StatisticsBlock::In(host, copy));

  auto& header = *reinterpret_cast<_FE_3A_Stats_Tq11*>(host.Header() + 1);
  header.tileCols = header.tileRows = 16;
  header.thumbnailRegion = sFEStatsSize::Of(320, 240);
  header.thumbnailStepX = header.thumbnailStepY = 10;
  header.thumbnailChannels = 5;
  FEStatsLayOut(header);
  const sFEStatsSections sections = FEStatsSections(&header);
  const StatisticsBlock block = StatisticsBlock::In(host, copy);
  const LocalStatistics local = LocalStatisticsOf(nullptr, host);

  // These offsets lie far beyond the 128 KiB of memory. The block and the view made earlier keep
  // their values, with a thumbnail of 320 / 10 by 240 / 10 pixels, while a new reading is refused.
  header.tileOffset = header.thumbnailOffset = header.thumbnailSize = 0xffff'fffc;
  header.thumbnailChannels = 1;
  EXPECT_EQ(block.Sections().tiles, sections.tiles);
  EXPECT_EQ(block.header->tileCols, 16);
  EXPECT_EQ(local.thumbnail.data(), sections.thumbnail);
  EXPECT_EQ(local.thumbnail.size(), 32 * 24 * local.thumbnailChannels);
  EXPECT_FALSE(LocalStatisticsOf(nullptr, host));
}

}  // namespace
