#pragma once

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/Algorithm/3A/LTMScene.h"

// The colour steps of local tone mapping.
namespace ltm {

using Matrix = std::array<float, 9>;              // row by row
using WeightMap = std::array<float, kBlocksMax>;  // from 0 to 1

inline constexpr int kFlashMapSide = 16, kFlashMapUnit = 1024;
using FlashMap = std::array<std::uint16_t, kFlashMapSide * kFlashMapSide>;

// Tells, from 0 to 10, how far the thumbnail's colours lie outside the BT.709 gamut when they are taken as Display P3.
// Each such pixel is weighted by the visible error of clipping it, and the result is the excess beyond which the
// weights add up to 1.
int gamutBoundaryRatio(const Thumbnail& thumbnail);

// Returns the 4.12 matrix that changes the red and blue gains by these ratios in an image to which `ccm` has been
// applied. For a singular `ccm` it is the identity.
std::array<std::int32_t, 9> ccmWithNewWhitePoint(const Matrix& ccm, float redRatio, float blueRatio);

// The weight is 1 on the faces, and falls with the distance from them. `area` is where the blocks lie in the image.
void calculateSpatialCCMWeightMap(std::span<const sBTRect> faces, const sBTRect& area, Grid grid, WeightMap& out);

// The weight is the flash's share of each block's light.
void calculateSpatialCCMWeightMapForSlowSyncFlash(const FlashMap& map, Grid grid, WeightMap& out);

}  // namespace ltm
