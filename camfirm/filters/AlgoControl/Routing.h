#pragma once

#include <cstdint>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"

namespace algoctl {

// Where a block takes its input from.
enum InputSelect : std::uint32_t {
  kFromRawInput0 = 4,  // the other raw inputs follow
  kFromBackEndInterface = 0x10,
  kFromMainScalerOutput = 0x12,
  kFromVisionPipe = 0x13,
  kFromSubBandSplit = 0x16,
  kFromNoise = 0x18,
  kFromColour = 0x1A,
  kFromPyramidInput = 0x1B,
  kFromWarp = 0x1C,
  kFromReplayInput = 0x26,
  kFromStats0FrontEnd = 0x29,  // that of instance 1 follows
  kFromMultiScale = 0x2D,
  kFromCascade = 0x2F,
};

// The section must have an input selection.
inline void InputSelectSet(CIspHWRegConfigTq11& image, std::uint32_t section, std::uint32_t from) {
  image.PipeSelSet(*IspRegMap::Section(section).pipeSels.begin(), from);
}

}  // namespace algoctl
