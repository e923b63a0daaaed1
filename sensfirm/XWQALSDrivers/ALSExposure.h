#pragma once

#include "sensfirm/XWQALSDrivers/ALSCalibration.h"
#include "sensfirm/XWQALSDrivers/ALSLog.h"

// Keeps a light sensor's counts in range: decides on its gain, and on a longer integration ("boost") when it is dark. A
// gain that was lowered isn't raised again at once, so that it doesn't swing.
class ALSExposure {
 public:
  enum class Change { kNone, kGain, kTime };

  ALSExposure(const ALSCalibration& calibration, const ALSLog& log) : calibration_(calibration), log_(log) {}

  Change adapt(const ALSCounts& counts, bool isSaturated);
  void takeSnapshot(const ALSCounts& counts);  // when one is wanted: the first counts after a change
  void updateThresholds();
  void calibrated();

  void restart(std::uint32_t baseTime);  // microseconds; without a boost
  bool isBoosted() const { return boost_; }
  std::uint32_t integrationTime() const { return integrationTime(boost_); }

  std::uint8_t gain = 8;  // an index
  std::uint8_t referenceGain = 8;
  std::uint32_t mode = 0;
  std::uint32_t boostSteps = 2;

 private:
  static constexpr std::uint32_t kBoosts = 3;
  struct Range {
    std::uint16_t low;
    std::uint16_t high;
    std::uint32_t brightest;  // channel
    std::uint32_t darkest;
  };

  static Range rangeOf(const ALSCounts& counts);
  std::uint32_t integrationTime(std::uint32_t boost) const;
  Change leaveSaturation();
  Change adaptBoost(const Range& range);
  Change adaptGain(const ALSCounts& counts, const Range& range);
  Change raiseGain(const ALSCounts& counts, const Range& range);
  Change startBoost(const Range& range);
  Change lowerGain();
  Change setBoost(std::uint32_t boost);
  bool isGuarded(const ALSCounts& counts, const Range& range);

  const ALSCalibration& calibration_;
  const ALSLog& log_;

  std::uint32_t baseTime_ = 0;
  std::uint32_t boost_ = 0;  // position in the factors
  std::array<float, kBoosts> factors_ = {1, 1, 1};
  std::uint16_t lowThreshold_ = 40;

  bool guards_ = true;
  bool wantsSnapshot_ = false;
  std::uint32_t refused_ = 0;
  ALSCounts snapshot_ = {};
};
