#include "camfirm/filters/DCN/modules/fd/MatrixKernels.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/util/BlasLite.h"
#ifdef __ARM_NEON
#include <arm_neon.h>
#endif

namespace {

using blaslite::Float4;
using blaslite::Load;
using blaslite::Store;

constexpr std::int64_t kStripColumns = 8;
constexpr std::int64_t kCacheBytes = 384 * 1024;

// sum + values * factor, rounded once.
inline Float4 MultiplyAdd(Float4 values, float factor, Float4 sum) {
#ifdef __ARM_NEON
  return vfmaq_n_f32(sum, values, factor);
#else
  return Float4{std::fma(values[0], factor, sum[0]), std::fma(values[1], factor, sum[1]),
                std::fma(values[2], factor, sum[2]), std::fma(values[3], factor, sum[3])};
#endif
}

// Adds the products of the next values in each row of A, 4 or 1 of them, with as many rows of a strip of B.
template <int Steps, int Rows>
void TileStep(const float* b, const float* a, std::int64_t k, Float4 (&sums)[Rows][2]) {
  for (int row = 0; row < Rows; ++row, a += k) {
    const Float4 factors = Steps == 4 ? Load(a) : Float4{*a};
#pragma GCC unroll 4
    for (int step = 0; step < Steps; ++step) {
      sums[row][0] = MultiplyAdd(Load(b + step * kStripColumns), factors[step], sums[row][0]);
      sums[row][1] = MultiplyAdd(Load(b + step * kStripColumns + 4), factors[step], sums[row][1]);
    }
  }
}

// Adds the product of `Rows` rows of A with every 8-column strip of B. A tile of C stays in vector registers while k
// runs, so that each weight is loaded once for all its rows.
template <int Rows>
void TileRows(std::int64_t n, std::int64_t k, const float* b, const float* a, float* c, std::int64_t cStride) {
  for (std::int64_t column = 0; column + kStripColumns <= n; column += kStripColumns, b += k * kStripColumns) {
    Float4 sums[Rows][2] = {};
    std::int64_t i = 0;
    for (; i + 4 <= k; i += 4) TileStep<4>(b + i * kStripColumns, a + i, k, sums);
    for (; i < k; ++i) TileStep<1>(b + i * kStripColumns, a + i, k, sums);
    for (int row = 0; row < Rows; ++row) {
      float* out = c + row * cStride + column;
      Store(out, Load(out) + sums[row][0]);
      Store(out + 4, Load(out + 4) + sums[row][1]);
    }
  }
}

// The same for a strip of `Width` columns, if n leaves one behind the wider strips. Moves b and c on to the next.
template <int Width>
void NarrowStrip(std::int64_t m, std::int64_t n, std::int64_t k, const float*& b, const float* a, float*& c) {
  if (!(n & Width)) return;
  for (std::int64_t row = 0; row < m; ++row, a += k) {
    float sums[Width] = {};
    for (std::int64_t i = 0; i < k; ++i)
      for (int column = 0; column < Width; ++column) sums[column] = std::fma(a[i], b[i * Width + column], sums[column]);
    for (int column = 0; column < Width; ++column) c[row * n + column] += sums[column];
  }
  b += Width * k;
  c += Width;
}

void DotStrip(std::size_t height, std::size_t k, const float* w, const float* x, float* y) {
  if (height == 16) {
    Float4 sums[4] = {};
    for (std::size_t i = 0; i < k; ++i)
      for (Float4& sum : sums) {
        sum += Load(w) * x[i];
        w += 4;
      }
    for (std::size_t i = 0; i < 4; ++i) Store(y + 4 * i, sums[i]);
    return;
  }
  for (std::size_t row = 0; row < height; ++row) {
    float sum = 0;
    for (std::size_t i = 0; i < k; ++i) sum += w[SdotStripIndex(height, k, row, i)] * x[i];
    y[row] = sum;
  }
}

}  // namespace

void lite_sgemm_compute_block_4x8x2_arm64(std::int64_t m, std::int64_t n, std::int64_t k, const float* b,
                                          const float* a, float* c, std::int64_t cStride) {
  if (m % 4 != 0 || n % kStripColumns != 0) return;
  for (std::int64_t row = 0; row < m; row += 4) TileRows<4>(n, k, b, a + row * k, c + row * cStride, cStride);
}

void lite_sgemm_compute_block_2x8(std::int64_t n, std::int64_t k, const float* b, const float* a, float* c,
                                  std::int64_t cStride) {
  TileRows<2>(n, k, b, a, c, cStride);
}

// B is taken in blocks of columns that fit in the cache, and all rows of A pass over one block before the next.
void blaslite_lstm_sgemm_arm64(std::int32_t m, std::int32_t n, std::int32_t k, const float* b, const float* a,
                               float* c) {
  const std::int64_t block =
      k > 0 ? kCacheBytes / (std::int64_t{sizeof(float)} * k) / kStripColumns * kStripColumns : 0;
  if (block == 0 || m <= 0) return;
  const std::int64_t wide = n / kStripColumns * kStripColumns;
  const std::int64_t fours = m / 4 * 4;
  for (std::int64_t first = 0; first < wide; first += block) {
    const std::int64_t columns = std::min(block, wide - first);
    const float* strips = b + first * k;
    lite_sgemm_compute_block_4x8x2_arm64(fours, columns, k, strips, a, c + first, n);
    if (m & 2) lite_sgemm_compute_block_2x8(columns, k, strips, a + fours * k, c + fours * n + first, n);
    if (m & 1) TileRows<1>(columns, k, strips, a + (m - 1) * k, c + (m - 1) * n + first, n);
  }
  b += wide * k;
  c += wide;
  NarrowStrip<4>(m, n, k, b, a, c);
  NarrowStrip<2>(m, n, k, b, a, c);
  NarrowStrip<1>(m, n, k, b, a, c);
}

void blaslite_lstm_sdot_arm64(std::int64_t k, std::int64_t m, std::int64_t groups, const float* w, const float* x,
                              float* y) {
  if (m <= 0 || groups <= 0 || m % groups != 0) return;
  for (std::int64_t group = 0; group < groups; ++group, x += k) {
    for (std::size_t left = m / groups; left != 0;) {
      const std::size_t height = SdotStripRows(left);
      DotStrip(height, k, w, x, y);
      w += height * k;
      y += height;
      left -= height;
    }
  }
}

float bmVectorDotCore(const float* a, const float* b, std::uint32_t n) {
  Float4 lanes = {};
  std::uint32_t i = 0;
  for (; i + 4 <= n; i += 4) lanes += Load(a + i) * Load(b + i);
  float rest = 0;
  for (; i < n; ++i) rest += a[i] * b[i];
  return ((lanes[0] + lanes[2]) + (lanes[1] + lanes[3])) + rest;
}
