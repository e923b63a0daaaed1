#pragma once

#include "standins/machine/Machine.h"

namespace senshost {

// The host's main memory as the sensor processor sees it: asleep, unless the processor asks for it.
class MemoryPower {
 public:
  explicit MemoryPower(machine::Machine& machine);

  std::uint64_t wakeTicks = 20 * machine::Clock::kTicksPerMicrosecond;

 private:
  // The register whose bits keep others awake.
  struct Requests : machine::Cells {
    explicit Requests(MemoryPower& owner) : memory(owner) {}
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
    MemoryPower& memory;
  };
  void request(bool on);

  machine::Machine& machine_;
  Requests requests_{*this};
  machine::Cells status_;
  bool requested_ = false;
};

}  // namespace senshost
