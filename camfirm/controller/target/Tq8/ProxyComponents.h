#pragma once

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

}  // namespace dsc
