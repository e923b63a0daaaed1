#pragma once

#include <cstdint>

#include "sensfirm/Vnx/sensor/PelkoSensor.h"

// Air pressure and temperature: kPa and °C as 16.16 numbers, or the chip's raw values.
class Pressure : public PelkoSensor {
 public:
  enum Setting : std::uint32_t { kSettingA, kSettingB, kSettingC, kSettingD };  // what they mean is up to the driver

  virtual VnxStatus readSetting(Setting, std::uint32_t* /*value*/) { return VNX_ST_UNSUPPORTED; }
  virtual VnxStatus writeSetting(Setting, std::uint32_t /*value*/) { return VNX_ST_UNSUPPORTED; }
  virtual VnxStatus calibrate(std::uint16_t /*type*/, const void* /*record*/, std::uint32_t /*length*/) {
    return VNX_ST_UNSUPPORTED;
  }

  void publish(std::uint64_t time, std::uint32_t temperature, std::uint32_t pressure);

  VnxStatus getDescriptor(void* out, std::uint32_t capacity, std::uint32_t* length) override;
  bool matchUsage(std::uint32_t page, std::uint32_t usage) override;
  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
};
