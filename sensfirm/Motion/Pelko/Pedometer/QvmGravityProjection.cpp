#include "sensfirm/Motion/Pelko/Pedometer/QvmGravityProjection.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

// A Hamming window whose weights add up to 1.
template <std::size_t N>
constexpr std::array<float, N> weights(float scale) {
  std::array<float, N> result;
  for (std::size_t j = 0; j < N; ++j)
    result[j] = scale * static_cast<float>(0.54 - 0.46 * __builtin_cos(2 * std::numbers::pi * j / (N - 1)));
  return result;
}
constexpr auto kGravityWeights = weights<129>(0.014450867f);
constexpr auto kSmoothingWeights = weights<33>(0.057603687f);

// The average for the first sample begins one before the window, where the oldest has to stand in.
QvmVector3f gravityAround(const QvmSampleWindow& window, std::size_t centre) {
  constexpr std::size_t kReach = kGravityWeights.size() / 2;
  QvmVector3f sum{};
  for (std::size_t j = 0; j < kGravityWeights.size(); ++j)
    sum += window.samples.at(std::max(centre + j, kReach) - kReach) * kGravityWeights[j];
  return sum;
}

}  // namespace

void QvmGravityProjection::update(const QvmMotionFrontEnd& frontEnd) {
  constexpr std::size_t kFirstCentre = 63;  // the 50 Hz sample of the oldest waiting one
  constexpr std::size_t kWaiting = decltype(waiting_)::kCapacity;
  const auto& raw = frontEnd.raw.samples;
  if (!raw.full() || !frontEnd.window50.samples.full()) {
    waiting_.clear();
    vertical_.clear();
    lastTime_ = 0;
    return;
  }
  if (waiting_.full()) {
    const auto sample = [&](std::size_t k) { return k < kWaiting ? waiting_.at(k) : raw.at(k - kWaiting); };
    QvmVector3f next = gravityAround(frontEnd.window50, kFirstCentre);
    for (std::size_t k = 0; k < kQvmWindowSamples; k += 2) {
      const QvmVector3f gravity = std::exchange(next, gravityAround(frontEnd.window50, kFirstCentre + k / 2 + 1));
      project(sample(k), gravity);
      project(sample(k + 1), (gravity + next) / 2);
    }
  }
  for (std::size_t i = raw.count() - kWaiting; i < raw.count(); ++i) waiting_.push(raw.at(i));
  lastTime_ = frontEnd.time();
}

void QvmGravityProjection::project(QvmVector3f sample, QvmVector3f gravity) {
  const float length = QvmVector3::norm(gravity);
  projected_.push(length > 0 ? QvmVector3::dot(sample, gravity) / length - length : 0);
  if (!projected_.full()) return;
  float sum = 0;
  for (std::size_t j = 0; j < kSmoothingWeights.size(); ++j) sum += kSmoothingWeights[j] * projected_.at(j);
  vertical_.push(sum);
}

float QvmGravityProjection::speed(float height) const {
  constexpr float kGravity = 9.80665f;  // m/s²
  constexpr float kLegPerHeight = 0.53f;
  if (!vertical_.full()) return 0;
  float sum = 0;
  int count = 0;
  for (const float value : vertical_) {
    if (value > 0) continue;
    sum -= value;
    ++count;
  }
  return count && height > 0 ? std::sqrt(sum / count * kGravity * height * 0.01f * kLegPerHeight) : 0;
}
