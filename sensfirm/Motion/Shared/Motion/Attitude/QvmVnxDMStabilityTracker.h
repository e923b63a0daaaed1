#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Shared/Math/QvmLowPassFilter.h"
#include "sensfirm/Motion/Shared/Math/QvmQuaternion.h"
#include "sensfirm/Motion/Shared/Math/QvmStats.h"
#include "sensfirm/Motion/Shared/QvmActivityRecords.h"

// What the accelerometer and the gyroscope say about the device as a whole, for any number of attitude filters. Feed a
// gyroscope sample to the filters first: the tracker's last time and rate define their step.
class QvmVnxDMStabilityTracker {
 public:
  static constexpr float kSlowTimeConstant = 1.5915494f;  // seconds: a corner at 0.1 Hz
  static constexpr float kAccelPeriod = 0.01f;            // seconds
  static constexpr std::uint32_t kStatisticsDecimation = 1;
  static constexpr std::uint32_t kStatisticsSamples = 32;

  virtual void onMotionState(const QvmActivityClassRecord& activity) { hasMotionStateMark_ = activity.motionStateMark; }

  void reset();
  void restart();                                        // keeps the bias
  void setBias(QvmVector3f bias, QvmVector3f variance);  // rad/s; until then gyroscope samples are ignored
  void setGyroInterval(std::uint32_t microseconds) { gyroInterval_ = microseconds; }
  void feedAccel(QvmVector3f acceleration);             // g
  void feedGyro(QvmVector3f rate, std::uint64_t time);  // rad/s

  // The gyroscope has stopped because the device rests. Its next sample ends this.
  void becomeQuiescent();
  void passQuiescentTime(std::uint64_t time);

  const QvmRingBuffer<QvmVector3f, 16>& accelerations() const { return accelerations_; }
  QvmVector3f slowAcceleration() const { return slowAcceleration_.state(); }
  const QvmWindowStats<kStatisticsSamples>& rateMagnitudes() const { return rateMagnitudes_; }
  bool hasBias() const { return hasBias_; }
  QvmVector3f bias() const { return bias_; }
  QvmVector3f biasVariance() const { return biasVariance_; }
  QvmVector3f rate() const { return rate_; }                  // without the bias
  QvmVector3f previousRate() const { return previousRate_; }  // with it
  std::uint64_t lastTime() const { return lastTime_; }        // 0: none
  bool isQuiescent() const { return quiescent_; }
  // The cosine of half the largest angle by which the device has turned within 300 ms.
  float stability() const { return stability_; }

  // A filter starts from this, if there is one, when the device doesn't hold still.
  std::optional<QvmVector3f> storedGravity;

 private:
  static constexpr QvmVector3f kUnknownBiasVariance = QvmVector3::all(5e-4f);

  void resetRotation();
  void followRotation(std::uint64_t time);

  QvmRingBuffer<QvmVector3f, 16> accelerations_;
  QvmLowPassFilter3 slowAcceleration_{kSlowTimeConstant, kAccelPeriod};
  QvmWindowStats<kStatisticsSamples> rateMagnitudes_;
  std::uint64_t lastTime_ = 0;
  bool hasBias_ = false;
  bool hasMotionStateMark_ = false;
  QvmVector3f biasVariance_ = kUnknownBiasVariance;
  QvmVector3f rate_{};
  QvmVector3f bias_{};
  QvmVector3f previousRate_{};
  bool quiescent_ = false;
  std::uint32_t gyroInterval_ = 0;
  QvmQuaternionf rotation_ = QvmQuaternion::kIdentity;
  std::uint32_t sinceKeptRotation_ = 0;  // microseconds
  QvmRingBuffer<QvmQuaternionf, 10> rotations_;
  float stability_ = 1;
};
