#include "sensfirm/Motion/Pelko/Vnx/QvmVnxSensorFusionOIS.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Motion/Pelko/Vnx/QvmMessages.h"
#include "sensfirm/Motion/Pelko/Vnx/QvmVnxService.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

// In a latency test these stand in place of the predicted attitude and the start of gravity.
struct LatencyStamps {
  std::uint64_t received;
  std::uint64_t built;
  std::uint64_t posted = 0x5a5a'5a5a'5a5a'5a5a;  // only the host's copy has a time
};

void stamp(QvmFusionRecord& record, const LatencyStamps& stamps) {
  record.status = QvmFusionRecord::kConverged;
  std::memcpy(reinterpret_cast<std::uint8_t*>(&record) + offsetof(QvmFusionRecord, predictedAttitude), &stamps,
              sizeof stamps);
}

QvmFusionRecord::Status statusOf(const QvmGyroBiasRecord& bias, float uncertainty) {
  constexpr float kUsableUncertainty = 0.6f;  // degrees per second
  if (uncertainty > kUsableUncertainty) return QvmFusionRecord::kUncertain;
  if (bias.dynamicDisabled) return QvmFusionRecord::kFixedBias;
  return bias.converged ? QvmFusionRecord::kConverged : QvmFusionRecord::kEstimating;
}

}  // namespace

void QvmVnxSensorFusionOIS::start(RunLoop* runLoop, QvmVnxService* service) {
  service_ = service;
  newBias_.attach<&QvmVnxSensorFusionOIS::onBias>(runLoop, this);
  configuration_.attach<&QvmVnxSensorFusionOIS::onConfiguration>(runLoop, this);
  configuration_.setDemanding();
  linkClient_.attach<&QvmVnxSensorFusionOIS::onLinkClient>(runLoop, this);
  linkClient_.setDemanding();
  gyroscope_.registerDataCallback<&QvmVnxSensorFusionOIS::onReport>(kQvmGyroscope, this);
  accelerometer_.registerDataCallback<&QvmVnxSensorFusionOIS::onReport>(kQvmAccelerometer, this);
  if (!Vnx_service_find_by_name("wexol", &link_)) QVM_LOG("[OIS] Cannot find wexol.");
}

void QvmVnxSensorFusionOIS::onConfiguration() {
  const QvmConfigureCommand wanted = configuration_.read();
  stickyISP_ = wanted.stickyISP;
  const bool keepsMode = stickyISP_ && outputMode_ > wanted.ispMode;
  if (keepsMode) QVM_LOG("[OIS] override mode %u -> %u\n", wanted.ispMode, wanted.ispMode);
  updateRate();
  {
    const MVK_lock_guard guard(&lock_);
    biasOffset_ = wanted.biasOffset;
    if (!keepsMode) outputMode_ = wanted.ispMode;
  }
  updateClients(wanted.hostRequest, wexolClient_);
}

void QvmVnxSensorFusionOIS::onLinkClient() {
  const QvmStabilisationControl control = linkClient_.read();
  QVM_LOG("[OIS] wexol intvl %u --> %u", wexolInterval_, control.interval);
  wexolInterval_ = control.interval;
  updateRate();
  updateClients(hostClient_, control.hasClient);
}

void QvmVnxSensorFusionOIS::updateClients(bool host, bool wexol) {
  QVM_LOG("[OIS] clients updated,AP,%d->%d,Wexol,%d->%d", hostClient_, host, wexolClient_, wexol);
  hostClient_ = host;
  wexolClient_ = wexol;
  const bool wanted = host || wexol;
  if (wanted == running_) return;
  if (stickyISP_ && running_) {
    QVM_LOG("[OIS] Overriding ISPEnable.  %u -> %u\n", wanted, running_);
    return;
  }
  setRunning(wanted);
  running_ = wanted;
}

void QvmVnxSensorFusionOIS::updateRate() {
  constexpr float kUsualPrediction = 0.015f;  // seconds
  const QvmConfigureCommand configuration = configuration_.read();
  const auto overrideInterval = QvmTruncate<std::uint32_t>(configuration.overrideInterval * kQvmSecond);
  const std::uint32_t gyroInterval = gyroscope_.getInterval();
  predictionInterval_ =
      configuration.predictionInterval > kQvmEpsilon ? configuration.predictionInterval : kUsualPrediction;

  const MVK_lock_guard guard(&lock_);
  outputDecimation_ = std::max(QvmDivideOrZero(overrideInterval ? overrideInterval : wexolInterval_, gyroInterval), 1u);
  decimationCountdown_ = outputDecimation_;
  QVM_LOG("[OIS] rate,%u,cnt,%u,gyrointvl,%u,wexolintvl,%u,overrideintvl,%u,predictintval,%u", outputDecimation_,
          decimationCountdown_, gyroInterval, wexolInterval_, overrideInterval,
          QvmRound<std::uint32_t>(predictionInterval_ * kQvmSecond));
}

void QvmVnxSensorFusionOIS::setRunning(bool on) {
  constexpr std::uint32_t kWithoutBatching = 1;
  QVM_LOG("[OIS] start/stop,%d", on);
  newBias_.setEnabled(on);
  if (on) {
    newBias_.signal();  // the record that it holds already will do
    const MVK_lock_guard guard(&lock_);
    enabled_ = false;
  }
  accelerometer_.setInterval(on ? 10 * kQvmMillisecond : 0);
  accelerometer_.setProperty22(on ? kWithoutBatching : 0);
  gyroscope_.setInterval(on ? kQvmMillisecond : 0);
  gyroscope_.setProperty22(on ? kWithoutBatching : 0);
  if (!on) return;

  const float period = QvmSeconds(gyroscope_.getInterval());
  {
    const MVK_lock_guard guard(&lock_);
    accelQueue_.clear();
    predictor_ = {period, predictionInterval_};
  }
  updateRate();
}

void QvmVnxSensorFusionOIS::onBias() {
  const MVK_lock_guard guard(&lock_);
  applyGyroBias(newBias_.read());
}

void QvmVnxSensorFusionOIS::applyGyroBias(const QvmGyroBiasRecord& record) {
  bias_ = record;
  predictor_.setBias(record.bias);
  enabled_ = true;
}

void QvmVnxSensorFusionOIS::onReport(const QvmSensorReport& report) {
  const MVK_lock_guard guard(&lock_);
  if (const auto gyro = report.axes(VNX_REPORT_GYRO))
    feedGyro(Vnx_get_current_timestamp(), report.time(), gyro->values);
  else if (const auto accel = report.axes(VNX_REPORT_ACCEL))
    accelQueue_.push({accel->values, report.time()});
}

void QvmVnxSensorFusionOIS::feedGyro(std::uint64_t receiveTime, std::uint64_t sampleTime, QvmVector3f rate) {
  if (!enabled_) return;
  predictor_.feed(rate * kQvmRadiansPerDegree, sampleTime);
  if (decimationCountdown_ && --decimationCountdown_) return;
  decimationCountdown_ = outputDecimation_;
  send(buildRecord(sampleTime), receiveTime);
}

QvmFusionRecord QvmVnxSensorFusionOIS::buildRecord(std::uint64_t sampleTime) {
  const float uncertainty = std::max(0.0f, bias_.uncertainty + biasOffset_);
  QvmFusionRecord record{
      .status = statusOf(bias_, uncertainty),
      .time = sampleTime,
      .attitude = predictor_.attitude(),
      .predictedAttitude = predictor_.predictedAttitude(),
      .gravity = bias_.gravity,
      .flags = outputDecimation_ == 1 ? std::uint8_t{QvmFusionRecord::kEverySample} : std::uint8_t{0},
      .biasUncertainty = uncertainty,
      .rate = predictor_.rate(),
  };
  if (accelQueue_.empty()) return record;
  record.flags |= QvmFusionRecord::kHasAcceleration;
  record.accelerationTime = accelQueue_.oldest().time;
  record.acceleration = accelQueue_.oldest().acceleration;
  accelQueue_.dropOldest();
  return record;
}

void QvmVnxSensorFusionOIS::send(QvmFusionRecord record, std::uint64_t receiveTime) {
  const bool isTest = outputMode_ == kLatencyTest;
  LatencyStamps stamps{receiveTime, isTest ? Vnx_get_current_timestamp() : 0};
  if (isTest) stamp(record, stamps);
  if (record.size != sizeof record)
    MVK_panic("Assertion failed: sizeof(T) == data.header.size, file Pelko/Vnx/QvmVnxSensorFusionOIS, line 305:");
  if (link_) Vnx_service_send_data(link_, &record, sizeof record);
  if (outputMode_ == kLinkOnly) return;

  stamps.posted = Vnx_get_current_timestamp();
  if (isTest) stamp(record, stamps);
  const struct [[gnu::packed]] {
    QvmMessage::Type type;
    QvmFusionRecord record;
  } copy{QvmMessage::kStabilisation, record};
  service_->postMessage(copy);
}

// A queued acceleration corrects the filter with every gyroscope sample until a record has taken it along.
void QvmVnxSensorFusionOISWithGravity::feedGyro(std::uint64_t receiveTime, std::uint64_t sampleTime, QvmVector3f rate) {
  if (QvmIsPause(tracker_.lastTime(), sampleTime)) {
    tracker_.restart();
    filter_.restart();
  }
  filter_.feedGyro(rate * kQvmRadiansPerDegree, sampleTime);
  tracker_.feedGyro(rate * kQvmRadiansPerDegree, sampleTime);
  for (const QvmAccelSample& sample : accelQueue_) {
    tracker_.feedAccel(sample.acceleration);
    if (!filter_.isInitialized()) tracker_.storedGravity = qvmGravityInMotion();
    filter_.correctWithAccel();
  }
  // The camera can't tell that the filter hasn't begun. Until then the device is taken to be at rest.
  const QvmVector3f slow = tracker_.slowAcceleration();
  const bool hasBegun = filter_.isInitialized() || QvmVector3::norm(slow) == 0;
  bias_.gravity = hasBegun ? filter_.down() : QvmVector3::normalized(slow);
  QvmVnxSensorFusionOIS::feedGyro(receiveTime, sampleTime, rate);
}

void QvmVnxSensorFusionOISWithGravity::applyGyroBias(const QvmGyroBiasRecord& record) {
  tracker_.setBias(record.bias, record.variance);
  QvmVnxSensorFusionOIS::applyGyroBias(record);
}

void QvmVnxSensorFusionOISWithGravity::setRunning(bool on) {
  if (on) {
    const MVK_lock_guard guard(&lock_);
    const QvmGyroBiasRecord record = newBias_.read();
    tracker_.reset();
    filter_.reset();
    tracker_.setBias(record.bias, record.variance);
  }
  QvmVnxSensorFusionOIS::setRunning(on);
}
