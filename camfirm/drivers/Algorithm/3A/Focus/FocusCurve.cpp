/*
 * Finds and rates the peak of a focus curve, and holds the smoothing, percentile, difference and
 * angle helpers around that. Integer and DBL curves share the templates, and the public functions
 * convert the result. PeakPredict and the Gaussian fit both start from PeakFind, which goes by
 * lens position and not by index. Smoothing and flipping overwrite the caller's curve; nothing is
 * kept between calls.
 */
#include "camfirm/drivers/Algorithm/3A/Focus/FocusCurve.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"

namespace af {
namespace {

template <typename T>
void Smooth(std::span<T> curve) {
  // Holds the score as it was before smoothing, so the averages don't feed into each other: 4, 8,
  // 8 becomes 2, 6, 8.
  double previous = 0;
  for (T& score : curve) {
    const double mean = 0.5 * score + 0.5 * std::exchange(previous, static_cast<double>(score));
    if constexpr (std::is_integral_v<T>)
      score = Saturate<T>(mean);
    else
      score = mean;
  }
}

// Value k of n has the rank (n - k + 0.5) / n, counting from 1. Entry 0 repeats the first value at 100 percent, and
// the last value is never reached.
template <typename T>
double Percentile(std::span<const T> values, double percent) {
  const std::size_t n = values.size();
  const auto value = [&](std::size_t entry) { return static_cast<double>(values[entry ? entry - 1 : 0]); };
  // With four values, entries 0 to 4 rank at 100, 87.5, 62.5, 37.5 and 12.5. For 75 percent the
  // loop stops at entry 2, and the fraction 12.5 / 25 gives the middle of the first two values.
  const auto rank = [&](std::size_t entry) { return entry ? (n - entry + 0.5) * 100 / n : 100; };
  if (n == 1) return value(1);
  if (n == 2) return percent > 50 ? value(1) : (value(1) + value(2)) / 2;

  for (std::size_t entry = 0; entry < n; ++entry) {
    if (rank(entry) > percent) continue;
    if (entry == 0 || rank(entry) == percent) return value(entry);
    const double fraction = (percent - rank(entry)) / (rank(entry - 1) - rank(entry));
    return value(entry) + (value(entry - 1) - value(entry)) * fraction;
  }
  return kNoPercentile;
}

template <typename T>
double Quality(std::span<const T> curve) {
  if (curve.size() < 2) return 0;
  const auto peak = std::ranges::max_element(curve);
  // A peak at an end has no fall on one side, and a zero peak would be a divisor. For 50, 100, 20
  // the falls are 50 and 80 percent, which gives 4000.
  if (*peak == 0 || peak == curve.begin() || peak == curve.end() - 1) return 0;
  const auto fall = [&](T lowest) { return static_cast<double>(*peak - lowest) * 100 / static_cast<double>(*peak); };
  return fall(*std::min_element(curve.begin(), peak)) * fall(*std::min_element(peak, curve.end()));
}

// The indices of the highest score, and of the nearest positions below and above it.
struct Peak {
  std::size_t top = 0;
  std::optional<std::size_t> left;
  std::optional<std::size_t> right;
};

template <typename T>
Peak PeakFind(std::span<const T> curve, Positions positions) {
  // Among equal highest scores the greatest position wins. A neighbour must differ from the top in
  // position, so the distances used by the fits are never zero.
  Peak peak;
  for (std::size_t i = 1; i < curve.size(); ++i)
    if (curve[i] > curve[peak.top] || (curve[i] == curve[peak.top] && positions[i] > positions[peak.top])) peak.top = i;
  for (std::size_t i = 0; i < curve.size(); ++i) {
    if (positions[i] < positions[peak.top] && (!peak.left || positions[i] > positions[*peak.left])) peak.left = i;
    if (positions[i] > positions[peak.top] && (!peak.right || positions[i] < positions[*peak.right])) peak.right = i;
  }
  return peak;
}

template <typename T>
int Gauss(std::span<const T> curve, Positions positions) {
  if (curve.empty()) return 0;
  const Peak peak = PeakFind(curve, positions);
  if (!peak.left && !peak.right) return 0;
  const std::size_t left = peak.left ? *peak.left : *peak.right, right = peak.right ? *peak.right : *peak.left;
  const auto logarithm = [&](std::size_t i) -> double { return std::log(static_cast<float>(curve[i])); };

  const double x = positions[peak.top], y = logarithm(peak.top);
  // Absolute distances put a lone neighbour, which then serves as both left and right, once on
  // each side of x.
  const double xL = x - std::abs(x - positions[left]), yL = logarithm(left);
  const double xR = x + std::abs(positions[right] - x), yR = logarithm(right);
  if (yL == y && yR == y) return 0;
  const double determinant = (x - xL) * (xL - xR) * (x - xR);
  const double a = (xL * y - xR * y + x * yR - x * yL + xR * yL - xL * yR) / determinant;
  const double b = -(x * x * yR + xL * xL * y - x * x * yL - xR * xR * y + xR * xR * yL - xL * xL * yR) / determinant;
  // A neighbour's score of 0 has the logarithm minus infinity, which makes a NaN. The negated
  // comparison catches that too.
  if (!(a < 0)) return 0;
  const float sigma = std::sqrt(static_cast<float>(-1 / (2 * a)));
  // This equals -b / (2a), the vertex. With logarithms 0, 2 and 1 at 90, 100 and 110, a is -0.015
  // and b is 3.05, which gives 101.67 before rounding.
  return RoundAway(static_cast<float>(sigma * sigma * b));
}

}  // namespace

void focusCurveSmooth(std::span<std::uint64_t> curve) { Smooth(curve); }
void focusCurveSmoothDBL(std::span<double> curve) { Smooth(curve); }

void blurCurveFlipDBL(std::span<double> curve) {
  if (curve.empty()) return;
  const double greatest = std::ranges::max(curve);
  for (double& value : curve) value = greatest - value;
}

float computePercentile(Curve values, double percent) { return static_cast<float>(Percentile(values, percent)); }
double computePercentileDBL(CurveDBL values, double percent) { return Percentile(values, percent); }

void diff1d(std::span<const std::uint8_t> values, float* differences) {
  if (values.size() < 2) return;
  for (std::size_t i = 0; i < values.size(); ++i) {
    const std::size_t before = i ? i - 1 : 0, after = std::min(i + 1, values.size() - 1);
    // The bytes are promoted to int before the subtraction, so a fall comes out negative: 10, 14,
    // 12 gives 4, 1, -2.
    differences[i] = static_cast<float>(values[after] - values[before]) / (after - before);
  }
}

std::uint64_t focusCurveQualityCheck(Curve curve) {
  return RoundAway<std::uint64_t>(static_cast<float>(Quality(curve)));
}
double focusCurveQualityCheckDBL(CurveDBL curve) { return Quality(curve); }

std::uint16_t PeakPredict(Curve curve, Positions positions) {
  if (curve.empty()) return 0;
  const Peak peak = PeakFind(curve, positions);
  const int top = positions[peak.top];
  if (!peak.left || !peak.right) return top;

  const int below = top - positions[*peak.left], above = positions[*peak.right] - top;
  const __int128 fallLeft = curve[peak.top] - curve[*peak.left], fallRight = curve[peak.top] - curve[*peak.right];
  const __int128 divisor = fallRight * below + fallLeft * above;
  // Leads to the vertex of the parabola through the three scores. With neighbours 10 away and
  // falls of 30 on the left and 10 on the right, pull is 5 and the peak moves up by (10 - 5 + 1)
  // >> 1 = 3.
  const int pull = divisor ? static_cast<int>(fallRight * below * (below + above) / divisor) : 0;
  return static_cast<std::uint16_t>(top + ((above - pull + 1) >> 1));
}

int PeakPredictGauss(Curve curve, Positions positions) { return Gauss(curve, positions); }
int PeakPredictGaussDBL(CurveDBL curve, Positions positions) { return Gauss(curve, positions); }

float GetMaxGravityAngle(std::span<const _sVector3d> gravity) {
  const auto dot = [](const _sVector3d& a, const _sVector3d& b) { return a.x * b.x + a.y * b.y + a.z * b.z; };
  // The greatest angle has the smallest cosine. Starting at 1 gives the angle 0 when fewer than
  // two vectors have a length.
  float cosine = 1;
  for (std::size_t i = 0; i < gravity.size(); ++i) {
    for (std::size_t j = i + 1; j < gravity.size(); ++j) {
      const float lengths = std::sqrt(dot(gravity[i], gravity[i])) * std::sqrt(dot(gravity[j], gravity[j]));
      if (lengths > 0) cosine = std::min(cosine, dot(gravity[i], gravity[j]) / lengths);
    }
  }
  // Rounding can take the quotient slightly below -1, where acos would return NaN.
  return std::acos(std::max(cosine, -1.0f));
}

}  // namespace af
