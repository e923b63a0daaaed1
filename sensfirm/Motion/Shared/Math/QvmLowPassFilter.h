#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"
#include "sensfirm/Motion/Shared/Math/QvmVector3.h"

// A first-order low-pass filter that starts from the average of its first three samples. Times are in seconds; a time
// constant of 0 lets everything after those pass unchanged.
template <typename Value>
class QvmLowPassFilter {
 public:
  QvmLowPassFilter() = default;
  QvmLowPassFilter(float timeConstant, float period) { init(timeConstant, period); }

  static float computeGain(float timeConstant, float period) {
    return timeConstant > 0 ? 1 - std::exp(-period / timeConstant) : 1;
  }

  void init(float timeConstant, float period) {
    gain_ = computeGain(timeConstant, period);
    reset();
  }
  void reset() {
    count_ = 0;
    state_ = {};
  }
  // Goes on from this value, without averaging.
  void initWithState(Value value) {
    count_ = kAveraged;
    state_ = value;
  }

  void feed(Value x) {
    if (count_ < kAveraged) {
      state_ = (state_ * count_ + x) / (count_ + 1);
      ++count_;
    } else {
      state_ += (x - state_) * gain_;
    }
  }
  Value state() const { return state_; }

 private:
  static constexpr int kAveraged = 3;

  int count_ = 0;
  float gain_ = 1;
  Value state_{};
};

using QvmLowPassFilter1 = QvmLowPassFilter<float>;
using QvmLowPassFilter3 = QvmLowPassFilter<QvmVector3f>;

// A low-pass filter whose state is due as an output after every so many samples.
class QvmDecimatedLowPassFilter3 {
 public:
  QvmDecimatedLowPassFilter3() = default;
  QvmDecimatedLowPassFilter3(float period, float outputInterval, float timeConstant) {
    init(period, outputInterval, timeConstant);
  }

  void init(float period, float outputInterval, float timeConstant) {
    filter_.init(timeConstant, period);
    countdown_ = reload_ = std::max(QvmRound<std::uint32_t>(outputInterval / period), 1u);
  }
  void reset() {
    filter_.reset();
    countdown_ = reload_;
  }

  // True when an output is due.
  bool feed(QvmVector3f x) {
    filter_.feed(x);
    if (--countdown_) return false;
    countdown_ = reload_;
    return true;
  }
  QvmVector3f state() const { return filter_.state(); }

 private:
  QvmLowPassFilter3 filter_;
  std::uint32_t reload_ = 1;
  std::uint32_t countdown_ = 1;
};
