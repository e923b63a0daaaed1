/*
 * Gives the mean and population variance of the newest N values of a signal in two ways. One class
 * only marks its cached results stale on a push and walks the ring at the next read, so pushes
 * between reads cost little. The other updates running sums with each push, so that a read costs
 * the same for a long window as for a short one. The vector form keeps a scalar window per axis.
 */
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <utility>

#include "sensfirm/Motion/Shared/Math/QvmRingBuffer.h"

// Mean and variance of the newest N values, computed anew when they are read after a change. Fewer than three values
// have no variance.
template <std::size_t N>
class QvmRunningStats {
 public:
  void push(float value) {
    values_.push(value);
    dirty_ = true;
  }
  void clear() {
    values_.clear();
    dirty_ = true;
  }

  const QvmRingBuffer<float, N>& values() const { return values_; }
  std::size_t count() const { return values_.count(); }
  bool full() const { return values_.full(); }

  float mean() const {
    update();
    return mean_;
  }
  float variance() const {
    update();
    return variance_;
  }
  float deviation() const { return std::sqrt(variance()); }

 private:
  void update() const {
    // The flag is cleared here, so later reads return the cached pair until the next push or
    // clear. The values 1, 2, 3 give mean 2 and variance 2/3, while 1, 2 give variance 0.
    if (!std::exchange(dirty_, false)) return;
    float sum = 0;
    for (const float value : values_) sum += value;
    mean_ = count() ? sum / count() : 0;
    float squares = 0;
    for (const float value : values_) squares += (value - mean_) * (value - mean_);
    variance_ = count() >= 3 ? squares / count() : 0;
  }

  mutable bool dirty_ = false;
  mutable float mean_ = 0;
  mutable float variance_ = 0;
  QvmRingBuffer<float, N> values_;
};

// The same for each axis of a vector.
template <std::size_t N>
struct QvmRunningStats3 {
  void push(QvmVector3f v) {
    // The axes are filled together, so axes[0] can answer for the count of all three.
    for (std::size_t i = 0; i < 3; ++i) axes[i].push(v[i]);
  }
  void clear() {
    for (QvmRunningStats<N>& axis : axes) axis.clear();
  }

  std::size_t count() const { return axes[0].count(); }
  bool full() const { return axes[0].full(); }
  QvmVector3f at(std::size_t i) const {
    return {axes[0].values().at(i), axes[1].values().at(i), axes[2].values().at(i)};
  }
  // The test keeps the unsigned index from wrapping; too short a history gives zero.
  QvmVector3f newest(std::size_t back = 0) const { return count() > back ? at(count() - 1 - back) : QvmVector3f{}; }
  QvmVector3f mean() const { return {axes[0].mean(), axes[1].mean(), axes[2].mean()}; }
  QvmVector3f variance() const { return {axes[0].variance(), axes[1].variance(), axes[2].variance()}; }

  std::array<QvmRunningStats<N>, 3> axes;
};

// Mean and variance of the newest N values from running sums, for windows that are read after every value.
template <std::size_t N>
class QvmWindowStats {
 public:
  void push(float value) {
    // Has to be read before the push below overwrites it.
    const double leaving = values_.full() ? values_.oldest() : 0;
    sum_ += value - leaving;
    squares_ += double{value} * value - leaving * leaving;
    values_.push(value);
  }
  void clear() {
    values_.clear();
    sum_ = squares_ = 0;
  }

  bool full() const { return values_.full(); }
  float mean() const { return static_cast<float>(values_.empty() ? 0 : sum_ / values_.count()); }
  float variance() const {
    const std::size_t n = values_.count();
    // Rounding can leave a tiny negative difference for nearly constant values, which would spoil
    // a square root. For 1 and 3 it is (10 - 4 / 2 * 4) / 2 = 1.
    return n > 1 ? std::max(static_cast<float>((squares_ - sum_ / n * sum_) / n), 0.0f) : 0;
  }

 private:
  double sum_ = 0;
  double squares_ = 0;
  QvmRingBuffer<float, N> values_;
};
