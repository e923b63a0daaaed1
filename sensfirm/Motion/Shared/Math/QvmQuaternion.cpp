#include "sensfirm/Motion/Shared/Math/QvmQuaternion.h"

#include <cmath>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"

namespace QvmQuaternion {

QvmQuaternionf normalize(QvmQuaternionf q) {
  const float n = std::sqrt(q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w);
  return n == 0 ? kIdentity : QvmQuaternionf{q.x / n, q.y / n, q.z / n, q.w / n};
}

QvmQuaternionf conjugate(QvmQuaternionf q) { return normalize({-q.x, -q.y, -q.z, q.w}); }

QvmQuaternionf multiply(QvmQuaternionf a, QvmQuaternionf b) {
  const QvmVector3f u{b.x, b.y, b.z};
  const QvmVector3f v{a.x, a.y, a.z};
  const QvmVector3f axis = v * b.w + u * a.w + QvmVector3::cross(u, v);
  return normalize({axis.x, axis.y, axis.z, b.w * a.w - QvmVector3::dot(u, v)});
}

QvmQuaternionf fromRotationVector(QvmVector3f v) {
  const float half = QvmVector3::norm(v) / 2;
  const QvmVector3f axis = v * (half > 0 ? std::sin(half) / half * 0.5f : 0.5f);
  return {axis.x, axis.y, axis.z, std::cos(half)};
}

// Shepperd's method: the component that is surely not small comes from the diagonal, and the others from it.
QvmQuaternionf fromMatrix(const QvmMatrix3f& r) {
  const QvmVector3f antisymmetric{r(2, 1) - r(1, 2), r(0, 2) - r(2, 0), r(1, 0) - r(0, 1)};
  if (const float trace = QvmMatrix3::trace(r); trace > 0) {
    const float w = std::sqrt(1 + trace) / 2;
    const QvmVector3f axis = antisymmetric / (4 * w);
    return {axis.x, axis.y, axis.z, w};
  }
  const std::size_t i = r(0, 0) > r(1, 1) && r(0, 0) > r(2, 2) ? 0 : r(1, 1) > r(2, 2) ? 1 : 2;
  const std::size_t j = (i + 1) % 3;
  const std::size_t k = (i + 2) % 3;
  QvmVector3f axis{};
  axis[i] = std::sqrt(1 + r(i, i) - r(j, j) - r(k, k)) / 2;
  axis[j] = (r(i, j) + r(j, i)) / (4 * axis[i]);
  axis[k] = (r(i, k) + r(k, i)) / (4 * axis[i]);
  return {axis.x, axis.y, axis.z, antisymmetric[i] / (4 * axis[i])};
}

QvmMatrix3f toMatrix(QvmQuaternionf q) {
  const auto [x, y, z, w] = q;
  return {{1 - 2 * (y * y + z * z), 2 * (x * y + w * z), 2 * (x * z - w * y),  //
           2 * (x * y - w * z), 1 - 2 * (x * x + z * z), 2 * (y * z + w * x),  //
           2 * (x * z + w * y), 2 * (y * z - w * x), 1 - 2 * (x * x + y * y)}};
}

QvmVector3f headingAxis(QvmQuaternionf q) {
  constexpr QvmVector3f kAhead{0, 1, 0};
  const QvmVector3f down = downInBody(q);
  const float sideways = std::sqrt(down.x * down.x + down.y * down.y);
  const float face = down.z > sideways ? 1 : -1;
  const QvmVector3f hinge = QvmVector3::cross(down, {0, 0, face});
  const float length = QvmVector3::norm(hinge);
  if (length <= kQvmSin10Degrees) return kAhead;
  const float angle = std::atan2(sideways, face * down.z);
  return rotate(fromRotationVector(hinge * (-angle / length)), kAhead);
}

float headingDeg(QvmQuaternionf q) {
  const QvmVector3f ahead = rotate(q, headingAxis(q));
  return QvmWrapDegrees360(std::atan2(-ahead.y, ahead.x) * kQvmDegreesPerRadian);
}

}  // namespace QvmQuaternion
