#pragma once

#include <cmath>
#include <cstring>

#include "camfirm/drivers/FE/FEStats.h"

// A buffer of statistics for the tests of focus.
struct FocusStatistics {
  // The first `count` windows are 16 pixels square, and one tile covers the picture.
  void layOut(std::uint32_t count) {
    std::memset(static_cast<void*>(this), 0, sizeof *this);
    header.faceAfWindowIndex = header.floatWindowIndex = kFEStatsNoWindow;
    for (std::uint32_t i = 0; i < count; ++i) {
      header.afWindowSize[i] = sFEStatsSize::Of(16, 16);
      header.afWindowOn[i] = 1;
    }
    header.tileCols = header.tileRows = 1;
    FEStatsLayOut(header);
  }
  _AF_Stat_Elem_Tq10& window(std::uint32_t index) { return FEStatsSections(&header).afWindows[index]; }

  // Gives every filter of a window this sum. Its classic score is an eighth of that.
  void fill(std::uint32_t index, std::uint32_t sum) {
    for (int i = 0; i < 12; ++i) window(index).base[2 * i] = sum;
  }
  static double sharpness(int position, double peak) { return 1 / (1 + std::pow((position - peak) / 40, 2)); }

  _FE_3A_Stats_Tq11 header;
  std::uint8_t areas[32768];
};
