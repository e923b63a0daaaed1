#pragma once

#include <algorithm>

#include "standins/machine/I2CBus.h"

namespace camhw {

// An AD5816, whose lens follows its code at once.
class FocusChip : public machine::I2CRegisters {
 public:
  static constexpr std::uint8_t kAddress = 0x0E;
  static constexpr double kInfinityCode = 305;  // The module's range begins at 300, a little beyond infinity.

  FocusChip() { losePower(); }

  void losePower() override {
    std::ranges::fill(registers_, 0);
    registers_[kIdentity] = 0x24;
    registers_[kRevision] = 6;
  }

  unsigned code() const { return (registers_[kCode] << 8 | registers_[kCode + 1]) & 0x3FF; }

 private:
  enum Register { kIdentity = 0x00, kRevision = 0x01, kCode = 0x03 };
};

}  // namespace camhw
