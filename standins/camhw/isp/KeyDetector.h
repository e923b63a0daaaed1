#pragma once

#include "standins/camhw/isp/Engine.h"
#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/isp/TopLevel.h"
#include "standins/camhw/scene/RawGrid.h"

namespace camhw {

// The key-point detector, which takes 8-bit grey images from memory on request. A key point is a pixel that differs
// from its neighbours by more than the threshold of its cell, in a grid of five by five. The resizer before it and the
// other outputs do nothing.
class KeyDetector {
 public:
  KeyDetector(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks, Engine& engine);
};

// Finds the key points of a job's picture, of which the first vision pipe takes a part and scales it. Its samples are
// finer than those of an image in memory, by 15 bits.
void detectKeyPoints(machine::Machine& machine, TableMemory& registers, const Grid<float>& picture, const Region& part);

}  // namespace camhw
