/*
 * Checks that a profiler adds up time and number of runs per numbered stage, from start and stop
 * as well as from ready-made tick counts.
 */
#include "camfirm/common/util/CProfileUtility.h"

#include "tests/camfirm/IspTimeTest.h"

namespace {

using CProfileUtilityTest = IspTimeTest;

TEST_F(CProfileUtilityTest, AddsUpTheTimeOfEachStage) {
  CProfileUtility profile;
  for (int i = 0; i < 2; ++i) {
    profile.startNode(3, "detection stage");
    KS_delay(0, 10);
    profile.stopNode(3);
    KS_delay(0, 50);
  }
  profile.updateNode(3, "other", 30 * 6000);
  profile.updateNode(4, "four", 5);
  // The name is cut to 14 characters, and the later "other" doesn't replace it.
  EXPECT_STREQ(profile.node(3).name, "detection stag");
  // Two runs of 10 ms and the added 30 ms make 50 ms at 6000 ticks each; the pauses after
  // stopNode() don't count.
  EXPECT_NEAR(profile.node(3).ticks, 50 * 6000, 2 * 6000);
  EXPECT_EQ(profile.node(3).count, 3u);
  EXPECT_EQ(profile.current(), 3);
  EXPECT_STREQ(profile.node(4).name, "four");
  profile.clear();
  EXPECT_EQ(profile.node(3).count, 0u);
  EXPECT_EQ(profile.current(), CProfileUtility::kNone);
}

}  // namespace
