// Keeps a sensor on while a client needs it, with an interval and a batch that serve them all.

#include "sensfirm/Vnx/endpoint/HostEndpoint.h"
#include "sensfirm/Vnx/sensor/ComponentCheck.h"
#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr char kSource[] = "PelkoSensor";

bool worked(VnxStatus status, int line) {
  if (status == VNX_ST_OK) return true;
  Vnx_log_failure(kSource, line, status);
  return false;
}

bool workedOrUnsupported(VnxStatus status, int line) { return status == VNX_ST_UNSUPPORTED || worked(status, line); }

}  // namespace

void PelkoSensor::setPower(std::uint32_t interval, const void* client) {
  controller_->setClientSampleInterval(interval, client);
  const std::uint32_t wanted = controller_->currentSampleInterval();
  const bool wasOn = sampleInterval_;
  const bool hadHost = hostPower_;
  if (client && client == endpoint()) hostPower_ = interval;

  if (check_) {
    const std::uint64_t now = Vnx_get_current_timestamp();
    check_->checkGap(now);
    if (wasOn && !wanted) check_->report(ComponentCheck::kStopped, now);
    if (hadHost && !hostPower_) check_->report(ComponentCheck::kHostOff, now);
  }
  if (wanted)
    turnOn(wanted);
  else if (state_)
    turnOff();
  if (check_) {
    const std::uint64_t now = Vnx_get_current_timestamp();
    if (!wasOn && sampleInterval_) check_->report(ComponentCheck::kStarted, now);
    if (!hadHost && hostPower_) check_->report(ComponentCheck::kHostOn, now);
  }
}

void PelkoSensor::turnOn(std::uint32_t interval) {
  if (!state_ && !powerUp()) return;
  state_ |= kPowered;
  if (!worked(setActive(true), __LINE__)) return;
  batchInterval_ = controller_->effectiveBatchInterval();
  updateClientMode(false);
  worked(configure(interval, batchInterval_), __LINE__);
}

bool PelkoSensor::powerUp() {
  sampleInterval_ = 0;  // after kPowerDown the driver has to set it again, which it may do when it is enabled
  if (!workedOrUnsupported(setPowerMode(true), __LINE__) || !worked(setEnabled(true), __LINE__)) return false;
  powerLogs_.setOn(true);
  counts_[kSamples] = counts_[kSecondary] = 0;
  settleDeadline_ = Vnx_get_current_timestamp() + settleDelay_;
  return true;
}

void PelkoSensor::turnOff() {
  setDriverInterval(0);
  applyBatchPeriod(0);
  broadcastInterval(0);
  setActive(false);
  powerDown(kPowered);
}

void PelkoSensor::powerDown(std::uint8_t mask) {
  state_ &= ~mask;
  if (state_) return;
  if (publishedBatch_) broadcastInterval(0);  // or who follows its samples would wait for more
  if (!worked(setEnabled(false), __LINE__) || !workedOrUnsupported(setPowerMode(false), __LINE__)) return;
  powerLogs_.setOn(false);
  settleDeadline_ = 0;
}

void PelkoSensor::updateClientMode(bool reconfigure) {
  const std::uint32_t mode = forcedClientMode_ ? forcedClientMode_ : controller_->minClientMode();
  if (mode == clientMode_) return;
  clientMode_ = mode;
  if (reconfigure) configureAgain();
}

// For the interval that the clients want: the chip's may be shorter for the sake of another sensor.
void PelkoSensor::configureAgain() {
  const std::uint32_t wanted = isPowered() ? controller_->currentSampleInterval() : 0;
  if (wanted) configure(wanted, batchInterval_);
}

void PelkoSensor::setBatchInterval(std::uint32_t interval, const void* client) {
  controller_->clients().setRequest(SensorClient::kBatchInterval, interval, client);
  const std::uint32_t batch = controller_->effectiveBatchInterval();
  if (batch != batchInterval_) {
    batchInterval_ = batch;
    configureAgain();
  }
  if (!client || client != endpoint()) return;
  applyBatchPeriod(hardwareBatch_);
  endpoint()->flushNotify();
}
