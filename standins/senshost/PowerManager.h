#pragma once

#include "standins/machine/Machine.h"

namespace senshost {

// The power manager of the sensor processor's peripherals. Whatever is asked of a power domain happens soon.
class PowerManager : public machine::Cells {
 public:
  explicit PowerManager(machine::Machine& machine);

  std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
  void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;
};

}  // namespace senshost
