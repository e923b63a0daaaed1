#pragma once

#include <cstdint>

// The main and the capture output share the main scaler.
enum eBackEndOutput : std::uint32_t { OUTPUT_MAIN = 0, OUTPUT_SCL1 = 1, OUTPUT_CAPTURE = 2 };
inline constexpr std::uint32_t kBackEndOutputs = 3;

enum eCIspVOutputColorRangeModes : std::uint32_t { BT601_FULL_RANGE = 0, BT601_VIDEO_RANGE = 1, BT709_VIDEO_RANGE = 2 };
