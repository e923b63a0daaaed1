#include "camfirm/drivers/NVMParser/Pose.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "camfirm/common/util/Matrix.h"

namespace Nvm {

void Euler2Rot(const Coordinate3D& angles, double (*matrix)[3]) {
  const auto cosineAndSine = [](double angle) {
    return std::pair<double, double>{std::cos(static_cast<float>(angle)), std::sin(static_cast<float>(angle))};
  };
  const auto [cx, sx] = cosineAndSine(angles.x);
  const auto [cy, sy] = cosineAndSine(angles.y);
  const auto [cz, sz] = cosineAndSine(angles.z);
  double x[] = {1, 0, 0, 0, cx, -sx, 0, sx, cx};
  double y[] = {cy, 0, sy, 0, 1, 0, -sy, 0, cy};
  double z[] = {cz, -sz, 0, sz, cz, 0, 0, 0, 1};
  double zy[9], zyx[9];
  dMatrix rx{3, 3, x}, ry{3, 3, y}, rz{3, 3, z}, rzy{3, 3, zy}, rzyx{3, 3, zyx};
  dMatrixMult(&rz, &ry, &rzy);
  dMatrixMult(&rzy, &rx, &rzyx);
  for (int row = 0; row < 3; ++row) std::copy_n(zyx + 3 * row, 3, matrix[row]);
}

// The models differ in the direction of one axis and in which camera is the reference. So the angles are mirrored and
// turned into a matrix, whose transpose is the opposite rotation, and the new angles are read from that.
std::uint8_t CoordinateConvertByModel(std::uint8_t model, Coordinate3D& translation, Coordinate3D& rotation) {
  constexpr double kDegree = std::numbers::pi / 180;
  if (model != kModelMirroredX && model != kModelMirroredZ) return kModelNative;
  const bool mirrorsX = model == kModelMirroredX;
  (mirrorsX ? translation.x : translation.z) *= -1;

  double r[3][3];
  Euler2Rot({-rotation.x * kDegree, (mirrorsX ? -rotation.y : rotation.y) * kDegree, -rotation.z * kDegree}, r);
  const float cosineY = std::sqrt(static_cast<float>(r[1][2] * r[1][2] + r[2][2] * r[2][2]));
  rotation = {std::atan2(r[1][2], r[2][2]) / kDegree, std::atan2(-r[0][2], double{cosineY}) / -kDegree,
              std::atan2(r[0][1], r[0][0]) / -kDegree};
  return kModelNative;
}

}  // namespace Nvm
