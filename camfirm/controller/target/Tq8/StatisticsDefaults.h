#pragma once

#include <array>
#include <cstdint>

#include "camfirm/drivers/FE/FEStatConfig.h"

// The colour set-up of the statistics until the host loads its own. White balance places its white points in the plane
// that these values define, so they must fit its default curve.
namespace dsc {

// Coefficients are 4.12. The first block makes luma, here of green alone. The second takes the differences of the
// logarithms of red and blue to that of luma, and rotates them by 45 degrees. The third has the offsets of the three
// components.
inline constexpr sFEStatCSCConfig kDefaultCSC = {.coefficients = {{4096, 0, 0, 0, 4096, 0, 0, 0, 4096},
                                                                  {0, 4096, 0, 2896, 0, -2896, 2896, -5792, 2896},
                                                                  {0, 30865, 20828, 0, 0, 0, -1, -1, -1}},
                                                 .range = {256, 256},
                                                 .enable = 1};

// Full-range YCbCr of ITU-R BT.601.
inline constexpr sFEStatCSC2Config kDefaultCSC2 = {
    .coefficients = {1224, 2404, 466, -691, -1356, 2048, 2048, -1715, -333},
    .offsets = {0, -32768, -32768, 0, 0, 0, -1, -1, -1},
    .range = {256, 256},
    .enable = 1};

// All levels of luma count alike. The two 17-bit words scale the chroma axes to the histogram's bins, in 1/65536.
inline constexpr sFEStatColorHistConfig kDefaultColorHist = {
    .lumaThreshold = {0x1000, 0x2000, 0x3000, 0x4000, 0x5000, 0x6000, 0x7000, 0x8000, 0x9000, 0xa000, 0xb000, 0xc000,
                      0xd000, 0xe000, 0xf000},
    .binSelect = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1},
    .horizontalPan = 64,
    .verticalPan = 256};

// The logarithm 32 log2(i), in 8.8 fixed point.
extern const std::array<std::uint16_t, kFEStatGammaEntries> kDefaultStatGamma;

}  // namespace dsc
