#pragma once

#include "standins/camhw/isp/Engine.h"
#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/isp/TopLevel.h"

namespace camhw {

// The key-point detector, which takes 8-bit grey images from memory on request. A key point is a pixel that differs
// from its neighbours by more than the threshold of its cell, in a grid of five by five. The resizer before it and the
// other outputs do nothing.
class KeyDetector {
 public:
  KeyDetector(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks, Engine& engine);
};

}  // namespace camhw
