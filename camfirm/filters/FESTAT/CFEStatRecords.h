#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/FE/FEStatConfig.h"
#include "camfirm/drivers/FE/FEStats.h"

// The arguments of CFEStat's operations. Lengths and positions are in input pixels.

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
