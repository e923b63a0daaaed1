#pragma once

#include <deque>

#include "standins/senshost/MeasuringChip.h"
#include "standins/senshost/RigidBody.h"

namespace senshost {

// A barometer that measures once or again and again.
class Barometer final : public MeasuringChip {
 public:
  Barometer(machine::Clock& clock, std::function<void()> raise);

  std::uint32_t pressure = 415'148;  // raw, 20 bits
  std::uint32_t temperature = 519'888;
  RigidBody* body = nullptr;  // if there is one, the pressure is that at its height 0

  std::uint8_t readRegister(std::uint8_t number) override;
  void writeRegister(std::uint8_t number, std::uint8_t value) override;

 private:
  bool isFifo(std::uint8_t number) const override;
  void measure() override;

  std::deque<std::uint8_t> fifo_;
};

}  // namespace senshost
