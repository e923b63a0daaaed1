#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"

// How a crop of a raw frame is brought to the output size. Pre-processing halves each axis `level` times: once by
// turning quads into luma, and then by subsampling. The resampler does the rest.
struct sVisionResizePlan {
  std::uint8_t levelX;  // both levels are 0, or neither
  std::uint8_t levelY;
  bool wide;  // the lines are too long for the unit, and are halved once more
  // What the resampler sees.
  sRectSize source;
  sBTRect crop;

  bool PreProcesses() const { return levelX != 0; }
  std::uint8_t FactorX() const { return PreProcesses() ? levelX - 1 : 0; }
  std::uint8_t FactorY() const { return PreProcesses() ? levelY - 1 : 0; }
};

// With `forceSubsampling` both levels are at least 1.
sVisionResizePlan VisionResizePlan(sRectSize input, const sBTRect& crop, sRectSize output, bool forceSubsampling);
