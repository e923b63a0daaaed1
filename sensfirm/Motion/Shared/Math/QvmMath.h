#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <numeric>
#include <span>

inline constexpr float kQvmPi = 3.14159265f;
inline constexpr float kQvmDegreesPerRadian = 57.29578f;
inline constexpr float kQvmRadiansPerDegree = 0.017453292f;
inline constexpr float kQvmSin10Degrees = 0.17364818f;
inline constexpr float kQvmEpsilon = std::numeric_limits<float>::epsilon();
inline constexpr float kQvmLargest = std::numeric_limits<float>::max();

// Times are microseconds.
inline constexpr std::uint64_t kQvmMillisecond = 1'000;
inline constexpr std::uint64_t kQvmSecond = 1'000'000;
inline constexpr std::uint64_t kQvmNever = ~std::uint64_t{0};

// Whether two motion samples are so far apart that nobody knows what the device has done between them: the processor
// has slept. There is none before the first sample, when `previous` is 0.
constexpr bool QvmIsPause(std::uint64_t previous, std::uint64_t time) {
  constexpr std::uint64_t kLongestGap = 100 * kQvmMillisecond;
  return previous && time > previous + kLongestGap;
}

constexpr float QvmSeconds(std::uint64_t microseconds) { return static_cast<float>(microseconds) * 1e-6f; }
constexpr float QvmSquare(float x) { return x * x; }

// Truncates towards zero and saturates; NaN gives 0. For every value that may come from outside.
template <typename Integer>
constexpr Integer QvmTruncate(float x) {
  using Limits = std::numeric_limits<Integer>;
  if (x != x) return 0;
  if (x <= static_cast<float>(Limits::min())) return Limits::min();
  if (x >= static_cast<float>(Limits::max())) return Limits::max();
  return static_cast<Integer>(x);
}

template <typename Integer>
Integer QvmRound(float x) {
  return QvmTruncate<Integer>(std::round(x));
}

constexpr std::uint32_t QvmDivideOrZero(std::uint32_t dividend, std::uint32_t divisor) {
  return divisor ? dividend / divisor : 0;
}

inline float QvmSigmoid(float x) { return 1 / (1 + std::exp(-x)); }
inline float QvmClampedAcos(float cosine) { return std::acos(std::clamp(cosine, -1.0f, 1.0f)); }

// Into [0, 360).
inline float QvmWrapDegrees360(float degrees) {
  const float rest = std::fmod(degrees, 360.0f);
  return rest < 0 ? std::fmod(rest + 360, 360.0f) : rest;
}

// Point i of a Hamming window whose last point is `last`.
inline float QvmHamming(int i, int last) { return 0.54f - 0.46f * std::cos(2 * kQvmPi * i / last); }

inline float QvmSum(std::span<const float> values) { return std::accumulate(values.begin(), values.end(), 0.0f); }

// There must be a value.
inline float QvmMean(std::span<const float> values) { return QvmSum(values) / values.size(); }
