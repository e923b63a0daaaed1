#include "camfirm/filters/IC/NoGelDetector.h"

#include <cmath>

namespace ic {
namespace {

constexpr float kAmplitudeMin = 20;
constexpr int kHalfPeriodsMin = 23;
constexpr int kHalfPeriodsMax = 54;
constexpr int kHalfPeriodsHalfWay = 5;
constexpr int kCrossingDistance = 3;  // Samples that are skipped after a crossing of the other axis.

struct Axis {
  // Returns true if the axis crosses its mean just before sample `index`.
  bool Scan(int index) {
    if (!(ring.Deviation(index) * ring.Deviation(index - 1) < 0)) return false;
    if (std::fabs(ring.Deviation(lastCrossing + (index - lastCrossing) / 2)) > kAmplitudeMin) ++halfPeriods;
    lastCrossing = index;
    return true;
  }
  bool Rings() const { return halfPeriods >= kHalfPeriodsMin && halfPeriods <= kHalfPeriodsMax; }

  const OisSampleRing& ring;
  int lastCrossing = 0;
  int halfPeriods = 0;
};

}  // namespace

bool IsOisRinging(const OisSampleRing& x, const OisSampleRing& y) {
  Axis a{x}, b{y};
  for (int i = 1; i < OisSampleRing::kSamples; ++i) {
    int skip = 0;
    if (a.Scan(i)) skip = b.lastCrossing - i + kCrossingDistance;
    if (b.Scan(i)) skip = a.lastCrossing - i + kCrossingDistance;
    i += std::max(skip, 0);
    if (std::max(a.halfPeriods, b.halfPeriods) < kHalfPeriodsHalfWay && i > OisSampleRing::kSamples / 2) return false;
  }
  return a.Rings() || b.Rings();
}

}  // namespace ic
