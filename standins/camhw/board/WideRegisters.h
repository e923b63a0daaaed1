#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "standins/machine/I2CBus.h"

namespace camhw {

// A chip on an I2C bus whose registers have 16-bit numbers and hold a byte each. The first two bytes written name a
// register, and whatever follows goes on from there. A chip with behaviour overrides the two register operations.
class WideRegisters : public machine::I2CSlave {
 public:
  virtual std::uint8_t readRegister(std::uint16_t number) { return registers[number]; }
  virtual void writeRegister(std::uint16_t number, std::uint8_t value) { registers[number] = value; }

  // A value that takes several registers, high byte first.
  std::uint32_t value(std::uint16_t first, unsigned bytes) const;
  void setValue(std::uint16_t first, unsigned bytes, std::uint32_t value);

  void start(bool read) override { numberBytes_ = read ? 2 : 0; }
  void write(std::uint8_t byte) override;
  std::uint8_t read() override { return readRegister(number_++); }

  std::vector<std::uint8_t> registers = std::vector<std::uint8_t>(0x1'0000);
  std::function<void(std::uint16_t number, std::uint8_t value)> onWrite;  // for tests that watch the order

 private:
  std::uint16_t number_ = 0;
  unsigned numberBytes_ = 0;
};

}  // namespace camhw
