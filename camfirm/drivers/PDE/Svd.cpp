#include "camfirm/drivers/PDE/Svd.h"

#include <algorithm>
#include <cmath>
#include <cstddef>

extern "C" void dbdsqr_(const char* uplo, const int* n, const int* ncvt, const int* nru, const int* ncc, double* d,
                        double* e, double* vt, const int* ldvt, double* u, const int* ldu, double* c, const int* ldc,
                        double* work, int* info, std::size_t uploLength);

namespace {

constexpr int kBadSize = -99;
constexpr int kNotFinite = -1;
constexpr int kNoConvergence = 1;

// The end of a row or of a column.
struct Strided {
  double* first;
  int stride;

  double& operator[](int i) const { return first[i * stride]; }
};

// Replaces a vector by the unit normal of the Householder reflection that maps it onto its first axis, or leaves it
// zero. Returns where on that axis it lands.
double ReflectorMake(Strided v, int length) {
  double norm = 0;
  for (int i = 0; i < length; ++i) norm = std::hypot(norm, v[i]);
  if (norm == 0) return 0;
  const double image = -std::copysign(norm, v[0]);
  v[0] -= image;
  const double size = std::sqrt(2 * norm) * std::sqrt(std::fabs(v[0]));
  for (int i = 0; i < length; ++i) v[i] /= size;
  return image;
}

void Reflect(Strided normal, Strided v, int length) {
  double projection = 0;
  for (int i = 0; i < length; ++i) projection += normal[i] * v[i];
  for (int i = 0; i < length; ++i) v[i] -= 2 * projection * normal[i];
}

}  // namespace

// Reflections from the left and from the right in turn reduce A to an upper bidiagonal matrix, and are gathered in U
// and W. LAPACK's QR iteration then diagonalises the rest.
int svd_os(long size, double* a, double* u, double* s, double* w) {
  if (size < 1 || size > kSvdSizeMax) return kBadSize;
  const int n = static_cast<int>(size);
  if (n == 1) {
    *u = std::copysign(1.0, *a);
    *s = std::fabs(*a);
    *w = 1;
    return std::isfinite(*s) ? 0 : kNotFinite;
  }

  const auto column = [n](double* m, int i, int j) { return Strided{m + i + j * n, 1}; };
  const auto row = [n](double* m, int i, int j) { return Strided{m + i + j * n, n}; };
  for (int i = 0; i < n * n; ++i) u[i] = w[i] = i % (n + 1) == 0;

  double superdiagonal[kSvdSizeMax] = {};
  for (int k = 0; k < n; ++k) {
    const Strided left = column(a, k, k);
    s[k] = ReflectorMake(left, n - k);
    if (!std::isfinite(s[k])) return k ? -k : kNotFinite;
    for (int j = k + 1; j < n; ++j) Reflect(left, column(a, k, j), n - k);
    for (int i = 0; i < n; ++i) Reflect(left, row(u, i, k), n - k);
    if (k == n - 1) break;

    const Strided right = row(a, k, k + 1);
    superdiagonal[k] = ReflectorMake(right, n - k - 1);
    if (!std::isfinite(superdiagonal[k])) return k ? k : kNotFinite;
    for (int i = k + 1; i < n; ++i) Reflect(right, row(a, i, k + 1), n - k - 1);
    for (int j = 0; j < n; ++j) Reflect(right, column(w, k + 1, j), n - k - 1);
  }

  const int none = 0, one = 1;
  double work[4 * kSvdSizeMax];
  int info = 0;
  dbdsqr_("U", &n, &n, &n, &none, s, superdiagonal, w, &n, u, &n, nullptr, &one, work, &info, 1);
  return info ? kNoConvergence : 0;
}
