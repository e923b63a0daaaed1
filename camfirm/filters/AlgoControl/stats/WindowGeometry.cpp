#include "camfirm/filters/AlgoControl/stats/WindowGeometry.h"

namespace algoctl {
namespace {

// The engine's statistics units have no scaler in front.
festat::Geometry GeometryOf(const StatInstance& stat) {
  return {{stat.statInputWidth, stat.cropOffsetX, stat.cropWidth, festat::kUnitScale, stat.hShift},
          {stat.statInputHeight, stat.cropOffsetY, stat.cropHeight, festat::kUnitScale, stat.vShift}};
}

sBTRect RectOf(const sBTRegion& region) { return {region.x0, region.y0, region.x1 - region.x0, region.y1 - region.y0}; }

}  // namespace

sBTRect FullResolution(const StatInstance& stat, const sBTRect& decimated) {
  return GeometryOf(stat).ToInput(decimated);
}

sFEStatsSize DecimatedSize(const StatInstance& stat, const sBTRect& rect) { return GeometryOf(stat).ScaledSize(rect); }

sBTRect AdjustWindowForPreISPCrop(const StatInstance& stat, const sBTRect& rect) {
  return GeometryOf(stat).AdjustWindowForPreISPCrop(rect);
}

// A region that starts beyond the crop is empty, and lies at its edge.
sBTRegion ComponentCorners(const StatInstance& stat, const sBTRect& rect) {
  const festat::Geometry geometry = GeometryOf(stat);
  const auto cut = [](const festat::Axis& axis, std::uint32_t position) {
    return axis.cropLength ? std::min(position, axis.Scaled(axis.cropLength)) : position;
  };
  const auto [x0, y0, x1, y1] = geometry.Region(rect);
  return {cut(geometry.x, x0), cut(geometry.y, y0), cut(geometry.x, x1), cut(geometry.y, y1)};
}

sBTRect CutToFrame(const StatInstance& stat, const sBTRect& decimated) {
  return GeometryOf(stat).InsideInput(decimated);
}

sBTRect AeWindowPlace(const StatInstance& stat, const sBTRect& rect) { return RectOf(GeometryOf(stat).AEWindow(rect)); }

sBTRect AwbWindowPlace(const StatInstance& stat, const sBTRect& rect) {
  return RectOf(GeometryOf(stat).MovedInWindow(rect));
}

sBTRect AfWindowPlace(const StatInstance& stat, const sBTRect& rect) { return RectOf(GeometryOf(stat).AFWindow(rect)); }

sBTRegion GetAdjustedPreISPCropInput(const StatInstance& stat) {
  const sBTRect& region = stat.componentRegion[CFESTAT_COMPONENT_AF_TILES];
  if (!HasArea(region)) return {};
  const auto [x0, y0, x1, y1] = ComponentCorners(stat, region);
  return {AlignedDown(x0), AlignedDown(y0), AlignedDown(x1), AlignedDown(y1)};
}

}  // namespace algoctl
