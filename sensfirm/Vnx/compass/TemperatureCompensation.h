#pragma once

#include "sensfirm/Vnx/compass/Compensation.h"
#include "sensfirm/Vnx/compass/FieldVector.h"

// Takes out what temperatures do to the field: the device's, which the host tells, and the chip's own.
class TemperatureCompensation final : public Compensation {
 public:
  void apply(FieldVector& field, float chipTemperature) const;  // °C

  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 private:
  struct Setting {
    void apply(FieldVector& field, float temperature) const;  // °C

    std::uint32_t enabled = 0;
    AxisVector coefficients;  // 1/256 microtesla per °C
  };
  static_assert(sizeof(Setting) == 16);

  Setting device_;
  Setting chip_;
  float deviceTemperature_ = 0;
  bool knowsDevice_ = false;
};
