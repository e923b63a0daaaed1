#pragma once

inline constexpr long kSvdSizeMax = 9;

// Decomposes the n x n matrix A = U diag(S) W, with S falling and not negative; row i of W is the right singular vector
// of S[i]. All matrices are column-major, and A is destroyed. Returns 0, -99 for a size outside 1 to kSvdSizeMax, and
// another value if A is not finite or the iteration does not converge.
int svd_os(long n, double* a, double* u, double* s, double* w);
