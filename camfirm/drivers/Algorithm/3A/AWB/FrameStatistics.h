#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "camfirm/common/misc/Rectangles.h"
#include "camfirm/drivers/Algorithm/3A/AWB/Chroma.h"
#include "camfirm/drivers/FE/FEStats.h"

namespace awb {

// What the pixel filters of the statistics let through.
enum PixelFilter {
  kAllPixels,   // Linear red, green and blue.
  kMainFilter,  // Red, luma and blue.
  kDarkFilter,  // The same, for low light.
};

// The mean colour of a tile or a window; black if it has no pixels.
template <typename Sums>
Rgb MeanOf(const Sums& sums, PixelFilter filter) {
  const float pixels = sums.N[filter];
  if (pixels == 0) return {};
  return {sums.R[filter] / pixels, sums.G[filter] / pixels, sums.B[filter] / pixels};
}

// Logs the sums of the main and the dark filter.
void FilterSumsLog(const _TILE_Stat_Elem& tile);

// The parts of a frame's statistics that white balance reads. The host may have written the block, so the header is
// read once, and a section that does not lie within the block counts as absent.
struct FrameStatistics {
  static constexpr std::uint32_t kTapWindow = 1;
  static constexpr std::uint32_t kFaceWindows[] = {2, 3};

  FrameStatistics() = default;
  FrameStatistics(const _FE_3A_Stats_Tq11* block, std::size_t bytes);

  // Whether the window is on and has its sums.
  bool Has(std::uint32_t window) const { return windows && windowOn[window]; }

  bool bound = false;
  std::span<const _TILE_Stat_Elem> tiles;
  std::uint32_t columns = 0;
  std::uint32_t rows = 0;
  sBTRect tileRegion;
  std::uint32_t scaleX = 0;  // From the sensor's crop to the statistics' pixels, 16.16.
  std::uint32_t scaleY = 0;
  const std::uint32_t* colourHistogram = nullptr;  // 64 x 64
  const std::uint32_t* rawHistograms = nullptr;    // 4 x 256
  const _AEAWB_Stat_Elem* windows = nullptr;
  std::uint8_t windowOn[kFEStatsAEAWBWindows] = {};
  sFEStatsSize mainWindowSize = {};
  sFEStatsSize tapWindowSize = {};
};

}  // namespace awb
