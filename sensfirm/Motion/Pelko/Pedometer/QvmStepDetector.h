#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/Pedometer/QvmStepFilters.h"
#include "sensfirm/Motion/Pelko/Pedometer/QvmStepFrequencyTracker.h"

// Finds single steps in the samples of the tracker's axis. After a low-pass filter, each fall through the running mean
// with enough amplitude and at a plausible time is a candidate. A run of candidates confirms a walk and is credited at
// once; from then on each candidate is, and one that comes late makes up for a step that was missed.
class QvmStepDetector {
 public:
  struct Mode {
    int needRun;  // candidates that confirm a walk
    bool prompt;  // with half windows, for sessions that want to hear of each step soon
  };
  static constexpr Mode kUsual{8, false};
  static constexpr Mode kPrompt{6, true};

  QvmStepDetector(QvmStepFrequencyTracker& tracker, const QvmPeakLists& peaks) : tracker_(tracker), peaks_(peaks) {}

  void reset();
  void setMode(const Mode& mode);
  void clearSamples();
  void prime(float sample);  // a sample that was examined on another axis

  void openWindow();                              // before the tracker is updated
  void tuneToTracker();                           // and after
  int examine(float sample, std::uint64_t time);  // the steps to credit

  bool isWalking() const { return phase_ == kWalking; }
  int run() const { return run_; }
  float meanAmplitude() const { return amplitudes_.mean(); }
  // Between which times the steps of this window were made; 0 when there was none.
  std::uint64_t firstStepTime() const { return firstStepTime_; }
  std::uint64_t lastStepTime() const { return lastStepTime_; }

 private:
  enum Phase : std::uint8_t { kIdle, kConfirming, kConfirmed, kWalking };
  enum Interval : std::uint8_t { kRegular, kEarly, kAfterMissedStep, kTooLate };
  static constexpr float kUsualThreshold = 0.15f;  // g

  float filtered() const;
  float longestGap() const;
  void abandonRun();
  int takeCrossing(float value, std::uint64_t time);
  void rejectCrossing();
  int takeCandidate(std::uint64_t time, float amplitude);
  Interval checkInterval(float sinceStep, float amplitude);
  int confirm(std::uint64_t time);
  int creditWalking(std::uint64_t time, float sinceStep, Interval interval);

  QvmStepFrequencyTracker& tracker_;
  const QvmPeakLists& peaks_;
  Mode mode_ = kUsual;

  QvmRunningStats<QvmStepFilter::kTaps> samples_;  // their mean is the baseline
  QvmRunningStats<5> frequencies_;
  const QvmStepFilter* filter_ = &QvmStepFilter::select(0);
  float period_ = 0;  // seconds
  bool isSlowGait_ = false;
  float leastThreshold_ = kUsualThreshold;
  float threshold_ = kUsualThreshold;

  bool armed_ = false;
  float low_ = 0;  // since the last crossing
  float high_ = 0;
  std::uint64_t lastCrossingTime_ = 0;
  std::uint64_t lastCandidateTime_ = 0;
  float carry_ = 0;  // seconds by which candidates have been off the period
  bool wasLate_ = false;

  Phase phase_ = kIdle;
  int run_ = 0;
  std::uint64_t runStart_ = 0;
  std::uint64_t firstStepTime_ = 0;
  std::uint64_t lastStepTime_ = 0;
  QvmRunningStats<5> amplitudes_;
};
