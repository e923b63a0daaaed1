/*
 * Decides after each block whether the device rests or moves, and whether a moving device keeps
 * its tilt. step() turns the front end's statistics into events, which the row table answers with
 * a new state and an action. The actions align or unalign the front end, and that shapes the next
 * events. In kMoving, trackTilt() compares the tilt with a reference, taken from the last long
 * rest or from a tilt held for six steps.
 */
#include "sensfirm/Motion/Pelko/QvmMotionStateFsm.h"

#include <algorithm>
#include <cmath>

using QvmVector3::maxAbs;

namespace {

constexpr float kSameTilt = 0.2618f;         // 15°
constexpr float kFlatTilt = 0.43633f;        // 25°: outside a vehicle that is no holder
constexpr float kSteadyVariance = 0.05148f;  // (13°)²
// The largest threshold that a count has to reach is 40, so stopping here changes no decision and
// rules out overflow.
constexpr int kLongEnough = 1000;            // counts stop here

void countUp(int& count) { count = std::min(count + 1, kLongEnough); }

}  // namespace

std::span<const QvmMotionStateFsm::Fsm::Row> QvmMotionStateFsm::rows() {
  using M = QvmMotionStateFsm;
  // Where a state and event have two rows, the guarded one stands before its alwaysTrue fallback.
  // kMoving has no rows for kQuiet, kTilted and kShaken: it is left through kReset or through an
  // alignment that holds.
  static constexpr Fsm::Row kRows[] = {
      {kUndetermined, kShaken, kMoving, Fsm::alwaysTrue, &M::unalign},
      {kUndetermined, kTilted, kSemiStatic, Fsm::alwaysTrue, &M::settle},
      {kUndetermined, kQuiet, kSemiStatic, Fsm::alwaysTrue, &M::settle},
      {kUndetermined, kReset, kUndetermined},
      {kStatic, kTilted, kMoving, Fsm::alwaysTrue, &M::leaveQuiet},
      {kStatic, kShaken, kMoving, Fsm::alwaysTrue, &M::leaveQuiet},
      {kStatic, kQuiet, kStatic, &M::hasBeenQuiet, &M::quietStepAndAlign},
      {kStatic, kQuiet, kSemiStatic, Fsm::alwaysTrue, &M::quietStep},
      {kStatic, kReset, kUndetermined},
      {kStatic, kTravelling, kMoving, Fsm::alwaysTrue, &M::unalign},
      {kSemiStatic, kShaken, kMoving, Fsm::alwaysTrue, &M::leaveQuiet},
      {kSemiStatic, kTilted, kMoving, Fsm::alwaysTrue, &M::leaveQuiet},
      {kSemiStatic, kQuiet, kStatic, &M::hasBeenQuiet, &M::quietStepAndAlign},
      {kSemiStatic, kQuiet, kSemiStatic, Fsm::alwaysTrue, &M::quietStep},
      {kSemiStatic, kReset, kUndetermined},
      {kSemiStatic, kTravelling, kMoving, Fsm::alwaysTrue, &M::unalign},
      {kMoving, kReset, kUndetermined},
      {kMoving, kAligned, kSemiStatic, &M::liesAsAligned, &M::settle},
      {kMoving, kAligned, kMoving, Fsm::alwaysTrue, &M::dropAlignment},
      {kMoving, kNotAligned, kMoving, Fsm::alwaysTrue, &M::alignWhenCalm},
  };
  return kRows;
}

QvmMotionStateFsm::QvmMotionStateFsm(QvmMotionFrontEnd& frontEnd) : fsm_(rows()), frontEnd_(frontEnd) {}

void QvmMotionStateFsm::step(const QvmGpsSpeed& gps, bool inVehicle) {
  // With gravity along y, a tilt of 0.52° already puts sin(0.52°) = 0.009 g on x or z.
  constexpr float kLevel = 0.009f;  // g
  const auto [mean, variance] = frontEnd_.recent();
  if (maxAbs(variance) > QvmMotionFrontEnd::kMovingVariance)
    dispatch(kShaken);
  else
    dispatch(std::fabs(mean.x) > kLevel || std::fabs(mean.z) > kLevel ? kTilted : kQuiet);
  // Asked after the first dispatch, which can drop the alignment: a push in kStatic leads to
  // kMoving, and kNotAligned then lets alignWhenCalm() try again in the same step.
  dispatch(frontEnd_.isAligned() ? kAligned : kNotAligned);
  if (isContradictedBy(gps)) dispatch(kTravelling);
  lastTime_ = frontEnd_.time();
  if (fsm_.state() == kMoving) trackTilt(inVehicle);
}

bool QvmMotionStateFsm::isContradictedBy(const QvmGpsSpeed& gps) const {
  const float limit = fsm_.state() == kStatic ? 5.556f : 0.2778f;  // 20 and 1 km/h
  return gps.isFresh(frontEnd_.time(), 1500 * kQvmMillisecond) && gps.speed > limit;
}

bool QvmMotionStateFsm::quietTest() const {
  const QvmVector3f variance = frontEnd_.recent().variance;
  return std::max(variance.x, variance.z) < 7.640625e-5f && variance.y < 0.00058593747f;
}

void QvmMotionStateFsm::unalign() {
  quietCount_ = quietRun_ = 0;
  frontEnd_.unalign();
}

void QvmMotionStateFsm::settle() {
  frontEnd_.slowTilt = frontEnd_.tilts.mean();
  settleCount_ = 0;
}

void QvmMotionStateFsm::leaveQuiet() {
  // The count must be read before unalign() clears it. After nine quiet steps the resting tilt
  // becomes the reference; after a shorter rest the old one stays.
  if (quietCount_ >= 9) referenceTilt_ = frontEnd_.alignmentTilt();
  unalign();
}

void QvmMotionStateFsm::quietStep() {
  countUp(quietCount_);
  // Nine passes in a row bring quietRun_ to 9, so that a tenth satisfies hasBeenQuiet() and leads
  // to kStatic. One failure starts the run over.
  if (quietTest())
    countUp(quietRun_);
  else
    quietRun_ = 0;
  if (referenceTilt_ && isStable() && quietCount_ > 10 &&
      std::fabs(frontEnd_.alignmentTilt() - *referenceTilt_) > kSameTilt)
    dropReference();
}

void QvmMotionStateFsm::quietStepAndAlign() {
  quietStep();
  frontEnd_.align();
}

// The newest block's statistics stand still without an alignment, so the whole window has to tell.
void QvmMotionStateFsm::alignWhenCalm() {
  // Below 0.00115 g² it aligns on trial: at the next block, kAligned either finds the device lying
  // as aligned or drops the alignment again.
  if (maxAbs(frontEnd_.windowVariance()) < QvmMotionFrontEnd::kMovingVariance / 4) frontEnd_.align();
}

void QvmMotionStateFsm::trackTilt(bool inVehicle) {
  constexpr float kJump = 0.34906f;              // 20°
  constexpr float kUnsteadyVariance = 0.12185f;  // (20°)²
  const float tilt = frontEnd_.tilts.mean();
  const float variance = frontEnd_.tilts.variance();
  const float change = std::fabs(tilt - previousTilt_.value_or(tilt));
  previousTilt_ = tilt;

  if (referenceTilt_) compareWithReference(tilt, variance, inVehicle);
  if (isStable()) {
    settle();
    if (change > kJump || variance > kUnsteadyVariance) endStability();
  }
  if (!isStable()) lookForReference(tilt, variance, inVehicle);
  largestVariance_ = maxAbs(frontEnd_.windowVariance());
  if (isStable())
    countUp(stableSteps_);
  else
    stableSteps_ = 0;
}

void QvmMotionStateFsm::compareWithReference(float tilt, float variance, bool inVehicle) {
  if (!inVehicle && *referenceTilt_ < kFlatTilt) return dropReference();
  if (variance == 0) return endStability();
  const bool wasLaidFlat = !inVehicle && isStable() && tilt < kFlatTilt;
  // A step that disagrees leaves stableCount_ as it is, so the three agreeing steps needn't follow
  // one another.
  if (std::fabs(tilt - *referenceTilt_) >= kSameTilt || variance >= kSteadyVariance || wasLaidFlat) return;
  unstableCount_ = 0;
  countUp(stableCount_);
  if (stableCount_ >= 3) beginStability();
}

void QvmMotionStateFsm::lookForReference(float tilt, float variance, bool inVehicle) {
  countUp(unstableCount_);
  // A block lasts 0.32 s, so a reference with which nothing agrees for 40 such steps is given up
  // after about 13 s.
  if (unstableCount_ >= 40 && referenceTilt_) dropReference();
  if (!settleCount_) settleFirst_ = tilt;
  countUp(settleCount_);
  if (variance > kSteadyVariance || std::fabs(tilt - settleFirst_) > kSameTilt) return settle();
  if (settleCount_ <= 5) return;

  // On the sixth steady step, a tilt below 25° outside a vehicle counts as lying flat and not as
  // held.
  if (!inVehicle && frontEnd_.slowTilt < kFlatTilt) {
    settle();
    dropReference();
  } else {
    beginStability();
    referenceTilt_ = tilt;
  }
}

void QvmMotionStateFsm::beginStability() {
  if (!isStable()) stableStart_ = frontEnd_.time();
}

void QvmMotionStateFsm::endStability() {
  stableCount_ = 0;
  stableStart_ = kQvmNever;
}

void QvmMotionStateFsm::dropReference() {
  // Dropping the reference ends stability too, so a stable tilt has a reference to be compared
  // with.
  referenceTilt_.reset();
  endStability();
}

QvmActivityClassRecord QvmMotionStateFsm::classRecord() const {
  constexpr std::uint32_t kCodes[] = {QvmActivity::kUnknown, QvmActivity::kStatic, QvmActivity::kSemiStatic,
                                      QvmActivity::kMoving};
  const bool moves = fsm_.state() == kMoving;
  // The limit is 0.18 g². The grade tells how sure the stable flag is: a surely loose device gets
  // 2 with the flag false, a tilt stable for fewer than four steps gets 1.
  const bool isSurelyLoose = moves && 2 * largestVariance_ > 0.36f;
  return {
      .code = kCodes[fsm_.state()],
      .certainty = QvmActivity::kLikely,
      .stable = isStable(),
      .stabilityGrade = isStable()      ? (stableSteps_ < 4 ? 1 : 2)
                        : isSurelyLoose ? 2
                                        : 0,
      .active = moves,
      .time = lastTime_,
      .motionCode = kCodes[fsm_.state()],
      .motionCertainty = QvmActivity::kLikely,
  };
}
