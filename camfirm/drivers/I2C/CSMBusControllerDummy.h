#pragma once

#include <cstring>

#include "camfirm/drivers/I2C/CSMBusController.h"

// Stands in for a bus that the board does not have. Every transfer succeeds, and reads give zeros.
class CSMBusControllerDummy : public CSMBusController {
 public:
  CSMBusControllerDummy(const char* name, CObject* parent) : CSMBusController(name, parent) {}

  using CObject::Info;
  int Info() const override { return 0; }
  int Reset() override { return 0; }
  int Standby(bool) override { return 0; }

  int Read(std::uint16_t, const std::uint8_t*, std::size_t, std::uint8_t* buffer, std::size_t length,
           std::uint32_t) override {
    std::memset(buffer, 0, length);
    return BUS_OK;
  }
  using CSMBusController::Write;
  int Write(std::uint16_t, const std::uint8_t*, std::size_t, const std::uint8_t*, std::size_t, std::uint32_t) override {
    return BUS_OK;
  }
  int ReadAsync(std::uint16_t, const std::uint8_t*, std::size_t, std::uint8_t*, std::size_t, SemaphoreId,
                std::uint32_t) override {
    return BUS_OK;
  }
  int EnqueueWrite(std::uint16_t, const std::uint8_t*, std::size_t, const std::uint8_t*, std::size_t,
                   std::uint32_t) override {
    return BUS_OK;
  }
  int EnqueueQuickWrite(std::uint16_t, std::uint32_t, std::size_t, std::uint32_t, std::size_t, std::uint32_t) override {
    return BUS_OK;
  }
  int Trigger(bool, eDeviceI2CUpdateType, SemaphoreId) override { return BUS_OK; }
  int Wait(int, std::uint32_t) override { return BUS_OK; }

  void RegisterVBlankMargin(VBlankMargin, void*) override {}
  int SetSMBRegisters(std::uint64_t, bool) override { return 0; }
  void SetOutputClockFrequency(std::uint32_t) override {}
  bool IsDummy() const override { return true; }
};
