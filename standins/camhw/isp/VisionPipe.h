#pragma once

#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/isp/TopLevel.h"
#include "standins/camhw/scene/Optics.h"

namespace camhw {

// The two vision pipes, which scale grey images by the nearest sample and add up the result's statistics. Both can take
// a frame as the sensor sends it, and the first one also those of the engine's jobs. The second one also takes images
// from memory on request: those have 14 bits in two bytes, and a packed one is a raw frame, of which the firmware skips
// the two rows of embedded data. The correction of phase pixels does nothing.
class VisionPipes {
 public:
  VisionPipes(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks);

  void take(const TopLevel::Go& go, const Frame& frame);
  void takeStored(const TopLevel::Go& go, const RawGrid& grid);  // a raw frame that the engine reads from memory

 private:
  machine::Machine& machine_;
  TopLevel& top_;
  std::span<TableMemory> banks_;
};

}  // namespace camhw
