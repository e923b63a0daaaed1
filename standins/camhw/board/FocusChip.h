#pragma once

#include <cstdint>

#include "standins/machine/I2CBus.h"

namespace camhw {

// The driver chip of the wide camera's lens, which follows its code at once. It is an AD5816 until it becomes another.
class FocusChip : public machine::I2CRegisters {
 public:
  static constexpr double kInfinityCode = 305;  // The module's range begins at 300, a little beyond infinity.

  struct Kind {
    // What the chips without registers take a word for. `kWord` has the code above four mode bits.
    enum Protocol { kRegisters, kWord, kRohm };

    std::uint32_t number;
    std::uint8_t address;
    std::uint8_t moduleCode;  // by which a module's memory names it
    Protocol protocol;
    std::uint8_t codeRegister = 0;
    std::uint16_t identity = 0;  // in the first two registers
  };
  static const Kind& kindOf(std::uint32_t number);  // throws if there is no model of it

  FocusChip() { losePower(); }

  void become(const Kind& kind);
  const Kind& kind() const { return *kind_; }

  void losePower() override;
  void start(bool read) override;
  void write(std::uint8_t byte) override;

  unsigned code() const;

 private:
  const Kind* kind_ = &kindOf(0x5816);
  std::uint8_t word_[2] = {};
  unsigned received_ = 0;  // bytes of a word
  unsigned wordCode_ = 0;
};

}  // namespace camhw
