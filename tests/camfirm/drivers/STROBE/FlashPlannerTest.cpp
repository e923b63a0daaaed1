/*
 * Checks how a planner turns a scene's colour temperature and brightness into pairs of LED current
 * codes, and when a stored LED calibration is accepted. Each planner test builds its own planner
 * from the same current model and tables, so a table replaced in one does not reach another. A
 * pair packs two codes, the cool one in the high byte and the warm one in the low byte.
 */
#include "camfirm/drivers/STROBE/FlashPlanner.h"

#include <gtest/gtest.h>

#include <vector>

namespace strobe {
namespace {

constexpr CurrentModel kModel = {.flash = {11.725, 10.9, 0x7F}, .torch = {1.4, 0.977, 0x7F}};
using Pairs = FlashPlanner::Pairs;

TEST(FlashPlanner, MatchesTheSceneWithinTheAllowedRange) {
  const FlashPlanner planner(kModel, kLM3566Tables);
  EXPECT_EQ(planner.MapCCT(4000, 10000), (Pairs{0x1F04, 0x460A}));
  EXPECT_EQ(planner.MapCCT(4024, 5), (Pairs{0x1F04, 0x460A}));
  // The lower limit lies inside the table: 0 gives 0x3818, not the 0x1040 of the first entry.
  EXPECT_EQ(planner.MapCCT(0, 10000), (Pairs{0x1909, 0x3818}));
  EXPECT_EQ(planner.MapCCT(9000, 10000), (Pairs{0x2200, 0x5000}));
  EXPECT_EQ(planner.TablePairs(0), (Pairs{0x0C16, 0x1040}));
}

TEST(FlashPlanner, ADarkSceneGetsACoolerFlashOfTheSameCurrent) {
  const FlashPlanner planner(kModel, kLM3566Tables);
  // Both results spend the same total of 80 steps: 0x49 + 0x07 = 0x40 + 0x10.
  EXPECT_EQ(planner.MapCCT(3500, 0).flash, 0x4907u);  // a warm share of 0.1
  EXPECT_EQ(planner.MapCCT(3500, 1).flash, 0x4010u);  // half way
}

TEST(FlashPlanner, ScalesLuminanceRatherThanCurrent) {
  const FlashPlanner planner(kModel, kLM3566Tables);
  EXPECT_EQ(planner.RegisterToNormalizedLuminance(eLight::Flash, 0x2828), (Colors<std::uint16_t>{658, 378}));
  EXPECT_EQ(planner.RegisterToNormalizedLuminance(eLight::Flash, 0x5D00).cool, 1160);  // beyond full scale
  EXPECT_EQ(planner.FlashScale(0x460A, 256), 0x460Au);
  // Half the luminance takes far less than half the code, 28 instead of 80, since luminance is not
  // proportional to current.
  EXPECT_EQ(planner.FlashScale(0x5000, 128), 0x1C00u);
  EXPECT_EQ(planner.FlashScale(0x460A, 0xFFFF), 0x7F7Fu);  // A code never spills into its neighbour.
}

TEST(FlashPlanner, KeepsItsTableWhenTheNewOneIsUnusable) {
  FlashPlanner planner(kModel, kLM3566Tables);
  std::vector<ColorEntry> table;
  for (std::uint16_t i = 0; i < 71; ++i)
    table.push_back({static_cast<std::uint16_t>(3000 + 100 * i), {{}, 0x2020}, {{}, 0x1010}});
  EXPECT_FALSE(planner.ColorTableSet(0, 9000, 71, table.data()));
  EXPECT_FALSE(planner.ColorTableSet(0, 9000, 1, table.data()));
  // Entries 4 and 5 now share 3400, so six entries are refused while the first five still rise
  // strictly.
  table[5].cct = table[4].cct;
  EXPECT_FALSE(planner.ColorTableSet(0, 9000, 6, table.data()));
  EXPECT_EQ(planner.MaxPairs(), (Pairs{0x2200, 0x5000}));

  EXPECT_TRUE(planner.ColorTableSet(0, 9000, 5, table.data()));
  EXPECT_EQ(planner.MapCCT(3200, 9), (Pairs{0x1010, 0x2020}));
}

TEST(LedCalibration, IsValidWithinThePlatformsRangesAndWithItsChecksum) {
  // A 0x82 record needs the sum of its four middle words, 12288 + 4096 + 8192 + 6144 = 30720; a
  // 0x81 record passes with 0. The ratio 20480 / 16384 = 1.25 is too high for platform 194 but not
  // for 80.
  const struct {
    std::uint16_t header, a, checksum;
    std::uint32_t platform;
    bool valid;
  } cases[] = {{0x81, 12288, 0, 194, true},  {0x82, 12288, 0, 194, false}, {0x82, 12288, 30720, 194, true},
               {0x01, 12288, 0, 194, false}, {0x81, 20480, 0, 194, false}, {0x81, 20480, 0, 80, true}};
  for (const auto& c : cases) {
    const std::uint16_t stored[] = {c.header, c.a, 4096, 8192, 6144, c.checksum};
    sPerModuleLEDCalibData calibration;
    LedCalibrationParse(reinterpret_cast<const std::uint8_t*>(stored), c.platform, &calibration);
    EXPECT_EQ(calibration.valid, c.valid) << &c - cases;
    EXPECT_EQ(calibration.led[0].bg, c.valid ? 0.375f : 0);
    EXPECT_EQ(calibration.led[1].rg, c.valid ? c.a / 16384.f : 0);
  }
}

}  // namespace
}  // namespace strobe
