#include "camfirm/common/util/FilterDesign.h"

#include <cmath>

namespace {

constexpr double kPi = 3.141592653589793;
constexpr double kTwoPi = 6.283185307179586;

constexpr float kInnerLoopRate = 10000;  // 2 / sample period of the inner loop
constexpr double kInnerLoopGain = 1.325;

float Real(const CComplex& z) { return static_cast<float>(z.GetReal()); }

// The discrete images of -decay +- spread.
void SetPoles(double decay, const CComplex& spread, float T, sBiquadPoles* poles) {
  poles->pole1 = CComplex::DoExp((spread - decay) * T);
  poles->pole2 = CComplex::DoExp((spread * -1 - decay) * T);
}

double UnityGain(const sBiquadPoles& p) {
  return (((p.pole1 - 1) * (p.pole2 - 1)) / ((p.zero1 - 1) * (p.zero2 - 1))).GetReal();
}

double UnityGain(const sBicubePoles& p) {
  return -(((p.pole1 - 1) * (p.pole2 - 1) * (p.pole3 - 1)) / ((p.zero1 - 1) * (p.zero2 - 1))).GetReal();
}

struct CubicRoots {
  CComplex root1, root2, root3;
};

// Roots of s^3 + a s^2 + b s + c by Cardano's formula. The discriminant is divided by 10^4 to stay in range.
CubicRoots SolveCubic(double a, double b, double c) {
  const double b100 = b / 100;
  const double c100 = c / 100;
  const double discriminant =
      a * a * b100 * b100 + 18 * a * b100 * c100 - 4 * a * a * a * c100 / 100 - 4 * b * b100 * b100 - 27 * c100 * c100;
  const double d0 = a * a - 3 * b;
  const double d1 = 2 * a * a * a - 9 * a * b + 27 * c;
  const CComplex C = CComplex::DoPow((CComplex::DoSqrt(-27 * discriminant) * 100 + d1) / 2, 1.0 / 3);
  const CComplex u(-0.5, std::sqrt(3.0) / 2);
  const auto root = [&](const CComplex& uC) { return (uC + CComplex(d0, 0) / uC + a) * (-1.0 / 3); };
  return {root(C), root(u * C), root(CComplex::DoPow(u, 2) * C)};
}

}  // namespace

void GetPlantRoots(float frequency, float Q, float T, sBiquadPoles* poles) {
  const float damping = 0.5f / Q;
  const auto wn = static_cast<float>(frequency * kTwoPi);
  const float decay = damping * wn;
  const auto square = static_cast<float>(static_cast<double>(damping) * damping - 1);
  SetPoles(decay, CComplex::DoSqrt(square) * wn, T, poles);
  poles->zero1 = {-1, 0};
  poles->zero2 = {0, 0};
  poles->gain = UnityGain(*poles);
}

void GetPlantRootsZOH(float frequency, float Q, float T, sBiquadPoles* poles) {
  const double damping = 0.5f / Q;
  const double wn = frequency * kTwoPi;
  SetPoles(damping * wn, CComplex::DoSqrt(damping * damping - 1) * wn, T, poles);
  sStateSpace2nd model;
  C2dReso2ndOrderModel(frequency, damping, T, &model);
  poles->zero1 = {model.A22 - static_cast<double>(model.A12) * model.B2 / model.B1, 0};
  poles->zero2 = {0, 0};
  poles->gain = UnityGain(*poles);
}

void GetPlantRootsWithInnerLoop(float frequency, float Q, float innerA1, float innerGain, float T,
                                sBicubePoles* poles) {
  // (s^2 + 2 damping wn s + wn^2)(s + W) + K wn^2 s = s^3 + a s^2 + b s + c
  const float damping = 0.5f / Q;
  const float W = kInnerLoopRate * (1 + innerA1) / (1 - innerA1);
  const auto K = static_cast<float>(innerGain * kInnerLoopGain);
  const auto wn = static_cast<float>(frequency * kTwoPi);
  const float wn2 = wn * wn;
  const float a = 2 * damping * wn + W;
  const float b = wn2 + 2 * damping * wn * W + K * wn2;
  const float c = wn2 * W;

  const CubicRoots roots = SolveCubic(a, b, c);
  poles->pole1 = CComplex::DoExp(roots.root1 * T);
  poles->pole2 = CComplex::DoExp(roots.root2 * T);
  poles->pole3 = CComplex::DoExp(roots.root3 * T);
  poles->zero1 = CComplex::DoExp({-static_cast<double>(W) * T, 0});
  poles->zero2 = {-1, 0};
  poles->zero3 = {0, 0};
  poles->gain = UnityGain(*poles);
}

void C2dReso2ndOrderModel(float frequency, float damping, float T, sStateSpace2nd* model) {
  const double zeta = damping;
  const double wn = frequency * kTwoPi;
  const double E = std::exp(-zeta * wn * T);
  const CComplex r = CComplex::DoSqrt(1 - zeta * zeta);  // imaginary when damped more than critically
  const CComplex angle = r * wn * T;
  const CComplex C = CComplex::DoCosine(angle);
  const CComplex S = zeta == 1 ? CComplex(wn * T, 0) : CComplex::DoSine(angle) / r;  // sin(r x) / r, x where r is 0
  const double A11 = ((C + S * zeta) * E).GetReal();
  model->A11 = A11;
  model->A12 = Real(S * E / wn);
  model->A21 = Real(S * E * -wn);
  model->A22 = Real((C - S * zeta) * E);
  model->B1 = 1 - A11;
  model->B2 = Real(S * E * wn);
}

void GetInvQuadFilterCoeffs(const sBiquadPoles& poles, sBiquadCoeff* coeff) {
  const double k = 1 / poles.gain;
  coeff->b0 = k;
  coeff->b1 = -k * Real(poles.pole1 + poles.pole2);
  coeff->b2 = k * Real(poles.pole1 * poles.pole2);
  coeff->a1 = Real(poles.zero1 + poles.zero2);
  coeff->a2 = -Real(poles.zero1 * poles.zero2);
}

void GetInvCubicFilterCoeffs(const sBicubePoles& poles, sBicubeCoeff* coeff) {
  const auto& [gain, z1, z2, z3, p1, p2, p3] = poles;
  const double k = 1 / gain;
  coeff->b0 = k;
  coeff->b1 = -k * Real(p1 + p2 + p3);
  coeff->b2 = k * Real(p1 * p2 + p1 * p3 + p2 * p3);
  coeff->b3 = -k * Real(p1 * p2 * p3);
  coeff->a1 = Real(z1 + z2 + z3);
  coeff->a2 = -Real(z1 * z2 + z1 * z3 + z2 * z3);
  coeff->a3 = Real(z1 * z2 * z3);
}

// The gain is chosen so that both leads agree at 1 Hz.
void GetInvILLeadFilterCoeffs(float a0, float a1, float a2, float T, sLeadCoeff* coeff) {
  constexpr auto kOneHertz = static_cast<float>(kTwoPi);
  const float A = 2 * a0 / (a1 + 1);
  const auto sigma = static_cast<float>(2.0 / a2 * (a1 - 1.0) / (a1 + 1.0));
  const auto p = static_cast<float>(std::exp(static_cast<double>(sigma) * T));

  const CComplex s(0, kOneHertz);
  const auto continuous = static_cast<float>((s * A / (s - sigma)).GetAbs());
  const CComplex z = CComplex::DoExp({0, kOneHertz * T});
  const double discrete = ((z - 1) / (z - p)).GetAbs();
  coeff->k = continuous / discrete;
  coeff->p = p;
}

void GetAntidampingLeadFilterCoeffs(float K, float tau, float T, sLeadCoeff* coeff) {
  coeff->k = 2 * K * tau / (2 * tau + T);
  coeff->p = (2 * tau - T) / (2 * tau + T);
}

void GetFirstOrderLPFTustinFilterCoeffs(float frequency, float K, float T, sLpf1TustinCoeff* coeff) {
  const auto tau = static_cast<float>(0.5 / (frequency * kPi));
  coeff->b = K * T / (2 * tau + T);
  coeff->a = (2 * tau - T) / (2 * tau + T);
}

void GetAnalogFromDiscreteComplex(const CComplex& z, float T, CComplex* s) {
  const double re = z.GetReal();
  const double im = z.GetImaginary();
  s->SetReal(static_cast<float>(0.5 * std::log(re * re + im * im) / T));
  s->SetImaginary(static_cast<float>(std::atan(im / re) / T));
}

void GetFandQFromContinuousPole(const CComplex& s, float* frequency, float* Q) {
  const double re = static_cast<float>(s.GetReal());
  const double im = static_cast<float>(s.GetImaginary());
  *frequency = std::sqrt(re * re + im * im) / kTwoPi;
  *Q = 0.5 / std::sin(std::atan(std::fabs(re) / std::fabs(im)));
}

void CopyBiquadCoeffsFromTFNumDen(const float num[3], const float den[3], sBiquadCoeff* coeff) {
  if (std::fabs(den[0]) > 0) {
    const float k = 1 / den[0];
    *coeff = {k * num[0], k * num[1], k * num[2], -k * den[1], -k * den[2]};
  } else if (std::fabs(den[1]) > 0) {
    const float k = 1 / den[1];
    *coeff = {k * num[1], k * num[2], 0, -k * den[2], 0};
  }
}
