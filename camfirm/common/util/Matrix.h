#pragma once

#include <cstdint>

// Matrices stored row by row in memory of the caller.
template <typename Element>
struct MatrixOf {
  std::uint32_t rows;
  std::uint32_t columns;
  Element* data;
};
using sMatrix = MatrixOf<float>;
using dMatrix = MatrixOf<double>;

// Where shapes don't fit, these log it and leave the result as it was. A result's rows and columns are set by the
// caller, and its memory must not overlap the factors'.
void MatrixAdd(const sMatrix* a, const sMatrix* b, sMatrix* result, int factor);  // a + factor * b
void MatrixMult(const sMatrix* a, const sMatrix* b, sMatrix* result);
void dMatrixMult(const dMatrix* a, const dMatrix* b, dMatrix* result);

// Makes `result` the transpose, with its rows and columns.
void MatrixRotate(sMatrix* result, const sMatrix* source, int unused);
