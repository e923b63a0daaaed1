#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>
#include <utility>

#include "camfirm/ffw64_rtxc/ffw/rtxc/ffwHeap.h"

// The matrices and the camera model of the depth engine's register producers.
namespace MathLibs {

// Row-major.
template <unsigned M, unsigned N, typename T>
struct MatrixMxN {
  T e[M * N] = {};

  static MatrixMxN From(const T (&values)[M * N]) {
    MatrixMxN matrix;
    std::copy_n(values, M * N, matrix.e);
    return matrix;
  }
  T& operator[](unsigned index) { return e[index]; }
  T operator[](unsigned index) const { return e[index]; }
  T operator()(unsigned row, unsigned column) const { return e[row * N + column]; }

  friend MatrixMxN operator+(MatrixMxN a, const MatrixMxN& b) {
    for (unsigned i = 0; i < M * N; ++i) a[i] += b[i];
    return a;
  }
  friend MatrixMxN operator-(const MatrixMxN& a, const MatrixMxN& b) { return a + b * -1; }
  friend MatrixMxN operator*(MatrixMxN a, T factor) {
    for (T& element : a.e) element *= factor;
    return a;
  }
  friend MatrixMxN operator/(MatrixMxN a, T divisor) {
    for (T& element : a.e) element /= divisor;
    return a;
  }
};

using Matrix3 = MatrixMxN<3, 3, double>;
using Vector3 = MatrixMxN<1, 3, double>;  // It acts as a column on the right of a matrix.

inline constexpr Matrix3 kIdentity = {{1, 0, 0, 0, 1, 0, 0, 0, 1}};
inline constexpr Vector3 kAxisZ = {{0, 0, 1}};

Matrix3 operator*(const Matrix3& a, const Matrix3& b);
Vector3 operator*(const Matrix3& a, const Vector3& v);
Matrix3 Transposed(const Matrix3& a);
Matrix3 Inverse(const Matrix3& a);
Matrix3 Outer(const Vector3& column, const Vector3& row);
Vector3 Cross(const Vector3& a, const Vector3& b);
inline double Dot(const Vector3& a, const Vector3& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
inline double Norm(const Vector3& v) { return std::sqrt(Dot(v, v)); }

// A row-major matrix of zeros on the heap, or a view of somebody else's values. It is empty if the heap is exhausted.
class DynMatrix {
 public:
  DynMatrix(std::uint32_t rows, std::uint32_t columns)
      : DynMatrix(rows, columns, static_cast<double*>(_ffwCalloc(rows * columns, sizeof(double)))) {
    ownsData_ = data_ != nullptr;
  }
  DynMatrix(std::uint32_t rows, std::uint32_t columns, double* data)
      : rows_(data ? rows : 0), columns_(data ? columns : 0), data_(data) {}
  DynMatrix(DynMatrix&& other)
      : rows_(other.rows_),
        columns_(other.columns_),
        data_(other.data_),
        ownsData_(std::exchange(other.ownsData_, false)) {}
  ~DynMatrix() {
    if (ownsData_) _ffwFree(data_);
  }

  std::uint32_t Rows() const { return rows_; }
  std::uint32_t Columns() const { return columns_; }
  std::span<double> Values() const { return {data_, rows_ * columns_}; }
  double& operator()(std::uint32_t row, std::uint32_t column) const { return data_[row * columns_ + column]; }

 private:
  std::uint32_t rows_;
  std::uint32_t columns_;
  double* data_;
  bool ownsData_ = false;
};

// The product; a 1 x 1 matrix on either side acts as a scalar.
DynMatrix matrixMultiply(const DynMatrix& a, const DynMatrix& b);

// A pinhole camera with radial distortion. Lengths are in the calibration's unit. A copy shares the two tables.
template <typename T>
struct _CamParams {
  static constexpr std::uint32_t kKnots = 256;

  T focal = 0;
  T cx = 0;
  T cy = 0;
  std::uint32_t tableLength = 0;
  T* undistortedRadii = nullptr;
  T* distortedRadii = nullptr;
  T pixelScale = 0;  // The size of a pixel of the engine's grid.
  MatrixMxN<1, 3, T> position;
  MatrixMxN<1, 3, T> eulerAngles;  // Milliradians.
  MatrixMxN<3, 3, T> rotation;     // From the camera to the world.
  T maxRadius = 0;
  std::uint32_t width = 0;  // On the engine's grid.
  std::uint32_t height = 0;
  std::uint32_t fullWidth = 0;
  std::uint32_t fullHeight = 0;

  T CentreX() const { return cx / pixelScale; }  // Pixels.
  T CentreY() const { return cy / pixelScale; }
  MatrixMxN<1, 3, T> OpticalAxis() const { return {{rotation[2], rotation[5], rotation[8]}}; }
  std::span<const T> Undistorted() const { return {undistortedRadii, tableLength}; }
  std::span<const T> Distorted() const { return {distortedRadii, tableLength}; }
};
using Camera = _CamParams<double>;

void AllocCamParams(Camera& camera);  // The tables are null if the heap is exhausted.
void FreeCamParams(Camera& camera);
int CopyCamParams(Camera& destination, const Camera& source);

}  // namespace MathLibs

namespace Algo {
std::uint32_t Lcm(std::uint32_t a, std::uint32_t b);  // 0 if either is 0.
}
