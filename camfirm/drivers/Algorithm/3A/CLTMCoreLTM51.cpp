#include "camfirm/drivers/Algorithm/3A/CLTMCoreLTM51.h"

#include <algorithm>

#include "camfirm/common/math/FixedPoint.h"

namespace {

constexpr std::uint32_t kColumnsMax = 8, kRowsMax = 6;
constexpr std::uint32_t kBlockSizeMin = 32, kBlockSizeMax = 512, kBlockSizeUnit = 8;
constexpr std::uint32_t kHistogramCountLimit = 1 << 17;

// Half a block more than the blocks themselves must fit, for the overlap of the histograms.
std::uint32_t BlocksIn(std::uint32_t length, std::uint32_t most) {
  return length < kBlockSizeMin / 2 ? 0 : std::min((length - kBlockSizeMin / 2) / kBlockSizeMin, most);
}

sLTMBlockAxis AxisOf(std::uint32_t length, std::uint32_t blocks) {
  sLTMBlockAxis axis;
  axis.blocks = blocks;
  axis.blockSize = std::min(2 * length / (2 * blocks + 1) / kBlockSizeUnit * kBlockSizeUnit, kBlockSizeMax);
  const std::uint32_t remainder = length - axis.AreaSize();
  axis.margin = (remainder + 1) / 2;
  axis.halfGridStart = (remainder - axis.blockSize / 2 + 1) / 2;
  axis.phase = kFixedOne<16> / 2 - FixedRatio<16>(axis.margin, axis.blockSize);
  return axis;
}

}  // namespace

sLTMBlockGeometry CLTMCoreLTM51::GetLTMBlockSize(std::uint32_t width, std::uint32_t height) {
  std::uint32_t columns = BlocksIn(width, kColumnsMax);
  if (columns % 4 == 2) --columns;
  sLTMBlockGeometry geometry = {AxisOf(width, columns), AxisOf(height, BlocksIn(height, kRowsMax))};
  const std::uint32_t pixels = geometry.x.HistogramBlockSize() * geometry.y.HistogramBlockSize();
  while (pixels >> geometry.shift >= kHistogramCountLimit) ++geometry.shift;
  return geometry;
}
