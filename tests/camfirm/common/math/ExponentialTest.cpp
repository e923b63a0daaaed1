/*
 * Compares the four-lane exponential with std::exp over almost the whole float range, then checks
 * that it ends in infinity and zero.
 */
#include "camfirm/common/math/Exponential.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

using blaslite::Float4;

TEST(ExponentialTest, AgreesWithTheLibraryUpToTheEndsOfTheRange) {
  for (float x = -103; x < 89; x += 0.37f) {
    const Float4 result = Exponential(Float4{x, -x, 0, x / 1000});
    // Near -103 the results are subnormal. The second lane, with -x, passes 88.7, where both sides
    // give infinity.
    EXPECT_FLOAT_EQ(result[0], std::exp(x));
    EXPECT_FLOAT_EQ(result[1], std::exp(-x));
    EXPECT_EQ(result[2], 1);
    EXPECT_FLOAT_EQ(result[3], std::exp(x / 1000));
  }
  const Float4 result = Exponential(Float4{1e6f, -1e6f, INFINITY, -INFINITY});
  EXPECT_EQ(result[0], INFINITY);
  EXPECT_EQ(result[1], 0);
  EXPECT_EQ(result[2], INFINITY);
  EXPECT_EQ(result[3], 0);
}

}  // namespace
