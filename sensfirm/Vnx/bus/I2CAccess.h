#pragma once

#include <cstdint>

#include "sensfirm/Vnx/bus/I2CProgram.h"
#include "sensfirm/Vnx/service/Vnx_status.h"

class i2cdevice;

// Makes programs of what a device is asked for and runs them on its controller. Up to 64 bytes go each way.
namespace I2CAccess {

VnxStatus bind(i2cdevice* device);
VnxStatus readRegister(const i2cdevice& device, std::uint32_t number, void* buffer, std::uint32_t length);
VnxStatus writeRegister(const i2cdevice& device, std::uint32_t number, const void* data, std::uint32_t length);
VnxStatus transfer(const i2cdevice& device, const void* data, std::uint32_t length, void* result,
                   std::uint32_t resultLength);
VnxStatus execute(const i2cdevice& device, const I2CProgram& program, void* result, std::uint32_t length);

}  // namespace I2CAccess
