#pragma once

#include <cstdint>

#include "standins/machine/I2CBus.h"

namespace camhw {

// The time-of-flight module's laser driver: armed, without faults, and with a converter that is done at once.
class LaserChip : public machine::I2CRegisters {
 public:
  static constexpr std::uint8_t kAddress = 0x33;
  enum Register {
    kType = 0x3D,
    kArming = 0x40,
    kFaults = 0x43,
    kAdc = 0x50,
    kIntensity = 0x54,
    kEnable = 0x55,
    kState = 0x57
  };
  enum AdcChannel { kDie = 0, kTrace = 1, kNtc = 4 };

  LaserChip() {
    registers_[0] = 0x0E;
    registers_[1] = 0x75;
    registers_[kType] = 0x3F;
    registers_[kArming] = 0x80;
    registers_[kState] = 5;
    setDieCelsius(30);
    volts[kTrace] = 0.9;
    volts[kNtc] = 0.72;
  }

  void writeRegister(std::uint8_t number, std::uint8_t value) override {
    if (number == kType) return;  // It is locked once the chip has been armed.
    registers_[number] = value;
    if (number != kAdc) return;
    const auto code = static_cast<unsigned>(volts[value >> 2 & 0xF] / 1.6 * 1023 + 0.5);
    registers_[kAdc] = code >> 8 | (converts ? 0 : 0x40);
    registers_[kAdc + 1] = code;
  }

  bool emits() const { return registers_[kEnable] && registers_[kIntensity]; }
  void setDieCelsius(double celsius) { volts[kDie] = 0.7849 + 0.00504 * celsius; }

  using I2CRegisters::registers_;
  double volts[16] = {};
  bool converts = true;
};

// Its over-voltage protection, in the normal state.
class LaserProtectionChip : public machine::I2CRegisters {
 public:
  static constexpr std::uint8_t kAddress = 0x34;

  LaserProtectionChip() { registers_[0x14] = 3; }

  using I2CRegisters::registers_;
};

}  // namespace camhw
