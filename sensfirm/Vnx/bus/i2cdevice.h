#pragma once

#include <cstdint>

#include "sensfirm/Vnx/bus/BusDevice.h"
#include "sensfirm/kernel/MVK_lock.h"

class I2CController;
struct MVK_smb_device;

// A slave on a bus with an I2C controller. Any thread may use it; bind it first.
class i2cdevice : public BusDevice {
 public:
  enum Option : std::uint32_t {
    kWideRegisters = 1,    // addresses of registers have 16 bits, the high byte first
    kLowByteFirst = 2,     // ... or the low one
    kRetry = 0x100,        // up to twice
    kFatalErrors = 0x200,  // a failure stops the system
  };
  static constexpr std::uint32_t kAnySlot = 255;

  // `address` has bit 0 clear. The second form finds its controller by its bus.
  i2cdevice(I2CController* controller, std::uint8_t address, std::uint32_t options, std::uint32_t slot = kAnySlot);
  i2cdevice(const MVK_smb_device* bus, std::uint8_t address, std::uint32_t options);

  Kind busKind() override { return kI2C; }
  VnxStatus start() override;
  VnxStatus read(std::uint32_t address, void* buffer, std::uint32_t length) override;
  VnxStatus write(std::uint32_t address, const void* data, std::uint32_t length) override;
  VnxStatus writeRead(const void* data, std::uint32_t length, void* result, std::uint32_t resultLength) override;
  VnxStatus transferCommands(const I2CProgram& program, void* result, std::uint32_t length) override;
  void getStatistics(BusStatistics* out) override;
  void resetStatistics() override;

  // For I2CAccess.
  I2CController* controller;
  const MVK_smb_device* const bus;
  std::uint32_t slot;
  const std::uint8_t address;
  const std::uint32_t options;

 private:
  template <typename Attempt>
  VnxStatus attempt(Attempt attempt, int line);
  VnxStatus countTransfer(VnxStatus status);

  MVK_lock lock_;
  BusStatistics statistics_;
};
