#pragma once

#include "sensfirm/Vnx/compass/Compensation.h"
#include "sensfirm/Vnx/compass/FieldVector.h"

// What the host has worked out for itself, applied to samples that are calibrated already.
class HostCompensation final : public Compensation {
 public:
  AxisVector apply(AxisVector field, float chargerCurrent) const;

  VnxStatus getProperty(std::uint32_t key, void* out, std::uint32_t* length, void* extra) override;
  VnxStatus setProperty(std::uint32_t key, const void* data, std::uint32_t length, void* extra) override;

 private:
  std::uint8_t isLocked_ = false;  // the rest can't be set
  std::uint8_t usesMatrix_ = false;
  std::uint8_t usesCharger_ = false;
  FixedMatrix matrix_ = kIdentityMatrix;
  AxisVector charger_;  // per unit of the charger's current
};
