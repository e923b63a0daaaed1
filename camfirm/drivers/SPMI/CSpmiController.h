#pragma once

#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"

// The controller of an SPMI bus. There is none yet. Register addresses have one or two bytes, the high one first.
class CSpmiController : public CDeviceDriver {
 public:
  using CDeviceDriver::CDeviceDriver;

  virtual int Read(std::uint16_t slave, const std::uint8_t* address, std::uint64_t addressLength, std::uint8_t* buffer,
                   std::uint64_t length, std::uint32_t milliseconds) = 0;
  virtual int Write(std::uint16_t slave, const std::uint8_t* address, std::uint64_t addressLength,
                    const std::uint8_t* data, std::uint64_t length, std::uint32_t milliseconds) = 0;
  virtual int Suspend() = 0;
};
