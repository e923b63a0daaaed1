// The properties that only sensors with axes have: their calibration and statistics.

#include <cstddef>

#include "sensfirm/Vnx/sensor/SensorProperty.h"
#include "sensfirm/Vnx/sensor/VorteAxisSensor.h"
#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr char kSource[] = "VorteAxisSensor";

enum Property : std::uint32_t {
  kMatrix = 11,
  kOffsets = 26,
  kCalibration = 39,  // type, range, matrix
  kWithStatistics = 82,
  kStatistics = 83,
};

enum CalibrationType : std::int32_t { kMatrixOnly = 0, kWithRange = 1 };

struct Calibration {
  std::int32_t type;
  std::uint32_t range;
  std::array<std::int32_t, 9> matrix;
};
static_assert(sizeof(Calibration) == 44);

VnxStatus refuse(int line) {
  Vnx_log_failure(kSource, line, VNX_ST_BAD_ARGUMENT);
  return VNX_ST_BAD_ARGUMENT;
}

}  // namespace

VnxStatus VorteAxisSensor::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (!out || !length) return VNX_ST_BAD_ARGUMENT;
  switch (key) {
    case kMatrix:
      return answer(out, length, remap.matrix);
    case kOffsets:
      return answer(out, length, remap.offsets);
    case kCalibration:
      return getCalibration(out, length);
    case kWithStatistics:
      return answer(out, length, std::uint32_t{withStatistics_});
    case kStatistics:
      return answer(out, length, statistics_);
    default:
      return PelkoSensor::getProperty(key, out, length, extra);
  }
}

VnxStatus VorteAxisSensor::getCalibration(void* out, std::uint32_t* length) {
  Calibration calibration{.type = calibrationType, .range = 0, .matrix = remap.matrix};
  if (const VnxStatus status = getRange(&calibration.range)) {
    Vnx_log_failure(kSource, __LINE__, status);
    return status;
  }
  return answer(out, length, calibration);
}

VnxStatus VorteAxisSensor::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (const VnxStatus status = checkLocked(key)) return status;
  switch (key) {
    case kMatrix:
      return calibrate(kMatrixOnly, data, length, 0);
    case kCalibration: {
      std::int32_t type = 0;
      if (!Vnx_read(data, length, &type)) return refuse(__LINE__);
      return calibrate(type, data, length, type == kMatrixOnly ? sizeof type : offsetof(Calibration, matrix));
    }
    case kOffsets:
      return Vnx_read(data, length, &remap.offsets) ? VNX_ST_OK : refuse(__LINE__);
    case kWithStatistics: {
      std::uint32_t value = 0;
      if (!Vnx_read(data, length, &value)) return refuse(__LINE__);
      withStatistics_ = value;
      return VNX_ST_OK;
    }
    case kStatistics:
      statistics_ = {};
      return VNX_ST_OK;
    case SensorProperty::kUncalibrated: {
      const VnxStatus status = PelkoSensor::setProperty(key, data, length, extra);
      remap.mode = formatMode();
      return status;
    }
    default:
      return PelkoSensor::setProperty(key, data, length, extra);
  }
}

// The host may only replace a calibration by one of a higher type; others are ignored.
VnxStatus VorteAxisSensor::calibrate(std::int32_t type, const void* data, std::uint32_t length,
                                     std::uint32_t matrixOffset) {
  if (type <= calibrationType) {
    Vnx_log_failure(kSource, __LINE__);
    return VNX_ST_OK;
  }
  Calibration given{};
  if (type > kWithRange || !Vnx_read(data, length, &given.matrix, matrixOffset)) return refuse(__LINE__);
  if (type == kWithRange) Vnx_read(data, length, &given.range, offsetof(Calibration, range));
  const VnxStatus status = given.range ? setRange(given.range) : VNX_ST_OK;
  if (status != VNX_ST_OK) {
    Vnx_log_failure(kSource, __LINE__, status);
    return status;
  }
  remap.matrix = given.matrix;
  calibrationType = type;
  return VNX_ST_OK;
}
