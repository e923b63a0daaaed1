/*
 * Spreads samples over bins of defocus and answers questions about percentiles from running sums
 * of the counts. Add and filter change only the bins, so refresh has to follow before anything
 * derived from them is read. filter and offset both rebuild the bins from a copy in `scratch_`.
 */
#include "camfirm/filters/PDAF/Histogram.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"

namespace PDAF {

// Location 5 gives bin 47 with fraction 0.25, and -5 gives bin 44 with 0.75. The bin stops at
// kBins - 2 so that `bin + 1` exists, and samples beyond the range gather in the end bins.
void Histogram::GetBinsForLocation(float location, int* bin, float* fraction) {
  const int steps = Saturate<std::int16_t>(location / kBinWidth);
  *bin = Clamp(kZeroBin + steps - (location < 0), 0, kBins - 2);
  *fraction = Clamp((location - LocationOf(*bin)) / kBinWidth, 0, 1);
}

void Histogram::WeightedSum(const Histogram* sources, const float* weights, std::size_t count, Histogram& out) {
  // Clears `out` before the sources are read, so it must not be one of them.
  out.reset();
  for (std::size_t i = 0; i < count; ++i) {
    if (weights[i] == 0) continue;
    for (int bin = 0; bin < kBins; ++bin) out.bins[bin].Add(sources[i].bins[bin], weights[i]);
    out.tileCount += weights[i] * sources[i].tileCount;
  }
  out.refresh();
}

void Histogram::reset() {
  bins.fill({});
  total = {};
  tileCount = minLocation = maxLocation = 0;
  for (auto& sums : cumulative_) std::ranges::fill(sums, 0);
}

void Histogram::refresh() {
  Bin sum;
  // These starting values make both limits 0 when no bin is occupied.
  int first = kBins, last = kZeroBin;
  for (int bin = 0; bin < kBins; ++bin) {
    const Bin& next = bins[bin];
    sum.Add(next, 1);
    cumulative_[kCount][bin] = sum.count;
    cumulative_[kWeightedCount][bin] = sum.weightedCount;
    if (next.count == 0) continue;
    first = std::min(first, bin);
    last = bin;
  }
  total = sum;
  minLocation = first < kBins ? LocationOf(first) : 0;
  maxLocation = LocationOf(last);
}

void Histogram::Add(float location, const Bin& sample) {
  int bin;
  float fraction;
  GetBinsForLocation(location, &bin, &fraction);
  bins[bin].Add(sample, 1 - fraction);
  bins[bin + 1].Add(sample, fraction);
}

// Half of a bin stays and a quarter goes to each neighbour. A quarter that finds no occupied
// neighbour stays too, so the sums are kept: a count of 8 with one such neighbour keeps 6.
void Histogram::filter() {
  scratch_ = bins;
  bins.fill({});
  for (int bin = 0; bin < kBins; ++bin) {
    if (scratch_[bin].IsEmpty()) continue;
    bins[bin].Add(scratch_[bin], 0.5);
    for (const int neighbour : {bin - 1, bin + 1}) {
      const bool takes = neighbour >= 0 && neighbour < kBins && scratch_[neighbour].count != 0;
      bins[takes ? neighbour : bin].Add(scratch_[bin], 0.25);
    }
  }
}

void Histogram::offset(float shift) {
  if (shift == 0) return;
  scratch_ = bins;
  bins.fill({});
  for (int bin = 0; bin < kBins; ++bin)
    if (scratch_[bin].confidence != 0) Add(LocationOf(bin) + shift, scratch_[bin]);
  refresh();
}

// The comparison is strict, so a target of 0 passes over leading empty bins. The search needs sums
// that never fall.
int Histogram::BinPassing(float target, unsigned channel) const {
  return std::ranges::upper_bound(cumulative_[channel], target) - cumulative_[channel];
}

// A bin spans the locations below its own.
float Histogram::getLocationOfPercentile(float percent, float* sideWeight, unsigned channel) const {
  const float all = total.Of(channel), target = all * Clamp(percent, 0, 100) / 100;
  const int bin = BinPassing(target, channel);
  if (sideWeight) *sideWeight = bin < kBins ? std::min(target, all - target) : 0;
  if (bin == kBins) return maxLocation;
  // With counts of 10 at locations 4 and 8, the 75th percentile has target 15. Half of the second
  // bin lies above it, which gives 8 - 2 = 6.
  const float above = Quotient(cumulative_[channel][bin] - target, bins[bin].Of(channel));
  return Clamp(LocationOf(bin) - kBinWidth * above, minLocation, maxLocation);
}

float Histogram::getPercentileForLocation(float location, unsigned channel) const {
  if (total.Of(channel) == 0) return 50;
  int bin;
  float fraction;
  GetBinsForLocation(location, &bin, &fraction);
  return ((1 - fraction) * cumulative_[channel][bin] + fraction * cumulative_[channel][bin + 1]) * 100 /
         total.Of(channel);
}

// The first bin counts only with its part above the target. For counts of 10 at 4 and 8 with equal
// confidence, 25 percent leaves weights in the ratio 5 to 10, and a mean of about 6.67.
float Histogram::getLocationOfTruncatedAverage(float percent, unsigned channel) const {
  const float target = total.Of(channel) * percent / 100;
  const int first = BinPassing(target, channel);
  float weights = 0, moment = 0;
  for (int bin = first; bin < kBins; ++bin) {
    const float weight =
        (bin == first ? cumulative_[channel][bin] - target : bins[bin].Of(channel)) * bins[bin].confidence;
    weights += weight;
    moment += weight * LocationOf(bin);
  }
  return weights > 0 ? moment / weights : 0;
}

}  // namespace PDAF
