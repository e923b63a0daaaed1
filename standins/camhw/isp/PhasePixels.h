#pragma once

#include <cstdint>

#include "standins/camhw/isp/TopLevel.h"
#include "standins/camhw/scene/Optics.h"

// The phase pixels of a sensor with horizontal pairs, and the raw scalers' two outputs of them. The raw grid is too
// coarse to hold phase pixels, so a frame carries its disparity behind the grid, and the pixels are made up from that.
namespace camhw {

void storePhasePixels(machine::Machine& machine, std::uint32_t rawAddress, const Frame& frame);
// Fills the planes of each raw scaler that the job feeds, if their ports are on.
void extractPhasePixels(machine::Machine& machine, const TopLevel::Go& go, std::uint32_t rawAddress);

}  // namespace camhw
