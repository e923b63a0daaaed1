// The look-up tables of highlight recovery.

#include <algorithm>
#include <array>
#include <cmath>

#include "camfirm/common/AlgoMisc/AlgoMiscTq11.h"
#include "camfirm/common/math/Arithmetic.h"

namespace {

constexpr float kFullWeight = 4096;

// Evenly spaced values from 0 to 1.
template <int count>
std::array<float, count> Ramp() {
  std::array<float, count> ramp;
  for (int i = 0; i < count; ++i) ramp[i] = static_cast<float>(i) / (count - 1);
  return ramp;
}

}  // namespace

void AlgoMiscTq11::weightlum(float* x, float* weights, float high, float low, int count) const {
  // If `low` reaches `high`, each limited value takes the 0 branch below, so a `half` of 0 is
  // never used as a divisor.
  low = std::min(low, high);
  const auto parabola = [half = (high - low) / 2](float distance) {
    return 0.5f * (distance / half) * (distance / half);
  };
  for (int i = 0; i < count; ++i) {
    const float value = x[i] = std::min(x[i], high);
    // The parabolas meet at 0.5 with equal slopes. For a ramp from 0.5 to 1, `half` is 0.25: 0.625
    // gives 0.125, 0.75 gives 0.5 and 0.875 gives 0.875.
    weights[i] = value <= low ? 0 : value <= (low + high) / 2 ? parabola(value - low) : 1 - parabola(high - value);
  }
}

void AlgoMiscTq11::quadra(const float* x, float* y, float x0, float x1, float y0, float y1, float d0, float d1,
                          int count) const {
  const float slope = (y1 - y0) / (x1 - x0);
  for (int i = 0; i < count; ++i) {
    const float t = (x[i] - x0) / (x1 - x0), bulge = t * (1 - t);
    // The fraction is 0 at t = 0 and 1 at t = 1. With d0 and d1 equal to `slope` it reduces to t,
    // a straight line. Positive slopes keep the divisor above 0 between the ends.
    y[i] = y0 + (y1 - y0) * (slope * t * t + d0 * bulge) / (slope + (d0 + d1 - 2 * slope) * bulge);
  }
}

void AlgoMiscTq11::CalcHRrcvLUT(std::uint16_t* a, std::uint16_t* b, std::uint16_t* c, float start) const {
  constexpr int kSide = 17;
  float weights[kSide];
  weightlum(Ramp<kSide>().data(), weights, 1, start, kSide);
  // The weight depends on the column alone, so the 17 rows are alike, as are the three tables.
  for (int i = 0; i < kSide * kSide; ++i)
    a[i] = b[i] = c[i] = RoundAway<std::uint16_t>(weights[i % kSide] * kFullWeight);
}

void AlgoMiscTq11::CalcHRInBlendLUT(std::uint16_t* out, float start) const {
  constexpr int kEntries = 129;
  float weights[kEntries];
  weightlum(Ramp<kEntries>().data(), weights, 1, start, kEntries);
  // The complement of the recovery weight: 4096 up to `start`, falling to 0 at level 1.
  for (int i = 0; i < kEntries; ++i) out[i] = RoundAway<std::uint16_t>((1 - weights[i]) * kFullWeight);
}

// Five curves: one that expands, and four that squeeze 2, 4, 8 and 16 times the range into the part above `start`.
void AlgoMiscTq11::CalcHRSoftClipLUT(std::uint16_t* out, float start) const {
  constexpr int kEntries = 65;
  const auto add = [&](float firstSlope, double logSlopeRatio) {
    float y[kEntries];
    quadra(Ramp<kEntries>().data(), y, 0, 1, 0, 1, firstSlope, static_cast<float>(std::exp(logSlopeRatio) * firstSlope),
           kEntries);
    // Moves `out` on by 65 entries per curve, so the order of the add calls is the table's layout.
    for (const float value : y) *out++ = RoundAway<std::uint16_t>(value * 32768);
  };
  add((1 - start) / (2 - start), 1);
  // With `start` 0.5 and range 2, the slope begins at 1.5 / 0.5 = 3 and ends at 3 * exp(-2), about
  // 0.41. `start` must be below 1 to keep the divisor positive.
  for (const float range : {2, 4, 8, 16}) add((range - start) / (1 - start), 2 - 2 * range);
}
