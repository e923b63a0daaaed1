#pragma once

#include "sensfirm/Vnx/bus/i2cdevice.h"

// The radar chip on an I2C bus without a sequencer, which may take only so many bytes at once.
class VL62L0I2CDevice final : public i2cdevice {
 public:
  struct Limits {  // in bytes; 0: none
    std::uint32_t read, write;
  };

  VL62L0I2CDevice(I2CController* itsController, std::uint8_t slaveAddress, Limits limits = {})
      : i2cdevice(itsController, slaveAddress, 0), limits_(limits) {}

  VnxStatus read(std::uint32_t number, void* buffer, std::uint32_t length) override;
  VnxStatus write(std::uint32_t number, const void* data, std::uint32_t length) override;

 private:
  const Limits limits_;
};
