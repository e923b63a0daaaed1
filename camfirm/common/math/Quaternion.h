#pragma once

// A rotation, with the real part first.
struct _sQuaternion {
  double w = 0;
  double x = 0;
  double y = 0;
  double z = 0;
};

struct _sVector3d {
  float x = 0;
  float y = 0;
  float z = 0;
};

constexpr _sQuaternion QuaternionConjugate(const _sQuaternion& q) { return {q.w, -q.x, -q.y, -q.z}; }

// Scales to unit length. A quaternion whose norm is at most 1e-8 is returned unchanged.
_sQuaternion QuaternionNormalized(const _sQuaternion& q);

// Returns the normalised Hamilton product.
_sQuaternion QuaternionProduct(const _sQuaternion& a, const _sQuaternion& b);

// Spherical linear interpolation by the fraction `t`, without a sign flip towards the shorter arc. If the cosine of
// half the rotation between the two is below `cosLimit`, the result turns by at most acos(cosLimit); 0 sets no limit.
_sQuaternion GVSInterpolateQuaternionsByAngle(const _sQuaternion* from, const _sQuaternion* to, float t,
                                              double cosLimit);
