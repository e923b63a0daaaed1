#include "sensfirm/Vnx/sensor/VorteAxisSensor.h"

#include <algorithm>

#include "sensfirm/Vnx/sensor/AxisSample.h"
#include "sensfirm/Vnx/util/FixedPoint.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr char kSource[] = "VorteAxisSensor";

struct [[gnu::packed]] SignalRecord {
  std::uint32_t mode;
  std::uint8_t hasSeed;
  std::uint32_t seed;
  TestSignal::Settings time, x, y, z;
};
static_assert(sizeof(SignalRecord) == 73);

std::int32_t disturb(const TestSignal& signal, std::int32_t value) {
  return Vnx_float_to_fixed(signal.apply(Vnx_fixed_to_float(value)));
}

template <typename T>
void extend(T value, T& low, T& high) {
  low = std::min(low, value);
  high = std::max(high, value);
}

}  // namespace

VorteAxisSensor::VorteAxisSensor(std::uint8_t usage) : usage_(usage) { remap.init(VNX_FIXED_ONE); }

// To the host it is a device with reports of 22 bytes.
VnxStatus VorteAxisSensor::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  const std::uint8_t descriptor[] = {0x06, 0x00, 0xff, 0x0a, usage_, 0x00, 0xa1, 0x01, 0x15, 0x00,
                                     0x26, 0xff, 0x00, 0x75, 0x08,   0x95, 0x16, 0x81, 0x02, 0xc0};
  *length = capacity;
  return Vnx_answer(out, length, descriptor);
}

bool VorteAxisSensor::matchUsage(std::uint32_t page, std::uint32_t usage) { return page == 0xff00 && usage == usage_; }

void VorteAxisSensor::publish(VnxReportCode code, std::uint64_t time, std::uint32_t auxiliary, AxisVector values,
                              Stream stream, const VnxBuffer& extra) {
  noteSample(time);
  if (controller().testMode == SensorController::kSignals) injectSignals(time, values);
  const AxisSample sample{stream, values.x, values.y, values.z, auxiliary};
  sendSample(code, time, {&sample, sizeof sample}, stream, VNX_FLAG_STORE, extra);
  if (withStatistics_) count(time, values, stream);
  previousSample_ = time;
}

void VorteAxisSensor::injectSignals(std::uint64_t& time, AxisVector& values) const {
  values = {disturb(xSignal_, values.x), disturb(ySignal_, values.y), disturb(zSignal_, values.z)};
  time += static_cast<std::uint64_t>(std::max(timeSignal_.apply(0), 0.0f));
}

void VorteAxisSensor::count(std::uint64_t time, const AxisVector& values, Stream stream) {
  Statistics& s = statistics_;
  const auto interval = static_cast<std::uint32_t>(time - previousSample_);
  const auto latency = static_cast<std::uint32_t>(Vnx_get_current_timestamp() - time);
  if (!s.samples) {
    s = {.samples = 0,
         .minX = values.x,
         .maxX = values.x,
         .minY = values.y,
         .maxY = values.y,
         .minZ = values.z,
         .maxZ = values.z,
         .minInterval = 0xffffffff,
         .maxInterval = 0,
         .minLatency = latency,
         .maxLatency = latency,
         .secondarySamples = s.secondarySamples};
  } else {
    extend(values.x, s.minX, s.maxX);
    extend(values.y, s.minY, s.maxY);
    extend(values.z, s.minZ, s.maxZ);
    extend(interval, s.minInterval, s.maxInterval);
    extend(latency, s.minLatency, s.maxLatency);
  }
  ++(stream == kSamples ? s.samples : s.secondarySamples);
}

VnxStatus VorteAxisSensor::testSupport(std::uint32_t oldMode, std::uint32_t newMode, const void* record,
                                       std::uint32_t length) {
  if (newMode != SensorController::kSignals) return PelkoSensor::testSupport(oldMode, newMode, record, length);
  SignalRecord signals;
  if (length != sizeof signals || !Vnx_read(record, length, &signals)) return VNX_ST_BAD_ARGUMENT;
  if (signals.hasSeed) TestSignal::seed(signals.seed);
  timeSignal_.configure(signals.time);
  xSignal_.configure(signals.x);
  ySignal_.configure(signals.y);
  zSignal_.configure(signals.z);
  return VNX_ST_OK;
}
