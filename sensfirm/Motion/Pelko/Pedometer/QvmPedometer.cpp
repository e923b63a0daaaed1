#include "sensfirm/Motion/Pelko/Pedometer/QvmPedometer.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

using Tracker = QvmStepFrequencyTracker;

int QvmStepCountCorrection::apply(int steps, float seconds, Tracker::Cadence cadence) {
  if (steps <= 0) return 0;
  const float cap = cadence == Tracker::kStroll || cadence == Tracker::kWalk ? 2.5f
                    : cadence == Tracker::kJog                               ? 3.4f
                                                                             : 4.25f;
  const float rate = steps / seconds;
  const auto share = [](int numerator, int denominator, int& carry) {
    const int total = numerator + carry;
    carry = total % denominator;
    return total / denominator;
  };
  if (rate >= 2 * cap) return QvmTruncate<int>(cap * seconds);
  if (rate >= 1.35f * cap) return share(steps, 2, halfCarry_);
  if (rate >= cap) return share(2 * steps, 3, thirdCarries_[steps % 3]);
  return steps;
}

void QvmPedometer::start() {
  peakLists_.enlist();
  gait_.enlist();
  bandEnergy_.enlist();
}

void QvmPedometer::reset() {
  tracker_.reset();
  detector_.reset();
  if (nextIndex_ >= windowLength()) nextIndex_ -= windowLength();
  if (!nextIndex_) detector_.clearSamples();
}

void QvmPedometer::setType(std::uint32_t type) {
  if (type == type_ || (type != kEveryday && type != kPromptSession)) return;
  type_ = static_cast<Type>(type);
  detector_.setMode(type_ == kPromptSession ? QvmStepDetector::kPrompt : QvmStepDetector::kUsual);
  stillness_.setEnabled(type_ == kPromptSession);
}

void QvmPedometer::step() {
  if (frontEnd_.isDue(kQvmWindowSamples / 2)) projection_.update(frontEnd_);
  detector_.openWindow();
  const std::optional<std::size_t> previousAxis = tracker_.hasAxis() ? std::optional(tracker_.axis()) : std::nullopt;
  if (!tracker_.update(peakLists_, detector_.isWalking())) {
    reset();
    if (type_ == kPromptSession) stepStillness(0);
    return;
  }
  if (previousAxis != tracker_.axis()) switchAxis();
  detector_.tuneToTracker();

  const std::uint32_t before = totalSteps_;
  credit(detect());
  if (type_ != kPromptSession) return;
  stepStillness(totalSteps_ - before);
  if (stillness_.isStill()) reset();
}

void QvmPedometer::stepStillness(int steps) {
  stillness_.step(steps, detector_.run(), bandEnergy_.energy, frontEnd_.window25);
}

void QvmPedometer::switchAxis() {
  detector_.clearSamples();
  if (nextIndex_ < QvmStepFilter::kTaps) return;
  for (std::size_t i = nextIndex_ - (QvmStepFilter::kTaps - 1); i < nextIndex_; ++i)
    detector_.prime(frontEnd_.window50.samples.at(i)[tracker_.axis()]);
}

int QvmPedometer::detect() {
  const auto& samples = frontEnd_.window50.samples.axes[tracker_.axis()].values();
  const std::size_t end =
      tracker_.cadence() == Tracker::kWeak ? std::min(nextIndex_ + windowLength(), samples.count()) : samples.count();
  int steps = 0;
  for (std::size_t i = nextIndex_; i < end; ++i)
    steps += detector_.examine(samples.at(i), frontEnd_.time() - (samples.count() - 1 - i) * interval_);
  nextIndex_ = end - std::min<std::size_t>(end, windowLength());
  return steps;
}

void QvmPedometer::credit(int detected) {
  const std::uint64_t first = detector_.firstStepTime();
  const float seconds = detected ? QvmSeconds(detector_.lastStepTime() - first) : 0;
  const int steps = correction_.apply(detected, seconds, tracker_.cadence());
  gait_.cadence = steps ? steps / seconds : 0;
  gait_.meanAcceleration = frontEnd_.window50.samples.mean();
  const float stride = gait_.stride(height_, motion());

  totalSteps_ += steps;
  totalTime_ += seconds;
  stretch_.steps += steps;
  stretch_.seconds += seconds;
  stretch_.centimetres += steps * QvmTruncate<std::uint32_t>(stride);
  stretch_.metres += steps * stride * 0.01f;
  stretch_.firstTime = std::min(stretch_.firstTime, first ? first : lastFirstTime_);
}

QvmGaitClassifier::Motion QvmPedometer::motion() const {
  const auto& norms = frontEnd_.norms;
  float sum = 0;
  float squares = 0;
  for (const float norm : norms) {
    sum += norm;
    squares += QvmSquare(norm - 1);
  }
  return {.amplitude = detector_.meanAmplitude(),
          .roughness = norms.full() ? 4 * std::sqrt(squares / norms.count()) : 0,
          .meanNorm = sum / norms.count()};
}

QvmStepRecord QvmPedometer::takeRecord() {
  const Stretch stretch = std::exchange(stretch_, {});
  consistency_.update(stretch.steps, stretch.seconds, stretch.metres);
  if (stretch.firstTime != kQvmNever) lastFirstTime_ = stretch.firstTime;

  const std::uint64_t reference = lastFirstTime_;
  const std::uint64_t duration = QvmTruncate<std::uint64_t>(stretch.seconds * kQvmSecond);
  std::uint64_t start = reference;
  std::uint64_t end = reference + duration;
  if (std::exchange(stretchIsOpen_, stretch.steps != 0)) {
    start = duration && stretch.steps ? reference - duration * (stretch.steps - 1) / stretch.steps : 0;
    end = reference;
  }
  return {
      .totalSteps = totalSteps_,
      .averageStride = static_cast<std::uint16_t>(QvmDivideOrZero(stretch.centimetres, stretch.steps)),
      .pace = consistency_.pace(),
      .totalTime = totalTime_,
      .steps = stretch.steps,
      .reserved20 = 0,
      .stretchStart = start,
      .referenceTime = reference,
      .stretchEnd = end,
      .time = frontEnd_.time(),
      .cadence = consistency_.cadence(),
      .strength = tracker_.strength(),
      .speed = projection_.speed(height_),
  };
}
