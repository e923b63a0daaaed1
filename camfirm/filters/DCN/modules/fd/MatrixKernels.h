#pragma once

#include <cstddef>
#include <cstdint>

// Single-precision products with weights that are stored in the order in which the kernels stream them. Shapes that a
// kernel does not take leave its output untouched.

// C += A B. A has m rows of k and C has m rows of n; B is packed as SgemmPackedIndex says. k is 1 to 12288.
void blaslite_lstm_sgemm_arm64(std::int32_t m, std::int32_t n, std::int32_t k, const float* b, const float* a,
                               float* c);
// The same for m a multiple of 4 and n a multiple of 8, and for two rows.
void lite_sgemm_compute_block_4x8x2_arm64(std::int64_t m, std::int64_t n, std::int64_t k, const float* b,
                                          const float* a, float* c, std::int64_t cStride);
void lite_sgemm_compute_block_2x8(std::int64_t n, std::int64_t k, const float* b, const float* a, float* c,
                                  std::int64_t cStride);

// y = W x for each of `groups` matrices of m / groups rows and k columns, packed as SdotPackedIndex says. Each group
// has k inputs of its own.
void blaslite_lstm_sdot_arm64(std::int64_t k, std::int64_t m, std::int64_t groups, const float* w, const float* x,
                              float* y);

float bmVectorDotCore(const float* a, const float* b, std::uint32_t n);

// The columns are cut into strips of 8, then at most one each of 4, 2 and 1. A strip is stored row by row.
constexpr std::size_t SgemmPackedIndex(std::size_t rows, std::size_t columns, std::size_t row, std::size_t column) {
  std::size_t first = column / 8 * 8;
  std::size_t width = 8;
  for (;; first += width) {
    while (width > columns - first) width /= 2;
    if (column < first + width) return first * rows + row * width + column - first;
  }
}

// The rows are cut into strips of 16, then at most one each of 8 and 4, and the rest. So a matrix can be cut after any
// whole strip.
inline constexpr std::size_t kSdotStripRows = 16;
constexpr std::size_t SdotStripRows(std::size_t left) {
  return left >= kSdotStripRows ? kSdotStripRows : left >= 8 ? 8 : left >= 4 ? 4 : left;
}

// The place of an element within a strip of `height` rows. Strips of 16 and 4 are stored column by column. One of 8 has
// chunks of four columns, the upper half before the lower. Smaller ones have chunks of 4, 2 and 1 columns, row by row.
constexpr std::size_t SdotStripIndex(std::size_t height, std::size_t columns, std::size_t row, std::size_t column) {
  const std::size_t chunked = columns / 4 * 4;
  if (height == 8 && column < chunked) return column / 4 * 32 + row / 4 * 16 + column % 4 * 4 + row % 4;
  if (height >= 4) return column * height + row;
  const std::size_t width = column < chunked ? 4 : column < columns / 2 * 2 ? 2 : 1;
  return column / width * width * height + row * width + column % width;
}

constexpr std::size_t SdotPackedIndex(std::size_t rows, std::size_t columns, std::size_t row, std::size_t column) {
  std::size_t first = 0;
  while (row >= first + SdotStripRows(rows - first)) first += SdotStripRows(rows - first);
  return first * columns + SdotStripIndex(SdotStripRows(rows - first), columns, row - first, column);
}
