/*
 * Tests the fall-back that integrates rates when the stabiliser's state is degraded, and the
 * filter it is paired with. Feed() passes samples to one mode object, which learns a bias in state
 * 7 and starts integrating in state 8 or 1, updating x and y in place.
 */
#include "camfirm/drivers/LensCtrlDrv/DegradedOISMode.h"

#include <gtest/gtest.h>

#include "tests/camfirm/KernelTest.h"

namespace {

class DegradedOISModeTest : public KernelTest {
 protected:
  // The rates are a bias of (40, -20), and `shake` with alternating sign.
  void Feed(std::uint32_t state, int samples, float motion = 0, float shake = 0) {
    // The last two inputs, 5 and 7, are the positions that integration starts from.
    for (int i = 0; i < samples; ++i) {
      const DegradedOISModeInputs in = {state, 40 + motion + (i % 2 ? shake : -shake), -20, 5, 7};
      mode.update(&in, &x, &y);
    }
  }

  DegradedOISMode mode{"Degraded", nullptr};
  float x = 0;
  float y = 0;
};

TEST_F(DegradedOISModeTest, TheMotionLessTheLearntBiasIsIntegrated) {
  DegradedOISModeConfigParams params;
  params.highPass = false;
  mode.setParams(&params);
  Feed(7, 300);
  EXPECT_EQ(mode.status(), mode.kNormal);
  Feed(8, 1);
  EXPECT_EQ(mode.status(), mode.kStarted);
  EXPECT_EQ(x, 5);
  Feed(8, 50, 100);
  EXPECT_EQ(mode.status(), mode.kBiasCorrected);
  // 50 samples of 100 above the bias add 25, which is 0.005 per unit and sample.
  EXPECT_NEAR(x, 5 + 100 * 0.25, 1e-3);
  EXPECT_NEAR(y, 7, 1e-3);
}

TEST_F(DegradedOISModeTest, TheVarianceBeforeThePeriodDecidesTheCorrection) {
  for (const auto& [shake, status] :
       {std::pair{100.0f, mode.kBiasCorrectedHighPassed}, {300.0f, mode.kDrift}, {500.0f, mode.kNoBias}}) {
    // Alternating signs leave the mean at 40 and make the variance shake squared: 10000, 90000 and
    // 250000.
    Feed(7, 300, 0, shake);
    Feed(1, 3);
    EXPECT_EQ(mode.status(), status);
    // A marker, to show that an inactive update leaves the outputs alone.
    x = 99;
    Feed(5, 1);
    EXPECT_EQ(mode.status(), mode.kInactive);
    EXPECT_EQ(x, 99);
  }
}

TEST_F(DegradedOISModeTest, InvalidParametersStopTheUpdates) {
  DegradedOISModeConfigParams cases[3];
  cases[0].windowLength = 60;
  cases[1].windowLength = 250;
  cases[2].ringLength = 16;
  for (const DegradedOISModeConfigParams& params : cases) {
    mode.setParams(&params);
    Feed(7, 100);
    EXPECT_EQ(mode.status(), mode.kInvalidParams);
    EXPECT_EQ(x, 0);
  }
}

TEST(DegradedOISModeIIRFilterTest, CoefficientsAreNormalised) {
  const DegradedOISModeIIRFilterConfigParams params = {1, {1, -1, 0}, {2, -1, 0}};
  DegradedOISModeIIRFilter filter;
  ASSERT_TRUE(filter.setParams(&params));
  // Divided by 2, the filter is y = 0.5 * in - 0.5 * last in + 0.5 * last y: first 4, then 4 - 4 +
  // 2 = 2.
  EXPECT_EQ(filter.update(8), 4);
  EXPECT_EQ(filter.update(8), 2);
}

}  // namespace
