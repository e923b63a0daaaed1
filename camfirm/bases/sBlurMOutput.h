#pragma once

#include <cstddef>
#include <cstdint>

// The result of the blur measure, which reaches the focus filter on the pipe "BlurM2CAF". The host may compute it, so
// its layout is exact and no count or level in it is trusted.

enum eBlurMObject : std::uint32_t { BLURM_DEFAULT, BLURM_FD, BLURM_TTF, BLURM_OTHER, kBlurMObjects };
inline constexpr std::uint32_t kBlurMLevels = 3;
inline constexpr std::uint32_t kBlurMTiles = 16;

// The objects' windows and tile grids on one level of the pyramid, in that level's pixels.
struct sBlurMRoiSet {
  struct TileStarts {
    double AFTile_TileStartX[kBlurMTiles];
    double AFTile_TileStartY[kBlurMTiles];
  };

  double winStartX[kBlurMObjects];
  double winStartY[kBlurMObjects];
  double winEndX[kBlurMObjects];
  double winEndY[kBlurMObjects];
  double winW[kBlurMObjects];
  double winH[kBlurMObjects];
  double AFTile_subWinWidth[kBlurMObjects];  // the pitch of the tiles
  double AFTile_subWinHeight[kBlurMObjects];
  double tilesX[kBlurMObjects];  // asked for
  double tilesY[kBlurMObjects];
  std::int32_t AFTile_TileNumX[kBlurMObjects];  // placed
  std::int32_t AFTile_TileNumY[kBlurMObjects];
  double AFTile_subWinWidthNearestPow2[kBlurMObjects];  // the size that is measured in each tile
  double AFTile_subWinHeightNearestPow2[kBlurMObjects];
  TileStarts starts[kBlurMObjects];
  std::uint32_t enable[kBlurMObjects];  // 1: the object is measured
  float blurTh[kBlurMObjects];          // the edge threshold
};
static_assert(sizeof(sBlurMRoiSet) == 1472 && offsetof(sBlurMRoiSet, enable) == 1440);

// How a frame was measured.
struct sBlurMConfig {
  sBlurMRoiSet roiSets[kBlurMLevels];
  std::uint8_t useLevel;
  float thSlope;
  float thIntercept;
  std::uint16_t channel;
  std::uint32_t frameNumber;
  std::uint16_t lensPosition;
  std::uint16_t lensPositionFlag;
  std::uint16_t lux;
  std::uint16_t isDEFAULT;
  std::uint16_t isFD;
  std::uint16_t isTTF;
};
static_assert(sizeof(sBlurMConfig) == 4448);

struct sBlurMTile {
  float sharpnessL1[kBlurMObjects];
  float sharpnessL2[kBlurMObjects];
  float blurConf[kBlurMObjects];
  float blurExtent[kBlurMObjects];
};

struct sBlurMOutput {
  sBlurMTile tiles[kBlurMTiles];  // row by row over each object's grid
  sBlurMConfig config;
};
static_assert(sizeof(sBlurMOutput) == 5472 && offsetof(sBlurMOutput, config.lensPosition) == 5460);
