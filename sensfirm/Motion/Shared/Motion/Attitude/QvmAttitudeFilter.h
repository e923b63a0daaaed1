#pragma once

#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Shared/Math/QvmUDFactor.h"
#include "sensfirm/Motion/Shared/Motion/Attitude/QvmVnxDMStabilityTracker.h"

// Estimates the attitude from the gyroscope and the accelerometer, with a multiplicative Kalman filter: the state is
// the small rotation, in body coordinates, by which the quaternion is wrong. The gyroscope advances the quaternion and
// lets the covariance grow. The accelerometer corrects the tilt, never the heading, and only when the tracker's
// statistics say that it feels little besides gravity. Angles are in radians.
class QvmAttitudeFilter {
 public:
  struct Solution {
    QvmQuaternionf attitude;
    QvmMatrix3f covariance;
  };

  explicit QvmAttitudeFilter(const QvmVnxDMStabilityTracker& tracker) : tracker_(tracker) { setDefaultCovariance(); }

  virtual void reset() { restart(); }
  virtual void restart();  // The attitude is unknown again; what the host has set is kept.
  virtual QvmQuaternionf attitude() const { return q_; }
  virtual bool referenceFlag() const { return false; }

  bool isInitialized() const { return initialized_; }
  bool isReady() const { return tracker_.hasBias() && tracker_.lastTime() && initialized_; }
  QvmVector3f down() const { return QvmQuaternion::downInBody(q_); }
  QvmVector3f userAcceleration() const;  // g
  float uncertainty() const;             // two standard deviations, over all axes

  // The seconds since the tracker's last gyroscope sample; 0 while the filter isn't ready.
  float intervalUntil(std::uint64_t time) const;
  void feedGyro(QvmVector3f rate, std::uint64_t time);  // before the tracker gets the sample
  bool correctWithAccel();  // after the tracker has got the sample; false when it made no correction
  // Before feedGyro gets the first sample after a rest. The gyroscope starts later than the movement, and only gravity
  // tells how far the device has turned by then. The tilt follows gravity, and the whole attitude is as uncertain as
  // that turn is large.
  void catchUp();
  void propagate(QvmVector3f turn, QvmVector3f noise);

  // The attitude that best explains a measured north and gravity, in body coordinates, with the weights of the two.
  // Nothing when they are too nearly parallel. The reference north must be level.
  static std::optional<Solution> triad(QvmVector3f north, QvmVector3f referenceNorth, float northWeight,
                                       QvmVector3f gravity, float gravityWeight);

 protected:
  static constexpr float kLeastNorthVariance = 0.04f;
  static constexpr float kLeastGravityVariance = 0.0109f;

  virtual void initialize() { initializeDown(); }
  void initializeDown();  // with an arbitrary heading
  bool initializeState(QvmVector3f north, QvmVector3f referenceNorth, float northVariance);
  // Turns the attitude by a correction, but by no less than a hundredth of the error's angle.
  void applyCorrection(QvmVector3f correction, float errorAngle);

  const QvmVnxDMStabilityTracker& tracker_;
  bool initialized_ = false;
  QvmQuaternionf q_ = QvmQuaternion::kIdentity;
  QvmUDFactor3f covariance_;

 private:
  enum Correction : bool { kAsEstimated, kWithMinimum };

  void setDefaultCovariance();
  bool usesStoredGravity() const;
  QvmVector3f initialGravity() const;
  void vectorUpdate(QvmVector3f measured, QvmVector3f predicted, Correction correction, float variance);
  bool takeDirectionPair();
  std::optional<float> strongVariance() const;
  bool tryWeakUpdate();

  // For long motion, in which only the averages of the accelerometer and of the attitude can be compared.
  struct Averages {
    QvmWindowStats<8> disagreement;
    QvmWindowStats<8> change;
    std::optional<QvmVector3f> previousDirection;
    QvmLowPassFilter3 down{QvmVnxDMStabilityTracker::kSlowTimeConstant, QvmVnxDMStabilityTracker::kAccelPeriod};
    QvmLowPassFilter1 strongShare{4.774648f, QvmVnxDMStabilityTracker::kAccelPeriod};
    std::uint32_t samples = 0;  // since the last pair
  } averages_;
};
