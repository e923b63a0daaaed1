#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"

// The controller of an I2C bus. There is none yet.
class CSMBusController : public CDeviceDriver {
 public:
  using CDeviceDriver::CDeviceDriver;

  virtual int SetSMBRegisters(std::uint64_t channel, bool unused) = 0;  // the board's speed and timing
};
