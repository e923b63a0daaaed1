#include "sensfirm/Audio/dsp/vdsp.h"

#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <numbers>
#include <vector>

namespace {

float apply(void (*function)(float*, const float*, const std::int32_t*), float x) {
  const std::int32_t one = 1;
  function(&x, &x, &one);
  return x;
}

TEST(VectorLibrary, RealTransformsGiveTwiceTheFourierSums) {
  for (const auto& [size, transform] : {std::pair(256, &dsp_rfft256), std::pair(512, &dsp_rfft512)}) {
    std::vector<float> x(size), y(size);
    for (int i = 0; i < size; ++i) x[i] = static_cast<float>(i * i % 17) - 6;
    transform(x.data(), y.data());

    for (int bin = 0; bin <= size / 2; ++bin) {
      std::complex<double> sum;
      for (int i = 0; i < size; ++i) sum += std::polar(2.0, -2 * std::numbers::pi * bin * i / size) * double{x[i]};
      const bool isReal = bin == 0 || bin == size / 2;
      EXPECT_NEAR(y[isReal ? bin != 0 : 2 * bin], sum.real(), 2e-3) << bin;
      EXPECT_NEAR(isReal ? 0 : y[2 * bin + 1], sum.imag(), 2e-3) << bin;
    }
  }
}

TEST(VectorLibrary, ApproximationsAreCloseOverTheirWholeRange) {
  for (float x = -87; x < 88; x += 0.37f) {
    const float power = std::exp(x);
    EXPECT_NEAR(apply(dsp_exp, x) / power, 1, 1e-5) << x;
    EXPECT_NEAR(apply(dsp_log, power), x, 2e-5) << x;
    EXPECT_NEAR(apply(dsp_reciprocal, x) * x, 1, 1e-6) << x;
  }
  EXPECT_EQ(apply(dsp_exp, -200), apply(dsp_exp, -103.27893f));
  EXPECT_GT(apply(dsp_exp, -200), 0);
  EXPECT_EQ(apply(dsp_log, 1e-40f), -INFINITY);
  EXPECT_TRUE(std::isnan(apply(dsp_log, -1)));
}

TEST(VectorLibrary, SigmoidSaturatesWithoutLosingItsNumbers) {
  float x[] = {-200, -1, 200};
  const std::int32_t count = 3;
  dsp_sigmoid(x, &count);
  EXPECT_NEAR(x[0], 0, 1e-30);
  EXPECT_NEAR(x[1], 0.268941, 1e-6);
  EXPECT_EQ(x[2], 1);
}

TEST(VectorLibrary, StridesMayGoBackwards) {
  const float a[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
  float result = 0;
  dsp_dot(a, 2, a + 9, -1, &result, 5);
  EXPECT_EQ(result, 1 * 10 + 3 * 9 + 5 * 8 + 7 * 7 + 9 * 6);
}

}  // namespace
