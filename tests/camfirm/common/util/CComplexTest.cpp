/*
 * Compares complex arithmetic and functions with std::complex at points in three quadrants and on
 * both axes. The basic operations have to agree to 1e-14, the functions only to single precision.
 */
#include "camfirm/common/util/CComplex.h"

#include <gtest/gtest.h>

#include <complex>

namespace {

using Reference = std::complex<double>;

void expectNear(const CComplex& z, const Reference& expected, double tolerance) {
  EXPECT_NEAR(z.GetReal(), expected.real(), tolerance);
  EXPECT_NEAR(z.GetImaginary(), expected.imag(), tolerance);
}

TEST(CComplexTest, ComputesLikeTheStandardLibrary) {
  constexpr double kExact = 1e-14;
  constexpr double kSinglePrecision = 1e-6;
  // No point is zero, since each one also serves as a divisor below.
  const Reference points[] = {{0.5, 1.25}, {-1.5, 0.75}, {-0.25, -2}, {1, 0}, {0, -0.5}};
  for (const Reference& a : points) {
    const CComplex z(a.real(), a.imag());
    EXPECT_NEAR(z.GetAbs(), std::abs(a), kExact);
    expectNear(CComplex::DoExp(z), std::exp(a), kSinglePrecision);
    expectNear(CComplex::DoPow(z, 1.0 / 3), std::pow(a, 1.0 / 3), kSinglePrecision);
    expectNear(CComplex::DoSine(z), std::sin(a), kSinglePrecision);
    expectNear(CComplex::DoCosine(z), std::cos(a), kSinglePrecision);
    expectNear((z + 2) * 3 - 1, (a + 2.0) * 3.0 - 1.0, kExact);
    for (const Reference& b : points) {
      const CComplex w(b.real(), b.imag());
      expectNear(z + w, a + b, kExact);
      expectNear(z - w, a - b, kExact);
      expectNear(z * w, a * b, kExact);
      expectNear(z / w, a / b, kExact);
    }
  }
  // The root takes a real number, and a negative one gives a purely imaginary result. 2.25 is the
  // square of 1.5, so the tolerance can be 0.
  expectNear(CComplex::DoSqrt(2.25), {1.5, 0}, 0);
  expectNear(CComplex::DoSqrt(-2.25), {0, 1.5}, 0);
}

}  // namespace
