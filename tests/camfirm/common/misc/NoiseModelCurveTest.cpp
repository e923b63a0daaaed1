/*
 * Recomputes the noise curve in floating point and compares it with the fixed-point result, then
 * feeds in models that make no physical sense.
 */
#include "camfirm/common/misc/NoiseModelCurve.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

// 16 fraction bits: 0.25 becomes 16384.
constexpr std::uint32_t fixed(double value) { return value * 65536; }

double square(double x) { return x * x; }

TEST(NoiseModelCurveTest, AddsReadNoiseAndShotNoise) {
  constexpr double kConversion = 0.25;
  constexpr double kHighGainNoise = 2;
  constexpr double kUnitGainNoise = 5;
  constexpr int kShift = 8;
  const sSensorNoiseModel model = {1, fixed(kConversion), fixed(kHighGainNoise), fixed(kUnitGainNoise)};
  const struct {
    // 256 stands for a gain of one.
    std::uint16_t gain;
    double readNoise;  // in electrons, at the output
  } cases[] = {{256, kUnitGainNoise}, {8 * 256, 8 * kHighGainNoise}};
  const std::uint16_t levels[] = {0, 64, 1023};
  for (const auto& c : cases) {
    std::uint32_t curve[3];
    computeNoiseModelCurve(&model, c.gain, kShift, levels, 3, curve);
    for (int i = 0; i < 3; ++i) {
      const double shot = kConversion * c.gain / 256 * levels[i];
      // Variances add, then the root is scaled. At unit gain and level 64: 1.25² + 16 = 17.5625,
      // whose root 4.19 times 256 is about 1073.
      const double expected = std::sqrt(square(kConversion * c.readNoise) + shot) * (1 << kShift);
      EXPECT_NEAR(curve[i] / expected, 1, 0.005) << c.gain << " " << levels[i];
    }
  }
}

TEST(NoiseModelCurveTest, GivesNumbersForModelsWithoutSense) {
  const sSensorNoiseModel noConversion = {1, 0, fixed(2), fixed(5)};
  const sSensorNoiseModel contradictory = {1, fixed(1), fixed(100), fixed(1)};
  const std::uint16_t levels[] = {0, 100};
  // Filled with 7, so the zeros below must have been written.
  std::uint32_t curve[2] = {7, 7};
  computeNoiseModelCurve(&noConversion, 256, 8, levels, 2, curve);
  EXPECT_EQ(curve[0], 0u);
  EXPECT_EQ(curve[1], 0u);
  // Noise at high gain exceeds that at unit gain, so a plain difference of their squares would be
  // negative.
  computeNoiseModelCurve(&contradictory, 256, 0, levels, 2, curve);
  EXPECT_NEAR(curve[0], 100, 2);
  EXPECT_GE(curve[1], curve[0]);
  computeNoiseModelCurve(&contradictory, 256, 40, levels, 2, curve);
  // 100 shifted by 40 doesn't fit, so it saturates.
  EXPECT_EQ(curve[0], UINT32_MAX);
}

}  // namespace
