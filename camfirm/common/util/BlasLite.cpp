#include "camfirm/common/util/BlasLite.h"

void blaslite_matrix_vector_mul_add(BLASLITE_TRANSPOSE transpose, int rows, int columns, const double* matrix,
                                    const double* x, double* y) {
  for (int j = 0; j < columns; ++j, matrix += rows) {
    for (int i = 0; i < rows; ++i) {
      if (transpose == BLASLITE_AS_STORED) {
        y[i] += matrix[i] * x[j];
      } else {
        y[j] += matrix[i] * x[i];
      }
    }
  }
}
