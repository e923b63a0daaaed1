#pragma once

#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/scene/RawGrid.h"

namespace camhw {

// Applies the colour block's local tone curves and the global curve after them, if the bank has them on. Each cell's
// luma is looked up in the curves of the four nearest blocks, and its colours are scaled alike. They first pass through
// the blocks' colour matrices, if there are any.
void mapLocalTones(machine::Machine& machine, unsigned bankIndex, TableMemory& bank, Grid<float>& rgb);

}  // namespace camhw
