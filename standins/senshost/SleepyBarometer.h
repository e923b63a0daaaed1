#pragma once

#include "standins/senshost/MeasuringChip.h"

namespace senshost {

// A barometer that has to be woken before it measures.
class SleepyBarometer final : public MeasuringChip {
 public:
  SleepyBarometer(machine::Clock& clock, std::function<void()> raise);

  std::uint32_t pressure = 6'400'000;  // 1/64000 kPa
  std::uint16_t temperature = 30'000;

  bool isMeasuring() const;
  void writeRegister(std::uint8_t number, std::uint8_t value) override;

 private:
  void measure() override;
};

}  // namespace senshost
