// For each row the three curves are composed up to a knee at 93 % of their maximum. The points at which the composite
// rises become the knots of a monotone curve, which is extended straight at both ends. Its slope is measured over 16384
// input levels around the place where it reaches each output level, rolled off towards the maximum, and cut to a
// hundredth at levels that the curve never gives.

#include "camfirm/common/AlgoMisc/ToneCurveSlopes.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/common/math/Lookup.h"
#include "camfirm/ffw64_rtxc/ffw/StackFrame.h"

namespace {

constexpr int kBlocks = 6, kBlockRows = 8;
constexpr int kLevels = 33, kLevelStep = 2048;
constexpr int kCurvePoints = 257, kCurveStep = 256;
constexpr int kMargin = 32;  // points of the resampled curve before level 0 and after level 65536
constexpr int kResampledPoints = kCurvePoints + 2 * kMargin;
constexpr int kLastPoint = kCurvePoints - 1;

// A knot belongs to the segment that ends at it.
template <typename Knot>
float CurveAt(const Knot* knots, int count, int step, float x) {
  const int left = Clamp((Saturate<int>(Clamp(x, 0, 1 << 30)) - 1) / step, 0, count - 2);
  const auto y0 = static_cast<float>(knots[left]), y1 = static_cast<float>(knots[left + 1]);
  return y0 + (y1 - y0) * (x - left * step) / step;
}

float SlopeFactor(float level) {
  static constexpr float kLevel[] = {1, 8, 64, 512, 4096};
  static constexpr float kFactor[] = {1.35f / 16384, 1.0f / 16384, 0.65f / 16384, 0.3f / 16384, 0.3f / 16384};
  const int segment = Clamp(std::ilogb(level) / 3, 0, 3);
  return kFactor[segment] + (kFactor[segment + 1] - kFactor[segment]) * (level - kLevel[segment]) /
                                (kLevel[segment + 1] - kLevel[segment]);
}

int LevelOf(float value) { return Saturate<int>(value / kLevelStep); }

class RowSlopes {
 public:
  RowSlopes(const std::uint32_t* inputCurve, const std::uint32_t* outputCurve, float level, float gain)
      : inputCurve_(inputCurve), outputCurve_(outputCurve), gain_(gain), factor_(SlopeFactor(level)) {}

  void Compute(const std::uint16_t* row, std::uint16_t* out);

 private:
  float Composite(int point) const;
  int ComposeToKnee(float maximum);
  void Resample(int knee);
  void Measure();
  void RollOff(int top);

  const std::uint32_t* inputCurve_;
  const std::uint32_t* outputCurve_;
  float gain_;
  float factor_;
  const std::uint16_t* row_ = nullptr;  // null: the identity
  float composite_[kCurvePoints];
  float resampled_[kResampledPoints];
  float slopes_[kLevels];
};

// A gain below 1 acts before the row's curve, and one above 1 after it.
float RowSlopes::Composite(int point) const {
  const float input = static_cast<float>(inputCurve_[point]) * std::min(gain_, 1.0f);
  float local = row_ ? CurveAt(row_, kLevels, kLevelStep, input) : input;
  if (gain_ > 1) local = Clamp(gain_ * local, 0, 65535);
  return CurveAt(outputCurve_, kCurvePoints, kCurveStep, local);
}

int RowSlopes::ComposeToKnee(float maximum) {
  for (int point = 0;; ++point) {
    composite_[point] = Composite(point);
    if (composite_[point] >= 0.93f * maximum || point == kLastPoint) return point;
  }
}

// The darkest twelfth is left out. A composite with a single knot is level.
void RowSlopes::Resample(int knee) {
  const int first = std::max(static_cast<int>((knee + 1) / 12.0f + 0.5f), 1) - 1;
  const auto coarse = [this](int point) { return Saturate<int>(composite_[point] / kCurveStep); };
  const auto knotAfter = [&](int point) {
    for (int next = point + 1; next <= knee; ++next)
      if (coarse(next) > coarse(next - 1)) return next;
    return point;
  };
  int left = first, right = knotAfter(left), next = knotAfter(right);
  for (int i = 0; i < kResampledPoints; ++i) {
    const int point = i - kMargin;
    for (; right < point && next != right; next = knotAfter(right)) left = std::exchange(right, next);
    resampled_[i] = composite_[left];
    if (right != left)
      resampled_[i] +=
          (composite_[right] - composite_[left]) * ((point - left) * kCurveStep) / ((right - left) * kCurveStep);
  }
}

void RowSlopes::Measure() {
  const float* const curve = resampled_ + kMargin;
  const auto slopeAt = [&](int point) { return factor_ * (curve[point + kMargin] - curve[point - kMargin]); };
  const int top = LevelOf(curve[kLastPoint]);
  int point = 1;
  for (int level = 0; level < kLevels; ++level) {
    const float wanted = level * kLevelStep;
    if (level > top) point = kLastPoint;
    while (point < kLastPoint && curve[point] < wanted) ++point;
    const float rise = curve[point] - curve[point - 1];
    slopes_[level] = Lerp(slopeAt(point - 1), slopeAt(point), rise != 0 ? (wanted - curve[point - 1]) / rise : 0);
  }
}

void RowSlopes::RollOff(int top) {
  if (top < 1 || top > kLevels - 2) return;
  const int start = Saturate<int>((top + 2) / std::sqrt(std::max(gain_, 1.0f)) + 0.5f - 2);
  if (start <= 0) return;
  for (int level = start; level <= top; ++level)
    slopes_[level] *= std::max(1 - static_cast<float>(level - start + 1) / (top + 2 - start), 0.01f);
}

void RowSlopes::Compute(const std::uint16_t* row, std::uint16_t* out) {
  row_ = row;
  const float maximum = Composite(kLastPoint);
  Resample(ComposeToKnee(maximum));
  Measure();
  const int bottom = LevelOf(composite_[0]), top = LevelOf(maximum);
  RollOff(top);
  for (int level = 0; level < kLevels; ++level) {
    const bool reached = top > 0 && (level == top || (level >= bottom && level < top));
    out[level] = Saturate<std::uint16_t>(std::max(slopes_[level], 0.0f) * (reached ? 1024 : 10.24f) + 0.5f);
  }
}

}  // namespace

// This runs in the task of algorithm control, whose stack has room for a few curves.
LARGE_STACK_FRAME_BEGIN
void ZyntraVE_hpp_compute_LTC33(std::uint16_t* out, std::int32_t outBlockStride, const std::uint16_t* grid,
                                std::int32_t gridBlockStride, const void*, const std::uint32_t* inputCurve,
                                const std::uint32_t* outputCurve, bool wideRows, bool useGrid, float level,
                                float gain) {
  const int rowLength = wideRows ? 60 : kLevels;
  RowSlopes slopes(inputCurve, outputCurve, level, gain);
  if (!useGrid) slopes.Compute(nullptr, out);
  for (int block = 0; block < kBlocks; ++block) {
    for (int row = 0; row < kBlockRows; ++row) {
      std::uint16_t* const to = out + block * outBlockStride + row * kLevels;
      if (useGrid)
        slopes.Compute(grid + block * gridBlockStride + row * rowLength, to);
      else if (to != out)
        std::copy_n(out, kLevels, to);
    }
  }
}
LARGE_STACK_FRAME_END
