// For each row the three curves are composed up to a knee at 93 % of their maximum. The points at which the composite
// rises become the knots of a monotone curve, which is extended straight at both ends. Its slope is measured over 16384
// input levels around the place where it reaches each output level, rolled off towards the maximum, and cut to a
// hundredth at levels that the curve never gives.

#include "camfirm/common/AlgoMisc/ToneCurveSlopes.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "camfirm/common/math/Lookup.h"
#include "camfirm/common/util/BlasLite.h"
#include "camfirm/ffw64_rtxc/ffw/StackFrame.h"

namespace {

constexpr int kBlocks = 6, kBlockRows = 8;
constexpr int kLevels = 33, kLevelStep = 2048;
constexpr int kCurvePoints = 257, kCurveStep = 256;
constexpr int kMargin = 32;  // points of the resampled curve before level 0 and after level 65536
constexpr int kResampledPoints = kCurvePoints + 2 * kMargin;
constexpr int kLastPoint = kCurvePoints - 1;

using blaslite::Float4;
using Word4 [[gnu::vector_size(16)]] = std::uint32_t;
constexpr int kLanes = 4;

Float4 Limited(Float4 values, float low, float high) {
  values = values < low ? Float4{} + low : values;
  return values > high ? Float4{} + high : values;
}

// Reads a curve at four places. A knot belongs to the segment that ends at it.
template <int Step, typename Knot>
Float4 CurveAt(const Knot* knots, std::uint32_t lastSegment, Float4 places) {
  Word4 segments = (__builtin_convertvector(Limited(places, 1, 1 << 30), Word4) - 1) / Step;
  segments = segments > lastSegment ? Word4{} + lastSegment : segments;
  Float4 from, to;
  for (int i = 0; i < kLanes; ++i) {
    from[i] = knots[segments[i]];
    to[i] = knots[segments[i] + 1];
  }
  return from + (to - from) * (places - __builtin_convertvector(segments * Step, Float4)) / float{Step};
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
  Float4 Composite(Word4 inputs) const;
  int ComposeToKnee();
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
Float4 RowSlopes::Composite(Word4 inputs) const {
  Float4 values = __builtin_convertvector(inputs, Float4) * std::min(gain_, 1.0f);
  if (row_) values = CurveAt<kLevelStep>(row_, kLevels - 2, values);
  if (gain_ > 1) values = Limited(gain_ * values, 0, 65535);
  return CurveAt<kCurveStep>(outputCurve_, kCurvePoints - 2, values);
}

// Gives the first point at or above the knee. Those after it may be missing.
int RowSlopes::ComposeToKnee() {
  composite_[kLastPoint] = Composite(Word4{} + inputCurve_[kLastPoint])[0];
  const float knee = 0.93f * composite_[kLastPoint];
  for (int first = 0; first < kLastPoint; first += kLanes) {
    const std::uint32_t* const inputs = inputCurve_ + first;
    blaslite::Store(composite_ + first, Composite(Word4{inputs[0], inputs[1], inputs[2], inputs[3]}));
    for (int point = first; point < first + kLanes; ++point)
      if (composite_[point] >= knee) return point;
  }
  return kLastPoint;
}

// The darkest twelfth is left out. A composite with a single knot is level.
void RowSlopes::Resample(int knee) {
  const int first = std::max(static_cast<int>((knee + 1) / 12.0f + 0.5f), 1) - 1;
  int from = first, to = first, done = 0;
  const auto drawSegment = [&](int end) {
    const float rise = composite_[to] - composite_[from];
    const float run = std::max(to - from, 1) * kCurveStep;
    for (; done < end; ++done)
      resampled_[done] = composite_[from] + rise * ((done - kMargin - from) * kCurveStep) / run;
  };

  const auto level = [this](int point) { return std::trunc(composite_[point] / kCurveStep); };
  for (int point = first + 1; point <= knee; ++point) {
    if (level(point) <= level(point - 1)) continue;
    from = std::exchange(to, point);
    drawSegment(point + kMargin + 1);
  }
  drawSegment(kResampledPoints);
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
  Resample(ComposeToKnee());
  Measure();
  const int bottom = LevelOf(composite_[0]), top = LevelOf(composite_[kLastPoint]);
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
