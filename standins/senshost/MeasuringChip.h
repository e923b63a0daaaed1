#pragma once

#include <functional>

#include "standins/machine/Clock.h"
#include "standins/machine/I2CBus.h"

namespace senshost {

// A sensor that measures by itself, and raises its line when there is something to read.
class MeasuringChip : public machine::I2CRegisters {
 protected:
  MeasuringChip(machine::Clock& clock, std::function<void()> raise) : raiseLine(std::move(raise)), clock_(clock) {}

  virtual void measure() = 0;
  void measureEvery(std::uint64_t microseconds);  // 0: no more
  void measureOnce(std::uint64_t microseconds);   // after that time, and then no more

  const std::function<void()> raiseLine;

 private:
  machine::Clock& clock_;
  machine::Clock::Key timer_{};
  std::uint64_t period_ = 0;
};

}  // namespace senshost
