#pragma once

#include <cstdint>

#include "sensfirm/Vnx/bus/BusDevice.h"
#include "sensfirm/kernel/MVK_lock.h"

class I2CController;
struct MVK_device;

// A slave on a bus with an I2CController. Any thread may use it once it is started.
class i2cdevice : public BusDevice {
 public:
  enum Option : std::uint32_t {
    kWideRegisters = 1,   // registers have addresses of 16 bits, the high byte first
    kLowByteFirst = 2,    // ... or the low one
    kRetry = 0x100,       // up to twice
    kFatalErrors = 0x200  // a failure stops the system
  };
  static constexpr std::uint32_t kAnySlot = 255;  // a new one for each transfer

  // `slaveAddress` has bit 0 clear.
  i2cdevice(I2CController* itsController, std::uint8_t slaveAddress, std::uint32_t deviceOptions,
            std::uint32_t itsSlot = kAnySlot)
      : controller(itsController), slot(itsSlot), address(slaveAddress), options(deviceOptions) {}
  // Finds its controller by the I2C master.
  i2cdevice(const MVK_device* itsBus, std::uint8_t slaveAddress, std::uint32_t deviceOptions)
      : bus(itsBus), address(slaveAddress), options(deviceOptions) {}

  Kind busKind() override { return kI2C; }
  VnxStatus start() override;
  VnxStatus read(std::uint32_t number, void* buffer, std::uint32_t length) override;
  VnxStatus write(std::uint32_t number, const void* data, std::uint32_t length) override;
  VnxStatus writeRead(const void* data, std::uint32_t length, void* result, std::uint32_t resultLength) override;
  VnxStatus transferCommands(const I2CProgram& program, void* result, std::uint32_t length) override;
  void getStatistics(BusStatistics* out) override;
  void resetStatistics() override;

  I2CController* controller = nullptr;  // null: every transfer fails
  const MVK_device* const bus = nullptr;
  std::uint32_t slot = kAnySlot;
  const std::uint8_t address;
  const std::uint32_t options;

 private:
  template <typename Attempt>
  VnxStatus tryOften(Attempt attempt, int failureLine) const;

  MVK_lock lock_;
  BusStatistics statistics_;
};
