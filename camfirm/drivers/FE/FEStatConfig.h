#pragma once

#include <cstddef>
#include <cstdint>

// Configurations of the front-end statistics block.

// Selections that go to the hardware as they are.
enum eFEStatsChannel : std::uint32_t { FE_STATS_ALL_CHANNELS = 4 };  // 0 to 3 are the Bayer channels
enum eFEStatsColor : std::uint32_t {};
enum eFEStatsPFCondSel : std::uint32_t {};
enum eFEStatsThumbnailGenSel : std::uint32_t {};
enum eFEStatsThumbnailInputSel : std::uint32_t {};
enum eFEStatsLocalHistInputSel : std::uint32_t {};
enum eFEStatsPixelOutputDest : std::uint32_t {};
enum eFEStatsPixelOutputSrc : std::uint32_t {};
enum eAFTileOutSelMode : std::uint32_t {};  // 0 to 2: all outputs, or one of two subsets
enum eFEAF2DFitlerColorSpace : std::uint32_t { FE_AF_CAMERA_LUMA = 0, FE_AF_BAYER_LUMA = 1 };

// The sub-blocks of the statistics unit.
enum eCFEStatComponent : std::uint32_t {
  CFESTAT_COMPONENT_DPR = 0,  // defective-pixel reporting
  CFESTAT_COMPONENT_BLC = 1,
  CFESTAT_COMPONENT_IBLC = 2,  // the inverse black level of the statistics path and of the AF path
  CFESTAT_COMPONENT_COLOR_HIST = 3,
  CFESTAT_COMPONENT_LUMA_SUMS = 4,
  CFESTAT_COMPONENT_HIST0 = 5,
  CFESTAT_COMPONENT_HIST1 = 6,
  CFESTAT_COMPONENT_TILES = 7,
  CFESTAT_COMPONENT_LSC = 8,
  CFESTAT_COMPONENT_THUMBNAIL = 9,
  CFESTAT_COMPONENT_LOCAL_HIST = 10,
  CFESTAT_COMPONENT_FPNS = 11,
  CFESTAT_COMPONENT_SLIN = 12,  // sensor linearisation
  CFESTAT_COMPONENT_SDEC = 13,  // the region of the decimation
  CFESTAT_COMPONENT_HIST0B = 14,
  CFESTAT_COMPONENT_AF_TILES = 15,
};
inline constexpr std::uint32_t kFEStatComponents = 16;

struct sFEStatCSCConfig {
  std::int16_t coefficients[3][9] = {};
  std::uint16_t range[2] = {};
  std::uint8_t enable = 0;
};
static_assert(sizeof(sFEStatCSCConfig) == 60 && offsetof(sFEStatCSCConfig, enable) == 58);

struct sFEStatCSC2Config {
  std::int16_t coefficients[9] = {};
  std::int16_t offsets[9] = {};
  std::uint16_t range[2] = {};
  std::uint8_t enable = 0;
};
static_assert(sizeof(sFEStatCSC2Config) == 42 && offsetof(sFEStatCSC2Config, enable) == 40);

struct sFEStatColorHistConfig {
  std::uint16_t lumaThreshold[15] = {};
  std::uint8_t binSelect[16] = {};
  std::uint16_t horizontalZoom = 0;
  std::uint32_t horizontalPan = 0;
  std::uint16_t verticalZoom = 0;
  std::uint32_t verticalPan = 0;
};
static_assert(sizeof(sFEStatColorHistConfig) == 60 && offsetof(sFEStatColorHistConfig, horizontalZoom) == 46 &&
              offsetof(sFEStatColorHistConfig, verticalPan) == 56);

// The fixed-pattern-noise statistics: sums of rows and columns.
struct sCFEStatFPNSConfig {
  std::uint32_t reserved[4] = {};
  std::uint32_t x[4] = {};  // pixels
  std::uint32_t y[4] = {};
  std::uint32_t mode = 0;
  std::uint8_t channelEnable[4] = {};
  std::uint8_t flag = 0;
};
static_assert(sizeof(sCFEStatFPNSConfig) == 60);

struct sCFEStatFPNSSize {
  std::uint16_t columns[4] = {};
  std::uint16_t rows[2] = {};
};

inline constexpr std::uint32_t kFEStatGammaEntries = 257;
