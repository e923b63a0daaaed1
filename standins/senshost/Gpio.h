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
  // For a pin that the firmware only sets, because the loader has made it an output.
  void wireAsOutput(unsigned pin, std::function<void()> onChange) { outputs_[pin] = std::move(onChange); }

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  void raise(unsigned pin);
  void update(unsigned group);

  InterruptController& interrupts_;
  std::bitset<kPins> inputs_;
  std::map<unsigned, std::function<void()>> outputs_;
};

}  // namespace senshost
