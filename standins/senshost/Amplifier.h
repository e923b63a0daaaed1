#pragma once

#include <cstdint>
#include <map>

#include "standins/machine/I2CBus.h"

namespace senshost {

// A CS35L27 amplifier: registers of 32 bits with addresses of 32 bits, both with the most significant byte first. Its
// core reports a successful calibration as soon as it is enabled.
class Amplifier : public machine::I2CSlave {
 public:
  std::map<std::uint32_t, std::uint32_t> registers{{0x0, 0x35'a270}, {0x4, 0xb0}};  // identity and revision
  bool isInReset = false;                                                           // it reads 0 and takes nothing
  unsigned lostWrites = 0;                                                          // so many of the next ones

  void start(bool read) override;
  void write(std::uint8_t byte) override;
  std::uint8_t read() override;

 private:
  void store(std::uint32_t word);

  std::uint32_t address_ = 0;
  std::uint32_t word_ = 0;
  unsigned bytes_ = 0;  // since the start
};

}  // namespace senshost
