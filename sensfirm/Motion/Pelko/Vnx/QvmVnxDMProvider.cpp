/*
 * Fuses acceleration, rotation rate and magnetic field into device motion for a linked list of
 * streams. Samples feed the shared tracker_ and context_ as well as the filter of each active
 * stream, and each gyro sample ends in reports through the streams' services. Acceleration decides
 * whether the gyroscope runs; without it, the filters are carried forward at rest. startStream
 * creates a stream's filter, and updateState works out from all streams which sensors are needed.
 * The event handlers hold lock_ while they change the state that the streams share.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxDMProvider.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "sensfirm/Motion/Pelko/Vnx/QvmCompassCalibration.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxDMService.h"
#include "sensfirm/Motion/Shared/QvmLogRing.h"

using Stream = QvmVnxDMStream;

namespace {

// A stream is active while it has a service. The others stay in the list and are skipped, so an
// action may use stream.service without a test.
template <typename Action>
void forEachActive(Action action) {
  for (Stream* stream = Stream::first; stream; stream = stream->next)
    if (stream->service) action(*stream);
}

template <typename Action>
void forEachMagnetic(Action action) {
  forEachActive([&](Stream& stream) {
    if (stream.magnetic()) action(stream, *stream.magnetic());
  });
}

}  // namespace

void QvmVnxDMProvider::start(RunLoop* runLoop) {
  accel_.attach<&QvmVnxDMProvider::onAccel>(runLoop, this);
  gyro_.attach<&QvmVnxDMProvider::onGyro>(runLoop, this);
  compass_.attach<&QvmVnxDMProvider::onCompass>(runLoop, this);
  gyroBias_.attach<&QvmVnxDMProvider::onGyroBias>(runLoop, this);
  calibration_.attach<&QvmVnxDMProvider::onCalibration>(runLoop, this);
  visionCompassBias_.attach<&QvmVnxDMProvider::onVisionCompassBias>(runLoop, this);
  activity_.attach<&QvmVnxDMProvider::onActivity>(runLoop, this);
  course_.attach<&QvmVnxDMProvider::onCourse>(runLoop, this);
  orientation_.attach<&QvmVnxDMProvider::onOrientation>(runLoop, this);
  // Passive until startGyro, so the bias is received but not asked for while the gyroscope is off.
  // Accelerometer, gyroscope and compass get no demand here either; that waits for updateState and
  // takeAccel.
  gyroBias_.setPassive();
  calibration_.setDemanding();
  visionCompassBias_.setDemanding();
  activity_.setDemanding();
  course_.setDemanding();
  orientation_.setDemanding();
  compassRange_ = QvmCompassCalibration::queryRange();
  for (Stream* stream = Stream::first; stream; stream = stream->next) stream->provider = this;
}

// Gives the stream a fresh filter and status. Calibration and bias may have arrived long before,
// so their flags are filled in from what is already known instead of waiting for the next event.
void QvmVnxDMProvider::startStream(Stream& stream) {
  stream.visionCompassBias = 0;
  stream.status = 0;
  if (stream.usesCompass) {
    stream.magneticFilter.emplace(tracker_, context_);
    stream.magneticFilter->course.calibrationChanged =
        context_.calibration.source != QvmCompassCalibrationRecord::kNone;
    showCalibration(stream);
  } else {
    stream.plainFilter.emplace(tracker_);
  }
  stream.setStatus(Stream::kHasBias, tracker_.hasBias());
}

void QvmVnxDMProvider::showCalibration(Stream& stream) const {
  stream.setStatus(Stream::kHasCalibration, context_.calibration.source != QvmCompassCalibrationRecord::kNone);
  stream.setStatus(Stream::kHasMagnitude, magnitudeReceived_);
}

void QvmVnxDMProvider::updateState() {
  State state = kNoStream;
  bool needsCompass = false;
  for (Stream* stream = Stream::first; stream; stream = stream->next) {
    // The maximum relies on the order kNoStream, kLocalStreams, kReporting. One stream that
    // reports to the host is enough for kReporting, whatever the others do.
    state = std::max(state, stream->reportsToHost ? kReporting : stream->service ? kLocalStreams : kNoStream);
    needsCompass |= stream->reportsToHost && stream->magnetic();
  }

  if (state_ != kNoStream && state == kNoStream) {
    accel_.disable();
    if (gyro_.isDemanding()) stopGyro();
  } else if (state_ == kNoStream && state != kNoStream) {
    tracker_.reset();
    // Stored samples are from before the first stream began and would mix old movement into the
    // tracker that was just reset. The gyroscope isn't started here: the first acceleration sample
    // does that in takeAccel.
    accel_.skipStored();
    accel_.setDemanding();
    // Clients with their own buffers don't keep the compass on, but get no report without a field.
    compass_.skipStored();
    compass_.setPassive();
  }
  // Must come after the block above, whose setPassive would otherwise undo the demand that
  // startCompass makes when the first stream needs the compass.
  if (std::exchange(hasActiveMagnetometerClient_, needsCompass) != needsCompass)
    needsCompass ? startCompass() : compass_.setPassive();
  QVM_LOG("[QvmVnxDMProvider] state,%d->%d,hasActiveMagnetometerClient,%d", state_, state, needsCompass);
  state_ = state;
}

// Runs the gyroscope at 5 ms, or 200 Hz, and asks for its bias for as long as it runs. The tracker
// has to know the interval; stopGyro sets it back to 0.
void QvmVnxDMProvider::startGyro() {
  constexpr std::uint32_t kInterval = 5 * kQvmMillisecond;
  gyro_.skipStored();
  gyro_.setDemanding();
  gyroBias_.setDemanding();
  tracker_.setGyroInterval(kInterval);
  QVM_LOG("GyroInterval, GyroFreq, %.1f, rotationDecimation, %u, numSamplesForPartialGyroStats, %u",
          float{kQvmSecond} / kInterval, tracker_.kStatisticsDecimation, tracker_.kStatisticsSamples);
  QVM_LOG("[QvmVnxDMProvider] gyroEnabled,1");
}

void QvmVnxDMProvider::stopGyro() {
  gyro_.disable();
  gyroBias_.setPassive();
  tracker_.setGyroInterval(0);
  QVM_LOG("[QvmVnxDMProvider] gyroEnabled,0");
}

// Forgets all that was derived from earlier fields. With context_.fields empty, reportMagnetic
// publishes nothing until takeField has stored a new one.
void QvmVnxDMProvider::startCompass() {
  context_.fields.clear();
  context_.anomaly = 0;
  context_.fieldUsable = false;
  disturbance_ = {};
  rawField_.reset();
  compass_.skipStored();
  compass_.setDemanding();
}

template <typename Subscriber, typename Sample>
void QvmVnxDMProvider::takeSamples(Subscriber& subscriber, void (QvmVnxDMProvider::*take)(const Sample&)) {
  // Drains all waiting samples but takes the lock for each one separately, so that other users of
  // the lock can get in during a long backlog.
  while (const auto sample = subscriber.next()) {
    const MVK_lock_guard guard(&lock_);
    (this->*take)(*sample);
  }
}

void QvmVnxDMProvider::onAccel() { takeSamples(accel_, &QvmVnxDMProvider::takeAccel); }
void QvmVnxDMProvider::onGyro() { takeSamples(gyro_, &QvmVnxDMProvider::takeGyro); }
void QvmVnxDMProvider::onCompass() { takeSamples(compass_, &QvmVnxDMProvider::takeField); }

// After a pause only gravity and the field tell how the device lies. The streams aren't ready until then.
void QvmVnxDMProvider::beginAnew() {
  tracker_.restart();
  // Also holds back the magnetic reports until the next field arrives, while plain streams go on
  // reporting without the ready flag.
  context_.fields.clear();
  forEachActive([](Stream& stream) { stream.filter().restart(); });
}

// For a stream that begins while the device moves.
std::optional<QvmVector3f> QvmVnxDMProvider::knownGravity() const {
  // If several streams are ready, the last one in the list decides. If none is, the value comes
  // from qvmGravityInMotion.
  std::optional<QvmVector3f> known;
  forEachActive([&](Stream& stream) {
    if (stream.filter().isReady()) known = stream.filter().down();
  });
  return known ? known : qvmGravityInMotion();
}

void QvmVnxDMProvider::takeAccel(const QvmAccelSample& sample) {
  constexpr float kSaturation = 6.4f;  // g
  // The exchange stores the new time and compares it with the previous one. The restart comes
  // before the sample is fed, so the sample already counts for the new beginning.
  if (QvmIsPause(std::exchange(lastAccelTime_, sample.time), sample.time)) beginAnew();
  tracker_.feedAccel(sample.acceleration);
  tracker_.storedGravity = knownGravity();
  forEachActive([&](Stream& stream) {
    // Flags gathered here are only added to the status; they go out with the report of a later
    // gyro sample.
    if (QvmVector3::maxAbs(sample.acceleration) > kSaturation) stream.status |= Stream::kAccelSaturated;
    if (stream.filter().correctWithAccel()) stream.status |= Stream::kAccelCorrected;
  });
  if (state_ == kNoStream) return;

  testMotion();
  // A stream that reports to the host keeps the gyroscope on all the time. Local streams alone
  // need it only while motionCountdown_ runs, and the tracker is made quiescent before the
  // gyroscope stops so that propagateAtRest can take over.
  const bool wantsGyro = state_ == kReporting || motionCountdown_;
  if (gyro_.isDemanding() && !wantsGyro) {
    tracker_.becomeQuiescent();
    stopGyro();
  } else if (!gyro_.isDemanding() && wantsGyro) {
    startGyro();
  }
  // Also runs with the gyroscope on if the tracker finds the device at rest.
  if (!wantsGyro || tracker_.isQuiescent()) propagateAtRest(sample.time);
}

void QvmVnxDMProvider::testMotion() {
  constexpr float kLeastChange = 0.01f;  // g
  constexpr std::uint32_t kHoldSamples = 100;
  const auto& a = tracker_.accelerations();
  if (a.count() < 4) return;
  // Compares the means of two pairs of samples, which dampens single noisy ones. With 1.00, 1.03,
  // 1.00 and 1.00 on an axis the difference is 0.03 / 2 = 0.015 g, enough to set the countdown to
  // 100. It then takes 100 calm samples in a row to reach 0.
  if (QvmVector3::maxAbs(a.at(0) + a.at(1) - a.at(2) - a.at(3)) / 2 >= kLeastChange)
    motionCountdown_ = kHoldSamples;
  else if (motionCountdown_)
    --motionCountdown_;
}

void QvmVnxDMProvider::propagateAtRest(std::uint64_t time) {
  constexpr QvmVector3f kNoise = QvmVector3::all(5e-9f);
  forEachActive([&](Stream& stream) {
    stream.status |= Stream::kQuiescent;
    // A filter that has already got as far as this time isn't moved again, but its stream is still
    // marked as quiescent.
    if (stream.filter().intervalUntil(time) <= 0) return;
    if (tracker_.isQuiescent())
      stream.filter().propagate({}, kNoise);
    else
      QVM_LOG("invalid quiescentState kInMotion, ignoring quiescent");
  });
  // Done once after the loop, since the tracker is shared and the time passes for all streams
  // together.
  tracker_.passQuiescentTime(time);
}

void QvmVnxDMProvider::takeGyro(const QvmGyroSample& sample) {
  constexpr float kSaturation = 27.92f;  // rad/s
  if (QvmIsPause(tracker_.lastTime(), sample.time)) beginAnew();
  // Without a bias the filters run on uncorrected rates. The flag makes onGyroBias begin anew once
  // a bias arrives.
  if (!tracker_.hasBias()) fellBehind_ = true;
  const QvmVector3f rate = sample.rate * kQvmRadiansPerDegree;
  forEachActive([&](Stream& stream) {
    // The limit is about 1,600 degrees per second on one axis: 1,700 would be 29.7 rad/s and set
    // the flag.
    if (QvmVector3::maxAbs(rate) > kSaturation) stream.status |= Stream::kGyroSaturated;
    // The filters come before the tracker, so isQuiescent still describes the time before this
    // sample, and a filter that was at rest can catch up before it takes the new rate.
    if (tracker_.isQuiescent()) stream.filter().catchUp();
    stream.filter().feedGyro(rate, sample.time);
  });
  tracker_.feedGyro(rate, sample.time);
  // A second loop, because the reports contain tracker_.rate() and so must wait until the tracker
  // has had the sample.
  forEachActive([&](Stream& stream) {
    stream.usesCompass ? reportMagnetic(stream, sample.time) : reportPlain(stream, sample.time);
  });
}

void QvmVnxDMProvider::reportPlain(Stream& stream, std::uint64_t time) {
  const QvmAttitudeFilter& filter = stream.filter();
  stream.setStatus(Stream::kReady, filter.isReady());
  stream.setStatus(Stream::kHasReference, filter.referenceFlag());
  const QvmDeviceMotionReport report{.status = stream.takeStatus(),
                                     .attitude = filter.attitude(),
                                     .rate = tracker_.rate(),
                                     .userAcceleration = filter.userAcceleration()};
  stream.service->publishReport(&report, sizeof report, time);
}

void QvmVnxDMProvider::reportMagnetic(Stream& stream, std::uint64_t time) {
  // Returns before takeStatus, so the flags gathered so far are left for the first report that has
  // a field.
  if (context_.fields.empty()) return;
  QvmMagneticAttitudeFilter& filter = *stream.magnetic();
  const QvmMagneticAttitudeFilter::Heading heading = filter.heading();
  // All flags have to be set before the report is built, since takeStatus is read there.
  stream.setStatus(Stream::kReady, filter.isReady());
  stream.setStatus(Stream::kHasHeading, heading.valid);
  stream.setStatus(Stream::kCourseMode, filter.course.mode);
  const QvmMagneticMotionReport report{
      .calibrationSource = context_.calibration.source,
      .status = stream.takeStatus(),
      .calibrationQuality = context_.calibration.quality,
      .field = context_.fields.newest(),
      .attitude = filter.attitude(),
      .rate = tracker_.rate(),
      .userAcceleration = filter.userAcceleration(),
      .heading = heading.degrees,
      .headingAccuracy = heading.accuracy,
      .centre = context_.calibration.centre(),
      .visionCompassBias = stream.visionCompassBias,
  };
  stream.service->publishReport(&report, sizeof report, time);
}

void QvmVnxDMProvider::takeField(const QvmCompassSample& sample) {
  // A reading at or beyond the compass range on some axis isn't fed, and the filter's previous
  // state is used in its place.
  if (QvmVector3::maxAbs(sample.field) < compassRange_) rawField_.feed(sample.field);
  const QvmVector3f field = rawField_.state();
  if (QvmVector3::norm(field) == 0) {
    QVM_LOG("zero magnitude raw field, ignoring.");
  } else {
    const QvmCompassCalibrationRecord& calibration = context_.calibration;
    // The calibration scales an undisturbed field to length 1, so a calibrated length of 1.2 is an
    // anomaly of 0.2 and one of 0.9 is -0.1.
    context_.anomaly = QvmVector3::norm(QvmAffine3x4::applyToPoint(calibration.matrix, field)) - 1;
    disturbance_.feed(context_.anomaly, tracker_.stability(), sample.time);
    // The anomaly says something about the field only if the calibration is good: quality above
    // 0.6 and taken from the history. Otherwise the field counts as usable, because rejecting it
    // would rest on a poor reference.
    const bool canJudge = calibration.quality > 0.6f && calibration.source == calibration.kHistory;
    context_.fieldUsable = !canJudge || disturbance_.isFieldGood();
    context_.fields.push(field);
  }
  forEachMagnetic([&](Stream& stream, QvmMagneticAttitudeFilter& filter) {
    const bool corrected = filter.magnetometerUpdate(field, sample.time);
    // The mode is read after the update and picks the flag. A field that corrected nothing clears
    // that flag and leaves the other as it was.
    stream.setStatus(filter.course.mode ? Stream::kCourseCorrected : Stream::kNorthCorrected, corrected);
  });
}

void QvmVnxDMProvider::onGyroBias() {
  const QvmGyroBiasRecord record = gyroBias_.read();
  if (!record.ready) return;
  const MVK_lock_guard guard(&lock_);
  // Restarts only if gyro samples came in without a bias. The bias is set afterwards, so that it
  // belongs to the new beginning.
  if (std::exchange(fellBehind_, false)) beginAnew();
  tracker_.setBias(record.bias, record.variance);
  forEachActive(
      [&](Stream& stream) { stream.status |= Stream::kHasBias | (record.updated ? Stream::kBiasUpdated : 0); });
}

// The status bits follow one update later.
void QvmVnxDMProvider::onCalibration() {
  const QvmCompassCalibrationStatus status = calibration_.read();
  const MVK_lock_guard guard(&lock_);
  forEachMagnetic([&](Stream& stream, QvmMagneticAttitudeFilter& filter) {
    // Compares with the old calibration, so context_ may be replaced only after this loop. The |=
    // keeps an earlier change that the filter hasn't dealt with yet.
    filter.course.calibrationChanged |= status.calibration.source != context_.calibration.source;
    showCalibration(stream);
  });
  context_.calibration = status.calibration;
  magnitudeReceived_ = status.magnitudeReceived;
}

void QvmVnxDMProvider::onVisionCompassBias() {
  const QvmVisionCompassBiasCommand command = visionCompassBias_.read();
  const bool inRange = std::fabs(command.bias) <= 180;
  const MVK_lock_guard guard(&lock_);
  // Goes through all streams, not just the active ones, so that a bias for an inactive stream is
  // logged.
  for (Stream* stream = Stream::first; stream; stream = stream->next) {
    if (!stream->correctsVisionBias) continue;
    if (!stream->service) {
      QVM_LOG("[QvmVnxDMContainer] Ignoring vision compass bias received while inactive,bias,%f", command.bias);
      continue;
    }
    stream->setStatus(Stream::kHasVisionBias, inRange);
    // Out of range, which includes NaN, clears the flag but keeps the previous bias and reference.
    if (!inRange) continue;
    stream->visionCompassBias = static_cast<float>(command.bias);
    // The bias becomes a turn about the z axis: 90 degrees give 1.571 rad. A negative uncertainty
    // removes the filter's reference instead of setting one, though the stream still reports the
    // bias.
    const QvmQuaternionf turn =
        QvmQuaternion::fromRotationVector({0, 0, stream->visionCompassBias * kQvmRadiansPerDegree});
    if (stream->magnetic())
      stream->magnetic()->setReference(command.uncertainty >= 0 ? std::optional(turn) : std::nullopt);
  }
}

void QvmVnxDMProvider::onActivity() {
  const QvmActivityClassRecord activity = activity_.read().activity;
  const MVK_lock_guard guard(&lock_);
  // The tracker learns of every activity, but only magnetic streams that follow the course are
  // tested for an exit.
  tracker_.onMotionState(activity);
  forEachMagnetic([&](Stream& stream, QvmMagneticAttitudeFilter& filter) {
    if (stream.followsCourse) tracker_.testExit(filter, activity);
  });
}

void QvmVnxDMProvider::onCourse() {
  const QvmGpsSpeedCommand fix = course_.read();
  // Fixes without a course are dropped before the lock is taken. For the rest, the flag shows
  // whether this latest fix corrected the filter, so a fix that didn't clears it.
  if (fix.source != fix.kWithCourse) return;
  const MVK_lock_guard guard(&lock_);
  forEachMagnetic([&](Stream& stream, QvmMagneticAttitudeFilter& filter) {
    if (stream.followsCourse) stream.setStatus(Stream::kCourseCorrected, tracker_.takeFix(filter, fix));
  });
}

void QvmVnxDMProvider::onOrientation() {
  const MVK_lock_guard guard(&lock_);
  // Only stored in the shared context; no filter is updated or restarted here.
  context_.headsForwards = orientation_.read().headsForwards;
}
