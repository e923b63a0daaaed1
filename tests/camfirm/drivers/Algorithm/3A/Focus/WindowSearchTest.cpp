#include "camfirm/drivers/Algorithm/3A/Focus/WindowSearch.h"

#include <cmath>
#include <vector>

#include "tests/camfirm/KernelTest.h"

namespace {

using namespace af;

class WindowSearchTest : public KernelTest {
 protected:
  struct Window {
    double peak;
    double depth;  // the share of its height by which the curve falls
    std::uint8_t weight = 1;
    std::uint32_t filter = 2;  // the others are flat
  };

  // Fills the windows, and the tiles of the face, with Gaussian curves.
  Scan scan(const std::vector<Window>& windows, int last = 200) {
    EXPECT_TRUE(history.Allocate());
    positions.clear();
    frame.usedCount = frame.tileCount[kFaceObject] = frame.blurTileCount[kFaceObject] = windows.size();
    frame.blurValid[kFaceObject] = true;
    for (int position = 0; position <= last; position += 20) {
      for (std::uint32_t i = 0; i < windows.size(); ++i) {
        const Window& w = windows[i];
        const double score = 1 - w.depth + w.depth * std::exp(-std::pow((position - w.peak) / 25, 2));
        weights[i] = w.weight;
        std::ranges::fill(frame.windows.filter[i], 1e6);
        frame.usedScores[i] = frame.windows.filter[i][w.filter] = 1e6 * score;
        std::ranges::copy(frame.windows.filter[i], frame.tiles[kFaceObject].filter[i]);
        std::ranges::copy(std::array{score, score, 0.1, 1 - score}, frame.blur[kFaceObject].tile[i]);
      }
      history.StoreWindows(positions.size(), true);
      history.StoreTiles(positions.size());
      history.StoreBlur(positions.size());
      positions.push_back(position);
    }
    return {history, frame, positions, weights};
  }

  FrameScores frame = {};
  ScoreHistory history{frame};
  WindowSearch search;
  std::vector<std::uint16_t> positions;
  std::uint8_t weights[kWindows] = {};
};

TEST_F(WindowSearchTest, TheMatrixSearchTakesAWeightedPercentileOfTheWindowsWithContrast) {
  const Scan s = scan({{80, 0.9, 2}, {160, 0.19, 50}, {40, 0.9, 1}, {60, 0.9, 1}});
  search.params.percentile = 50;
  EXPECT_EQ(search.matrixFocusLensPosition(s), 60);
  EXPECT_EQ(search.selectedWindow, 3);
  EXPECT_EQ(std::vector(search.debug.windows, search.debug.windows + 3), (std::vector<std::uint8_t>{2, 3, 0}));
  search.params.percentile = 51;
  EXPECT_EQ(search.matrixFocusLensPosition(s), 80);
  EXPECT_FALSE(search.fellBack);

  search.params.minimumContrast = 95;
  EXPECT_EQ(search.matrixFocusLensPosition(s), 42);
  search.defaultOverride = 17;
  EXPECT_EQ(search.matrixFocusLensPosition(s), 17);
  EXPECT_TRUE(search.fellBack);
}

TEST_F(WindowSearchTest, AScanMayStopWhenThreeQuartersOfTheWeightHavePassedTheirPeak) {
  const std::vector<Window> windows = {{40, 0.9, 2}, {80, 0.9, 1}, {180, 0.9, 1}};
  for (const auto& [last, stops] : {std::pair{100, false}, {120, true}}) {
    const Scan s = scan(windows, last);
    EXPECT_EQ(search.matrixFocusEarlyOut(s), stops);
    EXPECT_EQ(search.tensorFocusEarlyOut(s), stops);
    EXPECT_EQ(search.tensorBlurMSharpnessEarlyOut(kFaceObject, s), stops);
  }
  Scan third = scan({{40, 0.9, 1, 3}});
  EXPECT_FALSE(search.tensorFocusEarlyOut(third));
  third.edgeReject = true;
  EXPECT_TRUE(search.tensorFocusEarlyOut(third));
}

TEST_F(WindowSearchTest, TheTensorSearchTrustsTheClearestPeaks) {
  const Scan s = scan({{60, 0.8}, {160, 0.1}, {100, 0.95, 1, 7}, {80, 0.7, 1, 3}});
  search.params.qualityPercentile = 0;
  search.params.selectionMode = kSelectMedian;
  EXPECT_EQ(search.tensorFocusLensPosition(s), 80);
  EXPECT_EQ(search.selectedWindow, 2);
  EXPECT_EQ(search.debug.bestFilters[2], 7u);
  EXPECT_FALSE(search.fellBack);

  search.params.selectionMode = kSelectBestWindow;
  EXPECT_EQ(search.tensorFocusLensPosition(s), 100);
  EXPECT_EQ(search.tensorFocusLensPositionAFTiles(kFaceObject, s), 60);  // Tiles have only six filters.
  search.params.mainFiltersOnly = true;
  EXPECT_EQ(search.tensorFocusLensPosition(s), 60);

  search.params.mainFiltersOnly = false;
  search.params.qualityThreshold = 20000;
  EXPECT_EQ(search.tensorFocusLensPosition(s), 130);  // All windows count, at the 75th percentile.
  EXPECT_TRUE(search.fellBack);
}

TEST_F(WindowSearchTest, UnderAFlashTheBlurMeasuresOfAFaceMustAgree) {
  Scan s = scan({{60, 0.8}, {60, 0.8}, {180, 0.8}});
  search.params.percentile = 50;
  EXPECT_EQ(search.tensorFocusLensPositionBlurM(kFaceObject, s), 60);
  s.flash = true;
  EXPECT_EQ(search.tensorFocusLensPositionBlurM(kFaceObject, s), 0);
  scan({{60, 0.8}, {80, 0.8}, {100, 0.8}});
  EXPECT_EQ(search.tensorFocusLensPositionBlurM(kFaceObject, s), 80);
}

}  // namespace
