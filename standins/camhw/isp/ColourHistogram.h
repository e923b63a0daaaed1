#pragma once

#include <cstdint>
#include <vector>

#include "standins/camhw/isp/DmaPort.h"
#include "standins/camhw/scene/RawGrid.h"

namespace camhw {

// The 64 x 64 chroma histogram of the statistics unit at that offset of the bank. Colours go through the first matrix,
// a logarithm in place of the gamma table, and the second matrix with its offsets; two of the results are scaled to
// bins. Clipped and nearly black cells are left out. `size` is that of the picture, packed as in a register.
std::vector<std::uint32_t> colourHistogram(const Bank& bank, std::uint32_t unit, std::uint32_t size,
                                           const RawGrid& grid);

}  // namespace camhw
