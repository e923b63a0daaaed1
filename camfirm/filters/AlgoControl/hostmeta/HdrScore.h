#pragma once

#include <cstdint>

#include "camfirm/filters/AlgoControl/params/FrameState.h"

namespace algoctl {

using RgbHistogram = std::uint32_t[3][256];

// Rates from 0 to 1 how much a scene would gain from a high dynamic range. The score is a weighted sum of powers of
// single bins, each taken as a share of all pixels or relative to the last bin of its colour. An empty histogram scores
// 0, and the infrared camera -1.
float CalculateHDRScore(std::uint64_t channel, const HdrScoreParams& params, const RgbHistogram& histogram);

}  // namespace algoctl
