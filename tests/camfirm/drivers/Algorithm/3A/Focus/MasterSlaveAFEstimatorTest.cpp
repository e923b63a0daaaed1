#include "camfirm/drivers/Algorithm/3A/Focus/MasterSlaveAFEstimator.h"

#include <gtest/gtest.h>

namespace {

using Estimator = MasterSlaveAFEstimator;

class MasterSlaveAFEstimatorTest : public testing::Test {
 protected:
  MasterSlaveAFEstimatorTest() { start({}); }
  void start(const MasterSlaveAFEstimatorConfigParams& params) {
    estimator.setConfigParams(params);
    estimator.reset();
    time = 0;
  }
  Estimator::eStatus measure(float master, float offset) {
    estimator.update({master, 2.72f * master + offset, ++time});
    return out.status;
  }

  Estimator estimator;
  const Estimator::Outputs& out = estimator.outputs();
  float time = 0;
};

TEST_F(MasterSlaveAFEstimatorTest, TheOffsetFollowsAndAJumpIsBelievedTheThirdTime) {
  EXPECT_EQ(measure(4, -4.22f), Estimator::kAccepted);
  EXPECT_NEAR(out.estimate.offset, -4.2199f, 1e-4);
  EXPECT_NEAR(out.estimate.offsetVariance, 4.15e-5, 1e-7);
  measure(4.1f, -4.5f);
  EXPECT_EQ(std::pair(out.errors, out.status), std::pair(0x20u, Estimator::kAccepted));

  for (int i = 0; i < 3; ++i) EXPECT_EQ(measure(4.02f, -4.3f), Estimator::kRejected);  // beyond what has been seen
  EXPECT_EQ(measure(3.99f, -4.160f), Estimator::kRejected);
  EXPECT_EQ(measure(3.98f, -4.162f), Estimator::kRejected);
  EXPECT_EQ(measure(3.97f, -4.164f), Estimator::kReinitialised);
  EXPECT_NEAR(out.estimate.offset, -4.162f, 1e-5);
  EXPECT_NEAR(out.estimate.offsetVariance, 8e-6, 1e-7);
}

TEST_F(MasterSlaveAFEstimatorTest, ANewStartForgetsTheOldLine) {
  time = 500;
  measure(4, -4.15f);
  start({.initialOffset = -4.25f});
  EXPECT_EQ(measure(4, -4.25f), Estimator::kAccepted);
  EXPECT_NEAR(out.estimate.offset, -4.25f, 1e-5);
}

TEST_F(MasterSlaveAFEstimatorTest, WithoutTheLockItTurnsToTheSlopeOnceTheOffsetIsKnown) {
  start({.modeLock = 0});
  for (int i = 0; i < 3; ++i) measure(4, -4.2f);
  ASSERT_EQ(out.mode, Estimator::kSlopeMode);
  measure(4, -4.19f);
  EXPECT_NEAR(out.estimate.slope, 2.7225f, 1e-4);
  EXPECT_EQ(out.mode, Estimator::kOffsetMode);
}

}  // namespace
