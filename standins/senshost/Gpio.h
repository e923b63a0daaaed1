#pragma once

#include <bitset>

#include "standins/senshost/InterruptController.h"

namespace senshost {

// The general-purpose pins of the sensor processor.
class Gpio : public machine::Cells {
 public:
  static constexpr unsigned kPins = 256;

  Gpio(machine::Machine& machine, InterruptController& interrupts);

  void drive(unsigned pin, bool level);  // an input, from outside
  bool level(unsigned pin);              // of either kind of pin

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  void raise(unsigned pin);
  void update(unsigned group);

  InterruptController& interrupts_;
  std::bitset<kPins> inputs_;
};

}  // namespace senshost
