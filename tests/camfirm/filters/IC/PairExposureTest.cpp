/*
 * Checks how exposure and gain are traded against each other when the light of an exposure pair
 * has to change, on fixed inputs and without shared state. A gain of 256 is one.
 */
#include "camfirm/filters/IC/PairExposure.h"

#include <gtest/gtest.h>

namespace ic {
namespace {

TEST(PairExposureTest, LessLightLowersTheGainAndThenTheExposure) {
  EXPECT_EQ(ExposureReduce({25600, 1024}, 0.5f), (ExposureGain{25600, 512}));
  // Half of 510 is 255, below the least gain of 256, so the exposure takes the rest: 25600 * 255 /
  // 256 is 25500.
  EXPECT_EQ(ExposureReduce({25600, 510}, 0.5f), (ExposureGain{25500, 256}));
}

TEST(PairExposureTest, MoreLightGoesIntoTheExposureAsFarAsThePolicyAllows) {
  const RatioPolicy policy = {.ratio = 3, .exposureShare = 2, .longestScaled = 8000, .frameLimit = 12000};
  // The exposure doubles and the gain takes the remaining 1.5. Next, the frame limit allows only
  // 12000, which leaves 2 for the gain; above longestScaled the gain takes all 3.
  EXPECT_EQ(ExposureRaise({4000, 300}, policy), (ExposureGain{8000, 450}));
  EXPECT_EQ(ExposureRaise({8000, 300}, policy), (ExposureGain{12000, 600}));
  EXPECT_EQ(ExposureRaise({9000, 300}, policy), (ExposureGain{9000, 900}));
}

TEST(PairExposureTest, AShortenedExposureIsWholeFlickerPeriods) {
  EXPECT_EQ(ExposureShorten({25000, 400}, 24000, 10000, 0.025), (ExposureGain{20000, 500}));
  // 20000 is allowed although it exceeds 19900, as it lies within the tolerance of 0.025.
  EXPECT_EQ(ExposureShorten({25000, 400}, 19900, 10000, 0.025), (ExposureGain{20000, 500}));
  EXPECT_EQ(ExposureShorten({25000, 400}, 5000, 0, 0.025), (ExposureGain{5000, 2000}));
}

TEST(PairExposureTest, TheSecondExposureAvoidsFlickerWhereThereIsLightEnough) {
  const struct {
    ExposureGain main, second;
  } cases[] = {{{4000, 256}, {1000, 256}},
               {{7500, 256}, {4687, 256}},
               {{20000, 256}, {10000, 256}},
               {{30000, 2048}, {20000, 768}},
               {{80000, 1024}, {30000, 682}}};
  for (const auto& [main, second] : cases) {
    sAEMetaData ae = {};
    ae.exposure = main.exposure;
    ae.analogGain = main.gain;
    // In the fourth row a quarter of 30000 * 8 is 60000, reached with two flicker periods and a
    // gain of 3.
    SetSifrParam(ae, 0.25f, 35000, 10000);
    EXPECT_EQ((ExposureGain{ae.sifrExposure, ae.sifrAnalogGain}), second) << main.exposure;
  }
}

}  // namespace
}  // namespace ic
