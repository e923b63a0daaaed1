#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/drivers/I2C/CSMBusController.h"

namespace strobe {

// A chip on an I2C bus whose registers have 8-bit numbers. Results are eBusResult.
struct ChipPort {
  int Read(std::uint8_t reg, std::uint8_t* buffer, std::size_t length,
           std::uint32_t timeout = kBusDefaultTimeout) const {
    return bus->Read(address, &reg, 1, buffer, length, timeout);
  }

  // Returns 0 if the read fails.
  std::uint8_t Value(std::uint8_t reg, std::uint32_t timeout = kBusDefaultTimeout) const {
    std::uint8_t value = 0;
    return Read(reg, &value, 1, timeout) == BUS_OK ? value : 0;
  }

  // For a probe: a chip that is absent does not count as an error of the bus.
  bool Probe(std::uint8_t reg, std::uint8_t* buffer, std::size_t length) const {
    if (Read(reg, buffer, length) == BUS_OK) return true;
    bus->ErrorCountAdd(-1);
    return false;
  }

  // Waits until the chip has taken the value.
  int Write(std::uint8_t reg, std::uint8_t value) const {
    return bus->Write(address, &reg, 1, &value, 1, kBusDefaultTimeout);
  }

  // Hands up to four bytes for consecutive registers to the bus controller, and does not wait for the transfer.
  template <typename... Bytes>
  int Post(std::uint8_t reg, Bytes... bytes) const {
    static_assert(sizeof...(bytes) >= 1 && sizeof...(bytes) <= 4);
    std::uint32_t value = 0;
    ((value = value << 8 | static_cast<std::uint8_t>(bytes)), ...);
    const int queued = bus->EnqueueQuickWrite(address, reg, 1, value, sizeof...(bytes), kBusDefaultTimeout);
    const int sent = bus->TriggerNow();
    return queued != BUS_OK ? queued : sent;
  }

  CSMBusController* bus;
  std::uint8_t address;
};

}  // namespace strobe
