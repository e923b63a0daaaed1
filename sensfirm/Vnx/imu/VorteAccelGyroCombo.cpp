#include "sensfirm/Vnx/imu/VorteAccelGyroCombo.h"

#include <algorithm>

#include "sensfirm/Vnx/imu/ComboAccel.h"
#include "sensfirm/Vnx/imu/ComboGyro.h"
#include "sensfirm/Vnx/util/TypedRecordWriter.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr char kSource[] = "VorteAccelGyroCombo";
constexpr std::uint32_t kSecond = 1'000'000;

std::uint32_t smallerNonZero(std::uint32_t a, std::uint32_t b) { return a && b ? std::min(a, b) : a + b; }

VnxStatus refuse(int line) {
  Vnx_log_failure(kSource, line, VNX_ST_BAD_ARGUMENT);
  return VNX_ST_BAD_ARGUMENT;
}

}  // namespace

PelkoSensor* VorteAccelGyroCombo::sensor(Component component) const {
  if (component == kAccel) return accel_;
  return gyro_;
}

// The clock is another one while the gyroscope runs.
std::uint32_t VorteAccelGyroCombo::calibrationInUse() const {
  return enabled_ == kAccel ? calibration_.accelOnly : calibration_.withGyro;
}

std::uint64_t VorteAccelGyroCombo::framePeriod() const {
  if (!fifoInterval_) return 0;
  return Vnx_us_to_ticks(calibrationInUse() * calibration_.multiplier / (kSecond / fifoInterval_));
}

void VorteAccelGyroCombo::announceInterval() const {
  forEachEnabled([this](PelkoSensor* sensor, Component component) {
    sensor->setDriverInterval(fifoInterval_, decimation(component));
  });
}

VnxStatus VorteAccelGyroCombo::setEnabled(Component component, bool on) {
  const std::uint32_t components = on ? enabled_ | component : enabled_ & ~component;
  if (components == enabled_) return VNX_ST_OK;
  const VnxStatus status = enable(components);
  if (on && status != VNX_ST_OK) return status;
  enabled_ = components;  // also when the chip didn't hear that it is off: it is set up anew when it is needed
  if (!components) fifoInterval_ = 0;
  if (on)
    announceInterval();
  else  // the other one may now have its own rate
    forEachEnabled([](PelkoSensor* sensor, Component) { sensor->setPower(0, nullptr); });
  return status;
}

VnxStatus VorteAccelGyroCombo::configure(Component component, std::uint32_t interval, std::uint32_t batch) {
  struct Request {
    std::uint32_t interval;
    std::uint32_t batch;
  };
  const auto request = [&](Component each) {
    if (each == component) return Request{interval, interval ? batch : 0};
    SensorController& controller = sensor(each)->controller();
    const std::uint32_t wanted = controller.currentSampleInterval();
    return Request{wanted, wanted ? controller.effectiveBatchInterval() : 0};
  };
  const Request accel = request(kAccel);
  const Request gyro = request(kGyro);
  const std::uint32_t fastest = smallerNonZero(accel.interval, gyro.interval);
  if (!fastest) return VNX_ST_OK;
  return setRate({.interval = fastest,
                  .batch = smallerNonZero(accel.batch, gyro.batch),
                  .accelInterval = accel.interval,
                  .gyroInterval = gyro.interval});
}

VnxStatus VorteAccelGyroCombo::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (key != kRateCalibration) return VnxService::getProperty(key, out, length, extra);
  const auto scaled = [this](std::uint32_t value) { return value * calibration_.multiplier / 100; };
  const std::uint32_t values[] = {scaled(calibrationInUse()), scaled(calibration_.withGyro),
                                  scaled(calibration_.accelOnly)};
  return Vnx_answer(out, length, values) == VNX_ST_OK ? VNX_ST_OK : refuse(__LINE__);
}

VnxStatus VorteAccelGyroCombo::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (key == kRateCalibration) return calibrateRate(data, length);
  if (key == kClientTest) return testClients(data, length, extra);
  return VnxService::setProperty(key, data, length, extra);
}

// Records of a higher type hold more; what is missing follows from the rest.
VnxStatus VorteAccelGyroCombo::calibrateRate(const void* data, std::uint32_t length) {
  constexpr std::uint32_t kWords[] = {0, 2, 3, 4, 4};  // by type
  constexpr std::uint32_t kRangeType = 4;
  std::uint32_t words[4] = {};
  if (!Vnx_read(data, length, &words[0])) return refuse(__LINE__);
  const std::uint32_t type = words[0];
  if (!type || type >= std::size(kWords) || length < kWords[type] * sizeof words[0]) return refuse(__LINE__);
  if (type <= calibration_.type) return VNX_ST_OK;

  for (std::uint32_t i = 1; i < kWords[type]; ++i) Vnx_read(data, length, &words[i], i * sizeof words[0]);
  const Calibration wanted{.type = type,
                           .withGyro = words[1],
                           .accelOnly = kWords[type] > 3 ? words[3] : words[1],
                           .multiplier = kWords[type] > 2 ? words[2] : calibration_.multiplier};
  const auto isPlausible = [&](std::uint32_t value) {
    const std::uint64_t second = std::uint64_t{value} * wanted.multiplier;
    return second >= 800'100 && second < 1'200'000;
  };
  if (!isPlausible(wanted.withGyro) || !isPlausible(wanted.accelOnly)) return refuse(__LINE__);
  calibration_ = wanted;
  if (accel_->calibrationType <= 0) accel_->setRange(type == kRangeType ? 16 : accel_->calibrationRange());
  return VNX_ST_OK;
}

VnxStatus VorteAccelGyroCombo::testClients(const void* data, std::uint32_t length, const void* client) {
  struct Request {
    std::uint32_t component;
    std::uint32_t interval;
  } request;
  if (!Vnx_read(data, length, &request)) return refuse(__LINE__);
  for (std::uint32_t offset = 0; Vnx_read(data, length, &request, offset); offset += sizeof request) {
    if (request.component > 1) return refuse(__LINE__);
    Vnx_log(1, kSource, __LINE__, "Client test: component=%d interval=%d", request.component, request.interval);
    sensor(request.component ? kGyro : kAccel)->setPower(request.interval, client);
  }
  return VNX_ST_OK;
}

void VorteAccelGyroCombo::dumpState(TypedRecordWriter& writer) {
  writer.addString("cal: v").addInteger(calibration_.type).addString(" rate=").addInteger(calibration_.multiplier);
  writer.addString(" accel=").addInteger(calibration_.accelOnly);
  writer.addString(" combo=").addInteger(calibration_.withGyro).addEnd();
}
