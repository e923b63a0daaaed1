#include "camfirm/filters/AlgoControl/stats/WindowGeometry.h"

namespace algoctl {
namespace {

constexpr std::int32_t kCropKeeps = 8;  // pixels

// In statistics pixels.
struct Margins {
  std::uint32_t start = 0;
  std::uint32_t cut = 0;   // the window is shortened to leave this much behind it
  std::uint32_t move = 0;  // and then moved back to leave this much
};
constexpr Margins kAfMarginsX = {12, 24, 12};
constexpr Margins kAfMarginsY = {4, 8, 58};

bool IsCropInForce(const StatInstance& stat) {
  return stat.cropWidth && stat.cropHeight &&
         (stat.cropWidth != stat.statInputWidth || stat.cropHeight != stat.statInputHeight);
}

void CropAdjust(std::uint32_t& start, std::uint32_t& length, std::uint32_t offset, std::int32_t limit) {
  const std::int32_t end = std::min(std::max<std::int32_t>(start + length - offset, kCropKeeps), limit);
  start = std::min(std::max<std::int32_t>(start - offset, 0), limit - kCropKeeps);
  length = end - start;
}

std::uint32_t Decimate(std::uint32_t position, std::uint32_t shift) {
  return static_cast<std::int32_t>(position) >> shift;
}

// A limit that would be negative wraps around, and then does not apply.
sBTRect Place(const StatInstance& stat, const sBTRect& rect, const Margins& marginsX, const Margins& marginsY) {
  const bool cropped = IsCropInForce(stat);
  const std::uint32_t width = cropped ? stat.cropWidth : stat.statInputWidth;
  const std::uint32_t height = cropped ? stat.cropHeight : stat.statInputHeight;
  const auto place = [&](std::uint32_t& start, std::uint32_t& length, std::uint32_t frame, std::uint32_t shift,
                         const Margins& margins) {
    frame >>= shift;
    start = AlignedDown(Decimate(start, shift));
    length = std::min(AlignedUp(length >> shift), frame - start - margins.cut);
    start = std::max(start, margins.start);
    if (width && height) start = std::min(start, AlignedDown(frame - length - margins.move));
  };
  sBTRect window = AdjustWindowForPreISPCrop(stat, rect);
  place(window.x, window.width, width, stat.hShift, marginsX);
  place(window.y, window.height, height, stat.vShift, marginsY);
  return window;
}

Extent ComponentExtent(const DecimatedAxis& axis, std::uint32_t start, std::uint32_t length) {
  std::uint32_t end = std::max<std::int32_t>(start + length - axis.cropOffset, kCropKeeps);
  if (axis.cropLength) end = std::min(end, axis.cropLength);
  const std::uint32_t first = std::max<std::int32_t>(start - axis.cropOffset, 0);
  return {std::min(first, end) >> axis.shift, end >> axis.shift};
}

}  // namespace

sBTRect FullResolution(const StatInstance& stat, const sBTRect& decimated) {
  return {(decimated.x << stat.hShift) + stat.cropOffsetX, (decimated.y << stat.vShift) + stat.cropOffsetY,
          decimated.width << stat.hShift, decimated.height << stat.vShift};
}

sFEStatsSize DecimatedSize(const StatInstance& stat, const sBTRect& rect) {
  return sFEStatsSize::Of(rect.width >> stat.hShift, rect.height >> stat.vShift);
}

sRectSize StatFrameSize(const StatInstance& stat) {
  return {AlignedDown((stat.cropWidth ? stat.cropWidth : stat.statInputWidth) >> stat.hShift),
          AlignedDown((stat.cropHeight ? stat.cropHeight : stat.statInputHeight) >> stat.vShift)};
}

sBTRect AdjustWindowForPreISPCrop(const StatInstance& stat, const sBTRect& rect) {
  sBTRect window = rect;
  if (!IsCropInForce(stat)) return window;
  CropAdjust(window.x, window.width, stat.cropOffsetX, stat.cropWidth);
  CropAdjust(window.y, window.height, stat.cropOffsetY, stat.cropHeight);
  return window;
}

Corners ComponentCorners(const StatInstance& stat, const sBTRect& rect) {
  const Extent x = ComponentExtent(DecimatedAxis::Horizontal(stat), rect.x, rect.width);
  const Extent y = ComponentExtent(DecimatedAxis::Vertical(stat), rect.y, rect.height);
  return {x.start, y.start, x.end, y.end};
}

sBTRect CutToFrame(const StatInstance& stat, const sBTRect& decimated) {
  const auto cut = [](std::uint32_t& start, std::uint32_t& length, std::uint32_t limit) {
    start = std::min(start, limit - kStatPixelMultiple);
    length = std::min(length, limit - start);
  };
  const sRectSize frame = StatFrameSize(stat);
  sBTRect window = decimated;
  cut(window.x, window.width, frame.width);
  cut(window.y, window.height, frame.height);
  return window;
}

sBTRect AeWindowPlace(const StatInstance& stat, const sBTRect& rect) {
  const auto [x, y, width, height] = AdjustWindowForPreISPCrop(stat, rect);
  return CutToFrame(stat, {x >> stat.hShift, y >> stat.vShift, width >> stat.hShift, height >> stat.vShift});
}

sBTRect AwbWindowPlace(const StatInstance& stat, const sBTRect& rect) { return Place(stat, rect, {}, {}); }

sBTRect AfWindowPlace(const StatInstance& stat, const sBTRect& rect) {
  return Place(stat, rect, kAfMarginsX, kAfMarginsY);
}

Corners GetAdjustedPreISPCropInput(const StatInstance& stat) {
  const sBTRect& region = stat.componentRegion[CFESTAT_COMPONENT_AF_TILES];
  if (!HasArea(region)) return {};
  const auto [x0, y0, x1, y1] = ComponentCorners(stat, region);
  return {AlignedDown(x0), AlignedDown(y0), AlignedDown(x1), AlignedDown(y1)};
}

Corners CentralHalf(const Corners& region) {
  const std::uint32_t width = region.x1 - region.x0, height = region.y1 - region.y0;
  const std::uint32_t x = region.x0 + width / 4, y = region.y0 + height / 4;
  return {x, y, x + width / 2, y + height / 2};
}

}  // namespace algoctl
