#pragma once

#include <cstdint>

// The bit numbers of the flows' DMA-enable masks, by group.
namespace flow {

// FLOWBASE_DMA_RSCL. The second rescaler's bits follow at a fixed distance.
inline constexpr std::uint32_t kRsclDefectTable = 1;
inline constexpr std::uint32_t kRsclDefectStats = 2;
inline constexpr std::uint32_t kRsclAfe = 3;
inline constexpr std::uint32_t kRsclFpc = 4;
inline constexpr std::uint32_t kRsclOutput = 5;
inline constexpr std::uint32_t kRsclSecond = 8;

// FLOWBASE_DMA_STAT. The second instance's bits follow at a fixed distance.
inline constexpr std::uint32_t kStatShading = 2;
inline constexpr std::uint32_t kStatFpns = 4;
inline constexpr std::uint32_t kStatMisc = 9;
inline constexpr std::uint32_t kStatTiles = 10;
inline constexpr std::uint32_t kStatAfTiles = 11;
inline constexpr std::uint32_t kStatThumbnail = 12;
inline constexpr std::uint32_t kStatLocalHist = 13;
inline constexpr std::uint32_t kStatSecond = 15;

// FLOWBASE_DMA_BAYER
inline constexpr std::uint32_t kBayerShading = 0;
inline constexpr std::uint32_t kBayerHueMap = 1;
inline constexpr std::uint32_t kBayerOutput = 3;

// FLOWBASE_DMA_RSM
inline constexpr std::uint32_t kRsmOutput = 4;

// FLOWBASE_DMA_NOI: the planes of the temporal filter's references.
inline constexpr std::uint32_t kNoiRead0 = 1;
inline constexpr std::uint32_t kNoiRead1 = 2;
inline constexpr std::uint32_t kNoiWrite0 = 3;
inline constexpr std::uint32_t kNoiWrite1 = 4;

// FLOWBASE_DMA_CLR
inline constexpr std::uint32_t kClrToneGrid = 1;
inline constexpr std::uint32_t kClrRsmInput = 2;
inline constexpr std::uint32_t kClrGainGrid = 3;
inline constexpr std::uint32_t kClrThumbnail = 4;
inline constexpr std::uint32_t kClrLocalHist = 5;
inline constexpr std::uint32_t kClrOutput0 = 6;
inline constexpr std::uint32_t kClrOutput1 = 7;

// FLOWBASE_DMA_BES. Each further scaler's two planes follow those of scaler 0, and each further level's the first's.
inline constexpr std::uint32_t kBesInput0 = 0;
inline constexpr std::uint32_t kBesInput1 = 1;
inline constexpr std::uint32_t kBesReplay0 = 2;
inline constexpr std::uint32_t kBesReplay1 = 3;
inline constexpr std::uint32_t kBesMesh = 4;
inline constexpr std::uint32_t kBesOutput0 = 5;
inline constexpr std::uint32_t kBesOutput1 = 6;
inline constexpr std::uint32_t kBesPyramidInput0 = 9;
inline constexpr std::uint32_t kBesPyramidInput1 = 10;
inline constexpr std::uint32_t kBesLevel1Luma = 15;
inline constexpr std::uint32_t kBesLevel1Chroma = 16;

// FLOWBASE_DMA_VIS
inline constexpr std::uint32_t kVisImage = 2;
inline constexpr std::uint32_t kVisKeyPoints = 7;
inline constexpr std::uint32_t kVisResponseMap = 8;

// FLOWBASE_DMA_HUE_MAP
inline constexpr std::uint32_t kHueMapOutput = 4;

// FLOWBASE_DMA_FD: the first of seven maps.
inline constexpr std::uint32_t kFdMap0 = 3;

}  // namespace flow
