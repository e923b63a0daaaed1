#include "camfirm/drivers/PDE/MathLibs.h"

#include <numeric>

namespace MathLibs {

Matrix3 operator*(const Matrix3& a, const Matrix3& b) {
  Matrix3 product;
  for (unsigned i = 0; i < 9; ++i)
    for (unsigned k = 0; k < 3; ++k) product[i] += a(i / 3, k) * b(k, i % 3);
  return product;
}

Vector3 operator*(const Matrix3& a, const Vector3& v) {
  Vector3 product;
  for (unsigned i = 0; i < 3; ++i) product[i] = a(i, 0) * v[0] + a(i, 1) * v[1] + a(i, 2) * v[2];
  return product;
}

Matrix3 Transposed(const Matrix3& a) { return {{a[0], a[3], a[6], a[1], a[4], a[7], a[2], a[5], a[8]}}; }

Matrix3 Inverse(const Matrix3& a) {
  const Vector3 r0 = {{a[0], a[1], a[2]}}, r1 = {{a[3], a[4], a[5]}}, r2 = {{a[6], a[7], a[8]}};
  const Vector3 c0 = Cross(r1, r2), c1 = Cross(r2, r0), c2 = Cross(r0, r1);
  return Matrix3{{c0[0], c1[0], c2[0], c0[1], c1[1], c2[1], c0[2], c1[2], c2[2]}} / Dot(r0, c0);
}

Matrix3 Outer(const Vector3& column, const Vector3& row) {
  Matrix3 product;
  for (unsigned i = 0; i < 9; ++i) product[i] = column[i / 3] * row[i % 3];
  return product;
}

Vector3 Cross(const Vector3& a, const Vector3& b) {
  return {{a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]}};
}

static DynMatrix Scaled(const DynMatrix& a, double factor) {
  DynMatrix product(a.Rows(), a.Columns());
  for (std::size_t i = 0; i < product.Values().size(); ++i) product.Values()[i] = a.Values()[i] * factor;
  return product;
}

DynMatrix matrixMultiply(const DynMatrix& a, const DynMatrix& b) {
  if (a.Values().size() == 1) return Scaled(b, a(0, 0));
  if (b.Values().size() == 1) return Scaled(a, b(0, 0));
  DynMatrix product(a.Rows(), b.Columns());
  for (std::uint32_t row = 0; row < product.Rows(); ++row)
    for (std::uint32_t column = 0; column < product.Columns(); ++column)
      for (std::uint32_t k = 0; k < a.Columns(); ++k) product(row, column) += a(row, k) * b(k, column);
  return product;
}

void AllocCamParams(Camera& camera) {
  camera.tableLength = Camera::kKnots;
  camera.undistortedRadii = static_cast<double*>(_ffwMalloc(Camera::kKnots * sizeof(double)));
  camera.distortedRadii = static_cast<double*>(_ffwMalloc(Camera::kKnots * sizeof(double)));
}

void FreeCamParams(Camera& camera) {
  if (camera.undistortedRadii) _ffwFree(std::exchange(camera.undistortedRadii, nullptr));
  if (camera.distortedRadii) _ffwFree(std::exchange(camera.distortedRadii, nullptr));
}

int CopyCamParams(Camera& destination, const Camera& source) {
  destination = source;
  return 0;
}

}  // namespace MathLibs

std::uint32_t Algo::Lcm(std::uint32_t a, std::uint32_t b) { return a && b ? a / std::gcd(a, b) * b : 0; }
