/*
 * Factors symmetric matrices into U D Uᵀ and runs the covariance steps of a three-state Kalman
 * filter directly on the factors. A matrix is factored once; timeUpdate() then adds uncertainty
 * and measurementUpdate() removes it, both rewriting U and D in place without forming P. The
 * pivots in D must stay positive, so each step tests them before it divides. Single elements of P
 * are rebuilt on demand from the factors.
 */
#include "sensfirm/Motion/Shared/Math/QvmUDFactor.h"

#include <algorithm>
#include <cmath>

#include "sensfirm/Motion/Shared/QvmLogRing.h"

namespace {

// Templates cannot log: their formats would not get into the section of formats.
void logNotPositive(std::size_t k) { QVM_LOG("D(%zu) <= 0 non-positive definite matrix!", k); }
void logSingular(std::size_t k) { QVM_LOG("D[%zu] == 0, semidefinite matrix!", k); }

template <std::size_t N>
bool isSymmetric(const QvmSquareMatrix<N>& matrix) {
  // Near 1, neighbouring floats differ by about 1e-7, so elements of that size must be exactly
  // equal. Callers should compute both halves by the same arithmetic.
  constexpr float kTolerance = 1e-16f;
  for (std::size_t j = 1; j < N; ++j)
    for (std::size_t i = 0; i < j; ++i)
      if (std::fabs(matrix[i][j] - matrix[j][i]) > kTolerance) return false;
  return true;
}

}  // namespace

template <std::size_t N>
bool QvmUDFactor<N>::factor(const QvmSquareMatrix<N>& matrix) {
  if (!isSymmetric<N>(matrix)) return false;
  // Works from the last column to the first, because remainder() subtracts what the columns after
  // j already explain. With 4 in the last corner, 2 above it and 3 before that on the diagonal,
  // d[2] = 4, u(1, 2) = 0.5 and d[1] = 3 - 0.5 * 0.5 * 4 = 2.
  for (std::size_t j = N; j--;) {
    const auto remainder = [&](std::size_t i) {
      float value = matrix[i][j];
      for (std::size_t k = j + 1; k < N; ++k) value -= u(i, k) * u(j, k) * d[k];
      return value;
    };
    d[j] = remainder(j);
    if (d[j] <= 0) {
      logNotPositive(j);
      return false;
    }
    for (std::size_t i = 0; i < j; ++i) upper[index(i, j)] = remainder(i) / d[j];
  }
  return true;
}

template <std::size_t N>
bool QvmUDFactor<N>::solve(std::array<float, N>& x) const {
  // Removes U from the last row up; x[k] is already final when row i uses it.
  for (std::size_t i = N; i--;)
    for (std::size_t k = i + 1; k < N; ++k) x[i] -= u(i, k) * x[k];
  // Divides by D and removes Uᵀ in one pass from the first row down. On failure x is left half
  // transformed.
  for (std::size_t i = 0; i < N; ++i) {
    if (d[i] == 0) {
      logSingular(i);
      return false;
    }
    x[i] /= d[i];
    for (std::size_t k = 0; k < i; ++k) x[i] -= u(k, i) * x[k];
  }
  return true;
}

// The definitions live in this source file, so another size needs its own line here to link.
template struct QvmUDFactor<3>;
template struct QvmUDFactor<4>;

namespace QvmUDFactor3 {

using QvmVector3::dot;
using QvmVector3::product;

namespace {

// U is listed column by column, which makes the initialiser look lower triangular.
QvmMatrix3f upperMatrix(const QvmUDFactor3f& p) { return {{1, 0, 0, p.u(0, 1), 1, 0, p.u(0, 2), p.u(1, 2), 1}}; }
QvmVector3f diagonal(const QvmUDFactor3f& p) { return {p.d[0], p.d[1], p.d[2]}; }

}  // namespace

bool factor(const QvmMatrix3f& m, QvmUDFactor3f& p) {
  return p.factor({{{m(0, 0), m(0, 1), m(0, 2)}, {m(1, 0), m(1, 1), m(1, 2)}, {m(2, 0), m(2, 1), m(2, 2)}}});
}

float element(const QvmUDFactor3f& p, std::size_t i, std::size_t j) {
  float sum = 0;
  // Terms below max(i, j) vanish, because U is zero under its diagonal.
  for (std::size_t k = std::max(i, j); k < 3; ++k) sum += p.u(i, k) * p.d[k] * p.u(j, k);
  return sum;
}

float trace(const QvmUDFactor3f& p) { return element(p, 0, 0) + element(p, 1, 1) + element(p, 2, 2); }

// Thornton's modified weighted Gram-Schmidt method: the rows of [Φ U | I] are made orthogonal under the weights
// (D, noise), from the last one up. Their weighted squares are the new D, and the projections the new U.
void timeUpdate(QvmUDFactor3f& p, const QvmMatrix3f& transition, QvmVector3f noise) {
  struct Row {
    QvmVector3f state;
    QvmVector3f noise;
  } rows[3];
  const QvmMatrix3f moved = transition * upperMatrix(p);
  for (std::size_t i = 0; i < 3; ++i) rows[i] = {QvmMatrix3::row(moved, i), QvmMatrix3::row(QvmMatrix3::identity(), i)};
  const auto weighted = [&](const Row& a, const Row& b) {
    return dot(product(a.state, diagonal(p)), b.state) + dot(product(a.noise, noise), b.noise);
  };

  // The new D is collected apart, since weighted() still needs the old one as weights. U can be
  // overwritten at once, as moved already holds its product.
  std::array<float, 3> d;
  for (std::size_t k = 3; k--;) {
    d[k] = weighted(rows[k], rows[k]);
    if (d[k] <= 0) {
      QVM_LOG("D[%zu] <= 0, matrix ! positive definite", k);
      return;
    }
    for (std::size_t i = 0; i < k; ++i) {
      const float projection = weighted(rows[i], rows[k]) / d[k];
      p.upper[p.index(i, k)] = projection;
      rows[i].state -= rows[k].state * projection;
      rows[i].noise -= rows[k].noise * projection;
    }
  }
  p.d = d;
}

// Bierman's scalar update, row by row. A row's residual is not reduced by the corrections of the rows before it.
QvmVector3f measurementUpdate(QvmUDFactor3f& p, const QvmMatrix3f& h, QvmVector3f variance, QvmVector3f residual) {
  QvmVector3f correction{};
  for (std::size_t row = 0; row < 3; ++row) {
    // Taken afresh for each row, because the row before has changed U and D.
    const QvmVector3f f = QvmMatrix3::transposed(upperMatrix(p)) * QvmMatrix3::row(h, row);
    const QvmVector3f v = product(diagonal(p), f);
    QvmVector3f gain = v;
    float alpha = variance[row];
    for (std::size_t k = 0; k < 3; ++k) {
      // Starts as the measurement's variance and grows to the innovation's. With one state,
      // variance 2 and d = 2, alpha becomes 4 and d becomes 2 * 2 / 4 = 1. The division by
      // previous below begins at k = 1, when previous has passed the test for being positive.
      const float previous = alpha;
      alpha += f[k] * v[k];
      if (alpha <= 0) {
        QVM_LOG("%zu: alpha <= 0, matrix ! positive definite", row);
        return {};
      }
      p.d[k] = p.d[k] * previous / alpha;
      for (std::size_t l = 0; l < k; ++l) {
        const float old = p.u(l, k);
        p.upper[p.index(l, k)] = old - f[k] / previous * gain[l];
        // Needs the old element of U, hence the copy.
        gain[l] += old * v[k];
      }
    }
    correction += gain * (residual[row] / alpha);
  }
  return correction;
}

}  // namespace QvmUDFactor3
