/*
 * Holds a module's calibration of its focus pixels and describes a mode's window to the
 * phase-detection code. Without a descriptor, Decode does nothing and MaxCount is zero, while
 * Describe still reports the geometry.
 */
#include "camfirm/drivers/SENSOR/FocusPixels.h"

#include "camfirm/common/math/Arithmetic.h"

namespace SensorFamily {

void FocusPixels::Decode(Nvm::Bytes gainMap, Nvm::Bytes crosstalk) {
  if (!descriptor_) return;
  const PDAF::SensorUnit::BlockSizes needed = PDAF::SensorUnit::BlockSizesOf(*descriptor_);
  // The decoder gets bare pointers without lengths, so both sizes must be checked first.
  if (gainMap.Size() < needed.gains || crosstalk.Size() < needed.crosstalk) return;
  if (!unit_) unit_.reset(new Unit);
  if (unit_) PDAF::SensorUnit::Decode(*descriptor_, gainMap.Data(), 0, crosstalk.Data(), 0, *unit_);
}

// A mode with a second image has twice the rows that it reads from the array.
PDAF::Sensor FocusPixels::Describe(const ModeGeometry& geometry, bool photo) const {
  const auto& [start, mode, crop] = geometry;
  // Turns output pixels back into array pixels: a binned width of 1632 covers 2 * 1632 = 3264
  // columns.
  const int binX = mode.binH + 1, binY = mode.binV + 1;
  const int height = binY * mode.outputHeight;
  return {.descr = descriptor_,
          .unit = unit_.get(),
          .x = start.column + binX * crop.column,
          .y = start.row + binY * crop.row,
          .width = binX * mode.outputWidth,
          .height = descriptor_ && height > descriptor_->sizeY ? height / 2 : height,
          .binX = binX,
          .binY = binY,
          .photoConfig = photo};
}

std::uint64_t FocusPixels::MaxCount(bool alternative) const {
  if (!descriptor_) return 0;
  const PDAF::Vector2 limit = descriptor_->tuning.roiLimits[alternative].maxSize;
  // A limit below 1 stands for no limit, and the sensor's full size is used.
  const std::uint64_t width = limit.x < 1 ? descriptor_->sizeX : limit.x;
  const std::uint64_t height = limit.y < 1 ? descriptor_->sizeY : limit.y;
  return QuotientUp(width, descriptor_->focusGrid.stepX) * QuotientUp(height, descriptor_->focusGrid.stepY) *
         descriptor_->patternAux;
}

}  // namespace SensorFamily
