#pragma once

#include "sensfirm/Motion/Shared/Math/QvmMatrix3.h"

// Products follow Hamilton's convention. An attitude rotates body vectors into the reference frame, whose z axis points
// up. Like QvmVector3f it has no initialisers.
struct QvmQuaternionf {
  float x, y, z, w;
};

namespace QvmQuaternion {

inline constexpr QvmQuaternionf kIdentity{0, 0, 0, 1};
inline constexpr QvmVector3f kDown{0, 0, -1};  // in the reference frame

QvmQuaternionf normalize(QvmQuaternionf q);  // zero gives the identity
QvmQuaternionf conjugate(QvmQuaternionf q);  // normalised

// The product b ⊗ a, normalised: mind the order. multiply(increment, attitude) turns a body about its own axes.
QvmQuaternionf multiply(QvmQuaternionf a, QvmQuaternionf b);

QvmQuaternionf fromRotationVector(QvmVector3f v);  // radians
QvmQuaternionf fromMatrix(const QvmMatrix3f& rotation);
QvmMatrix3f toMatrix(QvmQuaternionf q);

// The attitude after a turn about a rotation vector in body coordinates.
inline QvmQuaternionf advance(QvmQuaternionf attitude, QvmVector3f turn) {
  return multiply(fromRotationVector(turn), attitude);
}

inline QvmVector3f rotate(QvmQuaternionf q, QvmVector3f v) { return toMatrix(q) * v; }
inline QvmVector3f downInBody(QvmQuaternionf q) { return -QvmMatrix3::row(toMatrix(q), 2); }
inline QvmVector3f northInBody(QvmQuaternionf q) { return QvmMatrix3::row(toMatrix(q), 0); }

// The body's direction that counts as ahead: the y axis when it lies flat, else that axis tilted back into the level.
QvmVector3f headingAxis(QvmQuaternionf q);
// Of that direction, clockwise from the reference x axis, in [0, 360).
float headingDeg(QvmQuaternionf q);

}  // namespace QvmQuaternion
