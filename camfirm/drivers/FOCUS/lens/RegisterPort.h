#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "camfirm/drivers/I2C/CSMBusController.h"

namespace Focus {

inline constexpr char kDeprecatedHardware[] = "ERROR: deprecated hardware.  This device is not supported \n";

// The registers of an actuator chip: 16-bit values, high byte first, behind a one-byte sub-address. Sensor frames and
// the stabiliser's drive pass through the next bus address, without a sub-address. Results are those of the bus.
class RegisterPort {
 public:
  struct Setting {
    std::uint8_t reg;
    std::uint16_t value;
  };
  using Settings = std::initializer_list<Setting>;

  RegisterPort(CSMBusController* bus, std::uint16_t address) : bus_(bus), address_(address) {}

  int Queue(std::uint8_t reg, std::uint32_t value, std::size_t bytes = 2) const {
    return bus_->EnqueueQuickWrite(address_, reg, 1, bytes == 2 ? value & 0xFFFF : value, bytes, kBusDefaultTimeout);
  }
  void Queue(Settings settings) const {
    for (const Setting& setting : settings) Queue(setting.reg, setting.value);
  }
  int Trigger() const { return bus_->TriggerNow(); }

  // These queue and trigger.
  int Send(std::uint8_t reg, std::uint32_t value) const {
    Queue(reg, value);
    return Trigger();
  }
  int Send(Settings settings) const {
    Queue(settings);
    return Trigger();
  }

  // Synchronous transfers.
  int Write(std::uint8_t reg, std::span<const std::uint8_t> bytes) const {
    return bus_->Write(address_, &reg, 1, bytes.data(), bytes.size(), kBusDefaultTimeout);
  }
  int Write(std::uint8_t reg, std::uint32_t value) const {
    const std::uint8_t bytes[] = {static_cast<std::uint8_t>(value >> 8), static_cast<std::uint8_t>(value)};
    return Write(reg, bytes);
  }
  void Write(Settings settings) const {
    for (const Setting& setting : settings) Write(setting.reg, setting.value);
  }
  // The value is 0 after a failure.
  int Read(std::uint8_t reg, std::uint16_t* value) const {
    std::uint8_t bytes[2] = {};
    const int result = bus_->Read(address_, &reg, 1, bytes, sizeof bytes, kBusDefaultTimeout);
    *value = result == BUS_OK ? static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]) : 0;
    return result;
  }
  std::uint16_t Read(std::uint8_t reg) const {
    std::uint16_t value;
    Read(reg, &value);
    return value;
  }
  // Reads for a probe: an absent chip does not count as a bus error.
  bool Probe(std::uint8_t reg, std::uint16_t* value) const {
    if (Read(reg, value) == BUS_OK) return true;
    bus_->ErrorCountAdd(-1);
    return false;
  }
  // Queues a register's value with some bits changed. Queues nothing if the read fails.
  int Modify(std::uint8_t reg, std::uint16_t keep, std::uint16_t set) const {
    std::uint16_t value;
    const int result = Read(reg, &value);
    return result == BUS_OK ? Queue(reg, (value & keep) | set) : result;
  }

  int FrameRead(std::uint8_t* frame, std::size_t length) const {
    return bus_->Read(StreamAddress(), nullptr, 0, frame, length, kBusDefaultTimeout);
  }
  int FrameReadAsync(std::uint8_t* frame, std::size_t length, SemaphoreId done) const {
    return bus_->ReadAsync(StreamAddress(), nullptr, 0, frame, length, done, kBusDefaultTimeout);
  }
  int StreamQueue(std::uint32_t value, std::size_t bytes) const {
    return bus_->EnqueueQuickWrite(StreamAddress(), 0, 0, value, bytes, kBusDefaultTimeout);
  }

 private:
  std::uint16_t StreamAddress() const { return address_ + 1; }

  CSMBusController* bus_;
  std::uint16_t address_;
};

constexpr std::int16_t Signed12(unsigned bits) { return static_cast<std::int16_t>(bits << 4) >> 4; }

// Counts a driver's sensor reads. Every 1001st also measures something slow, such as a temperature.
class SlowMeasurementCounter {
 public:
  bool Due(bool forced = false) {
    const bool due = forced || count_ >= kPeriod;
    count_ = due ? 0 : count_ + 1;
    return due;
  }

 private:
  static constexpr int kPeriod = 1000;
  int count_ = 0;
};

}  // namespace Focus
