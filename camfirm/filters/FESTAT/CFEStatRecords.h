#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/FE/FEStatConfig.h"
#include "camfirm/drivers/FE/FEStats.h"

// The arguments of CFEStat's operations. Lengths and positions are in input pixels.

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

// What a statistics buffer needs, in bytes.
struct sCFEStatConfig {
  std::uint64_t size = 0;
  std::uint64_t alignment = kFEStatsAlignment;
};

struct sCFEStatAFWindowsSet {
  sBTRect window[kFEStatsAFWindows];
  std::uint8_t enable[kFEStatsAFWindows] = {};
};

struct sCFEStatPixelFilterSelect {
  std::uint8_t select[kFEStatsPixelFilters] = {};
};

struct sCFEStatPixelFilterConfig {
  std::uint32_t index = 0;
  eFEStatsColor color{};
  eFEStatsPFCondSel condition{};
  std::uint16_t bounds[4] = {};  // of the chroma window that passes
  std::int32_t line[4] = {};     // the window's slanted edges
  std::uint16_t lumaMin = 0;
  std::uint16_t lumaMax = 0;
  bool enable = false;
};

struct sCFEStatThumbnailConfig {
  std::uint16_t index = 0;
  std::uint16_t enable = 0;
  eFEStatsThumbnailGenSel generator{};
  eFEStatsThumbnailInputSel input{};
};

struct sCFEStatLocalhistConfig {
  eFEStatsLocalHistInputSel input{};
  std::uint16_t blockWidth = 0;
  std::uint16_t blockHeight = 0;
};

struct sCFEStatHist0Config {
  std::uint32_t scale[3] = {};
  std::uint16_t offset[3] = {};
  eFEStatsColor color{};
};

struct sCFEStatHist1Config {
  std::uint32_t scale[4] = {};
  std::uint16_t offset[4] = {};
};

// The lens-shading grid of the statistics path.
struct sCLSCConfig {
  std::uint32_t firstPixel = 0;
  std::uint16_t gridIntervalX = 0;
  std::uint16_t gridIntervalY = 0;
  std::uint16_t gridOffsetX = 0;
  std::uint16_t gridOffsetY = 0;
  std::uint16_t gridSpacingX = 0;
  std::uint16_t gridSpacingY = 0;
  std::uint64_t tableAddress = 0;
  std::uint64_t tableSize = 0;  // bytes
};

struct sCFEStatsOutConfig {
  // With this switch off, white balance does not get the host metadata of a frame that has its own statistics buffer.
  static constexpr std::uint32_t kHostMetaDataToAWB = 0;

  std::uint8_t enable[9] = {1, 0, 1, 0, 1, 0, 1, 0, 1};
};
