/*
 * Turns a camera about one axis by a fraction of a pixel per frame and checks when the detector
 * calls it a pan.
 */
#include "camfirm/drivers/VIS/Panning.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(PanningTest, TenShiftsOneWayAreAPan) {
  _sPanningRingBuffer ring;
  double angle = 0;
  const auto turn = [&](double pixels) {
    constexpr float kFocalPx = 3000;
    const _sQuaternion previous = {std::cos(angle / 2), 0, std::sin(angle / 2), 0};
    angle += pixels / kFocalPx;
    const _sQuaternion current = {std::cos(angle / 2), 0, std::sin(angle / 2), 0};
    const bool pans = GVSDetectPanningSimple(&ring, &previous, &current, kFocalPx, 0.5f);
    ring.index = (ring.index + 1) % _sPanningRingBuffer::kFrames;
    return pans;
  };
  // Frames 1 to 9 are too few; one step back ends the pan, and steps of 0.4 stay below the 0.5
  // passed in.
  for (int frame = 1; frame <= 11; ++frame) EXPECT_EQ(turn(-0.6), frame >= 10);
  EXPECT_FALSE(turn(0.1));
  for (int frame = 0; frame < 12; ++frame) EXPECT_FALSE(turn(0.4));
}

}  // namespace
