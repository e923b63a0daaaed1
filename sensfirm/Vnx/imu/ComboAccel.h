#pragma once

#include "sensfirm/Vnx/imu/Accel.h"
#include "sensfirm/Vnx/imu/ComboSensor.h"

// The service "accel". Its controller is a FilteringAccelController.
class ComboAccel final : public ComboSensor<Accel, VorteAccelGyroCombo::kAccel, VorteAccelGyroCombo::kAccelRange> {
 public:
  VnxStatus getRange(std::uint32_t* range) override { return chip()->get(VorteAccelGyroCombo::kAccelRange, range); }

  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;
};
