#pragma once

#include <cstdint>

#include "camfirm/ffw64_rtxc/ffw/CObject.h"
#include "camfirm/filters/PDAF/Sensor.h"

// Phase-detection focus. Nothing is behind it yet: every request succeeds.
class CPDAF : public CObject {
 public:
  using CObject::CObject;

  virtual int configure(std::uint64_t channel, const PDAF::Sensor& sensor);
};
