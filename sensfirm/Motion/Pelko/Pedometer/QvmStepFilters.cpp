#include "sensfirm/Motion/Pelko/Pedometer/QvmStepFilters.h"

#include <iterator>
#include <numbers>

namespace {

// A sinc under a Hamming window, with a gain of 1 at 0 Hz and of -3 dB at the corner.
constexpr QvmStepFilter design(float nominalFrequency, double corner) {
  constexpr double kRate = 50;
  constexpr double kCornerToCutoff = 0.32;  // Hz from -3 to -6 dB, with this window
  constexpr double kLast = QvmStepFilter::kTaps - 1;
  QvmStepFilter filter{nominalFrequency, {}};
  double sum = 0;
  for (std::size_t i = 0; i < filter.half.size(); ++i) {
    const double distance = kLast / 2 - i;
    const double window = 0.54 - 0.46 * __builtin_cos(2 * std::numbers::pi * i / kLast);
    filter.half[i] = static_cast<float>(
        window * __builtin_sin(2 * std::numbers::pi * (corner + kCornerToCutoff) / kRate * distance) / distance);
    sum += 2 * filter.half[i];
  }
  for (float& tap : filter.half) tap = static_cast<float>(tap / sum);
  return filter;
}

constexpr QvmStepFilter kFilters[] = {design(2, 2.75), design(2.5f, 3.25), design(3, 3.73), design(3.5f, 4.24),
                                      design(4, 4.75)};

}  // namespace

const QvmStepFilter& QvmStepFilter::select(float frequency) {
  for (const QvmStepFilter& filter : kFilters)
    if (frequency < filter.nominalFrequency + 0.5f) return filter;
  return std::end(kFilters)[-1];
}
