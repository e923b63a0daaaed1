/*
 * Checks how a required pixel rate becomes a clock level with a voltage-like margin, and how the
 * sensor's wiring selects a chain of queues, with an empty result where nothing fits.
 */
#include "camfirm/controller/target/Tq11/PipelineClock.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

TEST(PipelineClockTest, KeepsAMarginWhereTheLevelHasRoom) {
  struct Case {
    std::uint64_t required;
    dsc::PipelineClock clock;
  };
  // The margin is a fifth, cut at the level's ceiling: 430,000,000 becomes 516,000,000, but
  // 400,000,000 would need 480,000,000 and stays as it is.
  for (const auto& [required, clock] : {Case{300'000'000, {ISP_CLOCK_LOW, 0, 300'000'000}},
                                        {300'000'001, {ISP_CLOCK_MEDIUM, 8000, 360'000'001}},
                                        {400'000'000, {ISP_CLOCK_MEDIUM, 8000, 400'000'000}},
                                        {430'000'000, {ISP_CLOCK_HIGH, 8000, 516'000'000}},
                                        {533'000'000, {ISP_CLOCK_HIGH, 8000, 533'000'000}}}) {
    EXPECT_EQ(dsc::PipelineClockFor(required), clock) << required;
  }
  EXPECT_FALSE(dsc::PipelineClockFor(533'000'001));
}

TEST(QueueChainTest, FollowsTheLanesInUse) {
  sConnectivity wiring;
  EXPECT_EQ(dsc::QueueChainFor(wiring)->mask, 0x3u);  // a CSI-2 receiver
  wiring.AUX = 0;
  EXPECT_FALSE(dsc::QueueChainFor(wiring));  // eight lanes
  std::ranges::fill(wiring.lpdpLanes, sConnectivity::kNone);
  EXPECT_FALSE(dsc::QueueChainFor(wiring));
  // Three scattered lanes suffice, so the lanes needn't be adjacent.
  wiring.lpdpLanes[1] = wiring.lpdpLanes[4] = wiring.lpdpLanes[7] = 0;
  EXPECT_EQ(dsc::QueueChainFor(wiring)->mask, 0x3ffu);
  EXPECT_EQ(dsc::QueueChainFor(wiring)->queues, 11u);
}

}  // namespace
