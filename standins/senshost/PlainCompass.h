#pragma once

#include "standins/senshost/MeasuringChip.h"

namespace senshost {

// A compass that keeps its latest sample.
class PlainCompass final : public MeasuringChip {
 public:
  PlainCompass(machine::Clock& clock, std::function<void()> raise);

  std::int16_t feels[4] = {};  // x, y, z and the temperature

  void writeRegister(std::uint8_t number, std::uint8_t value) override;

 private:
  void measure() override;
};

}  // namespace senshost
