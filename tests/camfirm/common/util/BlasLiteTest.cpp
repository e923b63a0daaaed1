/*
 * Pins down the order in which the float kernels add, and then checks the products of matrix and
 * vector for a list of sizes. The order tests use 1e8f, beside which a 1 is lost in single
 * precision, so that a different order changes the result. The size tests use small integers
 * instead, where the order doesn't matter, and compare the fixed-size float kernels and the
 * run-time-size double kernels with plain loops.
 */
#include "camfirm/common/util/BlasLite.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

TEST(BlasLiteTest, FormsDotProductsInTheirFixedOrder) {
  const float ones[9] = {1, 1, 1, 1, 1, 1, 1, 1, 1};
  // Large terms cancel only where the order pairs them before a small one is lost.
  const float four[] = {1e8f, 1, -1e8f, 1};
  // Elements 0 and 2 are paired, and 1 and 3: (1e8 - 1e8) + (1 + 1) = 2. With the large terms in
  // different pairs, as in the next case, both ones are lost and 0 remains.
  EXPECT_EQ(blaslite_dot<4>(four, ones), 2);
  const float swapped[] = {1e8f, -1e8f, 1, 1};
  EXPECT_EQ(blaslite_dot<4>(swapped, ones), 0);
  // The fifth product is added after the sum of the first four, in which the 1 is already lost.
  const float five[] = {1e8f, 0, 0, 1, -1e8f};
  EXPECT_EQ(blaslite_dot<5>(five, ones), 0);
  // Eight elements are first paired four apart, so 1e8 meets -1e8 before anything else is added.
  // Two separate sums of four would lose the ones and give 0.
  const float nine[] = {1e8f, 1, 0, 1, -1e8f, 1, 0, 1, 1};
  EXPECT_EQ(blaslite_dot<8>(nine, ones), 4);
  EXPECT_EQ(blaslite_dot<9>(nine, ones), 5);
  EXPECT_EQ(blaslite_dot<2>(four, ones), 1e8f);
}

TEST(BlasLiteTest, AddsAMatrixColumnByColumn) {
  // The matrix is stored by columns, {1e8, 0, 0, 1} and {1, 0, 0, 1}. y[0] runs from -1e8 to 0 and
  // then to 1; summing the row first would lose the 1 and give 0.
  const float matrix[8] = {1e8f, 0, 0, 1, 1, 0, 0, 1};
  const float x[2] = {1, 1};
  float y[4] = {-1e8f, 0, 0, 3};
  blaslite_matrix_vector_mul_add<4, 2>(BLASLITE_AS_STORED, matrix, x, y);
  EXPECT_EQ(y[0], 1);
  EXPECT_EQ(y[3], 5);
}

// Not symmetric in i and j, so that a mix-up of rows and columns changes the products.
int element(int i, int j) { return 7 * i - 3 * j + i * j % 5; }

// Small integers, so that every order gives the exact sums.
template <int R, int C>
void multiplyBothWays() {
  // x and y have room for the largest size. The whole of y is compared, so elements beyond the
  // product's length must keep their 100.
  std::vector<float> matrix(R * C), x(9), y(9, 100);
  for (int i = 0; i < 9; ++i) x[i] = i - 4;
  // Column by column: with five rows, index 7 is row 2 of column 1.
  for (int i = 0; i < R * C; ++i) matrix[i] = element(i % R, i / R);
  const std::vector<double> matrix64(matrix.begin(), matrix.end()), x64(x.begin(), x.end());
  std::vector<double> y64(9, 100);

  std::vector<float> expected(9, 100);
  for (int i = 0; i < R; ++i) {
    for (int j = 0; j < C; ++j) expected[i] += element(i, j) * x[j];
  }
  blaslite_matrix_vector_mul_add<R, C>(BLASLITE_AS_STORED, matrix.data(), x.data(), y.data());
  blaslite_matrix_vector_mul_add(BLASLITE_AS_STORED, R, C, matrix64.data(), x64.data(), y64.data());
  EXPECT_EQ(y, expected) << R << "x" << C;
  EXPECT_EQ(y64, std::vector<double>(expected.begin(), expected.end()));

  // y isn't reset, so the transposed product adds to the first one, in expected as well. Here R
  // inputs give C outputs.
  for (int j = 0; j < C; ++j) {
    for (int i = 0; i < R; ++i) expected[j] += element(i, j) * x[i];
  }
  blaslite_matrix_vector_mul_add<R, C>(BLASLITE_TRANSPOSED, matrix.data(), x.data(), y.data());
  blaslite_matrix_vector_mul_add(BLASLITE_TRANSPOSED, R, C, matrix64.data(), x64.data(), y64.data());
  EXPECT_EQ(y, expected) << R << "x" << C;
  EXPECT_EQ(y64, std::vector<double>(expected.begin(), expected.end()));
}

TEST(BlasLiteTest, MultipliesEverySizeAsStoredAndTransposed) {
  multiplyBothWays<4, 4>();
  multiplyBothWays<5, 5>();
  multiplyBothWays<9, 9>();
  multiplyBothWays<9, 2>();
  multiplyBothWays<5, 2>();
  multiplyBothWays<8, 2>();
  multiplyBothWays<8, 8>();
  multiplyBothWays<4, 2>();
  multiplyBothWays<4, 3>();
}

}  // namespace
