#pragma once

#include "standins/senshost/MeasuringChip.h"

namespace senshost {

// The ambient-light sensor with its six channels.
class LightSensor final : public MeasuringChip {
 public:
  LightSensor(machine::Clock& clock, std::function<void()> raise);

  float light[6] = {};  // counts of a cycle at the lowest gain

  void writeRegister(std::uint8_t number, std::uint8_t value) override;

 private:
  void measure() override;
};

}  // namespace senshost
