/*
 * Stores two overlapping chunks of one tiling at different lens positions, and checks which
 * columns are kept and how older entries are carried over to the new position.
 */
#include "camfirm/filters/PDAF/FocusMap.h"

#include <gtest/gtest.h>

#include <memory>

namespace PDAF {
namespace {

TEST(PDAFFocusMapTest, ChunksLoseTheirInnerEdgesAndOlderEntriesFollowTheLens) {
  const Sensor sensor = {SensorDescr::Get(XKQ_IMX403_1x1HVD), nullptr, 96, 76, 4032, 3024};
  const Tiling tiling = {{98, 77, 960, 320}, {160, 160}, {6, 2}};
  const auto update = std::make_unique<Update>();
  FocusMap map = {};
  const auto store = [&](int firstColumn, int position, float defocus) {
    FrameInfo frame = {};
    frame.focusPos = position;
    update->Begin(UpdateHeader::kFocusMap, tiling, {firstColumn, 0, 4, 2}, frame);
    UpdateSetup(sensor, PixelEngine::kFpcAfe, DEFAULT, false, 0, {}, *update);
    for (auto& tile : update->context.output.tiles) tile.results[0] = {17, 650, defocus, 0.1, 0, 0x60};
    map.Store(sensor, *update);
  };

  // One pixel of phase is 12.25 lens positions, and 256 in the map.
  store(0, 100, 49);
  // Row 1, column 2 of six: 49 / 12.25 = 4 pixels, times 256 is 1024. Column 3 ends the chunk but
  // not the tiling, so it is dropped.
  EXPECT_EQ(map.entries[6 + 2].defocus, 1024);
  EXPECT_FALSE(map.entries[3].valid);
  store(2, 149, -12.25);
  // Column 2 is the second chunk's inner edge, so the old entry stays and follows the lens: 1024 -
  // (149 - 100) / 12.25 * 256 = 0.
  EXPECT_EQ(map.entries[6 + 2].defocus, 0);
  EXPECT_EQ(map.tiled.x, 2);
  const auto [defocus, confidence, count, valid, noTexture, source, gainError] = map.entries[6 + 3];
  EXPECT_EQ(std::tuple(defocus, confidence, count, valid, noTexture, source, gainError),
            std::tuple(-256, 11, 3, 1, 0, 1, 80));
}

}  // namespace
}  // namespace PDAF
