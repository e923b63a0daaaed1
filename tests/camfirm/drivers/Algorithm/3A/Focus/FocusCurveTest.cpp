#include "camfirm/drivers/Algorithm/3A/Focus/FocusCurve.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/Focus/StepSize.h"

namespace {

using namespace af;
using Values = std::vector<std::uint64_t>;

TEST(FocusCurveTest, PeaksLieBetweenTheNeighboursOfTheHighestScore) {
  const struct {
    Values scores;
    std::vector<std::uint16_t> positions;
    int triangle, gauss;
  } cases[] = {
      {{10, 20, 10}, {0, 10, 20}, 10, 10},
      {{10, 20, 15}, {0, 10, 20}, 12, 12},
      {{15, 10, 20}, {140, 100, 120}, 124, 124},  // The positions need not be in order.
      {{1353, 8825, 3247}, {60, 90, 115}, 90, 92},
      {{10, 15, 20}, {0, 10, 20}, 20, 20},  // At an end, the Gaussian mirrors its one neighbour.
      {{7, 7, 7}, {10, 20, 30}, 30, 0},
      {{0, 20, 10}, {10, 20, 30}, 22, 0},
      {{1ull << 62, 1ull << 63, 1ull << 62}, {0, 100, 200}, 100, 100},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(PeakPredict(c.scores, c.positions), c.triangle) << &c - cases;
    EXPECT_EQ(PeakPredictGauss(c.scores, c.positions), c.gauss) << &c - cases;
  }
}

TEST(FocusCurveTest, APeakIsRatedByItsFallOnBothSides) {
  EXPECT_EQ(focusCurveQualityCheck(Values{0, 100, 0}), 10000u);
  EXPECT_EQ(focusCurveQualityCheck(Values{70, 50, 100, 80, 90}), 1000u);
  EXPECT_EQ(focusCurveQualityCheck(Values{100, 50, 0}), 0u);
  Values curve = {10, 30, 21};
  focusCurveSmooth(curve);
  EXPECT_EQ(curve, (Values{5, 20, 25}));
}

TEST(FocusCurveTest, PercentilesInterpolateBetweenRanks) {
  EXPECT_EQ(computePercentile(Values{40, 30, 20, 10}, 50), 25);
  EXPECT_EQ(computePercentile(Values{40, 30, 20, 10}, 70), 33);
  EXPECT_EQ(computePercentile(Values{40, 30, 20, 10}, 95), 40);
  EXPECT_EQ(computePercentile(Values{40, 30, 20, 10}, 5), kNoPercentile);
  EXPECT_EQ(computePercentile(Values{100, 80, 60}, 50), 80);
  EXPECT_EQ(computePercentile(Values{40, 30}, 50), 35);
  EXPECT_EQ(computePercentile(Values{40, 30}, 51), 40);
}

TEST(FocusCurveTest, TheGravityAngleIgnoresLengthsAndMissingSamples) {
  const _sVector3d gravity[] = {{0, 0, 2}, {}, {0, 1, 1}, {0, 0.1f, 1}};
  EXPECT_NEAR(GetMaxGravityAngle(gravity), M_PI / 4, 1e-5);
}

TEST(StepSizeTest, TheLimitsComeFromTheLensAndTheFrameRate) {
  static sMetaData meta;
  meta.frameRate = 30 * 256;
  std::ranges::copy(std::array{6, 15, 21}, meta.af.tuningTriple);
  const auto limits = [](bool video, bool blur, bool hint) {
    StepSize s;
    s.InitAdaptiveStepSizeParams(meta, video, blur, hint);
    return std::array{s.minimum, s.middle, s.maximum, s.increment, s.current};
  };
  EXPECT_EQ(limits(true, false, false), (std::array{6, 15, 25, 3, 15}));
  EXPECT_EQ(limits(false, false, false), (std::array{15, 21, 25, 2, 21}));
  EXPECT_EQ(limits(false, true, false), (std::array{15, 21, 42, 2, 21}));
  EXPECT_EQ(limits(false, false, true), (std::array{10, 10, 10, 2, 10}));
}

TEST(StepSizeTest, StepsGrowOnTheFlankAndShrinkWhereTheCurveBends) {
  StepSize s;
  s.current = 40;
  std::vector<int> steps;
  std::uint32_t k = 0;
  for (std::uint64_t score : {100, 120, 200, 400, 480, 500, 300}) {
    s.GetStepSizeFromFocusCurve(k, 20 * k + 10, {score, {0, 0, score, score}});
    steps.push_back(s.current);
    EXPECT_EQ(s.focus.slopeTurned, ++k == 7);
  }
  EXPECT_EQ(steps, (std::vector{60, 60, 60, 60, 55, 50, 55}));
}

TEST(StepSizeTest, TheBlurStepLeansTowardsThePredictedFocus) {
  StepSize s;
  s.minimum = s.maximum = s.blurStep = 30;
  for (std::uint32_t k = 0; k <= 4; ++k) {
    const int position = 20 + 20 * k;
    s.GetStepSizeFromBlurMSharpnessCurve(k, position, {1.0 + k, 1.0 + k, 0.1, 0.1 + (140.5 - position) / 200});
  }
  EXPECT_NEAR(s.crossing, 140.5, 1e-6);
  EXPECT_EQ(s.blurStep, 35);
}

}  // namespace
