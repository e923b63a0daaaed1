#pragma once

#include <cstring>

// Small vectors and matrices whose sizes are known when compiling. Matrices are stored column by column. The order in
// which single-precision sums are formed decides their rounding and is part of the contract.

enum BLASLITE_TRANSPOSE { BLASLITE_AS_STORED = 111, BLASLITE_TRANSPOSED = 112 };

namespace blaslite {

using Float4 [[gnu::vector_size(16)]] = float;
using UnalignedFloat4 [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = float;

// Where single elements are used, the compiler would take a memcpy apart.
inline Float4 Load(const float* from) { return *reinterpret_cast<const UnalignedFloat4*>(from); }

inline void Store(float* to, Float4 value) { std::memcpy(to, &value, sizeof(value)); }

// y += column * factor
template <int R>
inline void AddColumn(const float* column, float factor, float* y) {
  for (int i = 0; i < R / 4 * 4; i += 4) Store(y + i, Load(y + i) + Load(column + i) * factor);
  if constexpr (R % 4 != 0) y[R - 1] += column[R - 1] * factor;
}

}  // namespace blaslite

template <int N>
inline float blaslite_dot(const float* a, const float* b) {
  static_assert(N == 2 || N == 4 || N == 5 || N == 8 || N == 9);
  if constexpr (N == 2) {
    return a[0] * b[0] + a[1] * b[1];
  } else {
    blaslite::Float4 sums = blaslite::Load(a) * blaslite::Load(b);
    if constexpr (N >= 8) sums += blaslite::Load(a + 4) * blaslite::Load(b + 4);
    const float sum = (sums[0] + sums[2]) + (sums[1] + sums[3]);
    if constexpr (N % 4 == 0) return sum;
    return sum + a[N - 1] * b[N - 1];
  }
}

// y += A x for a matrix of R rows and C columns, or y += A^T x when transposed. y is never cleared.
template <int R, int C>
inline void blaslite_matrix_vector_mul_add(BLASLITE_TRANSPOSE transpose, const float* matrix, const float* x,
                                           float* y) {
  static_assert(R == 4 || R == 5 || R == 8 || R == 9);
  for (int j = 0; j < C; ++j, matrix += R) {
    if (transpose == BLASLITE_AS_STORED) {
      blaslite::AddColumn<R>(matrix, x[j], y);
    } else {
      y[j] += blaslite_dot<R>(matrix, x);
    }
  }
}

// The same for any size, in double precision.
void blaslite_matrix_vector_mul_add(BLASLITE_TRANSPOSE transpose, int rows, int columns, const double* matrix,
                                    const double* x, double* y);
