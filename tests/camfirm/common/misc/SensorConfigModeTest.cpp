/*
 * Checks the table that turns the readout flags and the binning of a sensor into one mode number.
 */
#include "camfirm/common/misc/SensorConfigMode.h"

#include <gtest/gtest.h>

TEST(SensorConfigModeTest, TellsHowTheSensorReadsItsPixels) {
  const struct {
    std::uint16_t horizontal, vertical;
    std::uint8_t binning;
    bool hdr, nonQuadra;
    std::uint32_t mode;
  } cases[] = {
      {0, 0, 4, false, false, 0}, {1, 1, 2, false, false, 1},  {1, 0, 2, false, false, 2},  {0, 1, 2, false, false, 3},
      {1, 1, 1, false, false, 4}, {0, 1, 1, false, false, 6},  {1, 0, 4, false, false, 8},  {1, 1, 1, true, true, 10},
      {0, 0, 4, false, true, 11}, {2, 0, 4, false, false, 12}, {1, 1, 3, false, false, 12},
  };
  // Binning matters as well as the flags: 1, 1 gives mode 1 with binning 2, but 4 with binning 1.
  // Unlisted combinations, such as binning 3, give 12.
  for (const auto& c : cases) {
    EXPECT_EQ(GetSensorConfigMode(c.horizontal, c.vertical, c.binning, c.hdr, c.nonQuadra, false), c.mode);
  }
}
