#pragma once

#include <functional>
#include <vector>

#include "standins/camhw/board/PowerChip.h"
#include "standins/machine/Machine.h"

namespace camhw {

// What feeds the chips of the camera modules on platform 194: the power chip's regulators and switches, and the clock
// and shutdown lines from the ISP. A chip that lacks one of them is dark.
class Supplies {
 public:
  enum Load { kWide, kTele, kFront, kInfrared, kFlash, kProjector };  // the cameras with their lens drivers

  Supplies(machine::Machine& machine, PowerChip& powerChip);

  void feed(Load load, machine::I2CBus& bus, std::uint8_t address);

 private:
  // The registers of the cameras' lines, 0x20 or 4 bytes apart.
  struct Lines : machine::Cells {
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
      Cells::write(offset, bytes, value);
      onChange();
    }
    std::function<void()> onChange;
  };
  struct Fed {
    Load load;
    machine::I2CBus& bus;
    std::uint8_t address;
  };

  bool isFed(Load load);
  void update();

  PowerChip& powerChip_;
  Lines clocks_, shutdowns_;
  std::vector<Fed> chips_;
};

}  // namespace camhw
