#pragma once

#include <cstdint>

#include "standins/camhw/isp/RawBuffer.h"
#include "standins/camhw/isp/TopLevel.h"
#include "standins/camhw/scene/Optics.h"

// The phase pixels of a sensor with horizontal pairs, and the raw scalers' two outputs of them. The raw grid is too
// coarse to hold phase pixels, so they are made up from the disparity that a raw buffer carries.
namespace camhw {

void storePhasePixels(RawBuffer& raw, const Frame& frame);
// Fills the planes of each raw scaler that the job feeds, if their ports are on.
void extractPhasePixels(machine::Machine& machine, const TopLevel::Go& go, const RawBuffer& raw);

}  // namespace camhw
