// The guards of the detector's state machine.

#include "sensfirm/Motion/Shared/Motion/LiftToWake/QvmLiftToWakeDetector.h"

#include <cmath>

using namespace QvmLift;
using namespace QvmRingBuffer3;
using namespace QvmVector3;

namespace {

// The limits on x and y are compared with g-scaled gravity components, so 0.55 is reached when an
// edge dips about 33 degrees from level.
constexpr float kUsualViewBox = 0.55f;
constexpr float kBriskRate = 3;  // rad/s

bool isStraightView(Pose pose) { return pose == kViewing || pose == kLowAskew || pose == kLow; }
bool isOnItsSide(StartType type) { return type == kSideways || type == kOblique; }

// Swinging arms widen the box.
float viewBoxWidth(const FastHistory& fast) {
  const float largest = std::max({componentMax(fast, &QvmVector3f::x), -componentMin(fast, &QvmVector3f::x),
                                  componentMax(fast, &QvmVector3f::y), -componentMin(fast, &QvmVector3f::y)});
  return std::min(std::max(0.2f * largest, 1.0f), std::max(0.35f * largest, kUsualViewBox));
}

}  // namespace

// Compares the start pose with the current mean, by rules that depend on how the device started.
// It serves twice: to begin a pre-detection while idle, and in shouldAbortWithAccel() to ask
// whether the motion still looks like a lift.
bool QvmLiftToWakeDetector::liftStartedWithAccel() const {
  const QvmVector3f start = startPose_.direction;
  const QvmVector3f now = currentPose_.mean;
  const QvmVector3f spread = variance(fastHistory_);
  // Positive when the tilt has shrunk since the start. A device that goes from a tilt of 3 to 25
  // degrees has a value of -22, which is why the face-up rule below tests for less than -20.
  const float levelled = tiltDeg(start) - tiltDeg(now);
  const float straightened = swivelDeg(start) - swivelDeg(now);
  const bool topCameUp = start.y - now.y > 0.4f;
  // A still face-up start has to be handled before the calm test, because a gentle lift has so
  // little variance that the test would refuse it.
  if (startPose_.still && startPose_.type == kFaceUp)
    return (levelled < -20 && maxAbs(spread) < 0.04f && nonUnitAcceleration() < 0.1f) || topCameUp;

  // Motion mostly along x is refused at a lower total: variances of 1.5, 0.4 and 0.4 add up to
  // only 2.3, but 1.5 exceeds 1.5 * 0.8 = 1.2.
  const bool isShaken = sum(spread) > 5 || (spread.x > 1.25f && spread.x > 1.5f * (spread.y + spread.z));
  // Calm rules out a lift only before pre-detection. Once that runs, a steady device is what the
  // score waits for, and refusing it here would help to abort a good candidate.
  const bool isCalm = sum(spread) <= 0.04f && state() != kPreDetection;
  if (isShaken || isCalm || (std::fabs(levelled) <= 20 && norm(now - start) <= 0.5f)) return false;

  switch (startPose_.type) {
    case kFaceUp:
      return topCameUp && straightened > -30;
    case kInclined:
      return raiseAngleDeg(start, now) >= 27.5f && isPresentable(currentPose_.pose);
    case kSideways:
    case kOblique:
      if (swivelDeg(now) >= 40) return false;
      // Taking the smaller of the two angles keeps a large change of swivel from counting when the
      // pose as a whole has hardly moved.
      return levelled > (tiltDeg(start) < 30 ? 1 : 0) || std::min(straightened, startToCurrentAngle()) > 45;
    case kUpright:
    case kUpsideDown:
      if (swivelDeg(now) >= (swivelDeg(start) > 145 ? 90 : 45)) return false;
      return levelled > (startPose_.isUpright() ? 35 : 25) || straightened > 60;
    case kFaceDown:
      return levelled > 50;
    default:
      return false;
  }
}

// Looks for a turn of the wrist in the last second of gyroscope data. Each rule combines the angle
// turned with a peak rate or with where the device ended up, so that neither a slow drift nor a
// turn to an unsuitable pose is enough in the upright and upside-down cases.
bool QvmLiftToWakeDetector::liftStartedWithGyro() const {
  if (startPose_.still || !gyroHistory_.full()) return false;
  const QvmVector3f start = startPose_.direction;
  const QvmVector3f turn = gyroRotationDeg();
  const bool inBox = currentPose_.isInViewBox(viewBoxWidth(fastHistory_));
  const bool viewable = currentPose_.isViewable();
  const bool pitchesBriskly = componentMax(gyroHistory_, &QvmVector3f::x) > kBriskRate;

  // Which way the wrist turns depends on the edge that points down.
  const bool rightEdgeDown = start.x > 0;
  // The signs are mirrored so that one set of limits serves both edges. With the right edge down,
  // a turn.y of -70 becomes a roll of 70.
  const float roll = rightEdgeDown ? -turn.y : turn.y;
  const float yaw = rightEdgeDown ? turn.z : -turn.z;
  const bool rollsBriskly = rightEdgeDown ? componentMin(gyroHistory_, &QvmVector3f::y) < -kBriskRate
                                          : componentMax(gyroHistory_, &QvmVector3f::y) > kBriskRate;

  switch (startPose_.type) {
    case kFaceUp:
    case kInclined:
      if (start.z < -0.8f && start.y > -0.7f && std::fabs(start.x) < 0.55f && viewable && turn.x > 60 && pitchesBriskly)
        return true;
      if (!rollsBriskly) return false;
      // Without a viewable pose the roll alone must convince, so it needs 90 degrees. With one, 60
      // suffice, or a brisk pitch and a roll that add up: 45 and 50 give 95.
      if (!viewable) return roll > 90;
      return roll > 60 || (pitchesBriskly && turn.x > 40 && turn.x + roll > 90);
    case kSideways:
    case kOblique:
      if (roll > 90 || (inBox && (roll > 60 || (start.y > -0.25f && std::fabs(turn.z) > 90)))) return true;
      return roll > 50 && viewable && (yaw > 65 || turn.x > 60);
    case kUpright:
      return inBox && currentPose_.mean.y < -0.25f && rollsBriskly && roll > 65;
    case kUpsideDown: {
      if (!inBox) return false;
      if (turn.x > 90 && pitchesBriskly) return true;
      // A clear roll or pitch backs up the turn about z and lowers its limit from 90 to 75
      // degrees. The turn may go either way, but its peak rate must have the same sign as its
      // angle.
      const float needed = (rollsBriskly && roll > 60) || (turn.x > 60 && pitchesBriskly) ? 75 : 90;
      return (turn.z > needed && componentMax(gyroHistory_, &QvmVector3f::z) > kBriskRate) ||
             (turn.z < -needed && componentMin(gyroHistory_, &QvmVector3f::z) < -kBriskRate);
    }
    case kFaceDown:
      return inBox && roll > 90;
    default:
      return false;
  }
}

// Gives up after 1 s with the gyroscope or 2 s without, unless a step came within the last 300 ms;
// a zero lastStepTime_ means no step at all. Recent steps only hold off this timeout, since the
// rules for the mode are asked in any case.
bool QvmLiftToWakeDetector::shouldAbort() const {
  const std::uint64_t elapsed = lastSampleTime_ - preDetectTime_;
  const bool makesProgress = lastStepTime_ && lastSampleTime_ - lastStepTime_ <= 300 * kQvmMillisecond;
  if (elapsed > (gyroInUse_ ? 1 : 2) * kQvmSecond && !makesProgress) return true;
  return gyroInUse_ ? shouldAbortWithGyro(elapsed) : shouldAbortWithAccel(elapsed);
}

// A wrist that has turned back, or mostly so and with a jolt, was only swinging.
bool QvmLiftToWakeDetector::shouldAbortWithGyro(std::uint64_t elapsed) const {
  constexpr std::uint64_t kFastPeriod = 20 * kQvmMillisecond;
  constexpr float kJolt = 3;  // g
  // While the lift rule still holds, or in the first 250 ms, the candidate stays. Past 500 ms it
  // goes as soon as the rule fails; the checks below cover only the time between.
  if (liftStartedWithGyro() || elapsed <= 250 * kQvmMillisecond) return false;
  if (elapsed > 500 * kQvmMillisecond) return true;
  if (std::fabs(preRotation_.y) < 60) return false;
  // The share of the turn that has been taken back. From 80 degrees to 20 it is 0.75, which needs
  // a jolt as well; from 80 to -10 it is 1.125, which is enough alone. The check for 60 above also
  // keeps the divisor away from zero.
  const float undone = (preRotation_.y - gyroRotationDeg().y) / preRotation_.y;
  if (undone > 1) return true;
  if (undone <= 0.7f) return false;

  // At least 12 here, as elapsed is over 250 ms, so the unsigned subtractions cannot wrap. For 300
  // ms it is 15, and the loop reads 2 to 11 back, leaving out both ends of the period.
  const std::size_t samples = elapsed / kFastPeriod;
  if (fastHistory_.count() < samples - 2) return false;
  for (std::size_t back = 2; back + 4 <= samples; ++back)
    if (squaredNorm(fastHistory_.newest(back)) > kJolt * kJolt) return true;
  return false;
}

bool QvmLiftToWakeDetector::shouldAbortWithAccel(std::uint64_t elapsed) const {
  const std::size_t n = fastHistory_.count();
  if (elapsed <= 500 * kQvmMillisecond) return false;
  // Looks only at the newer half of the fast history, so that the shaking of the lift itself, now
  // in the older half, does not keep a dead candidate alive.
  if (!liftStartedWithAccel() && sum(varianceRange(fastHistory_, n / 2, n)) < 0.5f) return true;
  if (elapsed <= kQvmSecond || startPose_.still || !isPresentable(currentPose_.pose)) return false;
  if (totalVariance(slowHistory_) >= 0.25f || sum(varianceRange(fastHistory_, 0, 20)) >= 0.5f) return false;

  // Things have calmed down, so a new start pose may explain the motion better.
  QvmLiftStartPose fresh;
  fresh.estimateWithAccel(slowHistory_, fastHistory_);
  if (fresh.direction.y > startPose_.direction.y + 0.05f) return true;
  if (isPresentable(viewPose(fresh.direction))) return false;
  // The candidate is dropped when the fresh start lies farther from the current pose than the old
  // one did: products of 0.2 and 0.5 abort, 0.5 and 0.2 do not.
  return dot(fresh.direction, currentPose_.mean) < dot(startPose_.direction, currentPose_.mean);
}

// A device that lay on a table is gently tipped up.
bool QvmLiftToWakeDetector::isTiltUpStep() const {
  const QvmVector3f now = currentPose_.mean;
  const float startTilt = tiltDeg(startPose_.direction);
  const bool layFlat = startPose_.type == kFaceUp && startPose_.still && startTilt <= 7;
  // A change from 5 to 27 degrees passes. Both variance and the departure from the reference must
  // be small too, so a knock on the table earns no step.
  const bool isTipped = now.y < 0.25f && tiltDeg(now) - startTilt >= 20;
  if (!layFlat || !isTipped || nonUnitAcceleration() >= 0.1f || totalVariance(fastHistory_) >= 0.05f) return false;
  return isStraightView(currentPose_.pose) || (std::fabs(now.y) < 0.05f && std::fabs(now.x) < 0.75f && now.z < 0);
}

// Judges one sample of the accelerometer mode against the start pose. The angles asked for here
// are mostly larger than those in liftStartedWithAccel(): a lift may begin on a hint, but steps
// are earned by a pose that has been reached.
bool QvmLiftToWakeDetector::isRaiseStep() const {
  const std::size_t n = fastHistory_.count();
  // The five samples are needed for the range below; with fewer, n - 5 would wrap.
  if (gyroInUse_ || n < 5) return false;
  const QvmVector3f newest = meanRange(fastHistory_, n - 5, n);
  const QvmVector3f now = currentPose_.mean;
  const Pose pose = currentPose_.pose;
  const float startTilt = tiltDeg(startPose_.direction);
  const float nowTilt = tiltDeg(now);
  const float levelled = startTilt - nowTilt;
  const float straightened = swivelDeg(startPose_.direction) - swivelDeg(now);
  const bool steady = isSteady(newest);
  const bool isHeldWell = steady && nowTilt <= 110 && isStraightView(pose);

  switch (startPose_.type) {
    case kFaceUp:
      return isRaisedFromFaceUp(startPose_.offReference(newest));
    case kInclined:
      if (!isHeldWell || raiseAngleDeg(startPose_.direction, now) < 32.5f) return false;
      return nowTilt > 30 || (now.y <= 0.25f && !startPose_.isPlanarMotion(slowHistory_, fastHistory_));
    case kUpright:
      return isHeldWell && (startPose_.isUpright() ? levelled > 40 && nowTilt <= 45 : levelled > 30);
    case kUpsideDown:
      return isHeldWell && straightened > 70;
    case kFaceDown:
      if (levelled <= 60 || startPose_.offReference(newest) >= 0.25f || !isPresentable(pose)) return false;
      // A flat pose is accepted only from a start tilt above 160 degrees, where the device has
      // been turned nearly all the way over.
      return (nowTilt <= 70 || startPose_.still) && (pose != kFlat || startTilt > 160);
    case kSideways:
    case kOblique: {
      const float swivel = swivelDeg(now);
      const bool isStraight =
          swivel <= (QvmActivity::isWalkingOrRunning(activityWord_) ? 20 : 35) && (swivel < 10 || nowTilt < 80);
      // A still start at a tilt of 60 degrees needs 35 - 5 = 30, a moving one at 75 needs 40.
      const float needed = (startTilt < 70 ? 35 : 40) - (startPose_.still ? 5 : 0);
      return steady && isStraight && (levelled > needed || straightened > 50) &&
             (isStraightView(pose) || pose == kViewingAskew);
    }
    default:
      return false;
  }
}

// The higher the device has come, the less steady it need be.
bool QvmLiftToWakeDetector::isRaisedFromFaceUp(float offReference) const {
  constexpr float kLeastLift = 22.918312f;  // 0.4 rad
  const QvmVector3f start = startPose_.direction;
  const Pose pose = currentPose_.pose;
  // Uses whichever estimate is larger: the change in y taken as an angle, where 0.5 gives about
  // 28.6 degrees, or the mean tilt about x relative to the start.
  const float lift = std::max((start.y - currentPose_.mean.y) * kQvmDegreesPerRadian,
                              tiltHistory_.mean() - tiltDeg({0, start.y, start.z}));
  if (offReference >= 0.375f || lift < kLeastLift || startPose_.isPlanarMotion(slowHistory_, fastHistory_))
    return false;
  // Never negative, since the lift is at least 22.9 by now. A lift of 42.5 gives 0.5 and a
  // variance limit of 4 * 0.005 = 0.02; from 65 on the limit stays at 0.03.
  const float allowance = std::min((lift - 20) / 45, 1.0f);
  return currentPose_.horizontalVariance() < (4 * allowance + 2) * 0.005f &&
         (pose == kViewing || pose == kLow || pose == kViewingAskew);
}

// A device that comes up from the side of a walking user is allowed more.
bool QvmLiftToWakeDetector::isSteady(QvmVector3f newest) const {
  const bool fromSide = isOnItsSide(startPose_.type);
  const float off = startPose_.offReference(newest);
  const float wobble = currentPose_.horizontalVariance();
  if (off < (fromSide ? 0.375f : 0.25f) && wobble < 0.0225f) return true;

  // With no activity record yet the user may be walking, so the wider limits apply then too.
  const bool mayBeOnFoot = !activityTime_ || (QvmActivity::isWalkingOrRunning(activityWord_) && activityValue_ > 0);
  if (!fromSide || startPose_.still || !mayBeOnFoot) return false;
  return norm(mean(fastHistory_)) < 1.5f && std::fabs(newest.x) < 0.35f && norm(newest) < startPose_.referenceNorm &&
         off < 0.75f && wobble < 0.045f;
}

// Needs the last ten rates to be both even and slow, with the device in the narrow box. The box
// does not widen here as it does at the start of a lift, because the swing should be over.
bool QvmLiftToWakeDetector::isGyroSteadyStep() const {
  constexpr std::size_t kNewest = 10;
  const std::size_t n = gyroHistory_.count();
  if (!gyroInUse_ || n < kNewest || !currentPose_.isInViewBox(kUsualViewBox)) return false;
  const QvmVector3f spread = varianceRange(gyroHistory_, n - kNewest, n);
  return std::max(spread.y, spread.z) < 4 && maxAbs(meanRange(gyroHistory_, n - kNewest, n)) < 2.75f;
}

bool QvmLiftToWakeDetector::shouldDecay() const {
  if (score_ <= 0) return false;
  return gyroInUse_ ? !currentPose_.isInViewBox(kUsualViewBox)
                    : !isPresentable(currentPose_.pose) || currentPose_.pose == kFlat;
}

// Whether the candidate is more likely the device being lowered after the screen was turned off.
bool QvmLiftToWakeDetector::followsControlMark() const {
  // Only accelerometer detections are checked, and a zero mark means that none was set.
  const std::uint64_t sinceMark = lastSampleTime_ - controlMarkTime_;
  if (gyroAvailable_ || !controlMarkTime_ || sinceMark >= 15 * kQvmSecond) return false;
  const QvmVector3f start = startPose_.direction;
  const Pose startView = viewPose(start);
  if (startView == kOverhead || (startView == kNoPose && startToCurrentAngle() > 50)) return false;

  // Signed, so that a start with positive y fails the next test: a tilt of 40 becomes -40, and no
  // present tilt is below that. A start at 60 that is now at 15 passes with a drop of 45; one at
  // 35 that is now at 25 passes by being under 30.
  const float startPitch = start.y > 0 ? -tiltDeg(start) : tiltDeg(start);
  const float nowTilt = tiltDeg(currentPose_.mean);
  if (startPitch - nowTilt <= 40 && nowTilt > std::min(startPitch, 30.0f)) return false;
  // From a start in a viewing pose the mark counts for the full 15 s, from any other only for the
  // first second.
  return startView != kNoPose || sinceMark < kQvmSecond;
}

// Compares the present pose with the one in which the device was looked at. Most ways of leaving
// wait until a second after detection, so that the end of the lift is not taken for a departure;
// lying on the face is clear enough to count at once.
bool QvmLiftToWakeDetector::hasLeftPose() const {
  const float distance = norm(currentPose_.mean - referencePose_);
  const bool isSettled = lastSampleTime_ - detectTime_ >= kQvmSecond;
  if (distance < 0.4f) return false;
  const QvmVector3f average = mean(fastHistory_);
  if (gyroAvailable_)
    return distance > 1.225f && isSettled && !QvmLiftCurrentPose{.mean = average}.isInViewBox(kUsualViewBox);

  const float spread = peakVariance(fastHistory_);
  if (distance > 1.05f && tiltDeg(currentPose_.mean) > 150 && spread < 0.005f) return true;  // it lies on its face
  if (!isSettled) return false;
  if (distance > 0.7f && nonUnitAcceleration() <= 0.5f && isHeldAway()) return true;
  return nonUnitAcceleration() < 0.05f && tiltDeg(average) <= 7 && spread < 0.00025f;  // it lies on its back
}

bool QvmLiftToWakeDetector::isHeldAway() const {
  const std::size_t n = fastHistory_.count();
  // Adding the mean of the newer half to the mean of the whole gives newer samples about three
  // times the weight of older ones.
  const QvmVector3f held = normalized(meanRange(fastHistory_, n / 2, n) + mean(fastHistory_));
  if (!(tiltDeg(held) > 30 && viewPose(held) == kNoPose && norm(held - referencePose_) > 0.7f)) return false;
  // On foot the arm swings through such poses, so a marked lean to the side or a top edge pointing
  // well down is needed as well.
  return !QvmActivity::isWalkingOrRunning(activityWord_) || std::fabs(held.x) > 0.5025f || held.y > 0.5f;
}
