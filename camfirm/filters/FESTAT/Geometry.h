#pragma once

#include <cstdint>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/FE/FEStats.h"

// Windows and regions are requested in input pixels. The hardware counts statistics pixels: those that are left after
// the pre-ISP crop, a 16.16 scale and a decimation by a power of two. Each kind of window has rules of its own for
// rounding and clipping, and both axes follow the same rule with different margins.
namespace festat {

inline constexpr std::uint32_t kUnitScale = 0x10000;

struct Span {
  std::int64_t start = 0;
  std::int64_t length = 0;

  std::int64_t End() const { return start + length; }
};

struct Axis {
  std::uint32_t Factor() const;  // scale and decimation together, 16.16
  std::uint32_t Scaled(std::int64_t pixels) const { return static_cast<std::uint32_t>(pixels * Factor() >> 16); }
  std::uint32_t Unscaled(std::uint32_t pixels) const;
  std::uint32_t Limited(std::uint32_t pixels) const;  // to the decimated maximum, if there is one
  std::uint32_t Reference() const { return cropLength ? cropLength : input; }

  std::uint32_t input = 0;
  std::uint32_t cropStart = 0;
  std::uint32_t cropLength = 0;  // 0: not cropped
  std::uint32_t scale = kUnitScale;
  std::uint8_t shift = 0;
  std::uint16_t maximum = 0;  // of the scaled input; 0: none
};

// A region that is divided into whole cells.
struct Cells {
  sBTRegion region;
  sRectSize cell;
};

struct Geometry {
  void CropSet(const sBTRect& crop);
  sFEStatsSize ScaledSize(const sBTRect& rect) const {
    return sFEStatsSize::Of(x.Scaled(rect.width), y.Scaled(rect.height));
  }

  // Moves a window into the crop, and leaves it at least 8 pixels.
  sBTRect AdjustWindowForPreISPCrop(const sBTRect& window) const;
  sBTRegion Region(const sBTRect& request) const;
  sBTRegion AEWindow(const sBTRect& request) const;          // is cut at the frame's edge
  sBTRegion AWBWindow(const sBTRect& request) const;         // is not cut
  sBTRegion AlignedAWBWindow(const sBTRect& request) const;  // lies on multiples of 4 within the frame
  sBTRegion MovedInWindow(const sBTRect& request) const;     // the same, but keeps its size beyond the frame
  sBTRegion AFWindow(const sBTRect& request) const;          // keeps the margins that the focus filters need
  sBTRect InsideInput(const sBTRect& programmed) const;
  sBTRect ToInput(const sBTRect& programmed) const;

  // These keep the number of cells that the request has in input pixels.
  Cells Tiles(const sBTRect& request, sRectSize tile) const;
  Cells Thumbnail(const sBTRect& request, sRectSize step) const;
  Cells LocalHistogram(const sBTRect& request, sRectSize block) const;

  Axis x;
  Axis y;
};

constexpr bool HasArea(const sBTRect& rect) { return rect.width && rect.height; }
constexpr bool HasArea(const sRectSize& size) { return size.width && size.height; }
constexpr bool HasArea(const sBTRegion& region) { return region.x1 > region.x0 && region.y1 > region.y0; }
constexpr sFEStatsSize SizeOf(const sBTRegion& region) {
  return sFEStatsSize::Of(region.x1 - region.x0, region.y1 - region.y0);
}
sBTRegion CentreHalf(const sBTRegion& region);

// Calls a driver's setter whose last four arguments are the corners of a region.
template <typename Driver, typename Setter, typename... Leading>
void RegionWrite(Driver& driver, Setter setter, const sBTRegion& region, Leading... leading) {
  (driver.*setter)(leading..., region.x0, region.y0, region.x1, region.y1);
}

}  // namespace festat
