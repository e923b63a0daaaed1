#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "standins/machine/I2CBus.h"

namespace camhw {

// The projector module's capacitance chip with its identification memory. Registers have 16-bit numbers and four bytes,
// the high one first. A measurement is done at once.
class CapacitanceChip : public machine::I2CSlave {
 public:
  static constexpr std::uint8_t kAddress = 0x66;

  CapacitanceChip();

  void start(bool read) override;
  void write(std::uint8_t byte) override;
  std::uint8_t read() override;
  void losePower() override;

  std::map<std::uint16_t, std::uint32_t> registers;
  std::array<std::uint8_t, 256> memory = {};
  std::uint32_t memoryBytesRead = 0;
  bool measures = true;

 private:
  std::vector<std::uint8_t> written_;
  std::uint16_t number_ = 0;
  unsigned position_ = 0;
};

}  // namespace camhw
