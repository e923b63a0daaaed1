#pragma once

#include "camfirm/filters/AlgoControl/stats/DecimatedAxis.h"
#include "camfirm/filters/FESTAT/Geometry.h"

// Conversions between full resolution, in which windows are asked for, and statistics pixels, which count from the
// pre-ISP crop's origin and are decimated.
namespace algoctl {

constexpr std::uint32_t kStatPixelMultiple = 4;  // of the positions and sizes of windows and tiles
constexpr std::uint32_t AlignedDown(std::uint32_t pixels) { return pixels & ~(kStatPixelMultiple - 1); }
constexpr std::uint32_t AlignedUp(std::uint32_t pixels) { return AlignedDown(pixels + kStatPixelMultiple - 1); }
using festat::CentreHalf;
using festat::HasArea;

constexpr std::uint32_t kThousandths = 1000;
constexpr sBTRect FromThousandths(const sBTRect& rect, sRectSize size) {
  return {size.width * rect.x / kThousandths, size.height * rect.y / kThousandths,
          size.width * rect.width / kThousandths, size.height * rect.height / kThousandths};
}

sBTRect FullResolution(const StatInstance& stat, const sBTRect& decimated);
sFEStatsSize DecimatedSize(const StatInstance& stat, const sBTRect& rect);

// Moves a window into the crop, if one is in force, and keeps at least 8 pixels of a window that lies outside it.
sBTRect AdjustWindowForPreISPCrop(const StatInstance& stat, const sBTRect& rect);

// These return statistics pixels. A component's region is not rounded. An AE window is cut at the frame's edges, an
// AWB window is also aligned, and an AF window also keeps the margins that the focus filters need.
sBTRegion ComponentCorners(const StatInstance& stat, const sBTRect& rect);
sBTRect AeWindowPlace(const StatInstance& stat, const sBTRect& rect);
sBTRect AwbWindowPlace(const StatInstance& stat, const sBTRect& rect);
sBTRect AfWindowPlace(const StatInstance& stat, const sBTRect& rect);

// Cuts a window in statistics pixels at the frame's edges. One that starts beyond an edge is moved back inside.
sBTRect CutToFrame(const StatInstance& stat, const sBTRect& decimated);

// Returns the dense AF region in statistics pixels, or zeros if there is none.
sBTRegion GetAdjustedPreISPCropInput(const StatInstance& stat);

}  // namespace algoctl
