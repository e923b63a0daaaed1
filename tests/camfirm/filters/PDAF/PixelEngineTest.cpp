/*
 * Feeds the phase detection engine with synthetic sensor data and compares its results with the
 * values that went in. The parameterized test writes striped phase records and ready-made
 * correlation records for two windows, runs the engine once per implementation on the same update,
 * and needs both outputs to agree to the byte and to lie near the known disparity. The stage tests
 * after it need no stripes: they check the shift map path, the flare levels and the upsampling
 * with small numbers that can be worked out by hand.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <memory>
#include <vector>

#include "camfirm/filters/PDAF/PixelEngine/Engine.h"
#include "camfirm/filters/PDAF/PixelEngine/Stages.h"
#include "camfirm/filters/PDAF/Rects.h"
#include "camfirm/filters/PDAF/Region.h"

namespace PDAF::PixelEngine {
namespace {

// Lists the phase pixels of an area in the order in which the sensor reads them.
void ForPixels(const SensorDescr& descr, const Rect& area, auto visit) {
  // Rows are the outer loop because the records pushed by the visitors hold no coordinates: their
  // order alone tells the engine where a sample lies.
  for (int y = area.y; y < Bottom(area); ++y)
    for (int x = area.x; x < Right(area); ++x)
      for (const auto& [kind, grid] : descr.focusLayout.Used())
        if (y >= grid.y && (y - grid.y) % grid.stepY == 0 && x >= grid.x && (x - grid.x) % grid.stepX == 0)
          visit(kind, x, y);
}

class PDAFEngineTest : public testing::TestWithParam<SensorID> {
 protected:
  // Measures stripes at this disparity, through two overlapping windows.
  void Measure(double disparity, Implementation implementation) {
    const Grid& grid = sensor.descr->focusGrid;
    FrameInfo frame = {};
    frame.focusPos = 128;
    frame.sensorGain = frame.ispGain = 1;
    // Window 0 ends at grid.x + 640 and window 1 begins at grid.x + 560, so 80 columns occur in
    // both. The tiled area below runs from 160 to 960 and crosses them.
    frame.afe.windows[0] = {grid.x + 80, grid.y + 96, 560, 640};
    frame.afe.windows[1] = {grid.x + 560, grid.y + 96, 480, 640};
    std::vector<FpcRecord> fpc[2];
    std::vector<AfeRecord> afe[2];
    for (int i = 0; i < 2; ++i) {
      // The grown area is stored in the frame and listed in one expression, so the description and
      // the records can't drift apart.
      ForPixels(*sensor.descr, frame.fpc.streams[i] = Grown(frame.afe.windows[i], {32, 48}),
                [&](int kind, int x, int y) {
                  // Positions are rounded down to steps of 8 columns or of one grid row, so that
                  // pixels within a step get the same sample.
                  const double at = IsHorizontal(kind) ? (x - grid.x) / 8 * 8 : (y - grid.y) / grid.stepY * grid.stepY;
                  const auto stripes = [&](double shift) { return 16000 + 4000 * std::sin((at + shift) / 10); };
                  // Odd and even kinds are shifted by half the disparity in opposite directions,
                  // which puts them the whole disparity apart.
                  fpc[i].push_back({std::uint16_t(stripes(kind % 2 ? disparity / 2 : -disparity / 2)),
                                    std::uint16_t((stripes(disparity / 2) + stripes(-disparity / 2)) / 2)});
                });
      ForPixels(*sensor.descr, frame.afe.windows[i], [&](int, int, int) {
        // The first field is the disparity in thousandths: 2.6 gives 8 * 325 = 2600.
        afe[i].push_back({std::int16_t(8 * int(disparity * 125)), 8 * 1000 + 3, 100 << 4 | 15});
      });
    }
    Tiling tiling;
    ASSERT_FALSE(GetTiling(sensor, {0, 0, 4000, 3000}, {grid.x + 160, grid.y + 160, 800, 480}, kTilesMax, tiling));
    update->Begin(0, tiling, {0, 0, tiling.tiles.x, tiling.tiles.y}, frame);
    UpdateSetup(sensor, kFpcAfeDual, DEFAULT, true, kKeepLarger, {}, *update);
    update->context.implementation = implementation;
    // Parts 1 and 3 belong to the second window's buffers. They must end within the records made
    // above, or the engine would read past the vectors.
    ASSERT_LE(PlanePartOf(update->context, 1).end, fpc[1].size() * sizeof(FpcRecord));
    ASSERT_LE(PlanePartOf(update->context, 3).end, afe[1].size() * sizeof(AfeRecord));
    Process_x4(fpc[0].data(), fpc[1].data(), afe[0].data(), afe[1].data(), &update->context);
  }

  Sensor sensor = {SensorDescr::Get(GetParam())};
  std::unique_ptr<Update> update = std::make_unique<Update>();
};

TEST_P(PDAFEngineTest, BothMethodsFindTheDisparityInEveryTile) {
  const Context& context = update->context;
  for (const double disparity : {-3.2, 2.6}) {
    Measure(disparity, SCALAR);
    // A copy is needed, as the next Measure writes into the same context.
    const Output scalar = context.output;
    Measure(disparity, NEON64);
    EXPECT_EQ(std::memcmp(&scalar, &context.output, sizeof scalar), 0);
    const double expected = context.DefocusGain() * (disparity - context.phaseOffset);
    ASSERT_EQ(context.geometry.Tiles(), 15);
    for (const TileResult& tile : std::span(context.output.tiles, 15)) {
      for (const Result& result : tile.results) {
        ASSERT_TRUE(result.IsValid()) << int{result.flags};
        ASSERT_NEAR(result.defocus, expected, std::abs(expected) * 0.15);
      }
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Patterns, PDAFEngineTest,
                         testing::Values(GXD_IMX405_2x1HHC, ZVJ_IMX353_2x1HHC, QFX_IMX343_1x1HVC, XKQ_IMX403_1x1HVD,
                                         JQV_IMX714_2x1HVC));

TEST(PDAFEngineStageTest, AShiftMapGivesItsMeanAndTheWeightMapItsWeight) {
  const Sensor sensor = {SensorDescr::Get(GXD_IMX405_2x1HHC)};
  FrameInfo frame = {};
  frame.shiftMap = {2 * 80, {0, 0, 800, 100}, 80, 10, 1000, 512};
  std::vector<std::uint16_t> map(800, 0x3FFF);
  for (int row = 0; row < 10; ++row) std::fill_n(&map[80 * row], 10, 1000 - 64);
  // Weights are stretched from the range 10 to 138: 74 lies halfway and becomes 128, while 0 and
  // 255 lie outside and are held at 0 and 255.
  MiniMap weights = {{0, 0, 8, 1, 8, {0, 0, 800, 100}, 10, 138}, {74, 0, 255}};
  const auto update = std::make_unique<Update>();
  update->Begin(0, {{0, 0, 800, 100}, {100, 100}, {8, 1}}, {0, 0, 8, 1}, frame);
  UpdateSetup(sensor, kShiftMap, DEFAULT, false, 0, weights, *update);
  Process_x1(map.data(), &update->context);
  const TileResult* tiles = update->context.output.tiles;
  EXPECT_FLOAT_EQ(tiles[1].results[0].defocus, 2.5 * 3.7 * (1 - 0.15));
  EXPECT_EQ(tiles[1].results[0].flags, 0xA0);
  EXPECT_EQ(tiles[2].results[0].flags, 0x88);
  EXPECT_EQ(tiles[0].weight, 128);
  EXPECT_EQ(tiles[1].weight, 0);
  EXPECT_EQ(tiles[2].weight, 255);
}

TEST(PDAFEngineStageTest, FlareStopsAtTheFirstLevelThatFails) {
  // The first set's 0.04 and 0.05 are met exactly. The -1 in the second ends the count at 1,
  // although the sets after it hold nothing but zeros.
  const FlareTuning tuning = {true, {10, 25, 50, 75, 90}, {{0, 0, 0.04, 0.05, 0.05}, {-1}, {}, {}}};
  Output::Flare flare = {};
  for (const float error : {0.05f, -1.0f, 0.01f, 0.04f, 0.02f, 0.03f}) flare.Append(error);
  FlareEvaluate(tuning, flare);
  // The negative error is left out, which leaves five sorted values. Half of five is 2.5, and the
  // fourth value, 0.04, is taken.
  EXPECT_EQ(std::vector(flare.percentiles, flare.percentiles + 5), std::vector({0.02f, 0.02f, 0.04f, 0.05f, 0.05f}));
  EXPECT_EQ(flare.level, 1);
}

TEST(PDAFEngineStageTest, AnInvalidSampleSpoilsItsInterpolatedNeighbours) {
  const std::uint16_t in[] = {10, 0xFFFF, 30, 41};
  // Four samples at a factor of 2 give (4 - 1) * 2 + 1 = 7. Between 30 and 41 the mean 35.5 is
  // rounded up to 36.
  std::vector<std::uint16_t> out(7);
  Upsample(in, 4, 2, out.data());
  EXPECT_EQ(out, std::vector<std::uint16_t>({10, 0xFFFF, 0xFFFF, 0xFFFF, 30, 36, 41}));
}

}  // namespace
}  // namespace PDAF::PixelEngine
