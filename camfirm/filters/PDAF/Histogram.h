#pragma once

#include <array>
#include <cstddef>

namespace PDAF {

// The distribution of defocus over 93 bins, from -184 to 184 lens positions. What is derived from the bins is valid
// after refresh, offset and WeightedSum.
class Histogram {
 public:
  static constexpr int kBins = 93, kZeroBin = 46, kBinWidth = 4;
  enum Channel : unsigned { kCount, kWeightedCount };

  struct Bin {
    bool IsEmpty() const { return confidence == 0 && count == 0 && weightedCount == 0; }
    float Of(unsigned channel) const { return channel == kCount ? count : weightedCount; }
    void Add(const Bin& other, float share) {
      confidence += share * other.confidence;
      count += share * other.count;
      weightedCount += share * other.weightedCount;
    }

    float confidence = 0;
    float count = 0;
    float weightedCount = 0;  // each sample counts by its tile's weight
  };

  static constexpr float LocationOf(int bin) { return kBinWidth * (bin - kZeroBin); }
  // A sample belongs to `bin + 1` with the share `fraction`, and to `bin` with the rest.
  static void GetBinsForLocation(float location, int* bin, float* fraction);
  static void WeightedSum(const Histogram* sources, const float* weights, std::size_t count, Histogram& out);

  void reset();
  void refresh();
  void Add(float location, const Bin& sample);
  void filter();  // smooths without spreading into empty bins
  void offset(float shift);

  // An empty histogram gives location 0 and percentile 50. `sideWeight`, if given, is what lies on the thinner side.
  float getLocationOfPercentile(float percent, float* sideWeight, unsigned channel) const;
  float getPercentileForLocation(float location, unsigned channel) const;
  // The mean location of what lies above the percentile, weighted by confidence.
  float getLocationOfTruncatedAverage(float percent, unsigned channel) const;

  std::array<Bin, kBins> bins;
  float tileCount = 0;    // the tiles that were offered, valid or not
  float minLocation = 0;  // of the occupied bins
  float maxLocation = 0;
  Bin total;

 private:
  int BinPassing(float target, unsigned channel) const;  // kBins if none does

  float cumulative_[2][kBins] = {};
  std::array<Bin, kBins> scratch_;
};

}  // namespace PDAF
