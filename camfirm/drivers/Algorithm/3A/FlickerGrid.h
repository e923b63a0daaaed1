#pragma once

#include <cstdint>

#include "camfirm/common/math/Arithmetic.h"

namespace AE {

// Mains-powered light flickers at twice the mains frequency. An integration time that is a whole number of these
// periods collects the same light on every line. A frequency of 0 has a period of 0, which means no constraint.
struct FlickerGrid {
  std::uint64_t frequency;  // Of the mains: Hz, 16.16.
  std::uint64_t clock;      // Ticks per second.

  constexpr std::uint64_t Ticks(std::uint16_t periods) const {
    return Quotient((std::uint64_t{periods} << 15) * clock + frequency / 2, frequency);
  }
  constexpr std::uint64_t Period() const { return Ticks(1); }
  // Counts the whole periods below `ticks`; an exact multiple may count as one less.
  constexpr std::uint16_t Periods(std::uint64_t ticks) const {
    return static_cast<std::uint16_t>(Quotient(ticks * frequency, (clock << 15) + frequency / 2));
  }
};

// Rounds a time down to whole periods, or up if that adds no more than 0.2%. Less than one period stays as it is.
constexpr std::uint64_t RoundToFlicker(std::uint64_t ticks, std::uint64_t period) {
  if (period == 0 || ticks < period) return ticks;
  constexpr std::uint64_t kNearestLimit = 516;  // 1.008 with 9 fraction bits.
  const std::uint64_t exact = (ticks << 12) / period;
  const std::uint64_t nearest = (ticks + period / 2) / period;
  const std::uint64_t periods = ((nearest << 24) / exact >> 3) > kNearestLimit ? exact >> 12 : nearest;
  const std::uint64_t rounded = periods * period;
  return static_cast<float>(rounded) / static_cast<float>(ticks) > 1.002f ? rounded - period : rounded;
}

}  // namespace AE
