#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmVector3.h"

// The newest N elements of a sequence; index 0 is the oldest. Callers keep indices below count().
template <typename T, std::size_t N>
class QvmRingBuffer {
 public:
  static constexpr std::size_t kCapacity = N;

  std::size_t count() const { return count_; }
  bool empty() const { return !count_; }
  bool full() const { return count_ == N; }

  const T& at(std::size_t i) const { return elements_[(start_ + i) % N]; }
  T& at(std::size_t i) { return elements_[(start_ + i) % N]; }
  const T& oldest() const { return at(0); }
  const T& newest(std::size_t back = 0) const { return at(count_ - 1 - back); }
  T& newest(std::size_t back = 0) { return at(count_ - 1 - back); }

  // A full ring loses its oldest element.
  void push(const T& element) {
    at(count_) = element;
    if (full())
      start_ = (start_ + 1) % N;
    else
      ++count_;
  }
  void dropOldest(std::size_t number = 1) {
    start_ = (start_ + number) % N;
    count_ -= number;
  }
  void clear() { start_ = count_ = 0; }

  // The element from `first` on that no later one beats; the earliest among equals.
  template <typename Beats>
  const T& extremeFrom(Beats beats, std::size_t first) const {
    const T* result = &at(first);
    for (std::size_t i = first + 1; i < count_; ++i)
      if (beats(at(i), *result)) result = &at(i);
    return *result;
  }
  const T& maxFrom(std::size_t first) const {
    return extremeFrom([](const T& a, const T& b) { return b < a; }, first);
  }
  const T& minFrom(std::size_t first) const {
    return extremeFrom([](const T& a, const T& b) { return a < b; }, first);
  }

  struct Iterator {
    const T& operator*() const { return ring->at(index); }
    void operator++() { ++index; }
    bool operator==(const Iterator&) const = default;

    const QvmRingBuffer* ring;
    std::size_t index;
  };
  Iterator begin() const { return {this, 0}; }
  Iterator end() const { return {this, count_}; }

 private:
  std::uint16_t start_ = 0;
  std::uint16_t count_ = 0;
  std::array<T, N> elements_{};
};

struct QvmTimedValue {
  bool operator<(const QvmTimedValue& other) const { return value < other.value; }

  float value;
  std::uint64_t time;
};
template <std::size_t N>
using QvmTimedRing = QvmRingBuffer<QvmTimedValue, N>;

// Statistics of rings of vectors, axis by axis. A range runs from `first` to before `last`, and must not be empty.
namespace QvmRingBuffer3 {

template <std::size_t N>
using Ring = QvmRingBuffer<QvmVector3f, N>;

template <std::size_t N>
QvmVector3f sumRange(const Ring<N>& ring, std::size_t first, std::size_t last) {
  QvmVector3f sum{};
  for (std::size_t i = first; i < last; ++i) sum += ring.at(i);
  return sum;
}

template <std::size_t N>
QvmVector3f meanRange(const Ring<N>& ring, std::size_t first, std::size_t last) {
  return sumRange(ring, first, last) / (last - first);
}

template <std::size_t N>
QvmVector3f mean(const Ring<N>& ring) {
  return meanRange(ring, 0, ring.count());
}

// Of the population. It is summed about the mean, since the squares of values near 1 g would swallow a small variance.
template <std::size_t N>
QvmVector3f varianceRange(const Ring<N>& ring, std::size_t first, std::size_t last) {
  const QvmVector3f centre = meanRange(ring, first, last);
  QvmVector3f sum{};
  for (std::size_t i = first; i < last; ++i) sum += QvmVector3::product(ring.at(i) - centre, ring.at(i) - centre);
  return sum / (last - first);
}

template <std::size_t N>
QvmVector3f variance(const Ring<N>& ring) {
  return varianceRange(ring, 0, ring.count());
}

template <std::size_t N>
float totalVariance(const Ring<N>& ring) {
  return QvmVector3::sum(variance(ring));
}

template <std::size_t N>
float peakVariance(const Ring<N>& ring) {
  return QvmVector3::maxAbs(variance(ring));
}

template <std::size_t N>
float componentMeanRange(const Ring<N>& ring, std::size_t first, std::size_t last, float QvmVector3f::*axis) {
  return meanRange(ring, first, last).*axis;
}

template <std::size_t N>
float componentMax(const Ring<N>& ring, float QvmVector3f::*axis) {
  return ring.extremeFrom([=](QvmVector3f a, QvmVector3f b) { return a.*axis > b.*axis; }, 0).*axis;
}

template <std::size_t N>
float componentMin(const Ring<N>& ring, float QvmVector3f::*axis) {
  return ring.extremeFrom([=](QvmVector3f a, QvmVector3f b) { return a.*axis < b.*axis; }, 0).*axis;
}

}  // namespace QvmRingBuffer3
