#pragma once

#include "standins/camhw/isp/TableMemory.h"
#include "standins/camhw/scene/RawGrid.h"

namespace camhw {

// The statistics of the colour block. Histograms count every second pixel of their region. 65535 is full scale.

// Of the linear picture: the RGB histogram and the global histograms, which stay in the bank's tables, and the
// thumbnails and local histograms, which go to memory.
void measureTones(machine::Machine& machine, TableMemory& bank, const Grid<float>& rgb);

// Of the finished picture: the brightness histogram.
void measureBrightness(TableMemory& bank, const Grid<float>& yCbCr);

}  // namespace camhw
