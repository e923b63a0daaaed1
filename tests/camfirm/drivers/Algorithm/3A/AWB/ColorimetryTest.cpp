// The calculations of white balance that have no state of their own.

#include <gmock/gmock.h>

#include "tests/camfirm/drivers/Algorithm/3A/AWB/WhiteBalanceTest.h"

namespace {

using namespace awb;
using testing::ElementsAre;

// All callers share one object, and each call resets it, so a test never sees values left by
// another. The reference is const; a test that needs other values copies it first, as the tint
// test does.
const Tuning& defaults() {
  static Tuning tuning;
  tuning.Reset();
  return tuning;
}

TEST(WhiteBalanceChroma, GainsLeadBackToTheirWhitePoint) {
  for (const Point white : {Point{11, 18.5f}, Point{16.25f, 20}, Point{22, 15}}) {
    // GainsAt and Locate must be inverses of each other. With the exact logarithm the point comes
    // back within 0.01, while the table version is only held to 0.9 of a plane unit.
    const RelativeGains gains = awbtest::plane().GainsAt(white);
    for (const auto& [logarithm, tolerance] : {std::pair{ChromaPlane::kExact, 0.01}, {ChromaPlane::kFromTable, 0.9}}) {
      const Point found = awbtest::plane().Locate({gains.red, 1, gains.blue}, AWB_STAT_GAINS, logarithm);
      EXPECT_NEAR(found.x, white.x, tolerance);
      EXPECT_NEAR(found.y, white.y, tolerance);
    }
  }
}

TEST(WhiteBalanceColorimetry, TemperatureIsLinearInMiredBetweenTheIlluminants) {
  const CctTable table = defaults().Illuminants();
  // A high ratio means a warm light. Ratios as far out as 30 and 1 give the end temperatures, 2500
  // and 6500.
  EXPECT_EQ(GetCCTFromColorRatio(30, table), 2500u);
  EXPECT_EQ(GetCCTFromColorRatio(1, table), 6500u);
  // The interpolation runs in reciprocal temperature: 1e6/4327 = 231.1 and 1e6/4997 = 200.1
  // average 215.6, which is 4638 K. A mean taken in kelvin would give 4662 and fail here.
  EXPECT_EQ(GetCCTFromColorRatio(3566 / 256.0f, table), 4638u);  // Half-way from 4327 to 4997.
  EXPECT_NEAR(GetColorRatioXFromCCT(4638, table) * 256, 3566, 0.5);
  EXPECT_NEAR(GetColorRatioYFromCCT(4638, table) * 256, 4805.5, 0.1);
}

TEST(WhiteBalanceColorimetry, MatrixKeepsGreyInEveryColourSpace) {
  // The sum of the row is 822 and unity is 4096, so 836 becomes 4096 * 836 / 822 = 4166, and the
  // other two become -757 and 688. Rounded one by one they add up to 4097, which is why the sums
  // below get a tolerance of 2.
  const Ccm ccm = CcmFromBases({16, 16}, 1, defaults().ccmBases);
  // At this point every term is 1, so the first row is (836, -152, 138) over its sum.
  EXPECT_THAT(std::vector(ccm.begin(), ccm.begin() + 3), ElementsAre(4166, -757, 688));
  for (const eAWBColorspace space : {AWB_COLORSPACE_SRGB, AWB_COLORSPACE_P3, AWB_COLORSPACE_REC2020}) {
    const Ccm converted = RGBColorSpaceConversion(space, ccm);
    // Equal red, green and blue stay equal only if each row sums to unity, so a conversion must
    // keep the sums as well as the colours.
    for (int row = 0; row < 9; row += 3) EXPECT_NEAR(converted[row] + converted[row + 1] + converted[row + 2], 4096, 2);
    EXPECT_EQ(converted == ccm, space == AWB_COLORSPACE_SRGB);
  }
  // A value beyond the three known spaces leaves the matrix as it was.
  EXPECT_EQ(RGBColorSpaceConversion(eAWBColorspace{3}, ccm), ccm);
}

TEST(WhiteBalanceColorimetry, RawGreyBecomesTheIlluminantsWhite) {
  const RelativeGains gains = {1.4f, 3};
  Matrix toXyz;
  std::ranges::copy(RawToXyz(2500, gains, CcmFromBases({22, 18}, 1.5f, defaults().ccmBases)), toXyz.begin());
  // Under this light a grey surface has the raw colour 1/red, 1, 1/blue, because the gains are
  // what would make it neutral. Taken through the matrix it must land on the chromaticity of a
  // 2500 K radiator, about (0.477, 0.414).
  const Point white = ChromaticityOf(Product(toXyz, Rgb{1 / gains.red, 1, 1 / gains.blue}));
  EXPECT_NEAR(white.x, 0.477, 0.001);
  EXPECT_NEAR(white.y, 0.4137, 0.001);
  // 6504 K is the white of sRGB, so no channel may fall far, whereas at 3000 K blue drops to about
  // half.
  EXPECT_THAT(DaylightColour(6504), testing::Each(testing::Gt(65000)));
  EXPECT_LT(DaylightColour(3000)[kBlue], 35000);
}

TEST(WhiteBalanceColorimetry, CalibrationIsUsedOnlyInPlausiblePairs) {
  // A factor is the reciprocal with 16384 as unity: 13107 is 0.8 and gives 20480, 19661 is 1.2 and
  // gives 13653. Both limits are inclusive. In the second pair 13106 is one below the lower limit,
  // so its partner 17000 is dropped too and both become unity.
  const AWBCalibration factors = CalibrationFactors({13107, 19661, 13106, 17000}, 13107, 19661);
  EXPECT_THAT(factors, ElementsAre(20480, 13653, 16384, 16384));
  EXPECT_EQ(GetNewCSensorCalGains(2500, factors).red, 20480);
  // At 3900 K the two pairs count equally: (20480 + 16384) / 2 = 18432. At 2500 K the first pair
  // stands alone, at 6000 K the second.
  EXPECT_EQ(GetNewCSensorCalGains(3900, factors).red, 18432);
  EXPECT_EQ(GetNewCSensorCalGains(6000, factors).blue, 16384);
}

TEST(WhiteBalanceProjection, PointsOutsideGoToTheirEdge) {
  // In plane units, 256 to one, the corners are (10, 20), (20, 20), (22, 12), (14, 8) and (8, 12),
  // starting at the top left and going round by the right.
  constexpr Polygon kPolygon = {{{2560, 5120}, {5120, 5120}, {5632, 3072}, {3584, 2048}, {2048, 3072}}};
  constexpr struct {
    Point from, to;
  } kCases[] = {{{15.3f, 15}, {15.3f, 15}}, {{15, 25}, {15, 20}}, {{30, 25}, {20, 20}},
                {{30, 16}, {21, 16}},       {{18, 2}, {18, 10}},  {{30, 2}, {22, 12}},
                {{11, 2}, {11, 10}},        {{2, 2}, {8, 12}},    {{2, 16}, {9, 16}}};
  // A point moves straight down or up to the top or bottom edges, and sideways to the left or
  // right one: at y = 16 the right edge lies half-way between x = 20 and 22, hence 21. Points
  // beyond both ranges go to a corner. The comparison is exact because these results have exact
  // floating-point values.
  for (const auto& [from, to] : kCases) {
    const Point found = Project(kPolygon, from).point;
    EXPECT_TRUE(found.x == to.x && found.y == to.y) << from.x << " " << from.y << ": " << found.x << " " << found.y;
  }
  // The boundary is taken at the height of the projected point, not of the given one: (11, 2)
  // moves to y = 10, where the left side is at x = 11.
  EXPECT_EQ(Project(kPolygon, {11, 2}).leftBoundary, 11);
  EXPECT_EQ(PolygonAt(defaults().polygons, defaults().nodes, 13200)[kTopLeft].x, (2758 + 3080) / 2);
}

TEST(WhiteBalanceCorrections, OnlyTwoSeparateLightsCountAsMixed) {
  WeightMap map;
  map.fill(1);
  Histogram histogram = {};
  // Bins are indexed by row * kSide + column, so this is row 18, column 11. The weights are all 1
  // and leave the counts as they are.
  histogram[18 * kSide + 11] = 1000;
  EXPECT_EQ(calcMixLightingScore(histogram, map, defaults().mixLightingX), 0);
  histogram[18 * kSide + 21] = 3000;
  EXPECT_FLOAT_EQ(calcMixLightingScore(histogram, map, defaults().mixLightingX), 0.5f);
  // The bin centres 11.5 and 21.5, weighted 1000 to 3000, average 19. A score of 0.5 moves 13
  // half-way there, to 16. The point at 20 is already past the average and stays.
  EXPECT_FLOAT_EQ(blendGrayWorldforMixLighting(histogram, map, {13, 18.5f}, 0.5f).x, 16);
  EXPECT_FLOAT_EQ(blendGrayWorldforMixLighting(histogram, map, {20, 18.5f}, 0.5f).x, 20);
  // Mass in the columns between the two lights joins them into one spread, and the score falls
  // back to 0.
  for (const int column : {13, 14, 15}) histogram[18 * kSide + column] = 1500;
  EXPECT_EQ(calcMixLightingScore(histogram, map, defaults().mixLightingX), 0);
  EXPECT_EQ(calcMixLightingScore(histogram, map, {65535, 65535, 65535}), 0);
}

TEST(WhiteBalanceCorrections, TintShrinksWithColdColoursAndFollowsTheLightLevel) {
  // The defaults are shared and const, so the edits below go to a private copy.
  const auto tuning = std::make_unique<Tuning>(defaults());
  tuning->tint[1] = {1024, 32, {}};
  // The second map gives bin 5 no weight, so its 100 samples do not count wherever that map
  // applies.
  tuning->weightMaps[1][5] = 0;
  Histogram histogram = {};
  histogram[20] = 400;
  histogram[5] = 100;
  EXPECT_FLOAT_EQ(postWPCalcTinting(histogram, *tuning, 60, 16), 1.5f);
  EXPECT_FLOAT_EQ(postWPCalcTinting(histogram, *tuning, 230, 16), 0.75f);
}

TEST(WhiteBalanceCorrections, MassBesideThePolygonUnlocksTheWhitePoint) {
  Histogram cold = {}, warm = {};
  cold[18 * kSide + 4] = warm[18 * kSide + 28] = 2000;
  const Point current = {14, 18.5f};
  // The result is empty when the white point should stay. Here it moves a quarter of the way from
  // 14 towards 10.22, to about 13.06.
  EXPECT_NEAR(calculateWPNoEnoughStats(cold, defaults(), 1000, current, 0, 1000)->x, 14 - (14 - 10.22) / 4, 0.01);
  EXPECT_GT(calculateWPNoEnoughStats(warm, defaults(), 100, {20, 18.5f}, 0, 1000)->x, 20.5);
  // Cold mass is heeded at a level of 1000 but not at 60, and warm mass at 100 but not at 400.
  EXPECT_FALSE(calculateWPNoEnoughStats(warm, defaults(), 400, current, 0, 1000));
  EXPECT_FALSE(calculateWPNoEnoughStats(cold, defaults(), 60, current, 0, 1000));
}

TEST(WhiteBalanceCorrections, AnUnchangedSceneSlowsTheWhitePointDown) {
  TemporalCoherence coherence;
  Histogram first = {}, second = {};
  first[100] = second[900] = 100000;
  const auto step = [&](const Histogram& scene) {
    // Moving from 0 to 256 makes x show the filter's gain directly, in 1/256. The object carries
    // its history from one call to the next, so the order of the calls matters.
    return coherence.TemporalCoherenceGainFiltering(scene, 100, {0, 0}, {256, 0}).x;
  };
  EXPECT_EQ(step(first), 256);
  // The gain is itself smoothed, three parts new to one part old, in integers: 19 for the
  // unchanged scene after 128 gives 46. The changed scene then asks for 192 and gets (576 + 46) /
  // 4 = 155.
  EXPECT_EQ(step(first), (3 * 19 + 128) / 4);
  EXPECT_EQ(step(second), (3 * 192 + 46) / 4);
  EXPECT_GT(coherence.entropy, 4096u);
}

TEST(WhiteBalanceFlash, WhiteIsDrawnTowardsTheLedByTheFlashsShare) {
  CDualLEDsWhitePointProjector projector;
  const Matrix identity = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  const auto project = [&](RelativeGains gains, std::uint16_t ambient) {
    return projector.WhitePointProject({ambient, ambient, ambient}, {1000, 1000, 1000}, gains, identity);
  };
  sPerModuleLEDCalibData leds = {.valid = 1, .led = {{0.45f, 0.55f}, {0.7f, 0.35f}}};
  projector.ParamInit(0.8f, 0, LED_TYPE_FLASH, leds, {});
  // A white point that already equals the LED's own, the reciprocals of 0.45 and 0.55, must not
  // move.
  EXPECT_NEAR(project({1 / 0.45f, 1 / 0.55f}, 10).gains.red, 1 / 0.45f, 1e-3);

  const auto dark = project({1.3f, 3.2f}, 10), bright = project({1.3f, 3.2f}, 2000);
  EXPECT_NEAR(dark.flashGains.red, 1 / 0.45f, 0.1);
  EXPECT_FLOAT_EQ(dark.mix, 0.8f * 0.3f);
  EXPECT_FLOAT_EQ(bright.mix, 0.8f * 0.3f * 0.25f);
  // More ambient light lowers the flash's share to a quarter, so the bright result stays nearer to
  // the 1.3 it started from.
  EXPECT_TRUE(1.3f < bright.gains.red && bright.gains.red < dark.gains.red);
  EXPECT_EQ(dark.ccm, identity);

  // The warm LED of a dual flash, whose model a type without one keeps.
  projector.ParamInit(1, 2, eFlashLEDType{2}, leds, {});
  // This call must leave the model set by type 2 in place, and the expectations below still rely
  // on it.
  projector.ParamInit(1, 2, eFlashLEDType{5}, leds, {});
  const auto dual = project({1 / 0.7f, 1 / 0.35f}, 10);
  EXPECT_FLOAT_EQ(dual.mix, 1);
  // The matrix is blended as well: 0.6 of the identity and 0.4 of one whose first element is 1.64
  // make 1.256.
  EXPECT_FLOAT_EQ(dual.ccm[0], 0.6f + 0.4f * 1.64f);
}

TEST(WhiteBalanceFlash, HostPolynomialsComeByCoefficient) {
  sCIspCmdVorteChAWBFlashProjectionConfigSetEntry entry = {};
  entry.polynomials[4][1] = 0x8000;
  // The count says 9 for the three points given. In units of 1/16384, 0.375 lies midway between
  // 0.25 and 0.5, whose weights are 0.5 and 0, so the curve yields 0.25.
  entry.distanceWeight = {9, {0, 4096, 8192}, {16384, 8192, 0}};
  sDualLEDsWhitePointProjectionConfig config = ledWhitePointProjectionConfigClassic;
  config.Load(entry);
  // The host's array has the coefficient as its first index and the configuration has it as the
  // second, so loading transposes them. 0x8000 is 0.5 in units of 1/65536.
  EXPECT_EQ(config.polynomials[config.kLedY][4], 0.5f);
  EXPECT_EQ(config.distanceWeight.At(0.375f), 0.25f);
  EXPECT_EQ(config.shareWeight.At(0.5f), 0.5f);  // A curve without points stays.
}

TEST(WhiteBalancePhotometer, ConfidencesDependOnThePlatformAndSettle) {
  // Each call starts from an empty state and repeats one reading, stored in whichever slot the
  // state's index names at that moment.
  const auto after = [](std::uint32_t platform, int detections, float b, float c) {
    const CAWBAFEPhotometerAssist assist(platform);
    sPhotometerAWBMetadata state = {};
    for (int i = 0; i < detections; ++i) {
      state.luxCode[state.index] = 30;
      state.valueB[state.index] = b;
      state.valueC[state.index] = c;
      state.flickerEvidence[state.index] = -0.5f;
      assist.updatePhotometerDetectionOutput(state);
    }
    return state;
  };
  EXPECT_EQ(after(0, 9, 10, 0.5f).daylightProbability, 0);
  EXPECT_EQ(after(194, 1, 10, 0.5f).daylightProbability, 1);
  EXPECT_FLOAT_EQ(after(194, 2, 10, 0.5f).daylightProbability, 0.9f);
  EXPECT_NEAR(after(194, 20, 20, 0.5f).daylightProbability, 0.64, 1e-4);
  // The value is not confined to 0 to 1: on platform 174 these readings take it below zero.
  EXPECT_LT(after(174, 20, 3, 0.5f).daylightProbability, 0);
  // The confidence must be at its middle level at each of these four values of c.
  for (const float c : {0.011f, 0.023f, 0.037f, 0.049f}) EXPECT_NEAR(after(194, 20, 60, c).secondConfidence, 0.5, 1e-3);
}

TEST(WhiteBalancePhotometer, AJumpOfTheLightShortensTheFilter) {
  const CAWBAFEPhotometerAssist assist(194);
  sPhotometerAWBMetadata state = {};
  state.secondConfidence = 0.6f;
  WeightMap map;
  map.fill(1);
  Histogram before = {}, now = {};
  before[20] = now[17] = 100;
  EXPECT_FLOAT_EQ(assist.calcTemproalFilterForChromaHist(state, before, before, map, 50, 50, 0), 0.9f * 1.05f);
  // Both the histogram and the light level change here, and the filter drops from 0.945 to about
  // 0.43, so that older frames weigh less.
  EXPECT_FLOAT_EQ(assist.calcTemproalFilterForChromaHist(state, before, now, map, 50, 200, 0), 0.9f * 0.5f * 0.95f);
  state.secondConfidence = 1;
  EXPECT_FLOAT_EQ(assist.calcTemproalFilterForChromaHist(state, before, before, map, 50, 50, 0), 0.95f);
}

}  // namespace
