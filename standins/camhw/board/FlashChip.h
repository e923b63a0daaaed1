#pragma once

#include <cstdint>
#include <functional>

#include "standins/camhw/scene/Optics.h"
#include "standins/machine/I2CBus.h"

namespace camhw {

// A current through an LED, and the share of the time for which it flows.
struct LedDrive {
  double milliamps = 0, share = 0;
};

// An LM3566 with its two LEDs, a cool one on the first output and a warm one on the second. Its fault flags clear when
// they are read.
class FlashChip : public machine::I2CRegisters {
 public:
  static constexpr std::uint8_t kAddresses[] = {0x63, 0x67};
  enum Register { kEnable = 0x01, kFlashCodes = 0x03, kTorchCodes = 0x05, kFlags = 0x0A, kRevision = 0x0C };

  FlashChip() { losePower(); }

  void losePower() override;
  std::uint8_t readRegister(std::uint8_t number) override;
  void writeRegister(std::uint8_t number, std::uint8_t value) override;

  // The mean current through both LEDs together, with the strobe input high for that share of the time.
  double milliamps(double strobe) const;

  // What the LEDs give a subject at one metre.
  FlashLight light(double strobe) const;

  using I2CRegisters::registers_;
  std::function<void(std::uint8_t number, std::uint8_t value)> onWrite;  // for tests that watch the order

 private:
  LedDrive driveOf(unsigned output, double strobe) const;
};

// An LM3567, which some boards have in place of two LM3566. Its first two outputs together drive the cool LED, and the
// other two the warm one.
class FourOutputFlashChip : public machine::I2CRegisters {
 public:
  static constexpr std::uint8_t kAddress = 0x65;
  enum Register {
    kConfiguration = 0x00,
    kEnable = 0x01,
    kModes = 0x02,
    kFlashCodes = 0x05,
    kTorchCodes = 0x09,
    kFlags = 0x14,
    kRevision = 0x1B
  };

  FourOutputFlashChip() { losePower(); }

  void losePower() override;
  std::uint8_t readRegister(std::uint8_t number) override;
  FlashLight light(double strobe) const;

 private:
  LedDrive driveOf(unsigned output, double strobe) const;
};

}  // namespace camhw
