// Makes the chip measure: by itself at a rate of its own, or once for each trigger of this driver or of the sequencer.

#include "sensfirm/Vnx/pressure/BMP284.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_panic.h"

namespace {

constexpr char kSource[] = "BMP284";

constexpr std::uint8_t kModeBits = 0x03;  // of the measurement register
constexpr std::uint8_t kForced = 0x01;    // one measurement
constexpr std::uint8_t kNormal = 0x03;

constexpr std::uint64_t kRest = 50'000;  // microseconds that the chip needs between two changes

constexpr std::uint8_t kDataReady = 6;  // of the interrupt register

}  // namespace

VnxStatus BMP284::setEnabled(bool on) {
  if (on) return write(kInterrupt, kDataReady, __LINE__);
  if (variant_ == kSequenced) {
    stopSequencedTriggers();
    return VNX_ST_OK;
  }
  if (variant_ == kTimed) {
    changesRate_ = false;
    scheduleSleep();
    return write(kInterrupt, 0, __LINE__);
  }
  triggerInterval_ = 0;
  if (outstanding_) return VNX_ST_OK;
  triggerTimer_.cancel();
  return write(kInterrupt, 0, __LINE__);
}

VnxStatus BMP284::changeRate(const TablePair& rate) {
  if (variant_ == kTimed) changeTimedRate(rate.code);
  if (variant_ == kTriggered) changeTriggerInterval(rate.key);
  if (variant_ != kSequenced) return VNX_ST_OK;
  stopSequencedTriggers();
  measurement_ = (measurement_ & ~kModeBits) | kForced;
  return startSequencedTriggers(kMeasurement, measurement_, rate.key);
}

// The chip only takes a new rate while it sleeps.
void BMP284::changeTimedRate(std::uint32_t code) {
  rateCode_ = code;
  changesRate_ = true;
  scheduleSleep();
}

void BMP284::scheduleSleep() {
  const std::uint64_t rested = Vnx_get_current_timestamp() - stateChanged_;
  schedule(&BMP284::sleep, rested < kRest ? kRest - rested : 0);
}

void BMP284::schedule(void (BMP284::*state)(), std::uint64_t delay) {
  state_ = state;
  stateTimer_.interval = delay;
  stateTimer_.arm();
}

void BMP284::sleep() {
  stateChanged_ = Vnx_get_current_timestamp();
  writeMeasurement(measurement_ & ~kModeBits, __LINE__);
  emptyFifo();
  if (changesRate_) schedule(&BMP284::measure, kRest);
}

void BMP284::emptyFifo() {
  write(kWatermark, 0, __LINE__);
  write(kWatermark, 1, __LINE__);
}

// After a failure it tries again when the next sample would be due.
void BMP284::measure() {
  constexpr std::uint8_t kKeptBits = 0x1f;
  stateChanged_ = Vnx_get_current_timestamp();
  changesRate_ = false;
  const auto configuration = static_cast<std::uint8_t>((configuration_ & kKeptBits) | (rateCode_ & 0xff));
  const bool isConfigured = write(kConfiguration, configuration, __LINE__) == VNX_ST_OK;
  if (isConfigured) configuration_ = configuration;
  const auto oversampling = static_cast<std::uint8_t>(rateCode_ >> 8);
  if (measurement_ != oversampling) writeMeasurement(oversampling, __LINE__);
  const VnxStatus status = writeMeasurement(oversampling | kNormal, __LINE__);
  if (status != VNX_ST_OK || !isConfigured) schedule(&BMP284::measure, sampleInterval());
}

void BMP284::changeTriggerInterval(std::uint32_t interval) {
  const bool isSooner = !triggerInterval_ || interval < triggerInterval_;
  triggerInterval_ = interval;
  if (isSooner) trigger();
}

// It also gives up a measurement whose end was missed, perhaps because the interrupt was never switched on.
void BMP284::handleTriggerTimer() {
  if (!outstanding_) return trigger();
  write(kInterrupt, kDataReady, __LINE__);
  loseSample();
}

void BMP284::trigger() {
  constexpr std::uint32_t kMostFailures = 2;
  constexpr std::uint32_t kLongestMeasurement = 500'000;  // microseconds
  if (!triggerInterval_ || outstanding_) return;
  triggerTimer_.cancel();
  triggered_ = Vnx_get_current_timestamp();
  if (writeMeasurement((measurement_ & ~kModeBits) | kForced, __LINE__) == VNX_ST_OK) {
    failures_ = 0;
    ++outstanding_;
    triggerTimer_.interval = kLongestMeasurement;
    triggerTimer_.arm();
    return;
  }
  if (++failures_ > kMostFailures) MVK_panic("K2-Bosch control channel write failures \n");
  triggerTimer_.interval = triggerInterval_;
  triggerTimer_.arm();
}

void BMP284::finishTrigger() {
  triggerTimer_.cancel();
  if (--outstanding_)
    Vnx_log(3, kSource, __LINE__, "Additional/Missed callback _trigger_ref_count = %d, _fm_currTriggerTs = %llu",
            outstanding_, static_cast<unsigned long long>(triggered_));
  if (!triggerInterval_) {
    write(kInterrupt, 0, __LINE__);
    return;
  }
  const std::uint64_t passed = Vnx_get_current_timestamp() - triggered_;
  triggerTimer_.interval = passed < triggerInterval_ ? triggerInterval_ - passed : 0;
  triggerTimer_.arm();
}
