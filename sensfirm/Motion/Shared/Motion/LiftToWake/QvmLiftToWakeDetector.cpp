/*
 * Recognises that a device is lifted to be looked at, and later put down, with a state machine fed
 * by acceleration. Filtered samples fill a fast and a slow history; each fast output then raises
 * kSample, whose action refreshes the poses and raises kPose. From there steps add to a score,
 * which leads to a decision and, if accepted, to tracking until the device leaves the pose.
 * Activity reports switch between accelerometer and gyroscope, and notify tells the owner about
 * each switch, start and outcome. Actions take lastSampleTime_ as the present time.
 */
#include "sensfirm/Motion/Shared/Motion/LiftToWake/QvmLiftToWakeDetector.h"

#include <cmath>
#include <utility>

#include "sensfirm/Motion/Shared/QvmLogRing.h"
#include "sensfirm/Motion/Shared/QvmProfile.h"

using namespace QvmLift;
using namespace QvmRingBuffer3;

std::span<const QvmLiftToWakeDetector::Fsm::Row> QvmLiftToWakeDetector::rows() {
  using D = QvmLiftToWakeDetector;
  // Rows that share a state and an event, such as the five for kPose in kPreDetection, are told
  // apart by their guards. A kStep without enough score has no row that applies, so the lift goes
  // on collecting.
  static constexpr Fsm::Row kRows[] = {
      {kIdle, kSample, kIdle, Fsm::alwaysTrue, &D::refreshStartPose},
      {kIdle, kPose, kPreDetection, &D::liftStarted, &D::enterPreDetection},
      {kPreDetection, kSample, kPreDetection, Fsm::alwaysTrue, &D::refreshCurrentPose},
      {kPreDetection, kPose, kIdle, &D::shouldAbort, &D::abortPreDetection},
      {kPreDetection, kPose, kPreDetection, &D::isTiltUpStep, &D::addStep},
      {kPreDetection, kPose, kPreDetection, &D::isRaiseStep, &D::addWeightedStep},
      {kPreDetection, kPose, kPreDetection, &D::isGyroSteadyStep, &D::addStep},
      {kPreDetection, kPose, kPreDetection, &D::shouldDecay, &D::decayScore},
      {kPreDetection, kStep, kPreDetection, &D::hasEnoughScore, &D::decide},
      {kPreDetection, kReject, kIdle, Fsm::alwaysTrue, &D::rejectDetection},
      {kPreDetection, kAccept, kDetected, Fsm::alwaysTrue, &D::acceptDetection},
      {kDetected, kSample, kDetected, Fsm::alwaysTrue, &D::refreshCurrentPose},
      {kDetected, kPose, kDetected, Fsm::alwaysTrue, &D::trackDetectedPose},
      {kDetected, kTracked, kIdle, &D::hasLeftPose, &D::endDetection},
      {kDetected, kTracked, kIdle, &D::isDetectionStale, &D::expireDetection},
  };
  return kRows;
}

QvmLiftToWakeDetector::QvmLiftToWakeDetector() : fsm_(rows(), /*logIdentifier=*/1) {}

void QvmLiftToWakeDetector::setCallback(Callback callback, void* context) {
  notifyCallback_ = callback;
  notifyContext_ = context;
}

void QvmLiftToWakeDetector::feedAccel(QvmVector3f acceleration, std::uint64_t time) {
  constexpr std::size_t kLeastSamples = 21;  // on which every rule relies
  // Adding on the right, rather than subtracting, keeps an earlier `time` from wrapping round to a
  // huge gap.
  if (time > lastSampleTime_ + kLongestLift) beginAnew();
  if (state() == kPreDetection) {
    // Without x this is pitch alone, unaffected by a roll to the side. It turns negative when the
    // top points down.
    const float pitch = tiltDeg({0, acceleration.y, acceleration.z});
    tiltHistory_.push(acceleration.y > 0 ? -pitch : pitch);
  } else {
    tiltHistory_.clear();
  }
  const bool hasOutput = fastFilter_.feed(acceleration);
  if (hasOutput) fastHistory_.push(fastFilter_.state());
  if (slowFilter_.feed(acceleration)) slowHistory_.push(slowFilter_.state());
  // Must be set before the dispatch, as the actions store it and pass it on.
  lastSampleTime_ = time;
  if (hasOutput && fastHistory_.count() >= kLeastSamples) dispatch(kSample);
}

void QvmLiftToWakeDetector::feedGyro(QvmVector3f rate, std::uint64_t time) {
  gyroHistory_.push(rate);
  lastGyroTime_ = time;
}

void QvmLiftToWakeDetector::feedActivity(const QvmActivityClassRecord& activity) {
  using namespace QvmActivity;
  const std::uint32_t previous = std::exchange(activityWord_, activity.code);
  activityValue_ = activity.certainty;
  activityTime_ = activity.time;
  // The report is kept in any case, but the variances below mean little until the fast history is
  // full.
  if (!fastHistory_.full() || slowHistory_.empty()) return;

  const float swing = peakVariance(slowHistory_);
  const float shaking = totalVariance(fastHistory_);
  if (gyroAvailable_) {
    // The limits for switching off lie far below those for switching on, so a swing of 0.2 changes
    // nothing either way and the gyroscope doesn't flap.
    if (swing < 0.105f && shaking < 0.375f && !((previous | activityWord_) & kRunning)) switchGyro(false);
    return;
  }
  const bool isPutAway = state() == kIdle && lastSampleTime_ - lastEndTime_ > 1200 * kQvmMillisecond;
  // Running counts in any state. Walking counts only when idle and more than 1.2 s after the last
  // detection ended. The previous report must agree as well, so one report isn't enough.
  const bool isOnTheWay = activityWord_ & kRunning || (isPutAway && activityWord_ & kWalking);
  if (isOnTheWay && isWalkingOrRunning(previous) && swing > 0.35f && shaking > 1.25f) switchGyro(true);
}

// gyroInUse_ isn't set when switching on; enterPreDetection does that, so the next lift is the
// first to use the gyroscope. Switching off takes it away at once.
void QvmLiftToWakeDetector::switchGyro(bool on) {
  gyroAvailable_ = on;
  gyroOnTime_ = on ? lastSampleTime_ : 0;
  if (on) {
    gyroHistory_.clear();
    lastGyroTime_ = 0;
    preRotation_ = {};
  } else {
    gyroInUse_ = false;
  }
  notify(on ? QvmGestureNotification::kGyroOn : QvmGestureNotification::kGyroOff);
}

void QvmLiftToWakeDetector::notify(QvmGestureNotification::Kind kind) {
  constexpr std::uint32_t kProfileNotify = 0x501;
  QvmProfile(kProfileNotify, kind, gyroAvailable_);
  if (!notifyCallback_) return;
  const auto mode = gyroAvailable_ ? QvmGestureNotification::kGyroscope : QvmGestureNotification::kAccelerometer;
  QVM_LOG("[Gesture] notify %hhu, mode %hhu, start %hhu, end %hhu", kind, mode, startPose_.type, currentPose_.pose);
  notifyCallback_(notifyContext_, {kind, startPose_.type, currentPose_.pose, mode}, lastSampleTime_);
}

void QvmLiftToWakeDetector::reset() {
  resetHistories();
  clearPreDetection();
  fsm_.setState(kIdle);
}

void QvmLiftToWakeDetector::markControl() {
  // Within a second of a put-down there is no mark and the histories stay. Otherwise the mark is
  // set and detection starts over.
  const bool wasJustPutDown = lastSampleTime_ - lastEndTime_ < kQvmSecond;
  controlMarkTime_ = wasJustPutDown ? 0 : lastSampleTime_;
  if (!wasJustPutDown) reset();
}

// On the way the start pose needs a long average, so the newest part of the slow history stays.
void QvmLiftToWakeDetector::resetHistories() {
  fastHistory_.clear();
  if (!gyroAvailable_) return slowHistory_.clear();
  gyroHistory_.clear();
  lastGyroTime_ = 0;
  // Of 25 samples the oldest 15 go and the newest 10, one second's worth, stay.
  slowHistory_.dropOldest(slowHistory_.count() * 3 / 5);
}

// The processor has slept for long. That the device lies in another way now is no lift.
void QvmLiftToWakeDetector::beginAnew() {
  slowFilter_.reset();
  // Needed besides reset, which keeps two fifths of this history while the gyroscope is available.
  slowHistory_.clear();
  reset();
}

void QvmLiftToWakeDetector::clearPreDetection() {
  preDetectTime_ = detectTime_ = 0;
  score_ = 0;
  preRotation_ = {};
  // Makes the next refine examine the whole slow history instead of leaving out its newest part.
  startPose_.still = false;
}

// A mean that is longer than 1 can make this NaN, which fails every comparison.
float QvmLiftToWakeDetector::startToCurrentAngle() const {
  return std::acos(QvmVector3::dot(startPose_.direction, currentPose_.mean)) * kQvmDegreesPerRadian;
}

QvmVector3f QvmLiftToWakeDetector::gyroRotationDeg() const {
  constexpr float kPeriod = 0.01f;  // seconds
  // Sums each axis on its own, which ignores the order of rotations. A full history at 1 rad/s
  // gives about 57 degrees.
  return sumRange(gyroHistory_, 0, gyroHistory_.count()) * (kPeriod * kQvmDegreesPerRadian);
}

// Runs only in kIdle, so the start pose is frozen once a lift has begun.
void QvmLiftToWakeDetector::refreshStartPose() {
  gyroAvailable_ ? startPose_.estimateWithGyro(slowHistory_) : startPose_.estimateWithAccel(slowHistory_, fastHistory_);
  refreshCurrentPose();
}

void QvmLiftToWakeDetector::refreshCurrentPose() {
  currentPose_.refresh(fastHistory_, isGyroMode() ? QvmLiftCurrentPose::kAsMeasured : QvmLiftCurrentPose::kNormalised);
  dispatch(kPose);
}

void QvmLiftToWakeDetector::enterPreDetection() {
  preDetectTime_ = lastSampleTime_;
  lastStepTime_ = 0;
  if (gyroAvailable_) preRotation_ = gyroRotationDeg();
  // Settles the source for this lift.
  gyroInUse_ = gyroAvailable_;
  // Lets the sample that began the lift also score or end it, without waiting for the next one.
  dispatch(kPose);
  notify(QvmGestureNotification::kLiftStarted);
}

// The guard has already decided; the checks here only find the reason to record, and the last one
// is what remains. Unlike a rejection, this sends no notification and keeps the histories.
void QvmLiftToWakeDetector::abortPreDetection() {
  constexpr std::uint32_t kProfileAbort = 0x201;
  enum Reason : std::uint8_t { kInvalidPose = 1, kTooLittleRotation, kTooMuchDynamics } reason;
  const StartType start = startPose_.type;
  const Pose end = currentPose_.pose;
  if (!isPresentable(end)) {
    QVM_LOG("[Gesture] pre-detect aborted. Invalid view pose. startPose, %hhu, endPose, %hhu, endSwivel, %.1f", start,
            end, swivelDeg(currentPose_.mean));
    reason = kInvalidPose;
  } else if (startToCurrentAngle() < 35) {
    QVM_LOG("[Gesture] pre-dectect aborted. Insufficient rotation. startPose, %hhu, endPose %hhu", start, end);
    reason = kTooLittleRotation;
  } else {
    QVM_LOG("[Gesture] pre-dectect aborted. Likely too much dynamics. nonUnitAcc, %.1f, startPose, %hhu, endPose %hhu",
            nonUnitAcceleration(), start, end);
    reason = kTooMuchDynamics;
  }
  QvmProfile(kProfileAbort, reason, start, end);
  clearPreDetection();
}

void QvmLiftToWakeDetector::addWeightedStep() {
  const float angle = startToCurrentAngle();
  const QvmVector3f now = currentPose_.mean;
  // From face up, an angle of 25 is worth 0.6 if the variance is 0.01, but a full point if it is
  // 0.003. From other starts, an askew pose is weak even at an angle of 40.
  const bool isWeak = startPose_.type == kFaceUp ? !(angle > 30 || QvmVector3::maxAbs(currentPose_.variance) < 0.005f)
                                                 : angle <= 35 || currentPose_.pose == kViewingAskew ||
                                                       (swivelDeg(now) > 5 && tiltDeg(now) > 80);
  addScore(isWeak ? 0.6f : 1);
}

void QvmLiftToWakeDetector::addScore(float points) {
  lastStepTime_ = lastSampleTime_;
  score_ += points;
  // Comes last, because the event can lead straight to a decision, which needs the new score.
  dispatch(kStep);
}

void QvmLiftToWakeDetector::decide() {
  dispatch(followsControlMark() ? kReject : kAccept);
  // Cleared only after followsControlMark has answered, and whichever way the decision went.
  controlMarkTime_ = 0;
}

void QvmLiftToWakeDetector::rejectDetection() {
  notify(QvmGestureNotification::kRejected);
  resetHistories();
  clearPreDetection();
}

void QvmLiftToWakeDetector::acceptDetection() {
  // Tracking compares later poses with this one.
  referencePose_ = currentPose_.mean;
  detectTime_ = lastSampleTime_;
  notify(QvmGestureNotification::kLifted);
}

// The reference follows a device that is calmly raised further.
void QvmLiftToWakeDetector::trackDetectedPose() {
  // With a reference tilt of 40, a calm 52 moves the reference, while 48 leaves it. With the
  // gyroscope available it stays put.
  const bool isRaised =
      currentPose_.pose != kNoPose && !gyroAvailable_ && tiltDeg(currentPose_.mean) - tiltDeg(referencePose_) >= 10;
  if (isRaised && nonUnitAcceleration() < 0.1f && peakVariance(fastHistory_) < 0.005f)
    referencePose_ = currentPose_.mean;
  // Raised whether or not the reference moved, so the guards that end a detection are tried on
  // each pose.
  dispatch(kTracked);
}

void QvmLiftToWakeDetector::endDetection() {
  notify(QvmGestureNotification::kPutDown);
  // Starts the 1 s in which markControl sets no mark and the 1.2 s in which walking can't switch
  // the gyroscope on.
  lastEndTime_ = lastSampleTime_;
  resetHistories();
  clearPreDetection();
}
