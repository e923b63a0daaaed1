#include "sensfirm/Vnx/pressure/Pressure.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "sensfirm/Vnx/util/VnxData.h"
#include "sensfirm/Vnx/util/Vnx_log.h"

namespace {

constexpr std::uint32_t kUsagePage = 32;
constexpr std::uint32_t kUsage = 49;

enum Property : std::uint32_t { kRaw = 10, kCalibration = 11 };

constexpr struct {
  std::uint32_t key;
  Pressure::Setting setting;
  bool isWritable;
} kSettings[] = {{4, Pressure::kSettingD, true},
                 {32, Pressure::kSettingA, false},
                 {208, Pressure::kSettingA, false},
                 {209, Pressure::kSettingB, true},
                 {210, Pressure::kSettingC, true}};

VnxStatus refuse(int line) {
  Vnx_log_failure("Pressure", line, VNX_ST_BAD_ARGUMENT);
  return VNX_ST_BAD_ARGUMENT;
}

}  // namespace

void Pressure::publish(std::uint64_t time, std::uint32_t temperature, std::uint32_t pressure) {
  if (!shouldReport(time)) return;
  noteSample(time);
  const std::uint32_t sample[] = {pressure, temperature};
  sendSample(VNX_REPORT_SERVICE_DATA, time, {sample, sizeof sample}, kSamples, 0);
}

// To the host it is a device with reports of 10 bytes.
VnxStatus Pressure::getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) {
  static constexpr std::uint8_t kDescriptor[] = {0x06, 0x20, 0x00, 0x0a, 0x31, 0x00, 0xa1, 0x01, 0x15, 0x00,
                                                 0x26, 0xff, 0x00, 0x75, 0x08, 0x95, 0x0a, 0x81, 0x02, 0xc0};
  *length = capacity;
  return Vnx_answer(out, length, kDescriptor);
}

bool Pressure::matchUsage(std::uint32_t page, std::uint32_t usage) { return page == kUsagePage && usage == kUsage; }

VnxStatus Pressure::getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) {
  if (!out || !length) return VNX_ST_BAD_ARGUMENT;
  std::uint32_t value = formatMode() == kChipValues;
  if (key != kRaw) {
    const auto* const found = std::ranges::find(kSettings, key, [](const auto& each) { return each.key; });
    if (found == std::end(kSettings)) return PelkoSensor::getProperty(key, out, length, extra);
    if (const VnxStatus status = readSetting(found->setting, &value)) return status;
  }
  return Vnx_answer(out, length, value) == VNX_ST_OK ? VNX_ST_OK : refuse(__LINE__);
}

VnxStatus Pressure::setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) {
  if (const VnxStatus status = checkLocked(key)) {
    Vnx_log_failure("Pressure", 110, status);
    return status;
  }
  if (key == kCalibration) {
    constexpr std::uint32_t kShortest = 4;
    std::uint16_t type;
    if (!data || length < kShortest || !Vnx_read(data, length, &type)) return refuse(__LINE__);
    return calibrate(type, data, length);
  }
  const auto* const found = std::ranges::find(kSettings, key, [](const auto& each) { return each.key; });
  const bool isSetting = found != std::end(kSettings) && found->isWritable;
  if (key != kRaw && !isSetting) return PelkoSensor::setProperty(key, data, length, extra);
  if (!data || !length) return refuse(__LINE__);
  std::uint32_t value = 0;
  std::memcpy(&value, data, std::min<std::size_t>(length, sizeof value));
  if (isSetting) return writeSetting(found->setting, value);
  setFormatMode(value ? kChipValues : kCalibrated);
  return VNX_ST_OK;
}
