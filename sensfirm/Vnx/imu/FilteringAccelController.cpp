#include "sensfirm/Vnx/imu/FilteringAccelController.h"

#include <algorithm>
#include <utility>

#include "sensfirm/Vnx/sensor/AxisSample.h"
#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/util/FixedPoint.h"

std::uint32_t FilteringAccelController::currentSampleInterval() {
  std::uint32_t interval = SensorController::currentSampleInterval();
  if (!interval) return 0;
  if (control_ & kFastSampling) interval = std::min(interval, kFastInterval);
  if (!(control_ & kFilterActive) || !sensor()->isPowered())
    for (LowPassFilter& each : filters_) each.reset();
  setControl(kFilterActive, interval <= kFastInterval && control_ & kFilterEnabled);
  return interval;
}

void FilteringAccelController::send(const VnxPacketHeader& header, VnxBuffers payload, bool forced,
                                    std::uint32_t flags) {
  if (header.code != VNX_REPORT_ACCEL) return SensorController::send(header, payload, forced, flags);
  Packet packets[2];  // the unfiltered one first
  gather(header, payload, &packets[1]);
  packets[0] = packets[1];
  packets[0].header.code = VNX_REPORT_UNFILTERED_ACCEL;
  const bool filtered = filter(packets[1]);
  deliver(std::span(packets).first(filtered ? 2 : 1), forced, flags);
}

// False while the result isn't fit for clients.
bool FilteringAccelController::filter(Packet& packet) {
  auto* sample = reinterpret_cast<AxisSample*>(packet.payload + AxisSample::kOffset);
  const bool applies = control_ & kFilterActive && sample->stream == PelkoSensor::kSamples &&
                       sensor()->formatMode() == PelkoSensor::kCalibrated;
  if (!applies) return true;
  // After a longer gap the processor has slept, and what the device felt before that no longer counts.
  constexpr std::uint64_t kLongestGap = 100'000;  // microseconds
  const std::uint64_t time = packet.header.time;
  const bool hasSlept = time > std::exchange(lastTime_, time) + kLongestGap;
  const auto apply = [=](LowPassFilter& each, std::int32_t fixed) {
    const float value = Vnx_fixed_to_float(fixed);
    if (hasSlept) each.settleAt(value);
    return Vnx_float_to_fixed(each.apply(value));
  };
  sample->setValues({apply(filters_[0], sample->x), apply(filters_[1], sample->y), apply(filters_[2], sample->z)});
  return filters_[0].hasSettled();
}
