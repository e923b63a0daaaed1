#include "camfirm/ffw64_rtxc/ffw/rtxc/ClockPairs.h"

#include <gtest/gtest.h>

namespace {

TEST(ClockPairsTest, TheLatestStaysWhileTheNextIsWritten) {
  CClockPairs pairs;
  EXPECT_EQ(pairs.Latest(), nullptr);
  pairs.Add({1, 10});
  const sClockPair* first = pairs.Latest();
  pairs.Add({2, 20});
  EXPECT_EQ(pairs.Latest()->timeCode, 20u);
  EXPECT_EQ(first->timeCode, 10u);
  pairs.Add({3, 30});
  EXPECT_EQ(pairs.Latest()->remoteMicroseconds, 3u);
  pairs.Clear();
  EXPECT_EQ(pairs.Latest(), nullptr);
}

}  // namespace
