// The test modes, in which a sensor is locked for its clients, runs without any, or has noise in its samples.

#include <atomic>

#include "sensfirm/Vnx/sensor/ComponentCheck.h"
#include "sensfirm/Vnx/sensor/PelkoSensor.h"
#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/systick/Systick.h"
#include "sensfirm/Vnx/util/TypedRecordWriter.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr char kSource[] = "PelkoSensor";
constexpr std::uint32_t kTestStreamInterval = 10'000;  // unless the record has another

std::atomic<std::uint32_t> lockedSensors = 0;

std::uint32_t wordOr(const void* record, std::uint32_t length, std::uint32_t index, std::uint32_t value) {
  Vnx_read(record, length, &value, index * sizeof value);
  return value;
}

}  // namespace

VnxStatus PelkoSensor::testSupport(std::uint32_t, std::uint32_t newMode, const void*, std::uint32_t) {
  switch (newMode) {
    case SensorController::kNoTest:
    case SensorController::kTestLock:
    case SensorController::kTestStream:
    case SensorController::kOff:
    case SensorController::kNoise:
    case SensorController::kHostRate:
      return VNX_ST_OK;
    default:
      return newMode <= SensorController::kHostRate ? VNX_ST_UNSUPPORTED : VNX_ST_BAD_ARGUMENT;
  }
}

VnxStatus PelkoSensor::setTestMode(const void* record, std::uint32_t length) {
  std::uint32_t mode = 0;
  if (!Vnx_read(record, length, &mode)) return VNX_ST_BAD_ARGUMENT;
  const SensorController::TestMode old = controller_->testMode;
  if (old && mode && mode != old) return VNX_ST_CONFLICT;
  if (const VnxStatus status = testSupport(old, mode, record, length)) {
    Vnx_log_failure(kSource, __LINE__, status);
    return status;
  }
  controller_->testMode = static_cast<SensorController::TestMode>(mode);
  if (mode)
    enterTestMode(controller_->testMode, record, length);
  else
    leaveTestMode(old);
  return VNX_ST_OK;
}

void PelkoSensor::leaveTestMode(SensorController::TestMode mode) {
  if (mode == SensorController::kTestLock)
    setTestLock(false);
  else
    setOwnInterval(0, mode == SensorController::kTestStream ? this : nullptr);
}

void PelkoSensor::enterTestMode(SensorController::TestMode mode, const void* record, std::uint32_t length) {
  if (mode == SensorController::kOff || mode == SensorController::kHostRate) {
    setOwnInterval(0, nullptr);
  } else if (mode == SensorController::kTestLock) {
    setTestLock(true);
  } else if (mode == SensorController::kTestStream) {
    const std::uint32_t interval = wordOr(record, length, 1, kTestStreamInterval);
    Vnx_log(1, kSource, __LINE__, "%s %s: activating active test mode [interval: %d]", names_.vendor, names_.part,
            interval);
    setOwnInterval(interval, this);
  } else if (mode == SensorController::kNoise) {
    controller_->noiseMode = wordOr(record, length, 1, 0);
    controller_->noiseLevel = wordOr(record, length, 2, 0x8000);
    Vnx_log(1, kSource, __LINE__, "%s %s: activating Plomtic test mode [mode=%d level=%d amplitude: %d]", names_.vendor,
            names_.part, controller_->noiseMode, controller_->noiseLevel, ditherAmplitude(controller_->noiseLevel));
  }
}

// As a client would: derived sensors may do more. Without a client the requests are only looked at again.
void PelkoSensor::setOwnInterval(std::uint32_t interval, void* client) {
  setProperty(SensorProperty::kSampleInterval, &interval, sizeof interval, client);
}

VnxStatus PelkoSensor::setTestLock(bool on) {
  if (on == testLocked_) return VNX_ST_OK;
  testLocked_ = on;
  if (on) {
    if (!lockedSensors++) Systick::instance()->setSuspended(false, Systick::kSensorTest);
    powerDown(kPowered | kDriverPower);
  } else {
    if (!--lockedSensors) Systick::instance()->setSuspended(true, Systick::kSensorTest);
    sampleInterval_ = 0;
    setOwnInterval(0, nullptr);
  }
  return VNX_ST_OK;
}

void PelkoSensor::dumpState(std::uint32_t kind, TypedRecordWriter& writer) {
  if (check_) check_->dump(kind, writer);
  if (kind == kCurrentState) writer.addString("power=[").addInteger(state_).addString("]").addEnd();
}
