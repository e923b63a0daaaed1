#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/QvmMotionFrontEnd.h"

// The smoothed acceleration along gravity, from which the walking speed follows as for an inverted pendulum. Gravity is
// an average over the 2.56 s around each sample, so the result lags 1.5 s behind the raw window.
class QvmGravityProjection {
 public:
  void update(const QvmMotionFrontEnd& frontEnd);  // whenever the raw window is all new
  float speed(float height) const;                 // m/s, from the user's height in cm; 0 while unknown

 private:
  void project(QvmVector3f sample, QvmVector3f gravity);

  QvmRingBuffer<QvmVector3f, 150> waiting_;  // raw samples whose gravity isn't known yet
  QvmRingBuffer<float, 33> projected_;
  QvmRingBuffer<float, kQvmWindowSamples> vertical_;
  std::uint64_t lastTime_ = 0;
};
