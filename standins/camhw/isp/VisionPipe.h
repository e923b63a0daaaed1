#pragma once

#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/isp/TopLevel.h"

namespace camhw {

// The second vision pipe: it crops a grey image from memory, scales it by the nearest sample, and adds up the result's
// statistics. Images have 14 bits in two bytes. A packed image is a raw frame of the sensor, of which the firmware
// skips the two rows of embedded data. The correction of phase pixels does nothing.
class VisionPipe {
 public:
  VisionPipe(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks);
};

}  // namespace camhw
