#pragma once

#include <functional>
#include <optional>

#include "standins/machine/Machine.h"

namespace machine {

// The frame of hardware/GenericTimer.h. `expired(timer)` is called once for each value that runs out while the timer is
// enabled and not masked; an interrupt-controller model makes an event of it.
class GenericTimerModel : public Device {
 public:
  GenericTimerModel(Machine& machine, std::function<void(unsigned timer)> expired);

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  struct Timer {
    std::uint64_t due = 0;
    std::uint32_t control = 0;
    std::optional<Clock::Key> alarm;
  };
  void arm(unsigned index);

  Machine& machine_;
  std::function<void(unsigned)> expired_;
  Timer timers_[2];
};

}  // namespace machine
