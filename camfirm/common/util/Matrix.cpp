#include "camfirm/common/util/Matrix.h"

#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

namespace {

template <typename Element>
Element RowTimesColumn(const MatrixOf<Element>& a, const MatrixOf<Element>& b, std::uint32_t row,
                       std::uint32_t column) {
  Element sum = 0;
  for (std::uint32_t k = 0; k < a.columns; ++k) sum += a.data[row * a.columns + k] * b.data[k * b.columns + column];
  return sum;
}

template <typename Element>
void Multiply(const MatrixOf<Element>* a, const MatrixOf<Element>* b, MatrixOf<Element>* result) {
  if (!a || !b || !result) {
    CLogger::Print("ERROR: NULL input! %p %p %p\n", a, b, result);
    return;
  }
  if (a->columns != b->rows || result->rows != a->rows || result->columns != b->columns) {
    CLogger::Print("ERROR: Matrix size not match! %d x %d, %d x %d, %d x %d\n", a->rows, a->columns, b->rows,
                   b->columns, result->rows, result->columns);
    return;
  }
  for (std::uint32_t i = 0; i < result->rows; ++i) {
    for (std::uint32_t j = 0; j < result->columns; ++j) {
      result->data[i * result->columns + j] = RowTimesColumn(*a, *b, i, j);
    }
  }
}

}  // namespace

void MatrixAdd(const sMatrix* a, const sMatrix* b, sMatrix* result, int factor) {
  if (a->rows != b->rows || a->rows != result->rows) {
    CLogger::Print("MatrixAdd: ERROR unbalanced row number!\n");
    return;
  }
  if (a->columns != b->columns || a->columns != result->columns) {
    CLogger::Print("MatrixAdd: ERROR unbalanced col number!\n");
    return;
  }
  const auto k = static_cast<float>(factor);
  for (std::uint32_t i = 0; i < a->rows * a->columns; ++i) result->data[i] = a->data[i] + k * b->data[i];
}

void MatrixMult(const sMatrix* a, const sMatrix* b, sMatrix* result) { Multiply(a, b, result); }

void dMatrixMult(const dMatrix* a, const dMatrix* b, dMatrix* result) { Multiply(a, b, result); }

void MatrixRotate(sMatrix* result, const sMatrix* source, int) {
  result->rows = source->columns;
  result->columns = source->rows;
  for (std::uint32_t i = 0; i < result->rows; ++i) {
    for (std::uint32_t j = 0; j < result->columns; ++j) {
      result->data[i * result->columns + j] = source->data[j * source->columns + i];
    }
  }
}
