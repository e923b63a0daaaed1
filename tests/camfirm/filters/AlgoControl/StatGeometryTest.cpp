#include <gtest/gtest.h>

#include <memory>

#include "camfirm/filters/AlgoControl/stats/DenseGrid.h"
#include "camfirm/filters/AlgoControl/stats/WindowGeometry.h"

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
  stat->hShift = 1;
  return stat;
}

TEST(StatWindows, AnExposureWindowIsCutAtTheEdge) {
  EXPECT_EQ(AeWindowPlace(*Halved(), {3900, 10, 1000, 50}), (sBTRect{1950, 10, 66, 50}));
  EXPECT_EQ(AeWindowPlace(*Halved(), {4030, 4000, 1000, 50}), (sBTRect{2012, 3020, 4, 4}));
}

TEST(StatWindows, AFocusWindowKeepsTheMarginsAndAWhiteBalanceWindowDoesNot) {
  EXPECT_EQ(AfWindowPlace(*Halved(), {0, 0, 202, 101}), (sBTRect{12, 4, 104, 104}));
  EXPECT_EQ(AfWindowPlace(*Halved(), {3632, 2824, 400, 200}), (sBTRect{1816, 2772, 176, 192}));
  EXPECT_EQ(AwbWindowPlace(*Halved(), {3632, 2824, 800, 400}), (sBTRect{1816, 2824, 200, 200}));
}

TEST(StatWindows, AWindowCountsFromTheCropAndComesBackAtFullResolution) {
  const auto stat = Halved({1000, 500, 2000, 1500});
  const sBTRect placed = AwbWindowPlace(*stat, {1400, 400, 800, 300});
  EXPECT_EQ(placed, (sBTRect{200, 0, 400, 200}));
  EXPECT_EQ(FullResolution(*stat, placed), (sBTRect{1400, 500, 800, 200}));
  EXPECT_EQ(ComponentCorners(*stat, {0, 600, 100, 5000}), (Corners{0, 100, 4, 1500}));
  EXPECT_EQ(ComponentCorners(*stat, {3500, 600, 100, 100}), (Corners{1000, 100, 1000, 200}));
}

TEST(DenseGrid, TheRegionGrowsUntilTheTilesFit) {
  const struct {
    Extent region, bounds;
    std::uint32_t endLimit;
    Cells tiles;
  } cases[] = {
      {{100, 200}, {0, 2000}, ~0u, {100, 13, 8}}, {{100, 1100}, {0, 2000}, ~0u, {88, 64, 16}},
      {{0, 1040}, {0, 1040}, ~0u, {0, 52, 20}},   {{0, 1024}, {0, 1024}, 768, {0, 48, 16}},
      {{400, 800}, {0, 1024}, 100, {400, 0, 8}},
  };
  for (const auto& [region, bounds, endLimit, tiles] : cases)
    EXPECT_EQ(Cells(DenseAxisFit(region, bounds, 64, endLimit)), tiles) << region.start << ".." << region.end;
}

TEST(DenseGrid, ARegionOfInterestGetsEqualCellsInsideTheGrid) {
  const Cells grid = {40, 64, 16};
  const TileSpan span = TileSpanFit({40 + 10 * 16, 40 + 27 * 16}, grid, 5);
  EXPECT_EQ(span.first, 10u);
  EXPECT_EQ(span.last, 29u);
  EXPECT_EQ(span.Cell(1).first, 14u);
  EXPECT_EQ(span.Cell(1).last, 17u);
  EXPECT_EQ(span.Cell(4).last, 29u);
  EXPECT_EQ(TileSpanFit({5000, 6000}, grid, 4).last, 64u);
  EXPECT_EQ(TileSpanFit({0, 100}, {0, 2, 8}, 4).Cell(3).Count(), 0u);
}

}  // namespace
