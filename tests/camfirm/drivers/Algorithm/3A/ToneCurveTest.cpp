#include <gtest/gtest.h>

#include <algorithm>

#include "camfirm/bases/sMetaData.h"
#include "camfirm/drivers/Algorithm/3A/CAEHdrExposureRatio.h"
#include "camfirm/drivers/Algorithm/3A/CToneCurveDrv.h"
#include "camfirm/drivers/Algorithm/3A/ToneCurveProperties.h"
#include "tests/camfirm/NativeHeap.h"

namespace {

using Ratio = CAEHdrExposureRatio;

sRGBHistStats Flat(int first, int last) {
  sRGBHistStats stats = {};
  for (int bin = first; bin <= last; ++bin) stats.red[bin] = stats.green[bin] = stats.blue[bin] = 1000;
  return stats;
}

TEST(ToneCurveTest, LightLevelsAreLookedUpByTheirLogarithm) {
  const int logarithms[][2] = {{1, 0}, {2, 16}, {3, 25}, {1000, 159}, {1024, 160}, {65535, 255}};
  for (const auto [x, expected] : logarithms) EXPECT_EQ(CToneCurveDrv::EstimateLog2(x), expected) << x;

  const sToneCurveLuxAdapationTable table = {3, {10, 110, 210}, {-20, 80, 40}};
  const struct {
    sToneCurveLuxAdapationTableBias bias;
    int lux, expected;
  } cases[] = {{{}, 0, -20},       {{}, 35, 5},       {{}, 900, 40},      {{1, -100}, 135, 5},
               {{2, 512}, 80, 60}, {{3, 7}, 110, 87}, {{4, 128}, 110, 40}};
  for (const auto& each : cases) EXPECT_EQ(CToneCurveDrv::LuxAdaptation(&table, &each.bias, each.lux), each.expected);
}

TEST(ToneCurveTest, FollowsTheSceneInBoundedStepsAndThenRests) {
  CToneCurveDrv driver("Dev", nullptr);
  sCIspMetaDataSharedToneCurve state = {};
  sToneCurveMetaData curve;
  const auto frame = [&](const sRGBHistStats& stats, std::uint16_t gain = 256) {
    driver.BuildHistogram(&stats, HIST_SOURCE_COLOUR_PROCESSING, false);
    const int result = driver.Process(1024, gain);
    driver.GetHostMetaData(&state);
    driver.GetMetaData(&curve);
    EXPECT_TRUE(std::ranges::is_sorted(curve.curve));
    return result;
  };
  ASSERT_EQ(frame(Flat(0, 255)), 1);
  EXPECT_EQ(std::tuple(state.blackLevel, state.black, state.scale, state.slope0), std::tuple(12, 0, 257, 202));
  EXPECT_EQ(frame(Flat(0, 255), 512), 0);
  EXPECT_EQ(state.blackLevel, 8);

  // A hazy scene is stretched.
  const sToneCurveMetaData before = curve;
  int frames = 0;
  for (auto last = state; frame(Flat(30, 120)) || frames < 20; last = state) {
    ASSERT_LT(++frames, 100);
    EXPECT_LE(state.black - last.black, 2);
    EXPECT_LE(state.scale, last.scale * 1.03);
  }
  EXPECT_EQ(state.black, 24);
  EXPECT_LT(curve.curve[8], before.curve[8]);
  EXPECT_GT(curve.curve[140], before.curve[140] + 3000);
  EXPECT_EQ(curve.curve[256], 65535);
}

class HdrRatioTest : public testing::Test {
 protected:
  HdrRatioTest() {
    for (int i = 0; i < 257; ++i) curve.curve[i] = std::min(i * 256, 65535);
    meta.fsclOutSize = {320, 200};
    meta.ae.hdrExposureRatio = 512;
    meta.ae.exposureBias = 256;
    meta.ae.luxMean = 2000;
  }
  // The sensor follows the advice if `applied`.
  int frames(int count, const sRGBHistStats& stats, bool applied = true) {
    while (count--) {
      ratio.BuildEndHist(&stats, &curve);
      ratio.Process(&meta, &out);
      if (applied) meta.ae.hdrExposureRatio = out.value;
    }
    return out.value;
  }

  Ratio ratio{"Ratio", nullptr};
  sToneCurveMetaData curve;
  sMetaData meta = {};
  sAEHDRExposureOutputMeta out = {};
  const sRGBHistStats clipped = Flat(192, 255), dull = Flat(0, 63);
};

TEST_F(HdrRatioTest, RisesWhileHighlightsClipAndFallsWhenItMay) {
  EXPECT_EQ(frames(1, clipped), 522);
  EXPECT_EQ(frames(10, clipped, false), 543);
  EXPECT_TRUE(out.changed);
  EXPECT_EQ(frames(100, clipped), 2048);
  EXPECT_EQ(frames(10, dull), 2048);
  meta.ae.isStable = true;
  EXPECT_EQ(frames(1, dull), 2027);
  meta.ae.luxMean = 750;
  EXPECT_NEAR(frames(100, clipped), 4.5 * 256, 12);
}

TEST_F(HdrRatioTest, HoldManualValuesAndAnEmptyImage) {
  meta.fsclOutSize = {};
  EXPECT_EQ(frames(3, clipped), 512);
  meta.fsclOutSize = {320, 200};
  EXPECT_EQ(frames(1, clipped), 522);
  ratio.PropertyWrite(TONE_CURVE_PROPERTY_HOLD, 0);
  ratio.PropertyWrite(TONE_CURVE_PROPERTY_MANUAL_VALUE, 2048);
  EXPECT_EQ(frames(1, clipped), 1920);
  EXPECT_FALSE(out.held);
  EXPECT_EQ(frames(3, clipped), 1920);
  EXPECT_TRUE(out.held);
}

TEST_F(HdrRatioTest, TheBiasClimbsItsLadderToTwoStops) {
  ratio.PropertyWrite(TONE_CURVE_PROPERTY_SEARCH_MODE, 0);
  EXPECT_EQ(frames(2, clipped), 304);
  EXPECT_EQ(out.kind, sAEHDRExposureOutputMeta::kBias);
  EXPECT_EQ(frames(30, clipped), 1024);
  EXPECT_EQ(frames(30, dull), 256);
}

}  // namespace
