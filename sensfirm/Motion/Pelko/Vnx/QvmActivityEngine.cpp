/*
 * Turns blocks of accelerometer samples into activity, step and stillness events. For each block,
 * takeBlock() updates the front end and then the motion state, which works on the new statistics.
 * When the 50 Hz window has moved on far enough, the spectra, the classification and the pedometer
 * follow in that order. classify() gives two machines the same evidence, byMotion_ without hints
 * and withHints_ with them, and combine() merges both with the motion state.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmActivityEngine.h"

#include <algorithm>
#include <utility>

#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace A = QvmActivity;

namespace {

constexpr std::uint32_t kClassificationSamples = 128;  // at 50 Hz

constexpr std::uint32_t inVehicle(std::uint32_t code) {
  return code == A::kStatic       ? A::kStaticInVehicle
         : code == A::kSemiStatic ? A::kSemiStaticInVehicle
         : code == A::kMoving     ? A::kDriving
                                  : code;
}

}  // namespace

void QvmActivityEngine::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  motionState_.reset();
  byMotion_.reset();
  withHints_.reset();
  // start() must run once per engine: enlisting twice would link the list of consumers back to
  // itself.
  features_.enlist();
  pedometer_.start();
  accel_.attach<&QvmActivityEngine::step>(runLoop, this);
  auxiliaryInput_.attach<&QvmActivityEngine::onAuxiliaryInput>(runLoop, this);
  activityDemand_.attach<&QvmActivityEngine::onDemand>(runLoop, this);
  stepDemand_.attach<&QvmActivityEngine::onDemand>(runLoop, this);
  basebandSpeed_.attach<&QvmActivityEngine::onBasebandSpeed>(runLoop, this);
  basebandSpeed_.setDemanding();
  service->activityEngine = this;
}

void QvmActivityEngine::onDemand() {
  const bool demanded = activityDemand_.isDemanded() || stepDemand_.isDemanded();
  accel_.setEnabled(demanded);
  auxiliaryInput_.setEnabled(demanded && wantsAuxiliaryInput_);
}

// The window lags by up to a block, so its newest sample stands in for that long.
std::optional<QvmVector3f> QvmActivityEngine::accelerationAt(std::uint64_t time) const {
  constexpr std::uint64_t kPeriod = 10 * kQvmMillisecond;
  const QvmSampleWindow& raw = frontEnd_.raw;
  if (time > raw.time + QvmMotionFrontEnd::kBlockSamples * kPeriod) return std::nullopt;
  // Capping the time at the newest sample's keeps the unsigned difference from wrapping and gives
  // 0 for a later time. Half a period rounds to the nearest sample: 34 ms back is (34 + 5) / 10 =
  // 3.
  const std::uint64_t back = (raw.time - std::min(time, raw.time) + kPeriod / 2) / kPeriod;
  return back < raw.samples.count() ? std::optional(raw.samples.newest(back)) : std::nullopt;
}

void QvmActivityEngine::step() {
  QvmMotionFrontEnd::Block block;
  while (accel_.read(block)) takeBlock(block);
}

void QvmActivityEngine::takeBlock(const QvmMotionFrontEnd::Block& block) {
  for (const QvmAccelSample& sample : block) measureInterval(sample.time);
  frontEnd_.update(block);
  motionState_.step(gps_, withHints_.isInVehicle());

  const bool pedometerIsDue = frontEnd_.isDue(pedometer_.windowLength());
  bool classified = false;
  if (pedometerIsDue) frontEnd_.dispatchSpectra(QvmSpectrumConsumer::enlisted);
  if (frontEnd_.isDue(kClassificationSamples)) {
    frontEnd_.updateTiltStatistics();
    qvmEvents.spectraDone.publish({});
    classified = features_.isReady();
    // This runs before stepPedometer(), so steps found in this block count in the next
    // classification.
    if (classified) classify();
    qvmEvents.accelVariance.publish(frontEnd_.raw.samples.variance());
  }
  if (pedometerIsDue) stepPedometer();

  publishActivity(classified);
  if (pedometerIsDue) qvmEvents.steps.publish(pedometer_.takeRecord());
  qvmEvents.stillness.publish(pedometer_.stillness());
}

void QvmActivityEngine::measureInterval(std::uint64_t time) {
  constexpr std::uint32_t kAveraged = 16;
  // Times are in µs. The last time moves on even if the interval is rejected, so a gap spoils one
  // interval and not the next. A time that goes back wraps to a huge interval and is rejected too.
  const std::uint64_t interval = time - std::exchange(lastSampleTime_, time);
  if (interval < 8333 || interval > 12'500) return;  // 120 to 80 Hz
  intervalSum_ += interval;
  if (++intervalCount_ < kAveraged) return;
  sampleInterval_ = std::exchange(intervalSum_, 0) / kAveraged;
  intervalCount_ = 0;
}

void QvmActivityEngine::stepPedometer() {
  // The pedometer is paced by the 50 Hz samples, so 10,000 µs become 20,000. Outside the range it
  // still steps, but gets no new interval.
  if (sampleInterval_ > 8333 && sampleInterval_ < 12'500)
    pedometer_.setSampleInterval(2 * sampleInterval_);
  else
    QVM_LOG("Unsupported sample rate");
  pedometer_.step();
}

void QvmActivityEngine::classify() {
  QVM_LOG("Motion classification at 128 samples at 50hz\n");
  // Gathered once for both machines, since a second call would find no new steps.
  const QvmActivityEvidence evidence = gatherEvidence();
  byMotion_.takeEvidence(evidence, QvmActivityFsm::kNoHints);
  withHints_.takeEvidence(evidence,
                          consumeBasebandSpeed_ ? QvmActivityFsm::kAllHints : QvmActivityFsm::kHintsWithoutRadio);
  // Tested before the flags move on, so a hint that is current at one classification bars the
  // evidence of the next two: first through sticky, then through delayed.
  const bool isEvidence = !hint_.delayed && !hint_.sticky;
  hint_.delayed = std::exchange(hint_.sticky, hint_.current);

  if (frontEnd_.isAligned() && frontEnd_.liesAsAligned()) {
    takeActivity(A::kSemiStatic, 0);
    // This has to come before previousCode_ changes, because addStillEvidence() tells from it
    // whether the device has just come to rest.
    if (isEvidence) addStillEvidence();
    previousCode_ = A::kSemiStatic;
    return classifier_.resetPrior();
  }
  previousCode_ = classifier_.classify(features_.features(), frontEnd_.time());
  takeActivity(previousCode_, gps_.speed);
  // A classification at rest returns before this, and the bit then keeps its value, which
  // gatherEvidence() spares when it clears the others.
  motionFlags_ = (motionFlags_ & ~A::kVehicleByMotion) | (byMotion_.isInVehicle() ? A::kVehicleByMotion : 0);
  if (isEvidence) addVehicleEvidence(classifier_.vehicleEvidence());
}

QvmActivityEvidence QvmActivityEngine::gatherEvidence() {
  constexpr float kVehicleSpeed = 7;  // m/s
  constexpr std::uint8_t kRadioSaysFast = 16;
  const std::uint64_t now = frontEnd_.time();
  const std::uint32_t steps = pedometer_.totalSteps() - std::exchange(lastStepCount_, pedometer_.totalSteps());
  if (steps) lastStepTime_ = now;

  // A step holds back both speed tests: fastWithoutSteps needs more than 10 s without one, and
  // fastLowerSpeed a speed that is newer than the last step.
  const QvmActivityEvidence evidence{
      .steps = static_cast<float>(steps),
      .stableStart = motionState_.stableStart(),
      .now = now,
      .lastStepTime = lastStepTime_,
      .gpsTime = gps_.time,
      .bluetoothConnected = bluetoothConnected_,
      .fastWithoutSteps =
          gps_.isFresh(now, 10 * kQvmSecond) && now - lastStepTime_ > 10 * kQvmSecond && gps_.speed > kVehicleSpeed,
      .fastLowerSpeed =
          lowerSpeedTime_ > lastStepTime_ && lowerSpeed_ > kVehicleSpeed && now - lowerSpeedTime_ < 45 * kQvmSecond,
      .radioSpeedHint = speedPacket_.speedClass == kRadioSaysFast && now < speedPacketTime_ + 5 * kQvmSecond,
      .lowerSpeedTime = lowerSpeedTime_,
      .previousCode = previousCode_,
  };
  motionFlags_ &= A::kVehicleByMotion;
  if (evidence.fastWithoutSteps) motionFlags_ |= A::kFastWithoutSteps;
  if (evidence.radioSpeedHint) motionFlags_ |= A::kRadioSpeedHint;
  if (evidence.fastLowerSpeed) motionFlags_ |= A::kFastLowerSpeed;
  return evidence;
}

void QvmActivityEngine::takeActivity(std::uint32_t code, float speed) {
  byMotion_.takeActivity(code, speed);
  withHints_.takeActivity(code, speed);
}

// Coming to rest outside a vehicle takes back one average window. Inside one the evidence stands.
void QvmActivityEngine::addStillEvidence() {
  if (withHints_.isInVehicle()) return;
  QvmVehicleEvidence entering;
  // With four windows that sum to 2, the first one at rest enters as -0.5. Later ones enter as
  // zeros, which still push the oldest out once the ring is full. If there are no windows yet, the
  // loop doesn't run and nothing is divided by 0.
  if (previousCode_ != A::kSemiStatic)
    for (const QvmVehicleEvidence& each : vehicleEvidence_)
      for (const auto kind : kQvmEvidenceKinds) entering.*kind -= each.*kind / vehicleEvidence_.count();
  addVehicleEvidence(entering);
}

void QvmActivityEngine::addVehicleEvidence(const QvmVehicleEvidence& entering) {
  // Read before push(), which replaces the oldest once the ring is full. Both machines get what
  // enters and what leaves, so they can keep sums without the window.
  const QvmVehicleEvidence leaving = vehicleEvidence_.full() ? vehicleEvidence_.oldest() : QvmVehicleEvidence{};
  vehicleEvidence_.push(entering);
  byMotion_.addEvidence(entering, leaving);
  withHints_.addEvidence(entering, leaving);
}

// The motion state speaks for a device at rest, and the deciding machine for one that moves.
QvmActivityClassRecord QvmActivityEngine::combine(bool classified) const {
  const QvmActivityClassRecord state = motionState_.classRecord();
  const QvmActivityClassRecord activity = withHints_.classRecord();
  QvmActivityClassRecord combined = state.code == A::kMoving && !A::isStatic(activity.code) ? activity : state;
  if (A::isStatic(state.code) && withHints_.isInVehicle()) {
    combined.code = inVehicle(state.code);
    combined.certainty = activity.certainty;
  }
  // Here code and motionCode part: the first follows the machine with hints, the second the one
  // without.
  if (A::isStatic(state.code) && byMotion_.isInVehicle()) {
    combined.motionCode = inVehicle(state.code);
    combined.motionCertainty = byMotion_.classRecord().certainty;
  }
  combined.stable = state.stable;
  combined.stabilityGrade = state.stabilityGrade;
  combined.time = state.time;
  combined.vehicleGrade = activity.vehicleGrade;
  combined.stowedSum = activity.stowedSum;
  combined.armSum = activity.armSum;
  combined.semiStationarySum = activity.semiStationarySum;
  combined.inVehicle = withHints_.isInVehicle();
  combined.motionInVehicle = byMotion_.isInVehicle();
  combined.motionFlags = motionFlags_ | (bluetoothConnected_ ? A::kBluetoothConnected : 0);
  // Between classifications the last published value is carried on; a classification clears it.
  combined.exitedVehicle = classified ? 0 : lastActivity_.exitedVehicle;
  return combined;
}

// Where the window's variance contradicts the machines, it wins, with little certainty.
QvmActivityClassRecord QvmActivityEngine::finalState(QvmActivityClassRecord state) const {
  const bool moves = QvmVector3::maxAbs(frontEnd_.window50.samples.variance()) > 9.28125e-4f;
  // Equal means contradiction: a static code with a variance above the limit, or a moving code
  // with one that isn't.
  if (moves == A::isStatic(state.code)) {
    state.code = moves ? A::kMoving : A::kSemiStatic;
    state.certainty = A::kUnsure;
    state.active = moves;
  }
  if (withHints_.isInVehicle()) state.code = inVehicle(state.code);
  if (motionState_.isContradictedBy(gps_)) state.active = true;
  return state;
}

void QvmActivityEngine::publishActivity(bool classified) {
  QvmActivityClassRecord activity = simulation_ ? *simulation_ : combine(classified);
  if (stepOverride_) activity.stepOverride = *stepOverride_;
  if (classified || activity.differsFrom(lastActivity_)) {
    qvmEvents.activity.publish({.time = frontEnd_.time(), .activity = activity});
    // Compared before lastActivity_ is replaced, so a mark that stays the same wakes the host
    // once.
    if (activity.wakeMark && activity.wakeMark != lastActivity_.wakeMark)
      service_->wakeHost(QvmVnxService::kWakeForActivity);
    lastActivity_ = activity;
  }
  // A simulated activity bypasses the check against the window's variance.
  qvmEvents.activityState.publish({frontEnd_.time(), simulation_ ? activity : finalState(activity)});
}
