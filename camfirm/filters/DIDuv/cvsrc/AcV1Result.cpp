#include "camfirm/filters/DIDuv/cvsrc/AcV1Result.h"
#include <algorithm>

#include <cmath>
#include <cstring>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using acv1::kLogSource;

const char* AcV1CommitHash() { return "d1d00702"; }

bool acv1::IsStateVersion(const char* node, std::uint32_t version) {
  if (version != kAcStateVersion)
    FFW_ERROR("Incorrect %s node state version (%u vs %u)\n", node, version, kAcStateVersion);
  return version == kAcStateVersion;
}

std::int32_t acv1::ScoreAbove(float probability, float threshold, std::int32_t most) {
  return std::clamp(Saturate<std::int32_t>((probability - threshold) / (1 - threshold) * most + 0.5f), 1, most);
}

eAcV1Status AcV1ModelInfo::Append(const char* name, const AcV1ConfigHead& head) {
  if (numModels >= kModelsMax)
    return AC_REFUSE(kAcInvalid, "AcV1Result modelInfo.numModels (%d) out of bounds!\n", numModels);
  if (numModels == 0) std::strncpy(commit, AcV1CommitHash(), sizeof commit - 1);
  std::strncpy(names[numModels], name, sizeof names[0] - 1);
  heads[numModels++] = head;
  return kAcOk;
}

bool acCropResizeGenerateConfig(std::uint32_t imageWidth, std::uint32_t imageHeight,
                                const AcV1InputPyramidInfo& pyramid, std::uint32_t outputWidth,
                                std::uint32_t outputHeight, const AcV1Box& box, bool windowMode,
                                AcV1CropResizeCfg& order) {
  constexpr float kZoomMin = 0.5f, kZoomMax = 4;
  constexpr std::uint32_t kColumnAlignment = 64;
  constexpr std::uint32_t kPhases = AcV1CropResizeCfg::kPhasesPerPixel;
  order = {};
  if (!(box.x >= 0 && box.y >= 0) || pyramid.levels == 0) return false;
  if (pyramid.format > pyramid.k10Bit) return AC_REFUSE(false, "Unexpected srcPyrInfo.format!\n");

  std::uint32_t level = 0;
  float scale, zoom;
  for (;; ++level) {
    if (level == std::min(pyramid.levels, pyramid.kLevelsMax)) return false;
    scale = std::min(static_cast<float>(pyramid.width[level]) / imageWidth,
                     static_cast<float>(pyramid.height[level]) / imageHeight);
    zoom = std::min(outputWidth / std::max(scale * box.width, 1.0f), outputHeight / std::max(scale * box.height, 1.0f));
    if (zoom > kZoomMax) return false;
    if (zoom >= kZoomMin) break;
  }
  const std::uint32_t width = pyramid.width[level], height = pyramid.height[level];
  if (scale * box.x > width - 1.0f || scale * box.y > height - 1.0f) return false;

  const auto set = [](std::uint16_t(&pair)[2], std::uint32_t luma) {
    pair[0] = static_cast<std::uint16_t>(luma);
    pair[1] = static_cast<std::uint16_t>(luma / 2);
  };
  const std::uint32_t xPhase = std::lround(scale * box.x * kPhases), yPhase = std::lround(scale * box.y * kPhases);
  const std::uint32_t left = windowMode ? xPhase / kPhases / kColumnAlignment * kColumnAlignment : 0;
  const std::uint32_t top = windowMode ? yPhase / kPhases / 2 * 2 : 0;
  const std::uint32_t leftBytes = pyramid.format == pyramid.k10Bit ? 2 * left : left;
  order.valid = windowMode;
  order.level = static_cast<std::uint8_t>(level);
  order.windowWidth =
      windowMode ? std::min(width - left, Saturate<std::uint32_t>(scale * box.width) + kColumnAlignment - 1) : width;
  order.windowHeight = windowMode ? std::min(height - top, Saturate<std::uint32_t>(scale * box.height) + 1) : height;
  order.lumaOffset = leftBytes + pyramid.stride[level].luma * top;
  order.chromaOffset = leftBytes + pyramid.stride[level].chroma * top / 2;
  order.outputWidth = static_cast<std::uint16_t>(outputWidth);
  order.outputHeight = static_cast<std::uint16_t>(outputHeight);
  set(order.xPhase, xPhase - kPhases * left);
  set(order.yPhase, yPhase - kPhases * top);
  set(order.xStep, std::lround(order.kUnitStep / zoom));
  set(order.yStep, order.xStep[0]);
  return true;
}
