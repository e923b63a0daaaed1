/*
 * Makes a lasting activity out of window verdicts, speed and connection hints and summed vehicle
 * likelihoods, all turned into events for one transition table. takeEvidence() must come before
 * takeActivity() for the same window: it replaces evidence_, certainty included, which the guards
 * then read and the actions overwrite. classRecord() reports the state with whatever certainty the
 * last action left. The two counters outlive a window, since they decide how long a walk survives
 * pauses and a vehicle survives stillness.
 */
#include "sensfirm/Motion/Pelko/QvmActivityFsm.h"

#include <cmath>

namespace {

constexpr std::uint32_t kLongestRest = 116;  // windows: five minutes

}  // namespace

// Where a state and event have several rows, the guarded one stands before the kAlways row that
// serves as its fallback. A walk shows how the counter works with this: startWalk() sets
// pauseCount_ to 0, each kRest or kOther adds one, and so 20 of them are borne and the 21st leads
// to kMoving. They need not follow each other, as no row out of kWalking clears the count.
std::span<const QvmActivityFsm::Fsm::Row> QvmActivityFsm::rows() {
  using F = QvmActivityFsm;
  constexpr Fsm::Guard kAlways = Fsm::alwaysTrue;
  // kConnected leads to kByBluetooth from every state, and only kNotConnected leads out of it
  // again. Staying connected runs beSure alone, so restCount_ keeps growing during a long stop,
  // and after the connection is lost the next kRest may leave kByMotion at once.
  static constexpr Fsm::Row kRows[] = {
      {kStill, kRest, kStill},
      {kStill, kOther, kMoving},
      {kStill, kFast, kBySpeed, kAlways, &F::endRest},
      {kStill, kFastLower, kByLowerSpeed, kAlways, &F::endRest},
      {kStill, kRadioFast, kByRadio, kAlways, &F::endRest},
      {kStill, kConnected, kByBluetooth, kAlways, &F::connect},
      {kStill, kSlowGait, kMoving},
      {kStill, kWalk, kMoving},
      {kStill, kRun, kMoving},
      {kStill, kRide, kMoving},
      {kStill, kCycle, kMoving},

      {kMoving, kRest, kStill},
      {kMoving, kSlowGait, kWalking, &F::hasSteps, &F::startWalk},
      {kMoving, kSlowGait, kWalking, kAlways, &F::startUnsureWalk},
      {kMoving, kRide, kByMotion, &F::hasVehicleEvidence},
      {kMoving, kWalk, kWalking, kAlways, &F::startWalk},
      {kMoving, kRun, kRunning},
      {kMoving, kCycle, kCycling},
      {kMoving, kFast, kBySpeed, kAlways, &F::endRest},
      {kMoving, kFastLower, kByLowerSpeed, kAlways, &F::endRest},
      {kMoving, kRadioFast, kByRadio, kAlways, &F::endRest},
      {kMoving, kConnected, kByBluetooth, kAlways, &F::connect},

      {kWalking, kSlowGait, kWalking, &F::hasSteps},
      {kWalking, kSlowGait, kWalking, kAlways, &F::beUnsure},
      {kWalking, kRun, kRunning},
      {kWalking, kRest, kMoving, &F::hasPausedLong},
      {kWalking, kRest, kWalking, kAlways, &F::countPause},
      {kWalking, kOther, kMoving, &F::hasPausedLong},
      {kWalking, kOther, kWalking, kAlways, &F::countPause},
      {kWalking, kCycle, kMoving},
      {kWalking, kRide, kMoving},
      {kWalking, kFast, kBySpeed, kAlways, &F::endRest},
      {kWalking, kFastLower, kByLowerSpeed, kAlways, &F::endRest},
      {kWalking, kRadioFast, kByRadio, kAlways, &F::endRest},
      {kWalking, kConnected, kByBluetooth, kAlways, &F::connect},

      {kRunning, kSlowGait, kWalking, kAlways, &F::startUnsureWalk},
      {kRunning, kWalk, kWalking, kAlways, &F::startWalk},
      {kRunning, kRest, kMoving},
      {kRunning, kOther, kMoving},
      {kRunning, kCycle, kMoving},
      {kRunning, kRide, kMoving},
      {kRunning, kFast, kBySpeed, kAlways, &F::endRest},
      {kRunning, kFastLower, kByLowerSpeed, kAlways, &F::endRest},
      {kRunning, kRadioFast, kByRadio, kAlways, &F::endRest},
      {kRunning, kConnected, kByBluetooth, kAlways, &F::connect},

      {kCycling, kRest, kMoving},
      {kCycling, kOther, kMoving},
      {kCycling, kWalk, kMoving},
      {kCycling, kRun, kMoving},
      {kCycling, kRide, kMoving},
      {kCycling, kFast, kBySpeed, kAlways, &F::endRest},
      {kCycling, kFastLower, kByLowerSpeed, kAlways, &F::endRest},
      {kCycling, kRadioFast, kByRadio, kAlways, &F::endRest},
      {kCycling, kConnected, kByBluetooth, kAlways, &F::connect},

      {kByMotion, kRest, kMoving, &F::hasRestedLong},
      {kByMotion, kOther, kMoving, &F::hasSteps},
      {kByMotion, kConnected, kByBluetooth, kAlways, &F::connect},
      {kByMotion, kWalk, kMoving},
      {kByMotion, kRun, kMoving},
      {kByMotion, kCycle, kMoving, &F::hasSteps},
      {kByMotion, kCycle, kByMotion},
      {kByMotion, kFast, kBySpeed, kAlways, &F::endRest},
      {kByMotion, kFastLower, kByLowerSpeed, kAlways, &F::endRest},
      {kByMotion, kRadioFast, kByRadio, kAlways, &F::endRest},
      {kByMotion, kSlowGait, kMoving, &F::hasSteps},
      {kByMotion, kSlowGait, kByMotion, kAlways, &F::beUnsure},
      {kByMotion, kEvidenceAgainst, kMoving},

      {kBySpeed, kFast, kBySpeed, &F::isSlow, &F::endRest},
      {kBySpeed, kWalk, kByMotion, &F::isSlow, &F::beUnsure},
      {kBySpeed, kRun, kByMotion, &F::isSlow, &F::beUnsure},
      {kBySpeed, kCycle, kByMotion, &F::hasSteps, &F::beUnsure},
      {kBySpeed, kConnected, kByBluetooth, kAlways, &F::connect},
      {kBySpeed, kRest, kMoving, &F::isParked},
      {kBySpeed, kSlowGait, kByMotion, &F::walksSlowly, &F::beUnsure},
      {kBySpeed, kSlowGait, kByMotion, &F::isSlow},
      {kBySpeed, kEvidenceAgainst, kByMotion},

      {kByLowerSpeed, kFastLower, kByLowerSpeed, kAlways, &F::endRest},
      {kByLowerSpeed, kFast, kBySpeed, kAlways, &F::endRest},
      {kByLowerSpeed, kWalk, kByMotion, kAlways, &F::beUnsure},
      {kByLowerSpeed, kRun, kByMotion, kAlways, &F::beUnsure},
      {kByLowerSpeed, kCycle, kByLowerSpeed, kAlways, &F::beUnsure},
      {kByLowerSpeed, kConnected, kByBluetooth, kAlways, &F::connect},
      {kByLowerSpeed, kRest, kMoving, &F::isParked},
      {kByLowerSpeed, kSlowGait, kByMotion, &F::walksSlowly, &F::beUnsure},
      {kByLowerSpeed, kSlowGait, kByMotion},
      {kByLowerSpeed, kEvidenceAgainst, kByMotion},

      {kByRadio, kFastLower, kByLowerSpeed, kAlways, &F::endRest},
      {kByRadio, kFast, kBySpeed, kAlways, &F::endRest},
      {kByRadio, kWalk, kByMotion, kAlways, &F::beUnsure},
      {kByRadio, kRun, kByMotion, kAlways, &F::beUnsure},
      {kByRadio, kCycle, kByRadio, kAlways, &F::beUnsure},
      {kByRadio, kConnected, kByBluetooth, kAlways, &F::connect},
      {kByRadio, kRest, kMoving, &F::isParked},
      {kByRadio, kSlowGait, kByMotion, &F::walksSlowly, &F::beUnsure},
      {kByRadio, kSlowGait, kByMotion},
      {kByRadio, kEvidenceAgainst, kByMotion},

      {kByBluetooth, kNotConnected, kMoving, &F::hasWalkedLately, &F::disconnect},
      {kByBluetooth, kNotConnected, kByMotion, kAlways, &F::beUnsure},
      {kByBluetooth, kConnected, kByBluetooth, kAlways, &F::beSure},
  };
  return kRows;
}

QvmActivityFsm::QvmActivityFsm() : fsm_(rows()) {}

void QvmActivityFsm::reset() {
  // Both counters are put just past their limits, 20 against 19 and 117 against 116, so that
  // hasPausedLong() and hasRestedLong() hold and neither a recent walk nor a short rest holds back
  // the kRest that follows.
  pauseCount_ = 20;
  restCount_ = kLongestRest + 1;
  dispatch(kRest);
}

void QvmActivityFsm::takeEvidence(const QvmActivityEvidence& evidence, Hints hints) {
  evidence_ = evidence;
  if (hints != kNoHints) takeHints(hints);
  // The semi-stationary sum is taken off twice, once for each driving sum. With 0.1 there and
  // nothing for driving, -0.2 / 24 is about -0.0083 and speaks against a vehicle. A speed or radio
  // state then falls back to kByMotion, and kByMotion to kMoving.
  if ((sums_.arm + sums_.stowed - 2 * sums_.semiStationary) / kQvmEvidenceWindows < -0.008f) dispatch(kEvidenceAgainst);
  // Counted after the events above, so an endRest() among them still leaves 1 if the previous
  // class was still.
  restCount_ = evidence.previousCode == QvmActivity::kSemiStatic ? restCount_ + 1 : 0;
}

// The radio's estimate counts only when nothing better has been heard for a while.
void QvmActivityFsm::takeHints(Hints hints) {
  const QvmActivityEvidence& e = evidence_;
  // The connection goes first: while it lasts, kByBluetooth has no rows for the speed events
  // below, and when it ends, one of them can still move the machine on in the same call.
  dispatch(e.bluetoothConnected ? kConnected : kNotConnected);
  // The step and GPS tests add to the older time instead of subtracting it, so that a time ahead
  // of `now` makes them false rather than wrapping an unsigned difference.
  const bool knowsNothingElse = e.now - e.lowerSpeedTime > 45 * kQvmSecond &&
                                e.now > e.lastStepTime + 30 * kQvmSecond && e.now > e.gpsTime + 10 * kQvmSecond;
  // At most one speed event goes out for each call, the strongest evidence first.
  if (e.fastWithoutSteps)
    dispatch(kFast);
  else if (e.fastLowerSpeed)
    dispatch(kFastLower);
  else if (e.radioSpeedHint && hints == kAllHints && knowsNothingElse)
    dispatch(kRadioFast);
}

void QvmActivityFsm::takeActivity(std::uint32_t code, float speed) { dispatch(eventOf(code, speed)); }

QvmActivityFsm::Event QvmActivityFsm::eventOf(std::uint32_t code, float speed) {
  namespace A = QvmActivity;
  const bool mayCycle = code == A::kCyclingOnFrame || code & (A::kCycling | A::kWalking | A::kWalkingSlowly);
  // Speed outranks the class here: a walking code at 4 m/s becomes kCycle, while at 1 m/s it goes
  // on to the tests below.
  if (mayCycle && speed > 2.5f && speed < 7) return kCycle;
  // These exact codes are settled before the mask tests below can claim them. kCyclingOnFrame gets
  // here only outside the cycling speeds.
  if (code == A::kWalkingSlowly || code == A::kCyclingOnTorso || code == A::kCyclingOnFrame) return kSlowGait;
  if (code & A::kWalking) return kWalk;
  if (code & A::kRunning) return kRun;
  // A code with a cycling bit that gets this far had a speed outside 2.5 to 7 m/s, so it is taken
  // for a ride.
  if (A::isInVehicle(code) || code & A::kCycling) return kRide;
  return A::isStatic(code) ? kRest : kOther;
}

// Keeps running sums, so `leaving` must be exactly what was added as `entering` 24 windows before,
// or the sums drift.
void QvmActivityFsm::addEvidence(const QvmVehicleEvidence& entering, const QvmVehicleEvidence& leaving) {
  for (const auto kind : kQvmEvidenceKinds) {
    const float sum = sums_.*kind + entering.*kind - leaving.*kind;
    // Rounding can push a sum slightly below 0, and an infinity or NaN would stay in it for good,
    // so either starts the sum again from 0.
    sums_.*kind = std::isfinite(sum) && sum > 0 ? sum : 0;
  }
}

bool QvmActivityFsm::hasVehicleEvidence() const {
  const auto excess = [this](float sum) { return (sum - sums_.semiStationary) / kQvmEvidenceWindows; };
  // The last test finds a vehicle when neither place suffices alone. With arm 0.035, stowed 0.027
  // and semi-stationary 0.01, the excesses are about 0.0010 and 0.0007, both too low, but together
  // 0.052 / 24 is about 0.0022 and passes.
  return excess(sums_.arm) > 0.0012f || excess(sums_.stowed) > 0.0008f || excess(sums_.arm + sums_.stowed) >= 0.0021f;
}

// A device that has long been in a holder is given more time.
bool QvmActivityFsm::hasRestedLong() const {
  // A stableStart later than `now` must fail the first comparison below, because the unsigned
  // difference would wrap and look like a very long time.
  constexpr std::uint64_t kLongStable = 235'520 * kQvmMillisecond;
  const bool isLongStable =
      evidence_.stableStart <= evidence_.now && evidence_.now - evidence_.stableStart >= kLongStable;
  // It takes 46 still windows in a row as a rule, and 117 for a device that has been stable for
  // long.
  return restCount_ > (isLongStable ? kLongestRest : 45);
}

void QvmActivityFsm::startUnsureWalk() {
  startWalk();
  beUnsure();
}

void QvmActivityFsm::connect() {
  endRest();
  beSure();
}

void QvmActivityFsm::disconnect() {
  endRest();
  beUnsure();
}

QvmActivityClassRecord QvmActivityFsm::classRecord() const {
  namespace A = QvmActivity;
  // Indexed by State, so the order must match the enum from kStill to kCycling. The vehicle states
  // lie beyond its end and have to be caught by isInVehicle() first.
  constexpr std::uint32_t kCodes[] = {A::kSemiStatic, A::kMoving, A::kWalking, A::kRunning, A::kCycling};
  const std::uint32_t code = isInVehicle() ? A::kDriving : kCodes[state()];
  // The grade is 4 for Bluetooth, 2 for kBySpeed, 1 for the other vehicle states and 0 outside a
  // vehicle.
  return {
      .code = code,
      .certainty = evidence_.certainty,
      .inVehicle = isInVehicle(),
      .active = !A::isStatic(code),
      .time = evidence_.now,
      .vehicleGrade = state() == kByBluetooth ? 4
                      : state() == kBySpeed   ? 2
                                              : isInVehicle(),
      .stowedSum = sums_.stowed,
      .armSum = sums_.arm,
      .semiStationarySum = sums_.semiStationary,
  };
}
