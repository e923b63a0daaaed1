#pragma once

#include <cstddef>
#include <cstdint>

#include "camfirm/bases/FocusParams.h"
#include "interproc/HostMetaData.h"

// Host commands whose records reach the focus filter. They are aligned to four bytes only.

// The five settings of the search over several windows.
struct sAFMatrixModeConfig {
  std::uint16_t percentile = 75;       // of the windows' peaks, and of the weight that must have passed its peak
  std::uint16_t dropCount = 2;         // samples below the drop ratio after which a window has passed its peak
  std::uint16_t dropRatio = 56;        // 64ths of the window's maximum
  std::uint16_t minimumContrast = 20;  // percent between a curve's extremes
  std::uint16_t defaultPosition = 42;  // the result if no window has a peak
};

struct sCIspCmdVorteChAFMatrixModeConfigSet {
  std::uint32_t header[3];
  sAFMatrixModeConfig config;
};
struct sCIspCmdVorteChAFMatrixModeConfigGet : sCIspCmdVorteChAFMatrixModeConfigSet {};
static_assert(offsetof(sCIspCmdVorteChAFMatrixModeConfigSet, config) == 12 && sizeof(sAFMatrixModeConfig) == 10);

// What the last search over several windows saw and chose.
struct sAFMatrixModeDebug {
  static constexpr std::uint32_t kPositions = 20;

  std::uint32_t peaks[kFocusWindows];
  std::uint8_t weights[kFocusWindows];
  std::uint8_t windows[kFocusWindows];
  std::uint16_t positions[kPositions];
  sHostU64 curves[kFocusWindows * kPositions];  // one window after the other, `positionCount` scores each
  std::int16_t result;
  std::int16_t windowCount;
  std::int16_t positionCount;
};

struct sCIspCmdVorteChAFMatrixModeDebugGet {
  std::uint32_t header[3];
  sAFMatrixModeDebug debug;
};
static_assert(offsetof(sCIspCmdVorteChAFMatrixModeDebugGet, debug.curves) == 148 &&
              offsetof(sCIspCmdVorteChAFMatrixModeDebugGet, debug.positionCount) == 2712);

struct sCIspAFScoreHistory {
  struct Window {
    sHostU64 scores[256];
    std::uint32_t valid;
  };

  Window windows[kFocusWindows];
};
static_assert(sizeof(sCIspAFScoreHistory) == 16 * 2052);

struct sCIspCmdVorteChAFContinuousFocusEnable {
  std::uint32_t header[3];
  std::uint8_t enable;
  std::uint8_t mode;  // 1: a one-shot search at each trigger; 2: peak tracking; otherwise automatic
};
