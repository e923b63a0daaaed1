#include "camfirm/filters/IC/BlackLevel.h"

#include <algorithm>
#include <cmath>

namespace ic {

void BlackLevelHistory::Add(const Levels& measured, std::uint16_t gain) {
  const auto [low, high] = std::minmax(gain, lastGain_);
  if (2 * high > 3 * low) next_ = count_ = 0;
  lastGain_ = gain;

  entries_[next_] = measured;
  next_ = next_ + 1 < length_ ? next_ + 1 : 0;
  count_ = std::min(count_ + 1, kLengthMax);
}

BlackLevelHistory::Levels BlackLevelHistory::Average(int shift) const {
  const std::int64_t count = std::min(count_, length_);
  Levels average = {};
  for (std::size_t channel = 0; channel < average.size(); ++channel) {
    std::int64_t sum = 0;
    for (std::int64_t i = 0; i < count; ++i) sum += entries_[i][channel];
    const std::int64_t mean = Quotient(sum * 256, count);  // With eight fraction bits.
    average[channel] = RoundAway(std::ldexp(static_cast<double>(mean), shift - 8));
  }
  return average;
}

void BlackLevelHistory::LengthSet(std::uint32_t length) { length_ = std::clamp(length, 1u, kLengthMax); }

void BlackLevelHistory::MeasurementsClear() { std::ranges::fill(entries_, Levels{}); }

void BlackLevelHistory::Restart() {
  next_ = count_ = 0;
  MeasurementsClear();
}

}  // namespace ic
