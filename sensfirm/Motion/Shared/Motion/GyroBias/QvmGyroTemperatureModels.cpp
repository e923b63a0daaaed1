/*
 * Evaluates bias lines, their smooth blend and an interpolated error table at a temperature,
 * converting from degrees to radians.
 */
#include "sensfirm/Motion/Shared/Motion/GyroBias/QvmGyroTemperatureModels.h"

#include <algorithm>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"

// The norm of a linear function is largest at an end of an interval, so the two extremes cover all
// temperatures between. A NaN fails the comparison.
bool QvmGyroBiasLine::isPlausible() const {
  constexpr float kColdest = -40;  // °C
  constexpr float kHottest = 125;
  constexpr float kRange = 2000 * kQvmRadiansPerDegree;
  return QvmVector3::norm(biasAt(kColdest)) < kRange && QvmVector3::norm(biasAt(kHottest)) < kRange;
}

QvmVector3f QvmGyroBiasLine::biasAt(float celsius) const {
  return (slope * celsius + intercept) * kQvmRadiansPerDegree;
}

bool QvmGyroPiecewiseModel::isPlausible() const { return std::ranges::all_of(segments, &QvmGyroBiasLine::isPlausible); }

QvmVector3f QvmGyroPiecewiseModel::biasAt(float celsius) const {
  // k stops at 6 at the latest, so segments[k + 1] exists.
  std::size_t k = 0;
  while (k + 1 < breakpoints.size() && !(breakpoints[k] + blendHalfWidth > celsius)) ++k;
  const QvmVector3f below = segments[k].biasAt(celsius);
  const QvmVector3f above = segments[k + 1].biasAt(celsius);
  // With a breakpoint at 20 and a half width of 2, 19 °C gives b = 0.25 and a weight of 0.156 for
  // the upper line.
  const float b = (celsius - breakpoints[k]) / (2 * blendHalfWidth) + 0.5f;
  if (b <= 0) return below;
  if (!(b < 1)) return above;  // also right on a breakpoint without any width
  return below + (above - below) * (b * b * (3 - 2 * b));
}

float QvmGyroPiecewiseModel::errorAt(float celsius) const {
  constexpr float kFirstCelsius = 2;
  constexpr float kStepCelsius = 4;
  constexpr float kUnit = 0.00017453292f;  // rad/s
  // 12 °C gives 2.5, halfway between the entries for 10 and 14 °C. Below 2 °C the first entry
  // holds.
  const float position = std::max((celsius - kFirstCelsius) / kStepCelsius, 0.0f);
  const auto entry = QvmTruncate<std::size_t>(position);
  if (entry >= errors.size() - 1) return errors.back() * kUnit;
  return (errors[entry] + (position - entry) * (errors[entry + 1] - errors[entry])) * kUnit;
}
