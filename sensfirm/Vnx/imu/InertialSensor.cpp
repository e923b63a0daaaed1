#include "sensfirm/Vnx/imu/InertialSensor.h"

#include <algorithm>

#include "sensfirm/Vnx/util/Vnx_time.h"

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

void InertialSensor::startRange(std::uint32_t range) {
  if (range == ranges_[0].value) return;
  std::shift_right(ranges_.begin(), ranges_.end(), 1);
  ranges_[0] = {Vnx_get_current_timestamp(), range};
}

AxisVector InertialSensor::adjustToRange(const AxisVector& values, std::uint64_t time) const {
  const Range* range = ranges_.data();
  while (time < range->start && range != &ranges_.back() && range[1].value) ++range;
  return range->value == calibrationRange_ ? values : values.scaled(range->value, calibrationRange_);
}
