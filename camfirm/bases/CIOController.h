#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/CDeviceDriver.h"

// Results of bus transfers.
enum eBusResult : int {
  BUS_OK = 0,
  BUS_FAILED = 1,
  BUS_RETRIES_EXHAUSTED = 2,
  BUS_NO_ROOM = 3,  // in the command FIFO
  BUS_NO_TIME = 4,  // before the vertical blanking ends
};

// What a batch of queued writes changes in an image sensor.
enum eDeviceI2CUpdateType : std::uint32_t {
  I2C_UPDATE_UNTIMED = 0,
  I2C_UPDATE_EXPOSURE = 1,
  I2C_UPDATE_FRAME_LENGTH = 2,
  I2C_UPDATE_ANALOG_GAIN = 3,
  I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH = 4,
  I2C_UPDATE_DIGITAL_GAIN = 5,
};

// As a time-out, selects the controller's own.
inline constexpr std::uint32_t kBusDefaultTimeout = 0x7FFF'FFFF;

// A bus controller. Transfers return an eBusResult; time-outs are in milliseconds.
class CIOController : public CDeviceDriver {
 public:
  CIOController(const char* name, CObject* parent, std::uint64_t registerBase)
      : CDeviceDriver(name, parent, registerBase) {}

  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }

  virtual int Read(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                   std::uint8_t* buffer, std::size_t length, std::uint32_t timeout) = 0;
  virtual int Write(std::uint16_t address, const std::uint8_t* subAddress, std::size_t subAddressLength,
                    const std::uint8_t* data, std::size_t length, std::uint32_t timeout) = 0;

  // Writes a value of 1, 2 or 4 bytes to a register with a 16-bit number. Both go out high byte first.
  virtual int Write(std::uint16_t address, std::uint16_t reg, std::uint8_t value, std::uint32_t timeout) = 0;
  virtual int Write(std::uint16_t address, std::uint16_t reg, std::uint16_t value, std::uint32_t timeout) = 0;
  virtual int Write(std::uint16_t address, std::uint16_t reg, std::uint32_t value, std::uint32_t timeout) = 0;
};
