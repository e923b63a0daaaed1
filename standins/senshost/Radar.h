#pragma once

#include <array>

#include "standins/senshost/MeasuringChip.h"

namespace senshost {

// The proximity radar. It measures once each time it is told to.
class Radar final : public MeasuringChip {
 public:
  Radar(machine::Clock& clock, std::function<void()> raise);

  std::array<std::uint8_t, 128> fuses;                // what is known of this chip since it was made
  std::array<std::uint32_t, 6> echo = {};             // the sums that each repetition of a measurement gives
  std::array<std::uint8_t, 2> temperature = {60, 2};  // fine and coarse
  std::uint32_t oscillatorHz = 13'090'000;
  bool isPresent = true;
  bool fails = false;  // measurements end without a result
  unsigned measurements = 0;

  std::uint8_t readRegister(std::uint8_t number) override;
  void writeRegister(std::uint8_t number, std::uint8_t value) override;
  std::uint8_t peek(std::uint8_t number) const { return registers_[number]; }

 private:
  void measure() override;
  void forget();
  void readFuses();
  void measureLevel();
  std::uint32_t repetitions() const;
  void put(std::uint8_t number, std::uint32_t value, unsigned bytes);  // the most significant byte first

  bool isAsleep_ = false;
};

}  // namespace senshost
