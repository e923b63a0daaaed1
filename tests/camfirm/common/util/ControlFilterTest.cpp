/*
 * Runs four kinds of recursive filter sample by sample and compares their outputs with values
 * worked out by hand. A table entry joins a filter's coefficients with its calculate and reset
 * functions, and one template drives them all.
 */
#include "camfirm/common/util/ControlFilter.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

template <typename Filter>
struct Case {
  const char* name;
  Filter filter;
  float (*calculate)(float, Filter*);
  void (*reset)(Filter*);
  std::vector<float> expected;  // for the inputs 1, 0, 0, 0, 0
};

// Powers of two and small sums, so that the outputs are exact.
template <typename Filter>
void respondTwice(Case<Filter> c) {
  // The second round starts from the state that reset left behind, so a remnant of the first would
  // change its outputs.
  for (int round = 0; round < 2; ++round) {
    float x = 1;
    for (const float y : c.expected) {
      EXPECT_EQ(c.calculate(x, &c.filter), y) << c.name << round;
      x = 0;
    }
    c.reset(&c.filter);
  }
}

TEST(ControlFilterTest, AnswersAnImpulseTheSameWayAfterAReset) {
  // Feedback coefficients are added, not subtracted: the second output is 2 * 1 + 0.5 * 1 = 2.5,
  // the third 4 * 1 + 0.5 * 2.5 - 1 * 1 = 4.25.
  respondTwice<sBiquadFilter>(
      {"biquad", {{1, 2, 4, 0.5f, -1}}, CalculateBiquadFilter, ResetBiquadFilter, {1, 2.5f, 4.25f, -0.375f, -4.4375f}});
  respondTwice<sBicubeFilter>({"bicube",
                               {{1, 2, 4, 8, 0.5f, 0, -1}},
                               CalculateBicubeFilter,
                               ResetBicubeFilter,
                               {1, 2.5f, 5.25f, 9.625f, 2.3125f}});
  respondTwice<sLeadFilter>({"lead", {{4, 0.5f}}, CalculateLeadFilter, ResetLeadFilter, {4, -2, -1, -0.5f, -0.25f}});
  respondTwice<sLpf1Tustin>({"low pass", {{4, 0.5f}}, CalculateLpf1Tustin, ResetDOBLPFFilter, {4, 6, 3, 1.5f, 0.75f}});
}

TEST(ControlFilterTest, AddsFromLeftToRightInSinglePrecision) {
  // The sum is 1 + 1e8 - 1e8 + 1 + 0. Exact arithmetic, or another order, could give 2.
  sBiquadFilter filter{{1, 1, 1, 1, 1}, 1e8f, -1e8f, 1, 0};
  EXPECT_EQ(CalculateBiquadFilter(1, &filter), 1);  // the input is lost beside 1e8, the last output is not
}

}  // namespace
