#pragma once

#include <array>
#include <cstdint>
#include <functional>

#include "standins/camhw/board/WideRegisters.h"

namespace camhw {

// The cameras' power-management chip. Its enables read back, and its ADC converts at once.
class PowerChip : public WideRegisters {
 public:
  static constexpr std::uint8_t kAddress = 0x40;

  PowerChip();
  void writeRegister(std::uint16_t number, std::uint8_t value) override;

  // Of a regulator or a switch.
  bool isOn(std::uint16_t enable) const { return registers[enable] & 1; }
  std::function<void()> onChange;

  std::array<std::uint16_t, 256> adc;  // the 12-bit code of each channel, whatever the enables say
};

}  // namespace camhw
