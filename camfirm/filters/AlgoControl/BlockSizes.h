#pragma once

#include "camfirm/filters/AlgoControl/AlgoControlFrame.h"

// Hands the sizes that ImageSizeSetup has derived to the block drivers. A driver that the channel lacks is skipped.
namespace algoctl {

// `scaled` is the size that leaves the front scaler.
void BlockSizesProgram(const Frame& frame, Size16 scaled);
void ToneRegionsProgram(const sAlgoControlChDescr& ch, std::uint16_t histogramHeight);

}  // namespace algoctl
