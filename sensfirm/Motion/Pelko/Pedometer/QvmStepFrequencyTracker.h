#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/QvmPeakLists.h"

// The fundamental of a list of peaks, its first harmonic, and how much motion the peaks stand for.
struct QvmPeakAnalysis {
  // Of the peaks with at least this prominence; the strength counts those up to `highest` Hz, and falls only slowly.
  void analyse(const QvmPeakList& list, float highest, float leastProminence);

  QvmPeak fundamental;
  QvmPeak harmonic;
  float strength = 0;
};

// Finds in each window's spectral peaks the axis that shows the steps best, their frequency, and how vigorous the gait
// is, which sets the range in which that frequency is sought. Frequencies are in Hz.
class QvmStepFrequencyTracker {
 public:
  static constexpr float kBin = 0.1984127f;  // of the 50 Hz spectrum
  static constexpr float kTwoBins = 0.3968254f;

  enum Cadence : std::uint8_t { kWeak, kStroll, kWalk, kJog, kRun };
  // What the harmonics say about the step peak.
  enum Evidence : std::uint8_t { kUntested = 0, kIndistinct = 1, kSecondHarmonic = 3, kStepRate = 4, kStrideRate = 5 };

  // False when no axis has a peak.
  bool update(const QvmPeakLists& peaks, bool isWalking);
  void reset();

  bool hasAxis() const { return axis_.has_value(); }
  std::size_t axis() const { return *axis_; }
  float frequency() const { return candidates_[*axis_].newest().frequency; }
  const QvmPeak& peak() const { return peak_; }
  const QvmPeakList& axisPeaks() const { return lists_.axes[*axis_]; }
  Cadence cadence() const { return cadence_; }
  float stepRateLow() const { return range_.stepRateLow; }
  // The peak's magnitude relative to that at twice its frequency, if they may be the strides' and the steps'; else 0.
  float strideRatio() const { return strideRatio_; }
  bool isPeriodic() const {
    return analysis50_.fundamental.prominence > 0.6f && analysis50_.harmonic.prominence > 0.6f;
  }
  bool harmonicsAgree() const;
  float strength() const { return analysis50_.strength; }

  // The newest 2.56 s may show a walk that the longer windows don't yet. True, and the cadence is kWalk, if they do.
  bool acceptEarlyWalk(const QvmPeakLists& peaks);

  bool forceWalk = false;  // whatever the peaks say

 private:
  struct Range {
    float floor;
    float stepRateLow;
  };
  using Candidates = QvmRingBuffer<QvmPeak, 2>;

  bool prefersSlowWindow() const;
  Cadence classifyCadence(const QvmPeakAnalysis& analysis, bool isSlow, bool isWalking) const;
  static Range rangeOf(Cadence cadence, float strength);
  QvmPeak candidateOf(const QvmPeakList& list) const;
  bool isWorthSwitching(std::size_t axis) const;
  Evidence testHarmonics(const QvmPeakList& list);
  bool mayBeStrides() const;

  QvmPeakAnalysis analysis25_;
  QvmPeakAnalysis analysis50_;
  QvmRingBuffer<float, 4> harmonics25_;
  QvmRingBuffer<float, 4> harmonics50_;
  QvmPeakLists::Lists lists_;  // of the window in use
  Cadence cadence_ = kWeak;
  Range range_{};
  std::array<Candidates, 3> candidates_;
  std::optional<std::size_t> axis_;
  QvmPeak peak_;
  QvmPeak harmonic_;
  Evidence evidence_ = kUntested;
  float strideRatio_ = 0;
};
