#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "camfirm/drivers/Algorithm/3A/AWB/Tuning.h"

// Corrections for scenes in which the centroid of the plausible bins is not the colour of the light.
namespace awb {

// Judges, from 0 to 1, whether a scene has two lights. The histogram's columns must show a deep valley between
// daylight and artificial light, with mass on the daylight side and at the warm end, and little in the range between
// that coloured surfaces fill. `locations` are the end of daylight, the start of the warm end and the start of that
// range, in 8.8 bins.
float calcMixLightingScore(const Histogram& histogram, const WeightMap& map,
                           const std::array<std::uint16_t, 3>& locations);

// Moves the white point towards the unweighted centroid of the plausible bins, if that is warmer.
Point blendGrayWorldforMixLighting(const Histogram& histogram, const WeightMap& map, Point white, float score);

// The bins within a window round a point; those at its edges count in part.
Centroid WindowCentroid(const Histogram& histogram, Point centre, float halfWidth, float halfHeight);

// The distance in bins by which the white point should move to the cold side, so that warm light stays warm. It
// shrinks as colours colder than the white point gain mass outside the weight map.
float postWPCalcTinting(const Histogram& histogram, const Tuning& tuning, int lux, float whiteX);

// For a scene with too few plausible colours: if most of its mass lies left of the polygon, or in dim light right of
// it, returns the current white point moved towards that edge. `count` is the plausible mass, `minimum` what would
// be enough.
std::optional<Point> calculateWPNoEnoughStats(const Histogram& histogram, const Tuning& tuning, int lux, Point current,
                                              std::uint32_t count, std::uint32_t minimum);

// Slows the white point down while the scene stays the same. The relative entropy between the histograms of two
// consecutive frames, at half resolution, sets the speed.
class TemporalCoherence {
 public:
  // Returns the point between `current` and `target` to go to. The first call only takes the histogram.
  Point TemporalCoherenceGainFiltering(const Histogram& histogram, int lux, Point current, Point target);
  void Reset() {
    primed_ = false;
    entropy = 0;
  }

  std::uint32_t entropy = 0;  // The last one, 20.12.

 private:
  using Probabilities = std::array<float, kBins / 4>;
  static void MakeHalfResProbHist(const Histogram& histogram, Probabilities& out);

  Probabilities buffers_[2];
  int next_ = 0;
  bool primed_ = false;
  std::int32_t speed_ = 0;  // The target's weight, in 1/256.
};

}  // namespace awb
