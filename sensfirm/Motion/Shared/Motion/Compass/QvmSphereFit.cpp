/*
 * Finds the sphere that best matches a set of compass samples, and grades a calibration by them.
 * An algebraic fit needs no first guess and gives the start; Gauss-Newton steps then lower
 * radiusError, by which both stages judge. Grading applies the record's matrix first, after which
 * well calibrated samples lie near a unit sphere about the origin, and its limits and areas rest
 * on that. Nothing is kept between calls.
 */
#include "sensfirm/Motion/Shared/Motion/Compass/QvmSphereFit.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "sensfirm/Motion/Shared/Math/QvmJacobi.h"

using namespace QvmVector3;

namespace QvmSphereFit {
namespace {

// Summed over the samples, the products v[i]·v[j] give the symmetric matrix that the eigenvectors
// or the normal equations are taken from.
template <std::size_t N>
void addOuterProduct(QvmSquareMatrix<N>& sum, const std::array<float, N>& v) {
  for (std::size_t i = 0; i < N; ++i)
    for (std::size_t j = 0; j < N; ++j) sum[i][j] += v[i] * v[j];
}

// A sphere is a |d|² + b·d + e = 0. The coefficients of unit length that come closest to that for all samples are an
// eigenvector of their moments. Its sign is arbitrary, so the centre is tried both ways.
std::optional<Sphere> fitAlgebraically(const Samples& samples) {
  // Without the mean the squares stay small, so a float loses less. The centre is then found
  // relative to the mean, which is added back below.
  const QvmVector3f mean = QvmRingBuffer3::mean(samples);
  QvmSquareMatrix<5> moments{};
  for (const QvmVector3f& sample : samples) {
    const QvmVector3f d = sample - mean;
    addOuterProduct<5>(moments, {squaredNorm(d), d.x, d.y, d.z, 1});
  }
  const QvmJacobi<5> eigen(moments);
  const auto [a, bx, by, bz, e] = eigen.vector(eigen.smallest());
  const QvmVector3f b{bx, by, bz};
  // With a = 0.5, b = 0 and e = -0.5 the discriminant is 1 and the radius 1 / (2 · 0.5) = 1. At
  // zero or less there is no real radius, and a = 0 describes a plane.
  const float discriminant = squaredNorm(b) - 4 * a * e;
  if (discriminant <= 0 || a == 0) return std::nullopt;

  const QvmVector3f offset = -b / (2 * std::fabs(a));
  const float radius = std::sqrt(discriminant) / (2 * std::fabs(a));
  const Sphere one{mean + offset, radius};
  const Sphere other{mean - offset, radius};
  return radiusError(samples, other) < radiusError(samples, one) ? other : one;
}

// Each sample pulls the centre along its own direction, and the radius outwards, by as much as it
// lies outside the sphere.
std::optional<Sphere> gaussNewtonStep(const Samples& samples, const Sphere& sphere) {
  QvmSquareMatrix<4> normal{};
  std::array<float, 4> step{};
  for (const QvmVector3f& sample : samples) {
    const float distance = norm(sample - sphere.centre);
    // A sample right at the centre has no direction; dividing by its distance would turn the sums
    // into NaN.
    if (distance == 0) continue;
    const QvmVector3f direction = (sample - sphere.centre) / distance;
    const std::array<float, 4> gradient{direction.x, direction.y, direction.z, 1};
    addOuterProduct(normal, gradient);
    for (std::size_t i = 0; i < step.size(); ++i) step[i] += (distance - sphere.radius) * gradient[i];
  }
  QvmUDFactor<4> factors;
  // The solution replaces the right-hand side in step.
  if (!factors.factor(normal) || !factors.solve(step)) return std::nullopt;
  return Sphere{sphere.centre + QvmVector3f{step[0], step[1], step[2]}, sphere.radius + step[3]};
}

// It ends with a step that makes the fit worse, which is dropped, or with one that gains a hundredth or more.
Sphere refine(const Samples& samples, Sphere sphere) {
  constexpr int kMostSteps = 100;
  float error = radiusError(samples, sphere);
  for (int i = 0; i < kMostSteps; ++i) {
    const std::optional<Sphere> next = gaussNewtonStep(samples, sphere);
    // A failed step counts as no gain, so the loop ends before next is read. The negated
    // comparison also ends it when the error is NaN.
    const float nextError = next ? radiusError(samples, *next) : error;
    if (!(nextError < error)) break;
    sphere = *next;
    if (std::exchange(error, nextError) - nextError >= 0.01f * nextError) break;
  }
  return sphere;
}

// The share of a full circle that the samples have run through, seen from above.
float horizontalCoverage(const Samples& samples, const QvmAffine3x4f& matrix, QvmVector3f gravity) {
  constexpr float kSin20Degrees = 0.342f;
  float path = 0;
  std::optional<QvmVector3f> previous;
  for (const QvmVector3f& sample : samples) {
    const QvmVector3f field = QvmAffine3x4::applyToPoint(matrix, sample);
    const QvmVector3f level = perpendicularPart(field, gravity);
    // Near the vertical, within 20 degrees for a field of unit strength, a small error would swing
    // the heading widely.
    if (std::fabs(norm(field) - 1) > 0.3f || norm(level) <= kSin20Degrees) continue;
    // Chords stand in for arcs: a quarter turn adds 1.41, not 1.57. Turning back lengthens the
    // path too.
    if (previous) path += norm(normalized(level) - *previous);
    previous = normalized(level);
  }
  return std::min(path / (2 * kQvmPi), 1.0f);
}

// The principal axes of the calibrated samples, by falling extent, as the rows of a matrix.
QvmMatrix3f principalAxes(const Samples& samples, const QvmAffine3x4f& matrix) {
  // Moments are taken about the origin, not the mean, since that is the calibrated sphere's
  // centre. Samples in a plane through it thus have the plane's normal as the last row.
  QvmSquareMatrix<3> moments{};
  for (const QvmVector3f& sample : samples) {
    const QvmVector3f field = QvmAffine3x4::applyToPoint(matrix, sample);
    addOuterProduct<3>(moments, {field.x, field.y, field.z});
  }
  const QvmJacobi<3> eigen(moments);
  const std::array<std::size_t, 3> order = eigen.descending();
  QvmMatrix3f axes;
  for (std::size_t i = 0; i < 3; ++i)
    for (std::size_t j = 0; j < 3; ++j) axes(i, j) = eigen.vector(order[i])[j];
  return axes;
}

// On a unit sphere, a patch's area is its span of azimuths times its span of heights.
void measureSolidAngle(const Samples& samples, QvmCompassCalibrationRecord& record) {
  struct Span {
    void extend(float value) {
      low = std::min(low, value);
      high = std::max(high, value);
    }
    float low = kQvmLargest;
    float high = -kQvmLargest;
  } azimuths, elevations;
  const QvmMatrix3f axes = principalAxes(samples, record.matrix);
  float azimuth = 0;
  double sum = 0;
  double squares = 0;
  for (const QvmVector3f& sample : samples) {
    const QvmVector3f field = axes * QvmAffine3x4::applyToPoint(record.matrix, sample);
    // Adds the shorter way round, so that crossing ±π is no jump: from 3.1 to -3.1 adds 0.08, not
    // -6.2.
    azimuth += std::remainder(std::atan2(field.y, field.x) - azimuth, 2 * kQvmPi);
    azimuths.extend(azimuth);
    elevations.extend(field.z);
    sum += field.z;
    squares += QvmSquare(field.z);
  }
  // Half a turn with heights from -0.5 to 0.5 covers π · 1 / 4π = 0.25 of the sphere.
  const float height = std::max(std::min(elevations.high, 1.0f) - std::max(elevations.low, -1.0f), 0.0f);
  record.solidAngleCoverage = std::min(azimuths.high - azimuths.low, 2 * kQvmPi) * height / (4 * kQvmPi);
  // The variance of the heights, zero when all are equal. It is a small difference of larger sums,
  // hence the doubles, and rounding must not take it below zero.
  record.elevationSpread = static_cast<float>(std::max(squares - sum * sum / samples.count(), 0.0) / samples.count());
}

}  // namespace

// The sum is not divided by the count, so two errors compare only over the same samples.
float radiusError(const Samples& samples, const Sphere& sphere) {
  float sum = 0;
  for (const QvmVector3f& sample : samples) sum += QvmSquare(norm(sample - sphere.centre) - sphere.radius);
  return sum;
}

std::optional<Sphere> fit(const Samples& samples) {
  const std::optional<Sphere> estimate = fitAlgebraically(samples);
  return estimate ? std::optional(refine(samples, *estimate)) : std::nullopt;
}

float normalisedResidual(const Samples& samples, const QvmAffine3x4f& matrix, std::size_t newest) {
  // At least one sample is needed, since the sum is divided by this count.
  const std::size_t count = std::min(newest, samples.count());
  float sum = 0;
  for (std::size_t i = 0; i < count; ++i)
    sum += std::fabs(norm(QvmAffine3x4::applyToPoint(matrix, samples.newest(i))) - 1);
  return sum / count;
}

// The record's matrix and gravity must be set before; the three measurements do not depend on each
// other.
void measure(const Samples& samples, QvmCompassCalibrationRecord& record) {
  record.normalisedResidual = normalisedResidual(samples, record.matrix);
  record.horizontalCoverage = horizontalCoverage(samples, record.matrix, record.gravity);
  measureSolidAngle(samples, record);
}

}  // namespace QvmSphereFit
