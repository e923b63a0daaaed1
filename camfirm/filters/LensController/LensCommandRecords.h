#pragma once

#include <cstdint>

// What the lens controller exchanges with the host. Positions and distances have 8 fraction bits.

struct sLCOisPosition {
  std::int32_t words[3] = {};
};
struct sLCApsPosition {
  std::int32_t words[9] = {};
};
struct sLCPflDacGet {
  std::int32_t words[3] = {};
};
struct sLCApsGetEFL {
  std::uint32_t efl = 0;  // mm, 16.16
};
struct sLCApsClampingMode {
  std::uint32_t mode = 0;
};

struct sLCCmdOisRunModeGet {
  std::uint32_t mode = 0;
};
struct sLCCmdOisBoostModeGet {
  std::uint32_t mode = 0;
};
struct sLCCmdApsRunModeGet {
  std::uint32_t mode = 0;
};
struct sLCCmdApsRunModeInUseGet {
  std::uint32_t mode = 0;
};
struct sLCCmdOisTemperatureGet {
  std::uint16_t temperature = 0;
};
struct sLCCmdLensTemperatureGet {
  std::int32_t temperature = 0;  // 1/100 °C
};
struct sLCCmdOisEndstopGet {
  std::int32_t stops[4] = {};
};
struct sLCCmdApsDistanceGet {
  std::int32_t words[2] = {};
};

// The calibrations that the host stores and hands back. The controller moves them whole.
// UNBUILT: their fields, which only the lens control reads.
struct sLCApsFieldCalibration {
  std::uint32_t words[30] = {};
};
struct sLCVkfIdentCalibration {
  std::uint32_t words[17] = {};
};
struct sLCAfIdentCalibration {
  std::uint32_t words[16] = {};
};
struct sLCApsVkfIntrCalibration {
  std::uint32_t words[21] = {};
};
struct sLCVkfEndStopCalibration {
  std::uint32_t words[15] = {};
};
struct sLCApsOffsetEstCal {
  std::uint32_t words[11] = {};
};
struct sLCApsStartupCalStats {
  std::uint32_t words[15] = {};
};
static_assert(sizeof(sLCApsFieldCalibration) == 120 && sizeof(sLCVkfIdentCalibration) == 68);
static_assert(sizeof(sLCAfIdentCalibration) == 64 && sizeof(sLCApsVkfIntrCalibration) == 84);
static_assert(sizeof(sLCVkfEndStopCalibration) == 60 && sizeof(sLCApsOffsetEstCal) == 44);
static_assert(sizeof(sLCApsStartupCalStats) == 60);
