/*
 * Fits a line to the vertical shift of matched points over the image height and derives scale,
 * offset and step corrections from it. An even sample of the points is fitted, sorted by distance
 * from that line and fitted again without the farthest. The sample and distance arrays are shared
 * by all calls, so calls must not overlap. GMSLoopInit has to come first; without the arrays the
 * corrections keep their defaults.
 */
#include "camfirm/filters/PDE/GMSLineFitting.h"

#include <algorithm>
#include <span>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CSharedMemory.h"

namespace {

constexpr std::uint32_t kPointsMin = 540, kSamples = 300, kInliers = 270;
constexpr double kSlopeMax = 0.03f, kSlopeMin = 0.0005f;
constexpr double kShiftMax = 4.5, kOffsetMin = 0.3f;  // Pixels.

constinit double* distances = nullptr;
constinit sUnpackedGMSPoint* samples = nullptr;

using Points = std::span<const sUnpackedGMSPoint>;

template <typename T>
T* Allocate() {
  return static_cast<T*>(CSharedMemory::Malloc(kSamples * sizeof(T), SharedMemoryTag("MISC"), nullptr, nullptr,
                                               CACHE_MODE_LEGACY, "GMSLineFitting", 143));
}

sUnpackedGMSPoint Unpack(sCIspGMSPoint word) {
  // A raw dx of 1808 gives 0. Raw dy values above 4095 stand for negatives: 8176 becomes -16 / 32
  // - 0.5 = -1.
  const int dx = word >> 28 & 0x3fff, dy = word >> 42 & 0x3fff;
  return {2.0f * (word & 0xffff), 2.0f * (word >> 16 & 0xfff), static_cast<float>(dx / 32.0 - 56.5),
          static_cast<float>((dy <= 4095 ? dy : dy - 8192) / 32.0 - 0.5)};
}

struct Line {
  double meanY = 0;
  double meanDy = 0;
  double slope = 0;
};

Line Fit(Points points) {
  Line line;
  for (const auto& p : points) {
    line.meanY += p.y;
    line.meanDy += p.dy;
  }
  line.meanY /= points.size();
  line.meanDy /= points.size();
  double covariance = 0, spread = 0;
  for (const auto& p : points) {
    covariance += (p.y - line.meanY) * (p.dy - line.meanDy);
    spread += (p.y - line.meanY) * (p.y - line.meanY);
  }
  // Least squares around the means, so meanDy is the shift at the mean height and not at y = 0.
  line.slope = Quotient(covariance, spread);
  return line;
}

// Three of five regions, the quadrants and the middle, must each hold more than `threshold` points.
bool CoversImage(Points points, float centreX, float centreY, float threshold) {
  int counts[5] = {};
  for (const auto& p : points) {
    // The index is 2 for the right half plus 1 for the lower half. A point can count for its
    // quadrant and for the middle.
    ++counts[2 * (p.x >= centreX) + (p.y >= centreY)];
    counts[4] += p.x > 0.5 * centreX && p.x < 1.5 * centreX && p.y > 0.5 * centreY && p.y < 1.5 * centreY;
  }
  return std::ranges::count_if(counts, [threshold](int count) { return count > threshold; }) >= 3;
}

bool CrowdsAt(Points points, double dx) {
  constexpr double kShare = 0.05f;
  return std::ranges::count_if(points, [dx](const auto& p) { return std::fabs(p.dx - dx) < 5; }) /
             double(points.size()) >
         kShare;
}

}  // namespace

void GMSLoopInit() {
  distances = Allocate<double>();
  samples = Allocate<sUnpackedGMSPoint>();
}

void GMSLoopDeInit() {
  if (distances) CSharedMemory::Free(std::exchange(distances, nullptr));
  if (samples) CSharedMemory::Free(std::exchange(samples, nullptr));
}

sGMSCorrections GMSLineFittingCalcScaleOffset(std::uint32_t count, const sCIspGMSPoint* points, double ratio,
                                              std::uint32_t w, std::uint32_t h) {
  if (count < kPointsMin || !distances || !samples) return {};
  // At least 540 points give a spacing of 1.8 or more, so no point is taken twice and the last
  // index stays below the count.
  const float spacing = static_cast<float>(count) / kSamples;
  for (std::uint32_t i = 0; i < kSamples; ++i)
    samples[i] = Unpack(points[static_cast<std::uint32_t>(spacing * i + 0.5)]);

  const Line rough = Fit({samples, kSamples});
  for (std::uint32_t i = 0; i < kSamples; ++i)
    distances[i] = std::fabs(rough.meanDy + rough.slope * (samples[i].y - rough.meanY) - samples[i].dy) /
                   std::sqrt(rough.slope * rough.slope + 1);
  GMSRadixSort(0, kSamples, samples, distances, 0x80000000);
  const Points inliers(samples, kInliers);
  // Scales 180 points of the full list to the sample: 600 points give a spacing of 2 and a
  // threshold of 90.
  if (!CoversImage(inliers, w + 8.0f, h + 8.0f, 180 / spacing)) return {};

  const Line line = Fit(inliers);
  sGMSCorrections corrections;
  // A slope of 0.01 gives 1.01, one of 0.05 is limited to 1.03, and one below 0.0005 leaves the
  // default.
  if (std::fabs(line.slope) >= kSlopeMin) corrections.scale = 1 + Clamp(line.slope, -kSlopeMax, kSlopeMax);
  if (std::fabs(line.meanDy) >= kOffsetMin) corrections.offset = Clamp(line.meanDy, -kShiftMax, kShiftMax) * ratio;
  if (CrowdsAt(inliers, -35))
    corrections.step = kShiftMax * ratio;
  else if (CrowdsAt(inliers, 50))
    corrections.step = -kShiftMax * ratio;
  return corrections;
}

void GMSRadixSort(int lo, int hi, sUnpackedGMSPoint* points, double* keys, std::uint32_t bit) {
  if (lo >= hi || bit == 0) return;
  // Keys are compared in whole millionths, so smaller differences do not affect the order.
  const auto isSet = [&](int k) { return (Saturate<std::uint32_t>(keys[k] * 1e6) & bit) != 0; };
  int i = lo;
  for (int j = hi - 1;;) {
    while (i < j && !isSet(i)) ++i;
    while (i < j && isSet(j)) --j;
    if (i == j) break;
    std::swap(points[i], points[j]);
    std::swap(keys[i], keys[j]);
  }
  // The element where both indices meet has not been placed yet; its own bit decides which part it
  // joins.
  const int split = isSet(i) ? i : i + 1;
  GMSRadixSort(lo, split, points, keys, bit >> 1);
  GMSRadixSort(split, hi, points, keys, bit >> 1);
}
