/*
 * Checks the design of digital filters against the continuous models they come from. Poles are
 * mapped back with a logarithm and put into the plant's polynomial, state-space matrices are
 * compared with a matrix exponential, and first-order filters with the continuous frequency
 * response. Inverse filters are run behind their plants and have to give the input back.
 * Frequencies are in Hz and periods in seconds.
 */
#include "camfirm/common/util/FilterDesign.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <complex>

namespace {

using Complex = std::complex<double>;
constexpr double kTwoPi = 2 * M_PI;
constexpr float kPeriod = 0.0005f;

// The damping is 1 / (2 Q). The values cover complex pole pairs (Q above 0.5), a double real pole
// (Q = 0.5) and two separate real poles (Q = 0.3).
const struct { float frequency, Q; } kResonances[] = {{70, 5}, {75, 0.6f}, {120, 0.5f}, {60, 0.3f}};

Complex value(const CComplex& z) { return {z.GetReal(), z.GetImaginary()}; }

// A constant input corresponds to z = 1, so this is the transfer function evaluated there.
double gainAtRest(const sBiquadPoles& p) {
  const Complex zeros = (1.0 - value(p.zero1)) * (1.0 - value(p.zero2));
  return (p.gain * zeros / ((1.0 - value(p.pole1)) * (1.0 - value(p.pole2)))).real();
}

// The roots s of the continuous plant, found again from the discrete poles.
double residue(const CComplex& pole, float frequency, float Q) {
  // The inverse of z = exp(s T). The logarithm gives angles within pi, which is enough, because wn
  // T is at most 0.38 for these resonances.
  const Complex s = std::log(value(pole)) / static_cast<double>(kPeriod);
  const double wn = kTwoPi * frequency;
  // Zero for an exact root of s^2 + wn / Q s + wn^2; the division by wn^2 makes the error
  // independent of the frequency.
  return std::abs(s * s + wn / Q * s + wn * wn) / (wn * wn);
}

TEST(FilterDesignTest, FindsThePolesOfAResonanceWithGainOneAtRest) {
  for (const auto& r : kResonances) {
    for (const auto design : {GetPlantRoots, GetPlantRootsZOH}) {
      sBiquadPoles poles;
      design(r.frequency, r.Q, kPeriod, &poles);
      EXPECT_NEAR(gainAtRest(poles), 1, 1e-5) << r.Q;
      EXPECT_LT(residue(poles.pole1, r.frequency, r.Q), 1e-4) << r.Q;
      EXPECT_LT(residue(poles.pole2, r.frequency, r.Q), 1e-4) << r.Q;
    }
  }
}

using Matrix3 = std::array<std::array<double, 3>, 3>;

Matrix3 multiply(const Matrix3& a, const Matrix3& b, double scale) {
  Matrix3 c{};
  for (int i = 0; i < 3; ++i) {
    for (int j = 0; j < 3; ++j) {
      for (int k = 0; k < 3; ++k) c[i][j] += a[i][k] * b[k][j] * scale;
    }
  }
  return c;
}

// exp([A B; 0 0] T) = [Ad Bd; 0 1] by its series.
Matrix3 exponential(double wn, double zeta, double T) {
  // The states are position and velocity, for x'' = wn^2 (u - x) - 2 zeta wn x'. The input u is
  // appended as a third state that stays constant, so a single exponential yields both Ad and Bd.
  const Matrix3 a = {{{0, T, 0}, {-wn * wn * T, -2 * zeta * wn * T, wn * wn * T}, {0, 0, 0}}};
  Matrix3 sum = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
  Matrix3 term = sum;
  for (int n = 1; n < 40; ++n) {
    // Each step multiplies by a / n, which turns the last term into a^n / n! without large powers
    // or factorials.
    term = multiply(term, a, 1.0 / n);
    for (int i = 0; i < 3; ++i) {
      for (int j = 0; j < 3; ++j) sum[i][j] += term[i][j];
    }
  }
  return sum;
}

TEST(FilterDesignTest, DiscretisesAResonanceExactlyForEveryDamping) {
  // Damping below, at and above 1 leads to oscillating, critical and overdamped solutions, which
  // have different closed forms.
  for (const float zeta : {0.1f, 0.9f, 1.0f, 2.0f}) {
    sStateSpace2nd model;
    C2dReso2ndOrderModel(70, zeta, 0.001f, &model);
    const double wn = kTwoPi * 70;
    const Matrix3 expected = exponential(wn, zeta, 0.001f);
    EXPECT_NEAR(model.A11, expected[0][0], 1e-6) << zeta;
    // With wn about 440, A12 is tiny while A21 and B2 are in the hundreds. Scaling by wn brings
    // them to a common size, so that one tolerance fits.
    EXPECT_NEAR(model.A12 * wn, expected[0][1] * wn, 1e-6) << zeta;
    EXPECT_NEAR(model.A21 / wn, expected[1][0] / wn, 1e-6) << zeta;
    EXPECT_NEAR(model.A22, expected[1][1], 1e-6) << zeta;
    EXPECT_NEAR(model.B1, expected[0][2], 1e-6) << zeta;
    EXPECT_NEAR(model.B2 / wn, expected[1][2] / wn, 1e-6) << zeta;
  }
}

TEST(FilterDesignTest, FindsTheRootsOfAPlantWithInnerLoop) {
  constexpr float kInnerA1 = -0.6f;
  // Without inner gain the loop's polynomial falls apart into the resonance and a pole at -W;
  // larger gains move the poles away from there.
  for (const float innerGain : {0.0f, 0.5f, 20.0f}) {
    for (const auto& r : kResonances) {
      sBicubePoles p;
      GetPlantRootsWithInnerLoop(r.frequency, r.Q, kInnerA1, innerGain, kPeriod, &p);
      const double wn = kTwoPi * r.frequency;
      const double W = 2500;
      const double K = 1.325 * innerGain;
      for (const CComplex& pole : {p.pole1, p.pole2, p.pole3}) {
        const Complex s = std::log(value(pole)) / static_cast<double>(kPeriod);
        // The plant wn^2 / (s^2 + wn / Q s + wn^2) is fed back through K s / (s + W). This is the
        // denominator of the closed loop, and it has to vanish at each pole.
        const Complex loop = (s * s + wn / r.Q * s + wn * wn) * (s + W) + K * wn * wn * s;
        EXPECT_LT(std::abs(loop) / (wn * wn * W), 2e-3) << innerGain << " " << r.Q;
      }
      const Complex zeros = (1.0 - value(p.zero1)) * (1.0 - value(p.zero2)) * (1.0 - value(p.zero3));
      const Complex poles = (1.0 - value(p.pole1)) * (1.0 - value(p.pole2)) * (1.0 - value(p.pole3));
      // The feedback contains a factor s and vanishes at rest, so the gain stays 1 whatever the
      // inner gain is.
      EXPECT_NEAR((p.gain * zeros / poles).real(), 1, 1e-5);
      // The feedback's pole at -W becomes a zero of the closed loop, here at exp(-2500 * 0.0005) =
      // exp(-1.25).
      EXPECT_NEAR(p.zero1.GetReal(), std::exp(-W * kPeriod), 1e-6);
    }
  }
}

constexpr float kSignal[] = {1, 0, 0, -2, 0.5f, 0, 3, 0};

TEST(FilterDesignTest, InverseFiltersUndoTheirPlants) {
  sBiquadPoles poles;
  GetPlantRootsZOH(70, 5, kPeriod, &poles);
  const auto gain = static_cast<float>(poles.gain);
  sBiquadFilter inverse;
  GetInvQuadFilterCoeffs(poles, &inverse);
  sBiquadFilter plant;
  // The plant is won back from its inverse by swapping numerator and denominator. The inverse's b0
  // is 1 / gain, so multiplying by gain makes the leading denominator 1. Its feedback coefficients
  // are stored with the opposite sign, hence the minus.
  CopyBiquadCoeffsFromTFNumDen(std::array{gain, -gain * inverse.a1, -gain * inverse.a2}.data(),
                               std::array{1.0f, gain * inverse.b1, gain * inverse.b2}.data(), &plant);
  for (const float x : kSignal) {
    EXPECT_NEAR(CalculateBiquadFilter(CalculateBiquadFilter(x, &plant), &inverse), x, 1e-3);
  }

  sBicubePoles cubic;
  GetPlantRootsWithInnerLoop(70, 5, -0.6f, 0.5f, kPeriod, &cubic);
  sBicubeFilter inverseCubic;
  GetInvCubicFilterCoeffs(cubic, &inverseCubic);
  const auto& c = inverseCubic;
  const float g = 1 / c.b0;
  // The same exchange for the third order, written straight into the coefficients: b0 to b3, then
  // a1 to a3 with their sign reversed.
  sBicubeFilter plantCubic{{g, -g * c.a1, -g * c.a2, -g * c.a3, -g * c.b1, -g * c.b2, -g * c.b3}};
  for (const float x : kSignal) {
    EXPECT_NEAR(CalculateBicubeFilter(CalculateBicubeFilter(x, &plantCubic), &inverseCubic), x, 1e-3);
  }
}

// The point z = exp(j w T) at which a discrete filter's response to this frequency is read off.
Complex onCircle(double frequency) { return std::polar(1.0, kTwoPi * frequency * kPeriod); }
Complex response(const sLeadCoeff& c, Complex z) {
  return static_cast<double>(c.k) * (z - 1.0) / (z - static_cast<double>(c.p));
}

TEST(FilterDesignTest, FirstOrderFiltersFollowTheirContinuousModels) {
  constexpr double kCorner = 20;
  constexpr double kTau = 1 / (kTwoPi * kCorner);
  sLeadCoeff lead;
  GetAntidampingLeadFilterCoeffs(3, kTau, kPeriod, &lead);
  sLpf1TustinCoeff lowPass;
  GetFirstOrderLPFTustinFilterCoeffs(kCorner, 3, kPeriod, &lowPass);
  // A tenth of the corner, the corner itself and three times the corner. All are far below the
  // sampling rate of 2000 Hz, where the discrete filters stay close to the continuous ones.
  for (const double frequency : {2.0, 20.0, 60.0}) {
    const Complex s(0, kTwoPi * frequency);
    const Complex z = onCircle(frequency);
    EXPECT_LT(std::abs(response(lead, z) - 3 * kTau * s / (kTau * s + 1.0)), 0.02) << frequency;
    const Complex low = static_cast<double>(lowPass.b) * (z + 1.0) / (z - static_cast<double>(lowPass.a));
    EXPECT_LT(std::abs(low - 3.0 / (kTau * s + 1.0)), 0.02) << frequency;
  }
}

TEST(FilterDesignTest, ResamplesTheInnerLoopsLead) {
  constexpr double kInnerPeriod = 0.0002;
  constexpr double kInnerPole = 0.9;
  sLeadCoeff lead;
  GetInvILLeadFilterCoeffs(2, kInnerPole, kInnerPeriod, kPeriod, &lead);
  for (const double frequency : {1.0, 20.0}) {
    // The inner loop runs at its own, shorter period, so the same frequency is a different point
    // on the circle for each filter. Only magnitudes are compared.
    const Complex z = std::polar(1.0, kTwoPi * frequency * kInnerPeriod);
    const double inner = std::abs(2.0 * (z - 1.0) / (z - kInnerPole));
    EXPECT_NEAR(std::abs(response(lead, onCircle(frequency))) / inner, 1, 0.01) << frequency;
  }
}

TEST(FilterDesignTest, RecoversFrequencyAndQualityFromADiscretePole) {
  sBiquadPoles poles;
  GetPlantRoots(70, 5, kPeriod, &poles);
  CComplex root;
  // Closes the circle: 70 Hz and Q = 5 become a discrete pole, that pole goes back to a continuous
  // root, and the root has to yield the two numbers again.
  GetAnalogFromDiscreteComplex(poles.pole1, kPeriod, &root);
  float frequency = 0;
  float Q = 0;
  GetFandQFromContinuousPole(root, &frequency, &Q);
  EXPECT_NEAR(frequency, 70, 0.01);
  EXPECT_NEAR(Q, 5, 0.01);
}

TEST(FilterDesignTest, ScalesATransferFunctionByItsFirstUsableDenominator) {
  const struct {
    float den[3];
    sBiquadCoeff expected;
  } cases[] = {
      {{2, 4, 6}, {4, 5, 6, -2, -3}},
      {{0, 4, 6}, {2.5f, 3, 0, -1.5f, 0}},
      {{0, 0, 0}, {9, 9, 9, 9, 9}},
  };
  // With {2, 4, 6} everything is divided by 2 and the feedback changes its sign: b0 = 8 / 2, a1 =
  // -4 / 2. With {0, 4, 6} the coefficients move up by one place and are divided by 4: b0 = 10 /
  // 4, a1 = -6 / 4.
  const float num[3] = {8, 10, 12};
  for (const auto& [den, e] : cases) {
    // Filled with nines to show that a denominator of zeros leaves the output untouched.
    sBiquadCoeff c{9, 9, 9, 9, 9};
    CopyBiquadCoeffsFromTFNumDen(num, den, &c);
    EXPECT_EQ((std::array{c.b0, c.b1, c.b2, c.a1, c.a2}), (std::array{e.b0, e.b1, e.b2, e.a1, e.a2}));
  }
}

}  // namespace
