/*
 * Checks how statistics windows and dense focus grids are placed on the decimated image. Windows
 * arrive in full-resolution input pixels, are moved to the crop's origin, halved horizontally,
 * then aligned and limited; FullResolution goes the other way. The dense grid is laid out first,
 * and regions of interest are then mapped onto its columns.
 */
#include <gtest/gtest.h>

#include <memory>

#include "camfirm/filters/AlgoControl/stats/WindowGeometry.h"
#include "camfirm/filters/FESTAT/DenseGrid.h"

using namespace algoctl;

namespace {

// A 4032 x 3024 input that is halved horizontally.
std::unique_ptr<StatInstance> Halved(sBTRect crop = {0, 0, 4032, 3024}) {
  auto stat = std::make_unique<StatInstance>();
  stat->statInputWidth = 4032;
  stat->statInputHeight = 3024;
  stat->cropOffsetX = crop.x;
  stat->cropOffsetY = crop.y;
  stat->cropWidth = crop.width;
  stat->cropHeight = crop.height;
  // Only columns are halved. The crop above stays in full-resolution pixels.
  stat->hShift = 1;
  return stat;
}

TEST(StatWindows, AnExposureWindowIsCutAtTheEdge) {
  // The halved input ends at column 2016, which leaves 66 of the 500 columns.
  EXPECT_EQ(AeWindowPlace(*Halved(), {3900, 10, 1000, 50}), (sBTRect{1950, 10, 66, 50}));
  // A window at or past the edge still gets 4 x 4 pixels, moved back inside.
  EXPECT_EQ(AeWindowPlace(*Halved(), {4030, 4000, 1000, 50}), (sBTRect{2012, 3020, 4, 4}));
}

TEST(StatWindows, AFocusWindowKeepsTheMarginsAndAWhiteBalanceWindowDoesNot) {
  EXPECT_EQ(AfWindowPlace(*Halved(), {0, 0, 202, 101}), (sBTRect{12, 4, 104, 104}));
  // The focus window ends at 1992 and 2964, short of the edges, while the white balance window
  // below reaches 2016 and 3024 exactly.
  EXPECT_EQ(AfWindowPlace(*Halved(), {3632, 2824, 400, 200}), (sBTRect{1816, 2772, 176, 192}));
  EXPECT_EQ(AwbWindowPlace(*Halved(), {3632, 2824, 800, 400}), (sBTRect{1816, 2824, 200, 200}));
}

TEST(StatWindows, AWindowCountsFromTheCropAndComesBackAtFullResolution) {
  const auto stat = Halved({1000, 500, 2000, 1500});
  const sBTRect placed = AwbWindowPlace(*stat, {1400, 400, 800, 300});
  // The 100 rows above the crop are lost, so the way back yields 200 rows from 500 on, not the
  // requested 300 from 400.
  EXPECT_EQ(placed, (sBTRect{200, 0, 400, 200}));
  EXPECT_EQ(FullResolution(*stat, placed), (sBTRect{1400, 500, 800, 200}));
  EXPECT_EQ(ComponentCorners(*stat, {0, 600, 100, 5000}), (sBTRegion{0, 100, 4, 1500}));
  EXPECT_EQ(ComponentCorners(*stat, {3500, 600, 100, 100}), (sBTRegion{1000, 100, 1000, 200}));
}

TEST(DenseGrid, TheRegionGrowsUntilTheTilesFit) {
  const struct {
    std::uint32_t start, end, bound;
    Cells tiles;
  } cases[] = {{100, 200, 2000, {100, 13, 8}}, {100, 1100, 2000, {88, 64, 16}}, {0, 1040, 1040, {0, 52, 20}}};
  const auto header = std::make_unique<_FE_3A_Stats_Tq11>();
  for (const auto& [start, end, bound, tiles] : cases) {
    // 1000 columns need 64 tiles of 16, and the extra 24 pixels are split, moving the start to 88.
    // For 1040 columns, 64 * 16 is too little, so the width goes to 20.
    festat::DenseGridLayOut(*header, {start, 400, end, 800}, {0, 0, bound, 1024}, 100);
    EXPECT_EQ((Cells{header->denseX0, header->denseCols, header->denseTileWidth}), tiles) << start << ".." << end;
    EXPECT_EQ(header->denseRows, 0u);
  }
}

TEST(DenseGrid, ARegionOfInterestGetsEqualCellsInsideTheGrid) {
  const auto header = std::make_unique<_FE_3A_Stats_Tq11>();
  const sBTRegion bounds = {40, 0, 40 + 64 * 16, 16};
  festat::DenseGridLayOut(*header, bounds, bounds, 16);
  festat::DenseRoiMap(*header, 0, {40 + 10 * 16, 0, 40 + 27 * 16, 16}, bounds, 5, 4);
  EXPECT_EQ(header->roiStartCol[0], 10u);
  // Seventeen columns in five cells round up to 4 each. Cell 1 spans 14 to 17 inclusive, and cell
  // 4 ends at 29, beyond the region.
  EXPECT_EQ(header->subTopLeftCol[0][1], 14u);
  EXPECT_EQ(header->subTopRightCol[0][1], 17u);
  EXPECT_EQ(header->subTopRightCol[0][4], 29u);
  EXPECT_EQ(header->subHeight[0][0], 0u);  // two rows of tiles make no four cells
  festat::DenseRoiMap(*header, 0, {5000, 0, 6000, 16}, bounds, 4, 1);
  EXPECT_EQ(header->roiEndCol[0], 64u);
}

}  // namespace
