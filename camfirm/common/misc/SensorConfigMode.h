#pragma once

#include <cstdint>

// How a sensor reads its pixels out: the index into tables that are kept for each way.
enum eCIspCameraConfigModeEnum : std::uint32_t {
  SENSOR_MODE_FULL = 0,
  SENSOR_MODE_BINNING2 = 1,  // of both directions; + 1: horizontal only, + 2: vertical only
  SENSOR_MODE_BINNING1 = 4,
  SENSOR_MODE_BINNING4 = 7,
  SENSOR_MODE_HDR = 10,
  SENSOR_MODE_NON_QUADRA = 11,
  SENSOR_MODE_OTHER = 12,
};

// Binning is 0 (none) or 1 for each direction.
std::uint32_t GetSensorConfigMode(std::uint16_t horizontalBinning, std::uint16_t verticalBinning,
                                  std::uint8_t binningMode, bool hdr, bool nonQuadra, bool unused);
