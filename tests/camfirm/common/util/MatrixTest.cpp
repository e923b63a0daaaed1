/*
 * Checks multiplication, transposition and scaled addition of matrices that store their elements
 * by rows in arrays owned by the caller. The fixture's matrices are views of its arrays a and b,
 * and results go to c. Errors are reported through the log, which the tests capture.
 */
#include "camfirm/common/util/Matrix.h"

#include <gtest/gtest.h>

#include <array>

#include "tests/camfirm/LogCapture.h"

namespace {

class MatrixTest : public testing::Test {
 protected:
  LogCapture log;
  std::array<float, 6> a{1, 2, 3, 4, 5, 6};
  std::array<float, 6> b{7, 8, 9, 10, 11, 12};
  std::array<float, 6> c{};
  const sMatrix a23{2, 3, a.data()};
  const sMatrix b32{3, 2, b.data()};
  const sMatrix b23{2, 3, b.data()};
};

TEST_F(MatrixTest, MultipliesAndTransposes) {
  sMatrix product{2, 2, c.data()};
  MatrixMult(&a23, &b32, &product);
  // The first element is 1 * 7 + 2 * 9 + 3 * 11 = 58. The product fills four places, and the last
  // two must stay 0.
  EXPECT_EQ(c, (std::array<float, 6>{58, 64, 139, 154}));

  // (A B)^T = B^T A^T
  std::array<float, 6> aData, bData, cData{};
  // The shapes start as 0 x 0, because MatrixRotate() sets them; otherwise the multiplication
  // below would refuse them.
  sMatrix aT{0, 0, aData.data()}, bT{0, 0, bData.data()}, transposed{2, 2, cData.data()};
  MatrixRotate(&aT, &a23, 90);
  MatrixRotate(&bT, &b32, 90);
  MatrixMult(&bT, &aT, &transposed);
  EXPECT_EQ(cData, (std::array<float, 6>{58, 139, 64, 154}));

  double x[] = {2, 0, 0, 2}, y[] = {1, 2, 3, 4}, z[4];
  const dMatrix twice{2, 2, x}, right{2, 2, y};
  dMatrix result{2, 2, z};
  dMatrixMult(&twice, &right, &result);
  EXPECT_EQ(z[1], 4);
  EXPECT_EQ(z[2], 6);
}

TEST_F(MatrixTest, AddsAMultiple) {
  sMatrix sum{2, 3, c.data()};
  // The last argument scales the second matrix: 1 - 2 * 7 = -13.
  MatrixAdd(&a23, &b23, &sum, -2);
  EXPECT_EQ(c, (std::array<float, 6>{-13, -14, -15, -16, -17, -18}));
}

TEST_F(MatrixTest, RefusesShapesThatDontFit) {
  sMatrix result{2, 2, c.data()};
  MatrixMult(&a23, &b23, &result);
  EXPECT_EQ(log.take(), "ERROR: Matrix size not match! 2 x 3, 2 x 3, 2 x 2\n");
  MatrixAdd(&a23, &b32, &result, 1);
  EXPECT_EQ(log.take(), "MatrixAdd: ERROR unbalanced row number!\n");
  MatrixAdd(&a23, &b23, &result, 1);
  EXPECT_EQ(log.take(), "MatrixAdd: ERROR unbalanced col number!\n");
  MatrixMult(&a23, nullptr, &result);
  EXPECT_EQ(log.take().find("ERROR: NULL input! "), 0u);
  // None of the refused calls has written to the result.
  EXPECT_EQ(c, (std::array<float, 6>{}));
}

}  // namespace
