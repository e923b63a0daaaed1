#pragma once

#include "camfirm/drivers/I2C/CSMBusController.h"

// Passes reads and synchronous writes on to the real bus, but refuses the queued writes.
struct LossyBus : CSMBusController {
  explicit LossyBus(CSMBusController& to) : CSMBusController("LossyBus", &to), bus(to) {}
  using CSMBusController::Write;
  int Read(std::uint16_t address, const std::uint8_t* sub, std::size_t subBytes, std::uint8_t* buffer,
           std::size_t bytes, std::uint32_t timeout) override {
    return bus.Read(address, sub, subBytes, buffer, bytes, timeout);
  }
  int Write(std::uint16_t address, const std::uint8_t* sub, std::size_t subBytes, const std::uint8_t* buffer,
            std::size_t bytes, std::uint32_t timeout) override {
    if (subBytes == 1 && *sub == lostRegister) return BUS_FAILED;
    return bus.Write(address, sub, subBytes, buffer, bytes, timeout);
  }
  int EnqueueQuickWrite(std::uint16_t, std::uint32_t, std::size_t, std::uint32_t, std::size_t, std::uint32_t) override {
    return BUS_OK;
  }
  int Trigger(bool, eDeviceI2CUpdateType, SemaphoreId) override { return BUS_NO_ROOM; }

  static constexpr int kNone = -1;
  CSMBusController& bus;
  int lostRegister = kNone;  // Synchronous writes to it fail as well.
};
