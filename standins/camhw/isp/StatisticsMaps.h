#pragma once

#include <cstdint>
#include <vector>

#include "standins/camhw/isp/DmaPort.h"
#include "standins/camhw/scene/Optics.h"

namespace camhw {

// What a front-end statistics unit writes as small pictures of the frame. `unit` is its offset in the bank, and `size`
// that of the picture, packed as in a register.

// The thumbnails that are on, with interleaved samples. 65535 is full scale.
std::vector<std::uint16_t> thumbnails(const Bank& bank, std::uint32_t unit, std::uint32_t size, const RawGrid& grid);

// The grid of focus tiles. Each record has the sums of twelve filters over all tiles to the left and above, its own
// included; each filter answers with the frame's contrast.
std::vector<std::uint32_t> focusTiles(const Bank& bank, std::uint32_t unit, std::uint32_t size, const Frame& frame);

}  // namespace camhw
