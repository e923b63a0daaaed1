#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "sensfirm/Motion/Pelko/Pedometer/QvmGaitClassifier.h"
#include "sensfirm/Motion/Pelko/Pedometer/QvmGravityProjection.h"
#include "sensfirm/Motion/Pelko/Pedometer/QvmStepConsistency.h"
#include "sensfirm/Motion/Pelko/Pedometer/QvmStepDetector.h"
#include "sensfirm/Motion/Pelko/Pedometer/QvmStillnessFsm.h"

// Holds a count of steps down to what is humanly possible, for a detector that has taken harmonics for steps.
class QvmStepCountCorrection {
 public:
  int apply(int steps, float seconds, QvmStepFrequencyTracker::Cadence cadence);

 private:
  // What was rounded away, by the remainder that it came from.
  int halfCarry_ = 0;
  std::array<int, 3> thirdCarries_{};
};

// Counts steps, and estimates stride, distance and speed, from the front end's 50 Hz window and its spectra. The window
// moves on by half its length each time. While there is no sign of a gait only its older half is examined, so that the
// first steps are still there when the spectrum has shown one.
class QvmPedometer {
 public:
  enum Type : std::uint32_t { kEveryday = 0, kPromptSession = 17 };

  explicit QvmPedometer(const QvmMotionFrontEnd& frontEnd) : frontEnd_(frontEnd) {}

  void start();  // enlists its spectrum consumers
  void reset();
  void setType(std::uint32_t type);  // others than the two are ignored
  void setHeight(float centimetres) { height_ = centimetres; }
  void setForceCode(bool on) { tracker_.forceWalk = on; }
  void setSampleInterval(std::uint32_t microseconds) { interval_ = microseconds; }  // of the 50 Hz window

  std::uint32_t windowLength() const {
    return type_ == kPromptSession ? 64 : 128;
  }                            // samples from one step() to the next
  void step();                 // after the spectra
  QvmStepRecord takeRecord();  // of what has been found since the last one

  std::uint32_t totalSteps() const { return totalSteps_; }
  QvmStillnessRecord stillness() const { return stillness_.record(); }

 private:
  struct Stretch {
    std::uint32_t steps = 0;
    float seconds = 0;
    std::uint32_t centimetres = 0;
    float metres = 0;
    std::uint64_t firstTime = kQvmNever;
  };

  void switchAxis();
  int detect();
  void credit(int steps);
  QvmGaitClassifier::Motion motion() const;
  void stepStillness(int steps);

  const QvmMotionFrontEnd& frontEnd_;
  QvmPeakLists peakLists_;
  QvmGaitClassifier gait_;
  QvmBandEnergyMeter bandEnergy_;
  QvmStepFrequencyTracker tracker_;
  QvmStepDetector detector_{tracker_, peakLists_};
  QvmStepCountCorrection correction_;
  QvmGravityProjection projection_;
  QvmStillnessFsm stillness_;
  QvmStepConsistency consistency_;

  Type type_ = kEveryday;
  float height_ = 170;
  std::uint64_t interval_ = 20 * kQvmMillisecond;
  std::size_t nextIndex_ = 0;  // the first sample of the window that hasn't been examined
  std::uint32_t totalSteps_ = 0;
  float totalTime_ = 0;  // seconds
  Stretch stretch_;      // since the last record
  std::uint64_t lastFirstTime_ = 0;
  bool stretchIsOpen_ = false;
};
