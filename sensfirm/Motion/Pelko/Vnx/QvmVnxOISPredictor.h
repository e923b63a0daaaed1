#pragma once

#include <cstdint>

#include "sensfirm/Motion/Shared/Math/QvmQuaternion.h"

// Integrates the gyroscope into the rotation since the start, and predicts it a little ahead. The prediction assumes
// that the low-passed rate goes on changing as it just did.
class QvmVnxOISPredictor {
 public:
  QvmVnxOISPredictor() = default;
  // The period serves until two samples have come. Both are in seconds.
  QvmVnxOISPredictor(float period, float horizon) : period_(period), horizon_(horizon) {}

  void setBias(QvmVector3f bias);                   // rad/s; nothing is integrated before
  void feed(QvmVector3f rate, std::uint64_t time);  // rad/s

  QvmVector3f rate() const { return rate_; }  // without the bias
  QvmQuaternionf attitude() const { return attitude_; }
  QvmQuaternionf predictedAttitude() const { return predicted_; }

 private:
  bool ready_ = false;
  bool primed_ = false;
  std::uint64_t lastTime_ = 0;
  float period_ = 0.001f;
  float horizon_ = 0;
  QvmVector3f filtered_{};
  QvmVector3f rate_{};
  QvmVector3f bias_{};
  QvmQuaternionf attitude_ = QvmQuaternion::kIdentity;
  QvmQuaternionf predicted_ = QvmQuaternion::kIdentity;
};
