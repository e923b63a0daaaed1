#pragma once

#include <cstdint>

#include "camfirm/common/misc/PixelFormats.h"

// The numbers by which the controller names processing blocks to the proxies of algorithm control.
namespace dsc {

// Of CAlgoControlBayerProc.
inline constexpr int kRawBlackLevel = 0;
inline constexpr int kRawDefects = 3;
inline constexpr int kRawNoiseFilter = 4;
inline constexpr int kRawLensShading = 5;
inline constexpr int kRawWhiteBalance = 6;
inline constexpr int kRawHighlightRecovery = 8;
inline constexpr int kRawFixedPatternNoise = 9;
inline constexpr int kRawScaler = 19;

// Of CAlgoControlNoiClrProc.
inline constexpr int kColorNoiseFilter = 4;
inline constexpr int kColorLocalToneMapping = 8;
inline constexpr int kColorHistogram = 12;
inline constexpr int kColorPostProcessing = 16;
inline constexpr int kColorHueSaturation = 17;
inline constexpr int kColorBHistogram = 18;
inline constexpr int kColorLocalHistogram = 21;
inline constexpr int kColorThumbnail = 22;

// The settings of the black-level blocks.
inline constexpr eColorChannel kColors[] = {eColorChannel{0}, eColorChannel{1}, eColorChannel{2}, eColorChannel{3}};
inline constexpr std::uint16_t kUnitGain = 0x1000;
inline constexpr std::uint32_t kBlackLevelClip = 0x1fe00;
inline constexpr std::uint32_t kStatLowClip = 0x1fbef;
inline constexpr std::uint32_t kStatHighClip = 0xff7f;

}  // namespace dsc
