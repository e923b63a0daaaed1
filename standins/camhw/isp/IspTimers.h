#pragma once

#include <cstdint>
#include <optional>

#include "standins/camhw/isp/InterruptLines.h"
#include "standins/machine/Machine.h"

namespace camhw {

// The ISP's four general-purpose timers. They count the system clock; the divisor is not modelled.
class IspTimers : public machine::Device {
 public:
  static constexpr unsigned kCount = 4;
  static constexpr unsigned kFirstInterrupt = 8;

  IspTimers(machine::Machine& machine, InterruptLines lines);

  // A sensor interface's frame signal, which starts the timers that wait for it, whatever their edge.
  void trigger(unsigned sensorInterface);
  void raise(unsigned index);  // as if that timer had reached its target

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

 private:
  struct Timer {
    std::uint32_t config = 0;
    std::uint32_t target = 0;
    std::uint32_t interruptEnable = 0;
    std::uint32_t status = 0;
    bool enabled = false;
    std::uint64_t since = 0;
    std::optional<machine::Clock::Key> alarm;
  };

  void control(unsigned index, std::uint32_t value);
  void start(unsigned index);

  machine::Clock& clock_;
  const InterruptLines lines_;
  Timer timers_[kCount];
};

}  // namespace camhw
