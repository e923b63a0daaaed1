#include "camfirm/filters/AlgoControl/setup/VisionScaling.h"

#include <algorithm>

#include "camfirm/IspEngine/driver/CISPVisionResDrv.h"
#include "camfirm/IspEngine/driver/CISPVisionStatsDrv.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/filters/AlgoControl/AlgoControlChDescr.h"

namespace algoctl {
namespace {

sBTRect Shifted(const sBTRect& rect, std::uint32_t across, std::uint32_t down) {
  return {rect.x >> across, rect.y >> down, rect.width >> across, rect.height >> down};
}

// Leaves the resizer a factor below 8. A factor above 128 is beyond both stages.
std::uint8_t RawShiftOf(float factor) {
  return factor > 128 ? 0 : (factor >= 8) + (factor >= 16) + (factor >= 32) + (factor >= 64);
}

// Leaves the resizer a factor of at most 4.
std::uint8_t DepthShiftOf(float factor) { return factor > 32 ? 0 : (factor > 4) + (factor > 8) + (factor > 16); }

}  // namespace

void VisionScaling::WriteTo(CISPVisionResDrv& resizer, sRectSize input, sRectSize output) const {
  resizer.Enable(true);
  resizer.SetResMode(CISPVisionResDrv::kDownscale, CISPVisionResDrv::kDownscale);
  resizer.SetSrcSize(input.width >> (shiftX + halveWidth), input.height >> shiftY);
  resizer.SetupRes(crop.x, crop.y, crop.width, crop.height, output.width, output.height);
}

VisionScaling RawScalingOf(sRectSize input, sRectSize output, bool force) {
  constexpr std::uint32_t kLineMax = 4096;
  float across = Quotient<float>(input.width, output.width), down = Quotient<float>(input.height, output.height);
  const float factor = std::min(across, down);
  const std::uint32_t width = Saturate<std::uint32_t>(factor * output.width) & ~1u;
  const std::uint32_t height = Saturate<std::uint32_t>(factor * output.height) & ~1u;
  const sBTRect crop = {(input.width - width) / 2 & ~1u, (input.height - height) / 2 & ~1u, width, height};
  if (width >= output.width) across = Quotient<float>(width, output.width);
  if (height >= output.height) down = Quotient<float>(height, output.height);

  const bool halve = input.width > kLineMax;
  const auto shiftX = std::max<std::uint8_t>(RawShiftOf(halve ? across / 2 : across), force);
  const auto shiftY = std::max<std::uint8_t>(RawShiftOf(down), force);
  return {shiftX, shiftY, halve, Shifted(crop, shiftX + halve, shiftY)};
}

VisionScaling DepthScalingOf(sRectSize input, const sBTRect& crop, sRectSize output) {
  constexpr std::uint32_t kLineMax = 2048, kShiftMax = 15;
  const std::uint8_t forLine = std::min((std::max(input.width, 1u) - 1) / kLineMax, kShiftMax);
  const std::uint8_t shiftX = forLine + DepthShiftOf(Quotient<float>(input.width >> forLine, output.width));
  const std::uint8_t shiftY = DepthShiftOf(Quotient<float>(input.height, output.height));
  return {shiftX, shiftY, false, Shifted(crop, shiftX, shiftY)};
}

void PictureScale(const Drivers& drv, sRectSize input, const sBTRect& crop, sRectSize output) {
  const VisionScaling scaling = DepthScalingOf(input, crop, output);
  CISPVisionStatsDrv& front = *drv.visStatsDrv;
  front.PDPEnable(false);
  front.PreProcessingScaleFactorSet(scaling.shiftX, scaling.shiftY);
  front.PreProcessingConfig(VISION_PIXELS_MONO, scaling.DownSize(), false);
  front.GlobalLutConfig(false);
  scaling.WriteTo(*drv.visResDrv, input, output);
}

}  // namespace algoctl
