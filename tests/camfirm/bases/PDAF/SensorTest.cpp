/*
 * Checks that rectangles in thousandths of the read-out become clipped sensor pixels.
 */
#include "camfirm/bases/PDAF/Sensor.h"

#include <gtest/gtest.h>

TEST(PDAFSensorTest, NormalizedRectanglesAreClippedToTheReadOut) {
  const PDAF::Sensor sensor{.x = 96, .y = 76, .width = 4032, .height = 3024};
  // 333 of 1000 is 1342.656 of 4032 columns, so x is 96 + 1343 = 1439; from row 2722 on, only 302
  // of the 3024 rows remain.
  const std::pair<PDAF::Rect, PDAF::Rect> cases[] = {{{0, 0, 1000, 1000}, {96, 76, 4032, 3024}},
                                                     {{333, 900, 100, 500}, {1439, 2798, 403, 302}},
                                                     {{-100, 0, 200, 10}, {96, 76, 404, 30}},
                                                     {{1100, 0, 100, 100}, {4531, 76, 0, 0}}};
  for (const auto& [in, expected] : cases)
    EXPECT_EQ(sensor.normalizedConfigToAbsoluteSensor(in, 1000), expected) << in.x;
}
