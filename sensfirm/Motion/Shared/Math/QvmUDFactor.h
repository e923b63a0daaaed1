#pragma once

#include <array>
#include <cstddef>

#include "sensfirm/Motion/Shared/Math/QvmMatrix3.h"

template <std::size_t N, typename Real = float>
using QvmSquareMatrix = std::array<std::array<Real, N>, N>;  // rows

// A symmetric positive-definite matrix as U D Uᵀ, with U unit upper triangular and D diagonal. A covariance that is
// updated in this form cannot lose its symmetry to rounding. Built for N = 3 and N = 4.
template <std::size_t N>
struct QvmUDFactor {
  // False when the matrix is not symmetric or, with a log line, not positive definite. The factors are then of no use.
  bool factor(const QvmSquareMatrix<N>& matrix);
  // Replaces the right side of a linear system by its solution. False, with a log line, for a singular matrix.
  bool solve(std::array<float, N>& x) const;

  float u(std::size_t i, std::size_t j) const { return i == j ? 1 : i > j ? 0 : upper[index(i, j)]; }
  static constexpr std::size_t index(std::size_t i, std::size_t j) { return i + j * (j - 1) / 2; }  // for i < j

  std::array<float, N> d{};
  std::array<float, N*(N - 1) / 2> upper{};
};

using QvmUDFactor3f = QvmUDFactor<3>;

// The steps of a Kalman filter with three states on its covariance P.
namespace QvmUDFactor3 {

bool factor(const QvmMatrix3f& matrix, QvmUDFactor3f& p);
float element(const QvmUDFactor3f& p, std::size_t i, std::size_t j);
float trace(const QvmUDFactor3f& p);

// P becomes Φ P Φᵀ + diag(noise). A pivot that isn't positive is logged and leaves D as it was.
void timeUpdate(QvmUDFactor3f& p, const QvmMatrix3f& transition, QvmVector3f noise);

// Takes one measurement for each row of h and returns the correction of the state: zero, with a log line, when an
// innovation's variance isn't positive.
QvmVector3f measurementUpdate(QvmUDFactor3f& p, const QvmMatrix3f& h, QvmVector3f variance, QvmVector3f residual);

}  // namespace QvmUDFactor3
