/*
 * Runs HighlightRecoveryCompute on records with different second exposures, factors and limits,
 * and compares the ratio, gain and blend that it leaves in the record.
 */
#include "camfirm/filters/IC/HighlightRecovery.h"

#include <gtest/gtest.h>

#include "camfirm/bases/sMetaData.h"

namespace {

TEST(HighlightRecoveryTest, TheGainFollowsTheRatioOfTheExposuresUpToItsLimit) {
  // The gain is 1 + (ratio - 1) * factor, with 0x1000 as one, held between one and the limit. In
  // the first row 12000 * 0x300 over 3000 * 0x200 is 6, and 1 + 5 * 0.25 is 2.25, or 0x2400. A
  // second exposure of 0 gives the ratio 63.
  const struct {
    std::uint32_t secondExposure;
    float factor;
    std::uint16_t limit;
    float ratio;
    std::uint16_t gain;
    float blend;
  } cases[] = {
      {3000, 0.25f, 0x3000, 6, 0x2400, 0.749625f}, {0, 0.125f, 0xc000, 63, 0x8c00, 0.717886f},
      {0, 0.5f, 0x2000, 63, 0x2000, 0.6f},         {36000, 1, 0x2000, 0.5f, 0x1000, 0.999f},
      {3000, 1, 0x1000, 6, 0x1000, 0.999f},
  };
  for (const auto& c : cases) {
    sMetaData record = {};
    record.ae.exposure = 12000;
    record.ae.analogGain = 0x300;
    record.ae.sifrExposure = c.secondExposure;
    record.ae.sifrAnalogGain = 0x200;
    record.ae.sifrBlend = c.factor;
    record.awb.calibratedGains[3] = 0x1800;
    record.highlight.gainLimit = c.limit;
    HighlightRecoveryCompute(record, false);
    EXPECT_FLOAT_EQ(record.highlight.exposureRatio, c.ratio);
    EXPECT_EQ(record.hrGain, c.gain);
    EXPECT_NEAR(record.highlight.blend, c.blend, 1e-5);
    EXPECT_FLOAT_EQ(record.highlight.gains[2], 6144.0f / c.gain);
  }
}

}  // namespace
