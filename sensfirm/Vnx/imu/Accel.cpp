#include "sensfirm/Vnx/imu/Accel.h"

#include <algorithm>
#include <cstdlib>

#include "sensfirm/Vnx/service/PingPongBuffer.h"
#include "sensfirm/Vnx/util/TypedRecordWriter.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

enum Property : std::uint32_t { kMotionOn = 9, kClientRecordBytes = 81, kMotion = 85 };

constexpr std::uint8_t kUsage = 3;

struct [[gnu::packed]] ClientRecord {
  std::uint32_t code = VNX_REPORT_UNFILTERED_ACCEL;
  std::uint64_t end = 0x7fffffffffffffff;
  std::uint16_t sequence;
  std::uint32_t stream = 0;
  std::int32_t x;
  std::int32_t y;
  std::int32_t z;
  std::int32_t temperature;
};
static_assert(sizeof(ClientRecord) == 34);

}  // namespace

// The remap's results are thousandths of the 16.16 value.
Accel::Accel() : InertialSensor(kUsage, {.range = 8, .settleDelay = 10'000, .perCount = 16'000}) {}

void Accel::processSample(std::uint64_t time, std::int32_t temperature, const AxisVector& counts) {
  if (!shouldReport(time)) return;
  AxisVector values = remap.apply(counts);
  if (formatMode() == kCalibrated) values = adjustToRange({values.x / 1000, values.y / 1000, values.z / 1000}, time);
  publish(VNX_REPORT_ACCEL, time, temperature, values);
  sendToClients(time, temperature, values);
  if (motion_.on && isMotion(time, values)) publish(VNX_REPORT_ACCEL, time, temperature, values, kSecondary);
}

void Accel::sendToClients(std::uint64_t time, std::int32_t temperature, const AxisVector& values) {
  const ClientRecord record{.sequence = static_cast<std::uint16_t>(sampleCount()),
                            .x = values.x,
                            .y = values.y,
                            .z = values.z,
                            .temperature = temperature};
  for (VnxClient* client : clients_)
    if (client) PingPongBuffer::publish(client, time, {&record, sizeof record});
}

bool Accel::isMotion(std::uint64_t time, const AxisVector& values) {
  const auto isLow = [this](std::int32_t value) { return std::llabs(value) < motion_.threshold; };
  if (isLow(values.x) && isLow(values.y) && isLow(values.z)) {
    motionStart_ = 0;
    return false;
  }
  if (!motionStart_) motionStart_ = time;
  return time - motionStart_ > motion_.time;
}

// All clients share one detector, so the most sensitive request counts.
VnxStatus Accel::setMotion(const Motion& wanted, const void* client) {
  if (wanted.on > 1) return VNX_ST_UNSUPPORTED;
  ClientMux& clients = controller().clients();
  clients.setRequest(SensorClient::kMotionThreshold, wanted.on ? wanted.threshold : 0, client);
  clients.setRequest(SensorClient::kMotionTime, wanted.on ? wanted.time : 0, client);
  motionStart_ = 0;
  motion_ = {};
  if (!wanted.on) return VNX_ST_OK;
  motion_.threshold = clients.minimum(SensorClient::kMotionThreshold, false);
  motion_.time = clients.minimum(SensorClient::kMotionTime, false);
  motion_.on = motion_.threshold != 0;
  return VNX_ST_OK;
}

VnxClient** Accel::findClient(const VnxClient* client) {
  const auto found = std::ranges::find(clients_, client);
  return found == clients_.end() ? nullptr : &*found;
}

VnxStatus Accel::openClient(VnxClient* client) {
  VnxClient** free = findClient(nullptr);
  if (!free) return VNX_ST_NO_MEMORY;
  *free = client;
  return VNX_ST_OK;
}

VnxStatus Accel::closeClient(VnxClient* client) {
  if (VnxClient** slot = findClient(client)) *slot = nullptr;
  if (SensorClient* requests = controller().clients().find(client)) *requests = {};
  return VNX_ST_OK;
}

VnxStatus Accel::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key == kClientRecordBytes) return answer(out, length, std::uint32_t{sizeof(ClientRecord)});
  if (key == kMotion) return answer(out, length, motion_);
  return InertialSensor::getProperty(key, out, length, extra);
}

VnxStatus Accel::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key != kMotionOn && key != kMotion) return InertialSensor::setProperty(key, data, length, extra);
  if (const VnxStatus status = checkLocked(key)) return status;
  struct {
    std::uint32_t threshold;
    std::uint32_t time;
  } limits{};
  std::uint32_t on = 1;
  const bool hasMode = key == kMotion;
  if (hasMode && !Vnx_read(data, length, &on)) return VNX_ST_BAD_ARGUMENT;
  if (on && !Vnx_read(data, length, &limits, hasMode ? sizeof on : 0)) return VNX_ST_BAD_ARGUMENT;
  return setMotion({.on = on, .threshold = limits.threshold, .time = limits.time}, extra);
}

// Nothing can be set by name, but a program learns whether its buffer is open.
VnxStatus Accel::setPropertyByName(const char*, const void*, std::uint32_t, void* extra) {
  return extra && findClient(static_cast<const VnxClient*>(extra)) ? VNX_ST_OK : VNX_ST_NO_SERVICE;
}

void Accel::dumpState(std::uint32_t kind, TypedRecordWriter& writer) {
  InertialSensor::dumpState(kind, writer);
  if (kind != kCurrentState) return;
  constexpr std::uint32_t kByChip = 0;  // the firmware detects motion itself
  writer.addString("motion-det: ").addInteger(motion_.on).addString(" hw=").addInteger(kByChip);
  writer.addString(" threshold=").addInteger(motion_.threshold).addString(" time=").addInteger(motion_.time).addEnd();
}
