/*
 * Turns an image size into widths, heights, strides and line counts for each level, by finding the
 * highest level in use and then looking up the filter delays that this level brings.
 */
#include "camfirm/filters/AlgoControl/MultiScaleLayout.h"

#include <algorithm>

namespace algoctl {
namespace {

// A level in use implies all those below it, so the delays (in lines) depend only on the top level.
constexpr struct Level {
  // Each minimum halves, rounding up, to the one before it: 2017, 1009, 505, 253, 127. So the
  // shorter side of an enabled level is at least 127.
  std::uint32_t minSize;  // of the image's shorter side
  std::uint32_t taps;
  std::uint32_t noiseDelay;
  std::uint32_t extraDelay;
  std::uint32_t pyramidDelay;
} kLevels[sMsMbnrM$ConfigInfo::kLevels] = {
    {127, 0, 0, 0, 0}, {253, 1, 3, 6, 6}, {505, 2, 13, 20, 19}, {1009, 4, 33, 48, 45}, {2017, 8, 73, 104, 97},
};

constexpr std::uint32_t Half(std::uint32_t value) { return (value + 1) / 2; }

std::uint8_t LagOf(std::uint32_t top, bool extraFilter) {
  if (top == 0) return 0;
  const Level& level = kLevels[top];
  const std::uint32_t extra = extraFilter ? 2 * level.taps + 1 + level.extraDelay : 0;
  // Top level 1 without the extra filter gives 3 + 0 + 4 = 7, more than the pyramid's 6, so the
  // lag is 8. With the filter, extra is 2 + 1 + 6 = 9 and the lag is 17.
  const std::uint8_t noisePath = level.noiseDelay + extra + 4 * level.taps;
  return std::max<std::uint32_t>(level.pyramidDelay, noisePath) + 1;
}

}  // namespace

sMsMbnrM$ConfigInfo MultiScaleLayout(sRectSize image, std::uint32_t levels, bool extraFilter, std::uint32_t margins) {
  using Info = sMsMbnrM$ConfigInfo;
  Info info;
  sRectSize size = image;
  for (std::uint32_t level = 0; level < Info::kLevels; ++level) {
    info.enables[level] = level < levels && std::min(image.width, image.height) >= kLevels[level].minSize;
    // The minimums rise with the level, so enabled levels have no gaps and the last assignment
    // leaves the highest.
    if (info.enables[level]) info.topLevel = level;
    info.widths[level] = size.width;
    info.heights[level] = size.height;
    info.strides[level] = size.width * (level == 0 ? 2 : 4);
    size = {Half(size.width), Half(size.height)};
  }

  const std::uint32_t top = info.topLevel;
  const std::uint8_t lag = LagOf(top, extraFilter) + 2 * margins;
  info.lines[0] = 2 * lag;
  for (std::uint32_t level = 1; level <= top; ++level) info.lines[level] = Half(info.lines[level - 1]);
  info.lines[Info::kTop] = Half(info.lines[top]);
  info.strides[Info::kTop] = Half(info.widths[top]) * 8;
  info.topHalfHeight = Half(info.heights[top]);
  return info;
}

}  // namespace algoctl
