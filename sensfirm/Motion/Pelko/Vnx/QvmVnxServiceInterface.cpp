#include "sensfirm/Motion/Pelko/Vnx/QvmVnxServiceInterface.h"

#include <cstring>

#include "sensfirm/Motion/Shared/QvmLogRing.h"
#include "sensfirm/Vnx/runloop/RunLoop.h"
#include "sensfirm/Vnx/sensor/AxisSample.h"
#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/VnxServiceRow.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/util/FixedPoint.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

constexpr std::uint32_t kSampleOffset = sizeof(VnxPacketHeader) + AxisSample::kOffset;

class SensorGate {
 public:
  SensorGate() {
    if (runLoop_) MVK_workloop_lock(runLoop_);
  }
  ~SensorGate() {
    if (runLoop_) MVK_workloop_unlock(runLoop_);
  }

 private:
  RunLoop* const runLoop_ = QvmVnxServiceInterface::sensorRunLoop;
};

}  // namespace

std::optional<QvmSensorReport::Axes> QvmSensorReport::axes(VnxReportCode code) const {
  AxisSample sample;
  if (header_->code != code || !Vnx_read(packet_, length_, &sample, kSampleOffset)) return std::nullopt;
  return Axes{.values = {Vnx_fixed_to_float(sample.x), Vnx_fixed_to_float(sample.y), Vnx_fixed_to_float(sample.z)},
              .auxiliary = Vnx_fixed_to_float(static_cast<std::int32_t>(sample.auxiliary)),
              .isPrimary = sample.stream == PelkoSensor::kSamples};
}

std::optional<std::array<float, 2>> QvmSensorReport::pair(VnxReportCode code) const {
  std::int32_t values[2];
  if (header_->code != code || !Vnx_read(packet_, length_, &values, kSampleOffset)) return std::nullopt;
  return std::array{Vnx_fixed_to_float(values[0]), Vnx_fixed_to_float(values[1])};
}

bool QvmVnxServiceInterface::findByName(const char* name) {
  if (Vnx_service_find_by_name(name, &record_)) return true;
  QVM_LOG("Vnx_service_find_by_name() failed.");
  return false;
}

bool QvmVnxServiceInterface::findByUsage(QvmUsage usage) {
  if (Vnx_service_find(usage.page, usage.usage, &record_)) return true;
  QVM_LOG("Vnx_service_find(%u, %u) failed.", usage.page, usage.usage);
  return false;
}

bool QvmVnxServiceInterface::registerDataCallback(QvmUsage usage, VnxDataCallback callback, void* context) {
  if (!findByUsage(usage)) return false;
  const VnxStatus status = Vnx_service_register_data_callback(record_, callback, context, this);
  if (status != VNX_ST_OK) QVM_LOG("Vnx_service_register_data_callback() = %d.", status);
  return status == VNX_ST_OK;
}

VnxStatus QvmVnxServiceInterface::setProperty(std::uint32_t key, std::uint32_t value) {
  QVM_LOG_DETAIL("SENSOR,Generic,QvmVnxServiceInterface{%x} setProperty %d = %d", logName(), key, value);
  const SensorGate gate;
  const VnxStatus status = Vnx_service_set_property(record_, key, &value, sizeof value, this);
  if (status != VNX_ST_OK) QVM_LOG("Vnx_service_set_property(%x, %d, ...) = %d.", logName(), key, status);
  return status;
}

VnxStatus QvmVnxServiceInterface::setInterval(std::uint32_t microseconds) {
  return setProperty(SensorProperty::kSampleInterval, microseconds);
}

VnxStatus QvmVnxServiceInterface::setProperty22(std::uint32_t microseconds) {
  return setProperty(SensorProperty::kBatchInterval, microseconds);
}

bool QvmVnxServiceInterface::getProperty(std::uint32_t key, void* out, std::uint32_t* length) {
  const SensorGate gate;
  const VnxStatus status = Vnx_service_get_property(record_, key, out, length, this);
  if (status != VNX_ST_OK) logFailedRead(key, status);
  return status == VNX_ST_OK;
}

std::uint32_t QvmVnxServiceInterface::getInterval() {
  return getNumber<std::uint32_t>(SensorProperty::kSampleInterval);
}

bool QvmVnxServiceInterface::getExactly(std::uint32_t key, void* out, std::uint32_t size) {
  std::uint32_t length = size;
  if (!getProperty(key, out, &length)) return false;
  if (length != size) logFailedRead(key, VNX_ST_OK);
  return length == size;
}

void QvmVnxServiceInterface::logFailedRead(std::uint32_t key, VnxStatus status) const {
  QVM_LOG("Vnx_service_get_property(%x, %d, ...) = %d.", logName(), key, status);
}

// The host knows a service by its number; an address would tell it nothing.
std::uint32_t QvmVnxServiceInterface::logName() const { return record_ ? record_->id : 0; }

VnxStatus QvmAnswerDescriptor(std::span<const std::uint8_t> descriptor, void* out, std::uint32_t capacity,
                              std::uint32_t* length) {
  *length = 0;
  if (capacity < descriptor.size()) return VNX_ST_NO_ROOM;
  std::memcpy(out, descriptor.data(), descriptor.size());
  *length = descriptor.size();
  return VNX_ST_OK;
}
