#include "camfirm/common/math/Quaternion.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double kNegligible = 1e-8;

}  // namespace

_sQuaternion QuaternionNormalized(const _sQuaternion& q) {
  const double norm = std::sqrt(q.w * q.w + q.x * q.x + q.y * q.y + q.z * q.z);
  if (!(norm > kNegligible)) return q;
  return {q.w / norm, q.x / norm, q.y / norm, q.z / norm};
}

_sQuaternion QuaternionProduct(const _sQuaternion& a, const _sQuaternion& b) {
  return QuaternionNormalized({.w = a.w * b.w - a.x * b.x - a.y * b.y - a.z * b.z,
                               .x = a.w * b.x + a.x * b.w + a.y * b.z - a.z * b.y,
                               .y = a.w * b.y + a.y * b.w + a.z * b.x - a.x * b.z,
                               .z = a.w * b.z + a.z * b.w + a.x * b.y - a.y * b.x});
}

_sQuaternion GVSInterpolateQuaternionsByAngle(const _sQuaternion* from, const _sQuaternion* to, float t,
                                              double cosLimit) {
  const _sQuaternion delta = QuaternionProduct(QuaternionConjugate(*from), *to);
  const double cosine = std::abs(delta.w);
  if (cosine > 1) return *from;
  double fraction = t;
  if (cosine < cosLimit) fraction = std::min(fraction, std::acos(cosLimit) / (2 * std::acos(cosine)));

  const double halfAngle = std::acos(delta.w);
  const double sine = std::sin(halfAngle);
  const double partial = halfAngle * fraction;
  const double scale = sine > kNegligible ? std::sin(partial) / sine : fraction;
  return QuaternionProduct(
      *from, QuaternionNormalized({std::cos(partial), delta.x * scale, delta.y * scale, delta.z * scale}));
}
