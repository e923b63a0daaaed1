#include "sensfirm/Vnx/imu/InertialSensor.h"

void InertialSensor::applyDefaults() {
  setSettleDelay(defaults_.settleDelay);
  setSettleDeadline(0);
  remap.init(defaults_.perCount);
  setRange(defaults_.range);
}

VnxStatus InertialSensor::setRange(std::uint32_t range) {
  const VnxStatus status = applyRange(range);
  if (status == VNX_ST_OK) calibrationRange_ = range;
  return status;
}

AxisVector InertialSensor::adjustToRange(const AxisVector& values) const {
  return range_ == calibrationRange_ ? values : values.scaled(range_, calibrationRange_);
}
