#include "sensfirm/Motion/QvmVnxSensorFusionOIS.h"

#include <numbers>

#include "sensfirm/Vnx/sensor/AxisSample.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/service/Vnx_command.h"
#include "sensfirm/Vnx/service/Vnx_find.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/VnxData.h"

namespace {

enum Status : std::uint8_t { kUncertain = 4 };
constexpr std::uint64_t kNoSample = ~std::uint64_t{0};

// Quaternions are x, y, z, w.
struct [[gnu::packed]] Record {
  std::uint8_t status = kUncertain;
  std::uint8_t size = sizeof(Record);
  std::uint64_t time;  // microseconds
  float attitude[4] = {0, 0, 0, 1};
  float predictedAttitude[4] = {0, 0, 0, 1};
  float gravity[3] = {};
  std::uint8_t zero[3] = {};
  std::uint8_t flags = 0;
  std::uint64_t accelerationTime = kNoSample;
  float acceleration[3] = {};
  float uncertainty = 1;  // degrees per second
  float rate[3];          // radians per second
};
static_assert(sizeof(Record) == 94);

float toRadians(std::int32_t degrees) {  // 16.16
  return static_cast<float>(degrees) * (std::numbers::pi_v<float> / 180 / 0x10000);
}

}  // namespace

void QvmVnxSensorFusionOIS::setUp() {
  Vnx_service_find_by_name("wexol", &link_);
  if (Vnx_service_find_by_name("gyro", &gyro_)) Vnx_service_register_data_callback(gyro_, receive, this, this);
}

void QvmVnxSensorFusionOIS::configure(bool hasClient, std::uint32_t interval) {
  const std::uint32_t wanted = hasClient ? interval : 0;
  if (gyro_) Vnx_service_set_property(gyro_, SensorProperty::kSampleInterval, &wanted, sizeof wanted, this);
}

void QvmVnxSensorFusionOIS::receive(void* self, VnxServiceRow*, const VnxPacketHeader* header, std::uint32_t,
                                    const void* data, std::uint32_t length, std::uint32_t) {
  VnxServiceRow* const link = static_cast<QvmVnxSensorFusionOIS*>(self)->link_;
  AxisSample sample;
  if (!link || header->code != VNX_REPORT_GYRO ||
      !Vnx_read(data, length, &sample, sizeof *header + AxisSample::kOffset))
    return;
  const Record record{.time = header->time, .rate = {toRadians(sample.x), toRadians(sample.y), toRadians(sample.z)}};
  Vnx_service_send_data(link, &record, sizeof record);
}
