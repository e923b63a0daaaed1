#include "sensfirm/Vnx/sensor/ComponentCheck.h"

#include <algorithm>
#include <cstring>

#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/util/TypedRecordWriter.h"
#include "sensfirm/Vnx/util/Vnx_time.h"
#include "sensfirm/kernel/MVK_printf.h"

namespace {

constexpr std::uint32_t kStallGap = 250'000;  // microseconds beyond two sample intervals

constinit ComponentCheck checks[] = {ComponentCheck("accel"), ComponentCheck("gyro"), ComponentCheck("compass"),
                                     ComponentCheck("pressure")};

}  // namespace

void StreamSnapshot::take(const PelkoSensor& sensor, std::uint64_t when) {
  time = when;
  lastSample = sensor.lastSampleTime();
  samples = sensor.sampleCount();
}

void StreamSnapshot::dump(TypedRecordWriter& writer) const {
  char text[96];
  MVK_snprintf(text, sizeof text, "%-6s: ts=%llu samples=%u/%u last=%llu", name, static_cast<unsigned long long>(time),
               samples, expected, static_cast<unsigned long long>(lastSample));
  writer.addString(text);
}

ComponentCheck* ComponentCheck::attach(const char* name, PelkoSensor* sensor) {
  const auto found = std::ranges::find_if(checks, [=](const ComponentCheck& c) { return !std::strcmp(c.name_, name); });
  if (found == std::end(checks)) return nullptr;
  found->sensor_ = sensor;
  return found;
}

void ComponentCheck::report(Event event, std::uint64_t time) { snapshots_[event].take(*sensor_, time); }

void ComponentCheck::dump(std::uint32_t kind, TypedRecordWriter& writer) {
  const std::uint32_t first = 2 * kind;
  if (first == kNow) report(kNow, Vnx_get_current_timestamp());
  for (std::uint32_t event = first; event < first + 2 && event < kEvents; ++event) snapshots_[event].dump(writer);
}

void ComponentCheck::noteSample(std::uint64_t time) {
  if (!stalled_) return checkGap(time);
  report(kResumed, time);
  stalled_ = false;
  lastSample_ = time;
}

// Time without power is no gap.
void ComponentCheck::checkGap(std::uint64_t time) {
  if (time <= lastSample_) return;
  const std::uint64_t gap = time - lastSample_;
  lastSample_ = time;
  if (stalled_ || !sensor_->isPowered() || gap <= 2 * std::uint64_t{sensor_->sampleInterval()} + kStallGap) return;
  report(kStalled, time);
  stalled_ = true;
}
