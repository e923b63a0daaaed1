#pragma once

#include <cstdint>

#include "standins/machine/Machine.h"

namespace camhw {

// The power management unit, whose address the host tells the firmware. A domain's register holds the state that is
// asked for in bits 0-3, and the one that it is in above them. Nothing loses its power.
class PowerDomains : public machine::Cells {
 public:
  static constexpr std::uint64_t kBase = 0xFB70'0000;  // in the window that the firmware maps for the host's registers
  static constexpr unsigned kCount = 7;
  static constexpr std::uint64_t kDomainBytes = 8;

  explicit PowerDomains(machine::Machine& machine) {
    machine.bus.attach(kBase, kCount * kDomainBytes, *this);
    for (unsigned domain = 0; domain < kCount; ++domain) Cells::write(domain * kDomainBytes, 4, 0xFF);
  }

  bool isOn(unsigned domain) { return read(domain * kDomainBytes, 4) & 0xF0; }

  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
    Cells::write(offset, bytes, (value & ~0xF0) | (value & 0xF) << 4);
  }
};

}  // namespace camhw
