/*
 * Collects results from the event channels on the main run loop, packs them into the host's
 * messages and posts them through the service. Commands reach the same object from another thread,
 * so the handlers and sendState() take the lock wherever they touch the sequence numbers, the sent
 * flags or the kept records. The send functions for activity, steps, stillness, parameters and
 * on-body state take no lock themselves and count on the caller to hold it. Elevation has no
 * message of its own here but travels with the next step message.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmHostReporter.h"

#include <bit>
#include <cstring>
#include <utility>

#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/app/Vnx_version_text.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_image.h"

void QvmHostReporter::start(RunLoop* mainRunLoop) {
  activity_.attach<&QvmHostReporter::onActivity>(mainRunLoop, this);
  steps_.attach<&QvmHostReporter::onStepCount>(mainRunLoop, this);
  stillness_.attach<&QvmHostReporter::onStillness>(mainRunLoop, this);
  elevation_.attach<&QvmHostReporter::onElevation>(mainRunLoop, this);
  accelVariance_.attach<&QvmHostReporter::onAccelVariance>(mainRunLoop, this);
  // The variance and the compass calibration are demanded from the start, as configure() has no
  // switch for them.
  accelVariance_.setDemanding();
  compassCalibration_.attach<&QvmHostReporter::onCompassCalibration>(mainRunLoop, this);
  compassCalibration_.setDemanding();
  onBody_.attach<&QvmHostReporter::onOnBody>(mainRunLoop, this);
}

void QvmHostReporter::configure(const QvmConfigureCommand& previous, const QvmConfigureCommand& wanted) {
  activity_.setEnabled(wanted.enableActivity);
  steps_.setEnabled(wanted.enableStepCounting);
  // Stillness and elevation have no switch of their own and follow step counting.
  stillness_.setEnabled(wanted.enableStepCounting);
  elevation_.setEnabled(wanted.enableStepCounting);
  onBody_.setEnabled(wanted.enableOnBodyDetection);

  const MVK_lock_guard guard(&lock_);
  // Only the change from off to on clears a flag, so that sendState() doesn't repeat a result from
  // before the feature was turned on. A command that leaves the feature on keeps the flag, and the
  // last result can still be repeated.
  if (!previous.enableActivity && wanted.enableActivity) activitySent_ = false;
  if (!previous.enableStepCounting && wanted.enableStepCounting) stepsSent_ = false;
  if (!previous.enableOnBodyDetection && wanted.enableOnBodyDetection) onBodySent_ = false;
}

void QvmHostReporter::keepActivityParameters(const QvmActivityParametersCommand& parameters) {
  const MVK_lock_guard guard(&lock_);
  activityParameters_ = parameters;
}

// Repeats the latest records straight from the subscribers. A repeat takes a new sequence number
// and, for activity, a new send time, while the record's own time stays the same. It doesn't go
// through followStaticInterval(), so asking for the state never begins or ends an interval.
void QvmHostReporter::sendState() {
  const MVK_lock_guard guard(&lock_);
  sendVersion();
  if (activitySent_) sendActivity(activity_.read(), Vnx_get_current_timestamp());
  if (stepsSent_) {
    sendSteps(steps_.read());
    // Sent even if unchanged, unlike in onStillness(), since the host wants the whole state.
    sendStillness(stillness_.read());
  }
  if (activityParameters_) sendActivityParameters();
  if (onBodySent_) sendOnBody();
}

void QvmHostReporter::onActivity() {
  const QvmActivityRecord record = activity_.read();
  QVM_LOG("onActivity: %08x", record.activity.code);
  const MVK_lock_guard guard(&lock_);
  activitySent_ = true;
  // Read once, so that the message's send time and the edge of a static interval agree.
  const std::uint64_t now = Vnx_get_current_timestamp();
  sendActivity(record, now);
  followStaticInterval(QvmActivity::isStatic(record.activity.code), now);
}

void QvmHostReporter::onStepCount() {
  const QvmStepRecord record = steps_.read();
  QVM_LOG("onStepCount: %08x", record.totalSteps);
  const MVK_lock_guard guard(&lock_);
  stepsSent_ = true;
  sendSteps(record);
}

void QvmHostReporter::onStillness() {
  const QvmStillnessRecord record = stillness_.read();
  const MVK_lock_guard guard(&lock_);
  // The exchange stores the new state and yields the old one, so only changes go out. As the
  // stored state starts at 0, a first record with state 0 sends nothing.
  if (std::exchange(lastStillness_, record.state) != record.state) sendStillness(record);
}

void QvmHostReporter::onElevation() {
  const MVK_lock_guard guard(&lock_);
  // Only kept for sendSteps(). The step forwarder answers the same event by letting the next two
  // step records through, so the new elevation reaches a sleeping host even without new steps.
  elevationSnapshot_ = elevation_.read();
}

void QvmHostReporter::onOnBody() {
  const MVK_lock_guard guard(&lock_);
  onBodySent_ = true;
  sendOnBody();
}

// Goes out as a service broadcast instead of a message, and needs no lock because it uses none of
// the guarded state.
void QvmHostReporter::onAccelVariance() {
  const QvmVector3f variance = accelVariance_.read();
  Vnx_service_broadcast(VNX_EVENT_ACCEL_VARIANCE, &variance.x, &variance.y, &variance.z, service_.record());
}

// Flattens the status into one message. The single coverage field has two meanings: horizontal
// coverage for a planar calibration, solid angle coverage for the other sources, so a reader has
// to look at the source first.
void QvmHostReporter::onCompassCalibration() {
  const QvmCompassCalibrationStatus status = compassCalibration_.read();
  const QvmCompassCalibrationRecord& c = status.calibration;
  service_.postMessage(QvmMessage::CompassCalibration{
      .source = c.source,
      .resetCount = status.resetCount,
      .confirmed = c.confirmed,
      .hostAwake = status.hostAwake,
      .centre = c.centre(),
      .scale = c.scale(),
      .gravity = c.gravity,
      .quality = c.quality,
      .rms = c.rms,
      .coverage = c.source == QvmCompassCalibrationRecord::kPlanar ? c.horizontalCoverage : c.solidAngleCoverage,
      .magnitudeError = c.magnitudeError,
      .elevationSpread = c.elevationSpread,
      .auxLast = status.auxiliary.last,
      .auxMin = status.auxiliary.min,
      .auxMax = status.auxiliary.max,
      .auxMean = status.auxiliary.mean,
  });
}

void QvmHostReporter::sendVersion() {
  QvmMessage::Version message;
  Vnx_version_text(message.text, sizeof message.text);
  std::memcpy(message.buildIdentifier, _mvk_image_header.uuid, sizeof message.buildIdentifier);
  service_.postMessage(message);
}

// The caller must hold the lock: the sequence number is taken and the message posted under it, so
// numbers leave in rising order. The initialisers have to keep the order in which the message
// declares its fields.
void QvmHostReporter::sendActivity(const QvmActivityRecord& record, std::uint64_t now) {
  const QvmActivityClassRecord& a = record.activity;
  service_.postMessage(QvmMessage::Activity{
      .certainty = static_cast<std::uint8_t>(a.certainty),
      .stable = static_cast<std::uint8_t>(a.stable),
      .stabilityGrade = static_cast<std::uint8_t>(a.stabilityGrade),
      .code = a.code,
      .reserved16 = static_cast<std::uint8_t>(a.reserved16),
      .inVehicle = a.inVehicle,
      .active = a.active,
      .reserved24 = static_cast<std::uint8_t>(a.reserved24),
      .sequence = activitySequence_++,
      .sendTime = now,
      .time = a.time,
      .motionCode = a.motionCode,
      .motionCertainty = static_cast<std::uint8_t>(a.motionCertainty),
      .motionFlags = a.motionFlags,
      .reserved140 = static_cast<std::uint8_t>(record.reserved140),
      .reserved144 = static_cast<std::uint8_t>(record.reserved144),
      .reserved112 = record.reserved112,
      .stowedSum = a.stowedSum,
      .armSum = a.armSum,
      .semiStationarySum = a.semiStationarySum,
      .motionStateMark = a.motionStateMark,
      .wakeMark = a.wakeMark,
      .reserved72 = a.reserved72,
      .vehicleGrade = static_cast<std::uint8_t>(a.vehicleGrade),
      .stepOverride = static_cast<std::uint8_t>(a.stepOverride),
      .reserved100 = static_cast<std::uint8_t>(a.reserved100),
  });
}

// Acts only when the static state changes. If the device becomes static at 5 s and stops being so
// at 65 s, one message goes out at 65 s, with start 5 s and duration 60 s.
void QvmHostReporter::followStaticInterval(bool isStatic, std::uint64_t now) {
  if (std::exchange(isStatic_, isStatic) == isStatic) return;
  if (isStatic) {
    // Copied now because setOrientation() may change the live value before the interval ends.
    staticOrientation_ = orientation_;
    staticStart_ = now;
    return;
  }
  service_.postMessage(QvmMessage::StaticInterval{
      .orientation = staticOrientation_, .start = staticStart_, .duration = now - staticStart_});
}

// Joins the step record with the last elevation snapshot, which may be older than the steps. A
// step count of 255 still fits its byte, while 256 is sent as 0. The age is 0 when the record has
// no reference time. The caller must hold the lock.
void QvmHostReporter::sendSteps(const QvmStepRecord& record) {
  const QvmElevationRecord& elevation = elevationSnapshot_;
  service_.postMessage(QvmMessage::Steps{
      .averageStride = record.averageStride,
      .totalSteps = record.totalSteps,
      .floorsAscended = elevation.floorsAscended,
      .floorsDescended = elevation.floorsDescended,
      .ascent = elevation.ascent,
      .descent = elevation.descent,
      .sequence = stepSequence_++,
      .pace = record.pace,
      .totalTime = record.totalTime,
      .steps = static_cast<std::uint8_t>(record.steps <= UINT8_MAX ? record.steps : 0),
      .reserved20 = record.reserved20,
      .cadence = record.cadence,
      .age = static_cast<std::uint32_t>(record.referenceTime ? Vnx_get_current_timestamp() - record.referenceTime : 0),
      .direction = elevation.direction,
      .elevationFlags = elevation.flags,
      .temperature = elevation.temperature,
      .largestRange = elevation.largestRange,
      .meanPressure = elevation.meanPressure,
      .speed = record.speed,
  });
}

void QvmHostReporter::sendStillness(QvmStillnessRecord record) {
  // The cast compiles only while the record is exactly two bytes long. They land in the low half
  // of the message's value.
  service_.postMessage(QvmMessage::Short{QvmMessage::kStillness, std::bit_cast<std::uint16_t>(record)});
}

void QvmHostReporter::sendActivityParameters() {
  // Callers must have checked that parameters were kept, as the optional is read without a test.
  const QvmActivityParametersCommand& kept = *activityParameters_;
  QvmMessage::ActivityParameters message{
      .choices = {kept.choices[0], kept.choices[1]}, .height = kept.height, .others = {}};
  std::memcpy(message.others, kept.others, sizeof message.others);
  service_.postMessage(message);
}

void QvmHostReporter::sendOnBody() {
  const QvmOnBodyState onBody = onBody_.read();
  // The low byte holds the state and the next one the confidence, so state 2 with confidence
  // becomes 0x102.
  service_.postMessage(QvmMessage::Short{QvmMessage::kOnBody, (onBody.state & 0xff) | (onBody.confident & 0xff) << 8});
}
