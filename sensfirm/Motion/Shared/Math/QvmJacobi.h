#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <utility>

#include "sensfirm/Motion/Shared/Math/QvmUDFactor.h"

// The eigenvalues and eigenvectors of a symmetric matrix by the cyclic Jacobi method: each sweep rotates every
// off-diagonal element to zero in turn. The first sweeps leave small elements alone, and the later ones drop those that
// no longer matter beside the diagonal.
template <std::size_t N, typename Real = float>
class QvmJacobi {
 public:
  explicit QvmJacobi(const QvmSquareMatrix<N, Real>& matrix) : a_(matrix) {
    constexpr int kSweeps = 10;
    for (std::size_t i = 0; i < N; ++i) vectors_[i][i] = 1;
    for (int number = 0; number < kSweeps && sweep(number); ++number) {
    }
  }

  Real value(std::size_t i) const { return a_[i][i]; }
  const std::array<Real, N>& vector(std::size_t i) const { return vectors_[i]; }

  // The index of the smallest eigenvalue, the first among equals.
  std::size_t smallest() const {
    std::size_t best = 0;
    for (std::size_t i = 1; i < N; ++i)
      if (value(i) < value(best)) best = i;
    return best;
  }

  // The indices by falling eigenvalue.
  std::array<std::size_t, N> descending() const {
    std::array<std::size_t, N> order;
    for (std::size_t i = 0; i < N; ++i) {
      order[i] = i;
      for (std::size_t j = i; j && value(order[j]) > value(order[j - 1]); --j) std::swap(order[j], order[j - 1]);
    }
    return order;
  }

 private:
  // False when the matrix is diagonal already.
  bool sweep(int number) {
    constexpr int kCoarseSweeps = 3;
    constexpr int kFirstDroppingSweep = 4;
    Real sum = 0;
    for (std::size_t p = 0; p < N; ++p)
      for (std::size_t q = p + 1; q < N; ++q) sum += std::fabs(a_[p][q]);
    if (sum == 0) return false;

    const Real threshold = number < kCoarseSweeps ? Real(0.2) * sum / (N * N) : 0;
    for (std::size_t p = 0; p < N; ++p)
      for (std::size_t q = p + 1; q < N; ++q) {
        const Real size = std::fabs(a_[p][q]);
        const auto isLostIn = [&](Real diagonal) { return std::fabs(diagonal) + 100 * size == std::fabs(diagonal); };
        if (number >= kFirstDroppingSweep && isLostIn(a_[p][p]) && isLostIn(a_[q][q]))
          a_[p][q] = a_[q][p] = 0;
        else if (size > threshold)
          rotate(p, q);
      }
    return true;
  }

  void rotate(std::size_t p, std::size_t q) {
    const Real theta = (a_[q][q] - a_[p][p]) / (2 * a_[p][q]);
    const Real tangent = (theta < 0 ? -1 : 1) / (std::fabs(theta) + std::sqrt(1 + theta * theta));
    const Real cosine = 1 / std::sqrt(1 + tangent * tangent);
    const Real sine = tangent * cosine;
    const auto turn = [&](Real& x, Real& y) {
      const Real oldX = x;
      x = cosine * oldX - sine * y;
      y = sine * oldX + cosine * y;
    };
    a_[p][p] -= tangent * a_[p][q];
    a_[q][q] += tangent * a_[p][q];
    a_[p][q] = a_[q][p] = 0;
    for (std::size_t k = 0; k < N; ++k) {
      turn(vectors_[p][k], vectors_[q][k]);
      if (k == p || k == q) continue;
      turn(a_[p][k], a_[q][k]);
      a_[k][p] = a_[p][k];
      a_[k][q] = a_[q][k];
    }
  }

  QvmSquareMatrix<N, Real> a_;
  QvmSquareMatrix<N, Real> vectors_{};
};
