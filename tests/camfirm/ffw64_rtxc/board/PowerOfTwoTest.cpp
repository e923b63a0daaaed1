/*
 * Checks that MGB2 rounds up to a power of two: 5 gives 8 and 8 stays, but zero and negative
 * numbers give 2.
 */
#include "camfirm/ffw64_rtxc/board/PowerOfTwo.h"

#include <gtest/gtest.h>

TEST(PowerOfTwoTest, RoundsUp) {
  const struct {
    int n;
    std::uint32_t power;
  } cases[] = {{-5, 2}, {0, 2}, {1, 1}, {2, 2}, {5, 8}, {8, 8}, {9, 16}, {0x40000001, 0x80000000}};
  for (const auto& c : cases) EXPECT_EQ(MGB2(c.n), c.power) << c.n;
}
