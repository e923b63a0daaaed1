/*
 * Turns a stream of field-strength deviations into a verdict on the field. Each call of feed
 * smooths the sample, updates a fast and a slow history, adapts the threshold, follows the start
 * and end of a rotation, and then tests the sample. The order counts, since the test needs the
 * threshold, reference_ and rotating_ of the same sample.
 */
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmMagneticDisturbance.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"

void QvmMagneticDisturbance::feed(float deviation, float stability, std::uint64_t time) {
  constexpr std::uint32_t kDecimation = 10;
  const float smoothed = smooth(deviation);
  recent_.push(smoothed);
  const float change = recent_.full() ? recent_.newest() - recent_.oldest() : 0;
  sinceDecimated_ = (sinceDecimated_ + 1) % kDecimation;
  if (!sinceDecimated_) decimated_.push(smoothed);
  const float top = decimated_.full() ? decimated_.maxFrom(0) : 0;
  const float range = decimated_.full() ? std::max(smoothed, top) - std::min(smoothed, decimated_.minFrom(0)) : 0;

  const float threshold = adaptThreshold(top, time);
  followRotation(deviation, threshold, stability);
  // While the device turns, reference_ is 0 and the limit is 0.3, the largest threshold, so the
  // threshold decides.
  const bool fits = std::fabs(deviation) < threshold &&
                    std::fabs(deviation - reference_) < (rotating_ ? 0.3f : 0.02f) && std::fabs(change) < 0.05f &&
                    range < 0.075f;
  if (rotating_) good_ = fits;
  confirmed_ = good_ && fits;
}

// A low-pass filter of the second order, in direct form I.
float QvmMagneticDisturbance::smooth(float deviation) {
  constexpr float kB[] = {0.108175f, 0.191674f, 0.108175f};
  constexpr float kA[] = {1, -0.994721f, 0.412711f};
  inputs_.push(deviation);
  float output = deviation;
  if (outputs_.count() >= 2)
    output = kB[0] * deviation + kB[1] * inputs_.newest(1) + kB[2] * inputs_.newest(2) - kA[1] * outputs_.newest() -
             kA[2] * outputs_.newest(1);
  if (!std::isfinite(output)) output = 1;  // or a calibration without sense would stay in the feedback for ever
  outputs_.push(output);
  return output;
}

float QvmMagneticDisturbance::adaptThreshold(float top, std::uint64_t time) {
  constexpr float kGrowthTime = 1800;  // seconds in which it would grow by 1
  constexpr float kLargestThreshold = 0.3f;
  constexpr std::uint64_t kPatience = 180 * kQvmSecond;
  const float grown =
      std::min(threshold_ + QvmSeconds(time - std::exchange(lastTime_, time)) / kGrowthTime, kLargestThreshold);
  // Growth from 0.1 to 0.2 takes 180 s, and a lower top pulls the value down to itself, though not
  // below 0.1. The raised threshold is used once top has stayed at 0.1 or more for over 180 s.
  threshold_ = grown > top ? std::max(top, kLeastThreshold) : grown;
  if (top < kLeastThreshold) quietTime_ = time;
  return time - quietTime_ > kPatience ? threshold_ : kLeastThreshold;
}

void QvmMagneticDisturbance::followRotation(float deviation, float threshold, float stability) {
  constexpr float kWithin2Degrees = 0.9998477f;
  constexpr float kWithin10Degrees = 0.9961947f;
  // Stability is the cosine of half an angle, so a rotation begins above 10 degrees and ends below
  // 2; between them the state stays as it is.
  if (rotating_ && stability > kWithin2Degrees) {
    rotating_ = false;
    if (std::fabs(deviation) < threshold) reference_ = deviation;
  } else if (!rotating_ && stability < kWithin10Degrees) {
    rotating_ = true;
    reference_ = 0;
  }
}
