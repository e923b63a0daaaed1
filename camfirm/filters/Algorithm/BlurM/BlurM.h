#pragma once

#include "camfirm/filters/Algorithm/BlurM/BlurMTypes.h"

// The blur measure. It needs nothing else of the firmware, so the host can run it too.
//
// Up to three objects (the centre, a face, a touched spot) are divided into tiles on one level of the image pyramid.
// Round each tile a region of interest (ROI) with sides of a power of two is decomposed by two levels of the Haar
// wavelet. On each level the three detail bands give an edge map, from which the noise floor is subtracted. The mean
// edge is that level's sharpness. A sharp edge is strongest on the fine level and a blurred one on the coarse level,
// so counting both kinds gives the confidence that the tile is sharp, and the extent of its blur.
namespace BlurM {

// Chooses the level, and places the tiles on all levels. The context's header and inputs must be filled.
void Prepare(Context* context, Log::Printer printer = nullptr);

// Fills the output and the result of a prepared context. `levels` are the images that its inputs describe. A tile
// whose ROI is smaller than 4 pixels or does not lie in its image keeps values of 0.
void Process(Context* context, const std::uint8_t* const* levels, Log::Printer printer = nullptr);

}  // namespace BlurM
