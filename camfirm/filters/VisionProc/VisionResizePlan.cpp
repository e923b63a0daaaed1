#include "camfirm/filters/VisionProc/VisionResizePlan.h"

#include <algorithm>

namespace {

constexpr std::uint32_t kLineWidthMax = 4096;

// An axis that is not reduced counts as 1.
float Reduction(std::uint32_t from, std::uint32_t to) {
  return from < to || to == 0 ? 1.0f : static_cast<float>(from) / static_cast<float>(to);
}

std::uint8_t LevelOf(float reduction) {
  if (reduction > 128) return 0;
  return reduction >= 64 ? 4 : reduction >= 32 ? 3 : reduction >= 4 ? 2 : reduction >= 2 ? 1 : 0;
}

}  // namespace

sVisionResizePlan VisionResizePlan(sRectSize input, const sBTRect& crop, sRectSize output, bool forceSubsampling) {
  const bool wide = input.width > kLineWidthMax;
  std::uint8_t levelX = LevelOf(Reduction(crop.width, output.width) / (wide ? 2 : 1));
  std::uint8_t levelY = LevelOf(Reduction(crop.height, output.height));
  if (forceSubsampling || levelX || levelY) {
    levelX = std::max<std::uint8_t>(levelX, 1);
    levelY = std::max<std::uint8_t>(levelY, 1);
  }
  // The unit cannot subsample lines alone. Either the resampler takes over their last step, or columns get one too.
  if (levelX == 1 && levelY > 1) {
    if (levelY == 2 && Reduction(crop.height >> levelY, output.height) < 4)
      --levelY;
    else
      ++levelX;
  }

  const unsigned shiftX = levelX + wide;
  return {levelX,
          levelY,
          wide,
          {input.width >> shiftX, input.height >> levelY},
          {crop.x >> shiftX, crop.y >> levelY, crop.width >> shiftX, crop.height >> levelY}};
}
