/*
 * Creates the AlgoMiscTq11 object that mpInstance points to, and supplies base versions of the
 * colour-matrix and distortion calculations. The matrix methods share one path: 4.12 integers
 * become floats, are inverted there and return rounded to 4.12. The calculations keep no state in
 * the object, so their results depend on the arguments alone. mpInstance stays null until
 * CreateInstance has run.
 */
#include "camfirm/common/AlgoMisc/AlgoMisc.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/AlgoMisc/AlgoMath.h"
#include "camfirm/common/AlgoMisc/AlgoMiscTq11.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/misc/sGdcCfg.h"

namespace {

using Matrix = float[9];

void ToFloat(const std::int16_t* fixed, Matrix& matrix) {
  for (int i = 0; i < 9; ++i) matrix[i] = FixedToFloat<12>(fixed[i]);
}

void InverseStore(const Matrix& matrix, std::int16_t* fixed) {
  Matrix inverse;
  Get3x3MatrixInverse(matrix, inverse);
  for (int i = 0; i < 9; ++i) fixed[i] = RoundAway<std::int16_t>(inverse[i] * kFixedOne<12>);
}

double Polynomial(const double (&coefficients)[8], double x) {
  double sum = 0, power = 1;
  for (const double coefficient : coefficients) {
    sum += coefficient * power;
    power *= x;
  }
  return sum;
}

}  // namespace

constinit AlgoMisc* AlgoMisc::mpInstance = nullptr;

AlgoMisc* CreateAlgoMisc() { return new AlgoMiscTq11; }

AlgoMisc* AlgoMisc::CreateInstance() { return mpInstance = CreateAlgoMisc(); }

void AlgoMisc::CalcSBMwMixCSCOffset(const int* before, const int* after, int* inverseBefore, int* inverseAfter) const {
  // With y = M(x + before) + after, the way back is x = inverse(M)(y - after) - before, so the
  // offsets swap places and change sign. The outputs must not overlap the inputs, since before[i]
  // is read after inverseBefore[i] is written.
  for (int i = 0; i < 3; ++i) {
    inverseBefore[i] = -after[i];
    inverseAfter[i] = -before[i];
  }
}

void AlgoMisc::CalcSBMwMixCSCCoeffs(const std::int16_t* matrix, std::int16_t* inverse) const {
  Matrix real;
  ToFloat(matrix, real);
  InverseStore(real, inverse);
}

void AlgoMisc::CalcMBNRCSC1Coeffs(const std::int16_t* matrix, std::int16_t* inverse) const {
  // The qualified name bypasses virtual dispatch, so overriding CalcSBMwMixCSCCoeffs does not
  // change this result.
  AlgoMisc::CalcSBMwMixCSCCoeffs(matrix, inverse);
}

void AlgoMisc::CalcMBNRCSC2Coeffs(const std::int16_t* matrix, const std::uint16_t* gains, std::int16_t* inverse) const {
  // Reorders the gains to red, green, blue and averages the two greens, whose sum is an int and
  // cannot wrap at 16 bits.
  const float rgb[] = {FixedToFloat<12>(gains[1]), FixedToFloat<12>((gains[0] + gains[3]) >> 1),
                       FixedToFloat<12>(gains[2])};
  Matrix real, balance, product;
  ToFloat(matrix, real);
  MatrixDiag(rgb, 3, balance);
  // Scales the matrix's columns, as gains applied before it would, so the inverse undoes both: a
  // red gain of 2 halves the inverse's first row.
  MatrixMultiply(real, 3, 3, balance, 3, 3, product);
  InverseStore(product, inverse);
}

// Walks from the optical centre to the farthest corner, and takes the span of the displacements on the way.
std::uint32_t AlgoMisc::CalcMaxInputTileLines(std::uint32_t width, std::uint32_t height, const sGdcCfg* config) const {
  constexpr int kSteps = 256;
  const auto pitch = static_cast<float>(config->pitch * 0.001);
  const float right = width - 1.0f, bottom = height - 1.0f;
  const auto x = static_cast<float>(right * 0.5 + config->centreX / pitch);
  const auto y = static_cast<float>(bottom * 0.5 + config->centreY / pitch);
  const float across = std::max(std::abs(x), std::abs(right - x)), down = std::max(std::abs(y), std::abs(bottom - y));
  const float corner = std::sqrt(across * across + down * down);

  float largest = -corner, smallest = corner;
  for (int step = 1; step <= kSteps; ++step) {
    const float radius = corner * step / kSteps * pitch;
    const double square = static_cast<double>(radius) * radius;
    const double percent = Polynomial(config->model[0].polynomial[1], square) +
                           Polynomial(config->model[1].polynomial[1], square) * config->weight;
    // At 25 percent, a radius of 1000 pixels becomes 1000 / 1.25 = 800, a displacement of 200.
    const float displacement = (radius - static_cast<float>(1 / (percent / 100 + 1) * radius)) / pitch;
    largest = std::max(largest, displacement);
    smallest = std::min(smallest, displacement);
  }
  // Displacements from -1.5 to 3.2 pixels span 4.7, which gives 5 lines.
  return Saturate<std::uint32_t>(std::ceil(largest - smallest));
}
