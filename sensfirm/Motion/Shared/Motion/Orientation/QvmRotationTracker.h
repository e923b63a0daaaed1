#pragma once

#include "sensfirm/Motion/Shared/Math/QvmStats.h"

// Recognises from the gyroscope, at 20 Hz and in degrees per second, that the user turns the device about its z axis to
// change its orientation. The orientation can then be decided before the device has come to rest.
class QvmRotationTracker {
 public:
  // A rotation starts only while `mayStart`. `gravity` is the accelerometer's mean.
  void feed(QvmVector3f rate, bool mayStart, QvmVector3f gravity);
  void restartRates() { rates_.clear(); }  // after a gap
  void endRotation();
  void reset();
  // The accelerometer contradicts the rotation.
  void doubt();

  const QvmRunningStats3<5>& rates() const { return rates_; }
  const QvmRunningStats3<3>& meanRates() const { return meanRates_; }
  bool isRotatingAboutZ() const { return rotatingAboutZ_; }
  bool hasSeenRotation() const { return rotationSeen_; }  // any that is fast or has just ended
  int count() const { return rotation_.count; }           // falls with every irregularity
  float angle() const { return rotation_.angle; }         // degrees
  float newestDominance() const { return rotation_.dominance.count() ? rotation_.dominance.values().newest() : 0; }

 private:
  struct Rotation {
    bool active = false;
    int count = 0;
    float angle = 0;
    int steps = 0;                 // sudden drops of the rate
    QvmRunningStats<5> rate;       // about z
    QvmRunningStats<5> dominance;  // by how much that exceeds the other axes
    QvmRunningStats<5> offAxis;
  };

  void track(QvmVector3f rate);
  void judge(QvmVector3f gravity);
  bool isReversed(float rate) const;
  void takeDrop(float drop);
  bool isSustained() const;

  QvmRunningStats3<5> rates_;
  QvmRunningStats3<3> meanRates_;
  Rotation rotation_;
  bool rotatingAboutZ_ = false;
  bool rotationSeen_ = false;
};
