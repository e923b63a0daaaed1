#include "camfirm/drivers/VIS/Rotations.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace {

using Matrix = std::array<double, 9>;

Matrix Product(const Matrix& a, const Matrix& b) {
  Matrix product;
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column)
      product[3 * row + column] =
          a[3 * row] * b[column] + a[3 * row + 1] * b[3 + column] + a[3 * row + 2] * b[6 + column];
  return product;
}

struct Turn {
  explicit Turn(float degrees) {
    const auto angle = static_cast<float>(degrees * std::numbers::pi / 180);
    cosine = std::cos(angle);
    sine = std::sin(angle);
  }

  double cosine, sine;
};

}  // namespace

double* GVSRotationMatrixFromQuaternion(double* out, double w, double x, double y, double z) {
  const float twoX = 2 * x, twoY = 2 * y, twoZ = 2 * z;
  const float xx = twoX * x, yy = twoY * y, zz = twoZ * z;
  const float xy = twoX * y, xz = twoX * z, yz = twoY * z;
  const float wx = twoX * w, wy = twoY * w, wz = twoZ * w;
  const Matrix matrix = {1.0 - yy - zz, xy + wz, xz - wy, xy - wz,      1.0 - xx - zz,
                         yz + wx,       xz + wy, yz - wx, 1.0 - xx - yy};
  std::ranges::copy(matrix, out);
  return out;
}

_sQuaternion GVSAlignQuaternion(_sQuaternion q, const double* matrix) {
  const double sine = std::sqrt(1 - q.w * q.w);
  if (!(sine > 1e-10)) return q;
  const float x = q.x / sine, y = q.y / sine, z = q.z / sine;
  const auto component = [&](const double* row) { return static_cast<float>(row[0] * x + row[1] * y + row[2] * z); };
  return {q.w, sine * component(matrix), sine * component(matrix + 3), sine * component(matrix + 6)};
}

double* RotationMatrixFromAngles(double* out, float a, float b, float c) {
  const Turn x(a), y(b), z(c);
  const Matrix aboutX = {1, 0, 0, 0, x.cosine, x.sine, 0, -x.sine, x.cosine};
  const Matrix aboutY = {y.cosine, 0, y.sine, 0, 1, 0, -y.sine, 0, y.cosine};
  const Matrix aboutZ = {z.cosine, z.sine, 0, -z.sine, z.cosine, 0, 0, 0, 1};
  std::ranges::copy(Product(aboutZ, Product(aboutY, aboutX)), out);
  return out;
}
