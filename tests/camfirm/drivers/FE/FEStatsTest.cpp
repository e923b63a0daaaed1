#include "camfirm/drivers/FE/FEStats.h"

#include <gtest/gtest.h>

#include <memory>

namespace {

TEST(FEStatsTest, OptionalSectionsMoveTheWindowRecords) {
  const auto header = std::make_unique<_FE_3A_Stats_Tq11>();
  FEStatsLayOut(*header);
  sFEStatsMiscOffsets offsets = FEStatsMiscOffsets(*header);
  EXPECT_EQ(offsets.colourHist, 0u);
  EXPECT_EQ(offsets.packedWindows, header->miscOffset);
  EXPECT_EQ(offsets.aeawbWindows, header->miscOffset + 4864);
  EXPECT_EQ(offsets.afWindows, header->miscOffset + 5632);

  header->rowSumOn = header->colourHistOn = 1;
  header->rowSumSize = 1080;
  FEStatsLayOut(*header);
  EXPECT_EQ(FEStatsMiscOffsets(*header).colourHist, header->miscOffset + 1080);
  const std::uint32_t bufferSize = FEStatsLayOutTq11(*header, 0);
  EXPECT_EQ(bufferSize, header->totalSize + 1152);
}

TEST(FEStatsTest, AreasFollowEachOtherAndOnlyRearChannelsHaveFocusTiles) {
  for (const std::uint64_t channel : {1, 2}) {
    const auto header = std::make_unique<_FE_3A_Stats_Tq11>();
    header->tileCols = header->afTileCols = 32;
    header->tileRows = 24;
    header->thumbnailRegion = header->localHistRegion = {1000, 750};
    header->thumbnailStepX = header->thumbnailStepY = 10;
    header->thumbnailChannels = 3;
    header->localHistOn = 1;
    header->localHistBins = 32;
    header->localHistBlockWidth = header->localHistBlockHeight = 125;
    FEStatsLayOut(*header);
    FEStatsLayOutTq11(*header, channel);
    EXPECT_GE(header->miscOffset, header->tileOffset + 32 * 24 * sizeof(_TILE_Stat_Elem));
    EXPECT_GE(header->thumbnailOffset,
              FEStatsMiscOffsets(*header).afWindows + kFEStatsAFWindows * sizeof(_AF_Stat_Elem_Tq10));
    EXPECT_GE(header->localHistOffset, header->thumbnailOffset + 3 * 100 * 75 * 2);
    EXPECT_GE(header->totalSize, header->localHistOffset + 8 * 6 * 32 * 2 + header->denseAfSize);
    EXPECT_EQ(header->afTileCols != 0, channel == 1);
    EXPECT_EQ(FEStatsSections(header.get()).denseAf != nullptr, channel == 1);
  }
}

TEST(FEStatsTest, BuffersOfASmallRegionHaveRoomForTheWholeFrame) {
  constexpr std::uint16_t kWidth = 2112, kHeight = 1512;
  const auto sizeOf = [](_FE_3A_Stats_Tq11& header) {
    FEStatsLayOut(header);
    return FEStatsLayOutTq11(header, 0);
  };
  const auto header = std::make_unique<_FE_3A_Stats_Tq11>();
  header->rowSumOn = 1;
  header->rowSumSize = 120;
  header->colSumSize = 320;
  header->tileCols = 15;
  header->tileRows = 12;
  const std::uint32_t allocated = sizeOf(*header) + FEStatsGrowth(*header, sFEStatsSize::Of(kWidth, kHeight));
  header->rowSumSize = kHeight;
  header->colSumSize = kWidth;
  header->tileCols = header->tileRows = 17;
  EXPECT_GE(allocated, sizeOf(*header));
}

}  // namespace
