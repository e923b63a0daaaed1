#pragma once

#include <cstdint>

// Turns a grid of local tone curves into the HPP block's gains: for each of 48 rows (6 blocks of 8) and 33 output
// levels, the slope of outputCurve(gain x row(inputCurve)), 1024 being 1.
//
// The strides between blocks count elements. A row of the grid has 60 elements if `wideRows` and else 33, of which the
// first 33 are its knots. Without `useGrid` every row is the identity. Both curves have 257 knots. The slopes shrink as
// `level` rises from 1. `gain` is positive.
void ZyntraVE_hpp_compute_LTC33(std::uint16_t* out, std::int32_t outBlockStride, const std::uint16_t* grid,
                                std::int32_t gridBlockStride, const void* reserved, const std::uint32_t* inputCurve,
                                const std::uint32_t* outputCurve, bool wideRows, bool useGrid, float level, float gain);
