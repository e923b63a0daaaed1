#pragma once

#include <cstdint>

#include "sensfirm/Vnx/bus/SPISCMDevice.h"

// Gives a client one pulse of a millisecond at a time, and its length.
class IntervalMeter {
 public:
  explicit IntervalMeter(SPISCMDevice* device) : device_(device) {}

  VnxStatus start();              // VNX_ST_BUSY while a pulse lasts
  std::uint64_t elapsed() const;  // in ticks; 0 while the pulse lasts
  std::uint32_t ticksPerSecond() const { return device_->clock(); }

 private:
  SPISCMDevice* device_;
};
