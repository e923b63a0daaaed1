// Tables that follow the tone mapping: the HPP block's slopes and the SBM block's mixing weights.

#include <algorithm>
#include <span>

#include "camfirm/common/AlgoMisc/AlgoMath.h"
#include "camfirm/common/AlgoMisc/AlgoMiscTq11.h"
#include "camfirm/common/AlgoMisc/ToneCurveSlopes.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"
#include "camfirm/ffw64_rtxc/ffw/StackFrame.h"

namespace {

using Config = AlgoMisc::sCalcHPPGridLutConfig;
constexpr int kCurvePoints = AlgoMisc::kCurvePoints;
constexpr int kGridPoints = AlgoMisc::kGridPoints;
constexpr int kCurveStep = 256, kGridStep = 2048, kFullScale = 65536;

int InputRowLength(const Config& config) { return config.wideInput ? 60 : kGridPoints; }

const std::uint16_t* FirstCurve(const Config& config) {
  return config.curves + (config.secondHalf ? InputRowLength(config) + config.groupStrideBytes / 2 : 0);
}

float GainOf(const Config& config) { return config.unitScale ? 1.0f : FixedToFloat<12>(config.scale); }

float SlopeLimit(int level) {
  static constexpr float kDarkLimits[] = {1.5f,  1.67f, 1.85f, 2.02f, 2.19f, 2.36f,
                                          2.51f, 2.64f, 2.76f, 2.86f, 2.94f, 2.98f};
  return level < std::ssize(kDarkLimits) ? kDarkLimits[level] : 3.0f;
}

// These run in the task of algorithm control, whose stack has room for a few curves.
LARGE_STACK_FRAME_BEGIN

// Composes input curve, cell curve and output curve. The slope of the result is measured over 4096 input levels, with
// the curve held level from its maximum on, and is then looked up by output level where the curve rises.
void CellSlopes(const Config& config, const std::uint16_t* cell, std::uint16_t* out) {
  constexpr int kSpan = 16, kLeadIn = kSpan / 2;  // curve points
  float mapped[kCurvePoints];
  for (int i = 0; i < kCurvePoints; ++i) {
    const float local = SampledAt(cell, kGridPoints, kGridStep, config.inputCurve[i]) * GainOf(config);
    mapped[i] = SampledAt(config.outputCurve, kCurvePoints, kCurveStep, Clamp(local, 0, 65535));
  }
  const int peak = std::max_element(mapped, mapped + kCurvePoints) - mapped;
  const auto extended = [&](int i) {
    return SampledAt(mapped, kCurvePoints, kCurveStep, (std::min(i, peak) - kLeadIn) * kCurveStep);
  };

  float levels[kCurvePoints], slopes[kCurvePoints];
  std::size_t kept = 0;
  for (int i = 0; i < kCurvePoints; ++i) {
    if (i > 0 && mapped[i] <= mapped[i - 1]) continue;
    levels[kept] = mapped[i];
    slopes[kept++] = (extended(i + kSpan) - extended(i)) / (kSpan * kCurveStep);
  }
  for (int level = 0; level < kGridPoints; ++level) {
    const float slope = PiecewiseLinear(std::span(levels, kept), std::span(slopes, kept), level * kGridStep);
    out[level] = Saturate<std::uint16_t>(std::min(slope, SlopeLimit(level)) * 1024 + 0.5);
  }
}

}  // namespace

void AlgoMisc::CalcHPPGridLut(const Config* config, int outStrideBytes, std::uint16_t* out, std::uint16_t*, float, bool,
                              bool) const {
  const int outRowLength = config->wideOutput ? 3 * kGridPoints : kGridPoints;
  for (int group = 0; group < config->cellGroups; ++group) {
    for (int row = 0; row < config->cellRows; ++row) {
      CellSlopes(*config, FirstCurve(*config) + group * (config->groupStrideBytes / 2) + row * InputRowLength(*config),
                 out + group * (outStrideBytes / 2) + row * outRowLength);
    }
  }
}

void AlgoMiscTq11::CalcHPPGridLut(const Config* config, int outStrideBytes, std::uint16_t* out, std::uint16_t*,
                                  float level, bool useGrid, bool) const {
  ZyntraVE_hpp_compute_LTC33(out, outStrideBytes / 2, FirstCurve(*config), config->groupStrideBytes / 2, nullptr,
                             config->inputCurve, config->outputCurve, config->wideInput, useGrid, level,
                             std::max(GainOf(*config), 1.0f / 255));
}

// Composes the curves, inverts the result by exchanging its axes where it changes, and reads `lut` through that
// inverse.
void AlgoMisc::CalcSBMwMixLut(const std::uint32_t* curveA, const std::uint32_t* curveB, const std::uint16_t* base33,
                              const std::uint16_t* lut, std::uint16_t* out) const {
  constexpr int kFullWeight = 32768;
  if (!out) return;
  int composed[kCurvePoints];
  LinearInterpolate(0, kGridStep, kFullScale, base33, 0, kCurveStep, kFullScale, composed);
  for (const std::uint32_t* curve : {curveA, curveB}) {
    if (!curve) continue;
    for (int& value : composed) value = Saturate<int>(UniformAt(0, kCurveStep, kFullScale, curve, value));
  }

  int outputs[kCurvePoints], inputs[kCurvePoints], grid[kCurvePoints];
  int count = 0;
  for (int i = 0; i < kCurvePoints; ++i) {
    grid[i] = i * kCurveStep;
    if (i > 0 && composed[i] == composed[i - 1]) continue;
    outputs[count] = composed[i];
    inputs[count++] = grid[i];
  }
  int inverse[kCurvePoints];
  LinearInterpolate(count, outputs, inputs, kCurvePoints, grid, inverse);
  for (int i = 0; i < kCurvePoints; ++i)
    out[i] = static_cast<std::uint16_t>(Clamp(UniformAt(0, kCurveStep, kFullScale, lut, inverse[i]), 0, kFullWeight));
}

LARGE_STACK_FRAME_END
