#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>

// Has no initialisers, so that it can stand in packed records: write QvmVector3f v{} for a zero vector.
struct QvmVector3f {
  constexpr float operator[](std::size_t axis) const { return axis == 0 ? x : axis == 1 ? y : z; }
  constexpr float& operator[](std::size_t axis) { return axis == 0 ? x : axis == 1 ? y : z; }
  bool operator==(const QvmVector3f&) const = default;

  float x, y, z;
};

constexpr QvmVector3f operator+(QvmVector3f a, QvmVector3f b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr QvmVector3f operator-(QvmVector3f a, QvmVector3f b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr QvmVector3f operator-(QvmVector3f v) { return {-v.x, -v.y, -v.z}; }
constexpr QvmVector3f operator*(QvmVector3f v, float s) { return {v.x * s, v.y * s, v.z * s}; }
constexpr QvmVector3f operator/(QvmVector3f v, float s) { return {v.x / s, v.y / s, v.z / s}; }
constexpr QvmVector3f& operator+=(QvmVector3f& a, QvmVector3f b) { return a = a + b; }
constexpr QvmVector3f& operator-=(QvmVector3f& a, QvmVector3f b) { return a = a - b; }

namespace QvmVector3 {

constexpr QvmVector3f zero() { return {}; }
constexpr QvmVector3f all(float value) { return {value, value, value}; }
constexpr QvmVector3f product(QvmVector3f a, QvmVector3f b) {
  return {a.x * b.x, a.y * b.y, a.z * b.z};
}  // axis by axis
constexpr float sum(QvmVector3f v) { return v.x + v.y + v.z; }
constexpr float dot(QvmVector3f a, QvmVector3f b) { return sum(product(a, b)); }
constexpr QvmVector3f cross(QvmVector3f a, QvmVector3f b) {
  return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
constexpr float squaredNorm(QvmVector3f v) { return dot(v, v); }
inline float norm(QvmVector3f v) { return std::sqrt(squaredNorm(v)); }
inline float maxAbs(QvmVector3f v) { return std::max({std::fabs(v.x), std::fabs(v.y), std::fabs(v.z)}); }
inline QvmVector3f normalized(QvmVector3f v) { return v / norm(v); }  // the caller rules out zero

// What is left of v without its component along a unit vector.
constexpr QvmVector3f perpendicularPart(QvmVector3f v, QvmVector3f unit) { return v - unit * dot(v, unit); }

// The angle to the negative z axis, in radians: 0 for the gravity that a device feels when it lies face up.
inline float tilt(QvmVector3f v) { return std::atan2(std::sqrt(v.x * v.x + v.y * v.y), -v.z); }

}  // namespace QvmVector3
