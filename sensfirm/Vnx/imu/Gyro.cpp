#include "sensfirm/Vnx/imu/Gyro.h"

#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

enum Property : std::uint32_t { kBandwidth = 4, kAuxiliaryMask = 208 };

constexpr std::uint8_t kUsage = 9;

}  // namespace

Gyro::Gyro() : InertialSensor(kUsage, {.range = 2'000, .settleDelay = 40'000, .perCount = 3'997}) {}

VnxStatus Gyro::getRange(std::uint32_t* range) {
  *range = 0;
  return VNX_ST_UNSUPPORTED;
}

void Gyro::processSample(std::uint64_t time, std::int32_t temperature, const AxisVector& counts) {
  if (!shouldReport(time)) return;
  const AxisVector values = remap.apply(counts);
  publish(VNX_REPORT_GYRO, time, temperature, formatMode() == kCalibrated ? adjustToRange(values, time) : values);
}

VnxStatus Gyro::checkLocked(std::uint32_t key) const {
  const VnxStatus status = InertialSensor::checkLocked(key);
  if (status != VNX_ST_OK) Vnx_log_failure("Gyro", 91, status);
  return status;
}

// The filter is the accelerometer's; clients set both.
VnxStatus Gyro::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key != kBandwidth && key != kAuxiliaryMask) return InertialSensor::setProperty(key, data, length, extra);
  return checkLocked(key);
}
