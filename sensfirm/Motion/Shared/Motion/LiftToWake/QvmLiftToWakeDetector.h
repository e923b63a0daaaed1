#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "sensfirm/Motion/Shared/Math/QvmLowPassFilter.h"
#include "sensfirm/Motion/Shared/Math/QvmStats.h"
#include "sensfirm/Motion/Shared/Motion/LiftToWake/QvmLiftPose.h"
#include "sensfirm/Motion/Shared/QvmActivityRecords.h"
#include "sensfirm/Motion/Shared/QvmFsm.h"

struct QvmGestureNotification {
  enum Kind : std::uint8_t {
    kNone = 0,
    kLifted = 1,
    kPutDown = 2,
    kLiftStarted = 4,
    kGyroOn = 5,
    kGyroOff = 6,
    kRejected = 7
  };
  enum Mode : std::uint8_t { kFromHost = 0, kAccelerometer = 1, kGyroscope = 2 };

  std::uint8_t kind;
  std::uint8_t startType = 0;
  std::uint8_t endPose = 0;
  std::uint8_t mode = kFromHost;
};

// Tells when the device is lifted to be looked at, and when it is put down again.
//
// While idle it keeps estimating the pose from which a lift would start. When the current pose departs from that as a
// lift does, pre-detection begins: each sample that shows a steady viewing pose adds to a score, until that suffices or
// the candidate is given up. When the user walks briskly or runs the accelerometer says little about the pose; the
// detector then asks for the gyroscope, and looks for the turn of the wrist instead.
//
// Samples come at 100 Hz. The limits in the rules are empirical. There is no lock: call from one thread.
class QvmLiftToWakeDetector {
 public:
  enum State : std::uint8_t { kIdle, kPreDetection, kDetected };
  using Callback = void (*)(void* context, const QvmGestureNotification& notification, std::uint64_t time);

  QvmLiftToWakeDetector();

  void setCallback(Callback callback, void* context);
  void feedAccel(QvmVector3f acceleration, std::uint64_t time);  // g
  void feedGyro(QvmVector3f rate, std::uint64_t time);           // rad/s, without the bias
  void feedActivity(const QvmActivityClassRecord& activity);

  void reset();
  // The user has just turned the screen off: for 15 s, putting the device away must not pass for a lift.
  void markControl();

  State state() const { return fsm_.state(); }

 private:
  static constexpr std::uint64_t kLongestLift = 60 * kQvmSecond;  // after which it is forgotten

  enum Event : std::uint8_t { kSample = 1, kPose = 2, kStep = 3, kTracked = 4, kReject = 8, kAccept = 10 };
  using Fsm = QvmFsm<QvmLiftToWakeDetector, State, Event>;
  static std::span<const Fsm::Row> rows();

  void dispatch(Event event) { fsm_.dispatch(*this, event); }
  void notify(QvmGestureNotification::Kind kind);
  void resetHistories();
  void beginAnew();
  void clearPreDetection();
  void switchGyro(bool on);

  bool isGyroMode() const { return state() == kPreDetection ? gyroInUse_ : gyroAvailable_; }
  float startToCurrentAngle() const;
  QvmVector3f gyroRotationDeg() const;  // over the last second
  float nonUnitAcceleration() const { return startPose_.offReference(QvmRingBuffer3::mean(fastHistory_)); }

  // Idle.
  void refreshStartPose();
  void refreshCurrentPose();
  bool liftStarted() const { return gyroAvailable_ ? liftStartedWithGyro() : liftStartedWithAccel(); }
  bool liftStartedWithAccel() const;
  bool liftStartedWithGyro() const;
  void enterPreDetection();

  // Pre-detection.
  bool shouldAbort() const;
  bool shouldAbortWithGyro(std::uint64_t elapsed) const;
  bool shouldAbortWithAccel(std::uint64_t elapsed) const;
  void abortPreDetection();
  bool isTiltUpStep() const;
  bool isRaiseStep() const;
  bool isRaisedFromFaceUp(float offReference) const;
  bool isSteady(QvmVector3f newest) const;
  bool isGyroSteadyStep() const;
  bool shouldDecay() const;
  void addStep() { addScore(gyroInUse_ ? 0.5f : 1); }
  void addWeightedStep();
  void addScore(float points);
  void decayScore() { score_ = std::max(score_ - 1, 0.0f); }
  bool hasEnoughScore() const { return score_ >= 3; }
  bool followsControlMark() const;
  void decide();
  void rejectDetection();
  void acceptDetection();

  // Detected.
  void trackDetectedPose();
  bool hasLeftPose() const;
  bool isHeldAway() const;
  void endDetection();
  bool isDetectionStale() const { return lastSampleTime_ - detectTime_ > kLongestLift; }
  void expireDetection() { clearPreDetection(); }

  Fsm fsm_;
  bool gyroAvailable_ = false;
  bool gyroInUse_ = false;       // the pre-detection began with it
  QvmVector3f referencePose_{};  // in which the device is looked at
  std::uint64_t lastSampleTime_ = 0;
  std::uint64_t preDetectTime_ = 0;
  std::uint64_t detectTime_ = 0;
  std::uint64_t lastEndTime_ = 0;
  std::uint64_t controlMarkTime_ = 0;
  std::uint64_t lastStepTime_ = 0;
  std::uint64_t gyroOnTime_ = 0;
  float score_ = 0;
  QvmVector3f preRotation_{};  // degrees, in the second before the pre-detection
  QvmDecimatedLowPassFilter3 slowFilter_{0.01f, 0.1f, 0.07957747f};
  QvmDecimatedLowPassFilter3 fastFilter_{0.01f, 0.02f, 0};
  QvmLift::SlowHistory slowHistory_;
  QvmLift::FastHistory fastHistory_;
  QvmRunningStats<5> tiltHistory_;  // about the x axis, during the pre-detection
  std::uint32_t activityWord_ = 0;
  std::int32_t activityValue_ = 0;  // its certainty
  std::uint64_t activityTime_ = 0;
  Callback notifyCallback_ = nullptr;
  void* notifyContext_ = nullptr;
  QvmLiftStartPose startPose_;
  QvmLiftCurrentPose currentPose_;
  QvmLift::GyroHistory gyroHistory_;
  std::uint64_t lastGyroTime_ = 0;
};
