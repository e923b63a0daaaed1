#include "sensfirm/TarvekFirmwareLIB/TarvekPathSelection.h"

#include <gtest/gtest.h>

namespace {

TEST(TarvekPathSelectionTest, TakesWhatTheBudgetAllows) {
  TarvekPathSelection paths;
  paths.setCosts({50, 20, 0, 40, 30, 10, 10, 10});
  EXPECT_EQ(paths.withinBudget(80), 0b0010'0011);
  EXPECT_EQ(paths.withinBudget(5), 0b0000'0100);
  EXPECT_EQ(paths.firstWithinBudget(75), 0b0000'0011);
  EXPECT_EQ(paths.firstWithinBudget(5), 0b0001'0000);
}

TEST(TarvekPathSelectionTest, FollowsTheLevel) {
  TarvekPathSelection paths;
  paths.setCosts({10, 10, 10, 10, 10, 10, 10, 10});
  EXPECT_EQ(paths.adapt(100'000), 18);  // the first scan doesn't count
  EXPECT_EQ(paths.adapt(20'000), 18);   // between the bounds
  EXPECT_TRUE(paths.adaptive().isStable);

  // Too much for any mask: down to the last one that is tried.
  EXPECT_EQ(paths.adapt(1'000'000), 224);
  EXPECT_FALSE(paths.adaptive().isStable);
  EXPECT_TRUE(paths.adaptive().isChanging);

  paths.adapt(1'000);
  EXPECT_FALSE(paths.adaptive().isChanging);
  for (int i = 0; i < 5; ++i) paths.adapt(10);
  EXPECT_EQ(paths.adaptiveMask(), 255);  // all paths for a weak signal

  paths.restart();
  EXPECT_EQ(paths.adaptiveMask(), 18);
}

}  // namespace
