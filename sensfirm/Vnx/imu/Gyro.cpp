#include "sensfirm/Vnx/imu/Gyro.h"

namespace {

enum Property : std::uint32_t { kBandwidth = 4, kAuxiliaryMask = 208 };

constexpr std::uint32_t kRange = 2'000;         // degrees per second
constexpr std::uint32_t kSettleDelay = 40'000;  // microseconds
constexpr std::int32_t kPerCount = 3'997;       // of the 16.16 value, at the default range

}  // namespace

void Gyro::applyDefaults() {
  setSettleDelay(kSettleDelay);
  setSettleDeadline(0);
  remap.init(kPerCount);
  setRange(kRange);
}

VnxStatus Gyro::setRange(std::uint32_t range) {
  const VnxStatus status = applyRange(&range);
  if (status == VNX_ST_OK) calibrationRange_ = range;
  return status;
}

VnxStatus Gyro::getRange(std::uint32_t* range) {
  *range = 0;
  return VNX_ST_UNSUPPORTED;
}

void Gyro::processSample(std::uint64_t time, std::int32_t temperature, const AxisVector& counts) {
  if (!shouldReport(time)) return;
  AxisVector values = remap.apply(counts);
  if (formatMode() == kCalibrated && range_ != calibrationRange_) values = values.scaled(range_, calibrationRange_);
  publish(VNX_REPORT_GYRO, time, temperature, values);
}

// The filter is the accelerometer's; clients set both.
VnxStatus Gyro::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key != kBandwidth && key != kAuxiliaryMask) return VorteAxisSensor::setProperty(key, data, length, extra);
  return checkLocked(key);
}
