/*
 * Turns the direction of gravity into angles and these into poses, and keeps the two estimates by
 * which a lift is judged: where it would have started and how the device is held now. The start
 * comes from the slow history, which the accelerometer's estimate combines with the fast one; the
 * current pose comes from the newest fast samples. refine reads `still` and `type` as the previous
 * estimate left them, so the result depends on earlier calls, and classify has to come after it.
 */
#include "sensfirm/Motion/Shared/Motion/LiftToWake/QvmLiftPose.h"

#include <algorithm>
#include <cmath>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"

using namespace QvmLift;
using namespace QvmRingBuffer3;
using namespace QvmVector3;

namespace {

constexpr float kShortest = 1e-5f;  // that still has a direction

}  // namespace

float QvmLift::tiltDeg(QvmVector3f v) { return tilt(v) * kQvmDegreesPerRadian; }

// Near the flat poses the angle in the screen's plane means little, so the tilt stands in for it or limits it.
float QvmLift::swivelDeg(QvmVector3f v) {
  const float across = std::fabs(v.x);
  const float along = std::fabs(v.y);
  const float t = tiltDeg(v);
  if (along < 0.25f) return t > 150 || along > across ? t : std::min(1.5f * t, 90.0f);
  const float angle = std::atan(across / along) * kQvmDegreesPerRadian;
  if (t <= 30 && across < 0.4f) return std::min(angle, along > 2 * across ? 25.0f : 30.0f);
  // The absolute values hide which end is up: (0, 1, 0) gives 0 and becomes 180, while (0, -1, 0),
  // with the top up, stays at 0.
  return v.y > 0.4f ? 180 - angle : angle;
}

Pose QvmLift::viewPose(QvmVector3f v) {
  const float t = tiltDeg(v);
  const float s = swivelDeg(v);
  if (s > 135 || (t > 135 && s > 45)) return kNoPose;
  // Has to precede the next check, which turns away any other pose whose top isn't raised.
  if (t <= 30 && v.y >= -0.15f && v.y <= 0.2f) return kFlat;
  if (v.y > -0.15f) return kNoPose;
  if (t > 135) return kOverhead;
  // A tilt of 60 with a swivel of 55 is rolled, as 60 <= 63.25, and ends as kNoPose.
  const bool isRolled = t <= 1.15f * s && (t >= 45 || std::fabs(t - s) >= 0.2f * t);
  if (!isRolled && s <= 25 && t > 25) return kViewing;
  if (t <= 30) return s <= 25 ? kLow : kLowAskew;
  return !isRolled && s < 45 && t <= 85 ? kViewingAskew : kNoPose;
}

StartType QvmLift::startTypeOf(QvmVector3f direction) {
  const float t = tiltDeg(direction);
  const float s = swivelDeg(direction);
  // Tilt goes first, because the swivel means little when the screen faces nearly up or down.
  if (t < 30) return kFaceUp;
  if (t < 60) return kInclined;
  if (t > 125) return kFaceDown;
  if (s > 50 && s < 140) return kSideways;
  if (s <= 30 || s >= 150) return direction.y > 0 ? kUpsideDown : kUpright;
  return kOblique;
}

float QvmLift::raiseAngleDeg(QvmVector3f start, QvmVector3f current) {
  const float levelled = std::fabs(start.x) - std::fabs(current.x);
  // Rolling from x = 0 to 0.2 costs nothing, but to 0.4 it takes 0.2, or about 11 degrees, off the
  // result.
  const float shaped = levelled > 0 ? levelled : levelled >= -0.3f ? 0 : levelled * 0.5f;
  return (std::fabs(start.y - current.y) + shaped) * kQvmDegreesPerRadian;
}

void QvmLiftStartPose::estimateWithGyro(const SlowHistory& slow) {
  constexpr std::size_t kPossiblyLifted = 3;  // the newest samples
  still = false;
  direction = slow.empty() ? zero() : meanRange(slow, 0, slow.count() - (slow.full() ? kPossiblyLifted : 0));
  classify();
}

void QvmLiftStartPose::estimateWithAccel(const SlowHistory& slow, const FastHistory& fast) {
  // The oldest 20 samples, which must exist; the detector waits for 21.
  direction = meanRange(fast, 0, 20);
  if (slow.count() > 12) refine(slow, fast);
  classify();
}

void QvmLiftStartPose::refine(const SlowHistory& slow, const FastHistory& fast) {
  constexpr float kStillVariance = 1e-4f;
  const std::size_t n = slow.count();
  // A device that rested stays so for the first second of a lift.
  const std::size_t examined = still && slow.full() ? n - n * 2 / 5 : n;
  // Of 25 slow samples, a device that was still has its oldest 15 examined, otherwise all count.
  const QvmVector3f early = meanRange(slow, 0, examined);
  still = offReference(early) < 0.05f && maxAbs(varianceRange(slow, 0, examined)) < kStillVariance;
  if (still) {
    direction = early;
    const float atRest = norm(mean(fast));
    // Learns what rest reads like only while the fast history is calm and near 1 g, so that a push
    // doesn't become the reference.
    if (peakVariance(fast) < kStillVariance && std::fabs(atRest - 1) < 0.1f) referenceNorm = atRest;
    return;
  }

  const QvmVector3f spread = variance(slow);
  if (offReference(early) < 0.1f && sum(spread) < 0.08f && totalVariance(fast) < 0.245f) {
    const QvmVector3f overall = mean(slow);
    // Quiet axes take the long average. The others mix the old fast samples with slow ones from
    // shortly before the newest.
    const QvmVector3f blended = (direction + meanRange(slow, n - 8, n - 5)) * 0.5f;
    for (std::size_t axis = 0; axis < 3; ++axis)
      direction[axis] = spread[axis] < 0.005f ? overall[axis] : blended[axis];
  } else if (type != kFaceUp || !isPlanarMotion(slow, fast)) {
    // `type` is still that of the previous estimate. A device that lay face up and is pushed about
    // keeps the fast mean alone.
    direction = (direction + meanRange(slow, n - 6, n - 4)) * 0.5f;
  }
}

void QvmLiftStartPose::classify() {
  type = kNoStart;
  // Without slow samples the direction is zero and can't be normalised, so the type stays
  // kNoStart.
  if (norm(direction) < kShortest) return;
  direction = normalized(direction);
  type = startTypeOf(direction);
}

bool QvmLiftStartPose::isUpright() const {
  const float t = tiltDeg(direction);
  return swivelDeg(direction) <= 15 && t > 70 && t <= 110;
}

bool QvmLiftStartPose::isPlanarMotion(const SlowHistory& slow, const FastHistory& fast) const {
  const QvmVector3f spread = variance(fast);
  const float total = sum(spread);
  if (offReference(mean(slow)) > 0.6f || total < 0.015f) return false;
  return spread.z < total * (total > 0.72f ? 0.2f : 0.1f);
}

float QvmLiftStartPose::offReference(QvmVector3f acceleration) const {
  return std::fabs(norm(acceleration) - referenceNorm);
}

void QvmLiftCurrentPose::refresh(const FastHistory& fast, Mean kind) {
  const std::size_t n = fast.count();
  // Capping the subtrahend at n keeps the unsigned difference from wrapping when there are fewer
  // than five samples.
  const std::size_t first = n - std::min<std::size_t>(n, 5);
  mean = meanRange(fast, first, n);
  variance = varianceRange(fast, first, n);
  pose = kNoPose;
  if (kind == kNormalised) {
    if (norm(mean) <= kShortest) return;
    mean = normalized(mean);
  }
  pose = viewPose(mean);
}

float QvmLiftCurrentPose::horizontalVariance() const { return norm(perpendicularPart(variance, mean)); }

bool QvmLiftCurrentPose::isInViewBox(float width) const {
  return std::fabs(mean.x) < width && mean.y < 0.35f && mean.z < 0.2f;
}

bool QvmLiftCurrentPose::isViewable() const {
  if (std::fabs(mean.x) < 0.45f && (mean.y <= -0.7f || mean.z >= -0.7f)) return true;
  return horizontalVariance() < 0.4f && std::fabs(mean.x) < 0.35f && mean.y < 0.1f && mean.z < -0.7f;
}
