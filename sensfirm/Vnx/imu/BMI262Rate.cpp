// Sets the chip to a rate, decimations and a batch size that serve both of its sensors.

#include <algorithm>

#include "sensfirm/Vnx/imu/BMI262.h"
#include "sensfirm/Vnx/imu/BMI262Registers.h"
#include "sensfirm/Vnx/imu/ComboAccel.h"
#include "sensfirm/Vnx/imu/ComboGyro.h"

namespace reg = BMI262Register;

VnxStatus BMI262::enable(std::uint32_t components) {
  if (!components) {
    components_ = 0;
    flush();
    const VnxStatus status = writeMode();
    stopStreaming();
    return status;
  }
  components_ = components == kAccel ? reg::kAccelOnly : reg::kAccelAndGyro;
  const VnxStatus status = writeMode();
  if (!streaming_) startStreaming();
  return status;
}

VnxStatus BMI262::setActive(Component component, bool on) {
  const std::uint32_t users = on ? interruptUsers_ | component : interruptUsers_ & ~component;
  const bool changes = !users != !interruptUsers_;
  interruptUsers_ = users;
  return changes ? write(reg::kInterrupt, users ? reg::kInterruptOn : 0) : VNX_ST_OK;
}

VnxStatus BMI262::writeMode() {
  return write(reg::kMode, components_ ? components_ | decimated_ | rateCode_ : decimated_);
}

VnxStatus BMI262::setRate(const Rate& rate) {
  TablePair fifo;
  table_lookup_floor(kIntervals, rate.interval, &fifo);

  // A sensor that needs fewer samples than the other one sleeps in between.
  const auto wanted = [&](std::uint32_t interval, const PelkoSensor& sensor) {
    TablePair own;
    table_lookup_floor(kIntervals, interval, &own);
    const bool possible =
        chip_ == kBMI282 && rate.accelInterval && rate.gyroInterval && sensor.formatMode() == PelkoSensor::kCalibrated;
    return possible ? std::max(own.key / fifo.key, 1u) : 1;
  };
  const bool accelChanges = setDecimation(kAccel, wanted(rate.accelInterval, *accel_));
  const bool gyroChanges = setDecimation(kGyro, wanted(rate.gyroInterval, *gyro_));
  VnxStatus status = accelChanges || gyroChanges ? write(reg::kDecimation, decimationCodes_) : VNX_ST_OK;

  const bool rateChanges = fifo.key != fifoInterval_;
  if (accelChanges || gyroChanges || rateChanges) {
    fifoInterval_ = fifo.key;
    rateCode_ = fifo.code;
    announceInterval();
    const VnxStatus modeStatus = writeMode();
    if (status == VNX_ST_OK) status = modeStatus;
  }
  const VnxStatus batchStatus = setBatch(rate.batch, rateChanges);
  return status == VNX_ST_OK ? batchStatus : status;
}

bool BMI262::setDecimation(Component component, std::uint32_t wanted) {
  constexpr TablePair kCodes[] = {{2, 0}, {4, 1}, {8, 2}, {16, 3}};
  std::uint8_t& current = decimations_[component - 1];
  if (wanted == current) return false;
  current = wanted;
  const std::uint8_t flag = component == kAccel ? reg::kAccelDecimated : reg::kGyroDecimated;
  decimated_ &= ~flag;
  if (wanted < 2) return true;
  decimated_ |= flag;
  TablePair pair;
  table_lookup_ceil(kCodes, wanted, &pair);
  const unsigned shift = component == kAccel ? 4 : 0;
  decimationCodes_ = (decimationCodes_ & ~(3u << shift)) | pair.code << shift;
  return true;
}

// The FIFO must be empty once the sequencer listens: what it missed would stay in there and delay all that follows, and
// frames of two rates in one batch would get wrong times.
VnxStatus BMI262::setBatch(std::uint32_t batch, bool rateChanges) {
  const std::uint32_t frames = batch ? std::clamp(batch / fifoInterval_, 1u, kMostFrames) : kMostFrames;
  VnxStatus status = VNX_ST_OK;
  if (frames != watermark_ || rateChanges) {
    watermark_ = frames;
    startStreaming();
    status = flush();
  }
  const std::uint32_t period = watermark_ * fifoInterval_;
  forEachEnabled([=](PelkoSensor* sensor, Component) {
    sensor->broadcastInterval(period);
    sensor->applyBatchPeriod(period);
  });
  return status;
}

VnxStatus BMI262::flush() {
  const VnxStatus status = write(reg::kWatermark, watermark_);
  return status == VNX_ST_OK ? write(reg::kWatermark, watermark_ | reg::kFifoOn) : status;
}
