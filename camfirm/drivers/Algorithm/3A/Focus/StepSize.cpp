/*
 * Sets how far the lens moves between samples of a focus scan, from the shape of the last three
 * samples. Each sample goes through CurveShape::Add, which shifts the history and sets the shape
 * flags, then Adapt, which changes the step, and last KeepSlopes, since a turn is found by
 * comparing the new slope with the kept one. The one-shot and peak-tracking entry points share
 * these steps and differ mainly in where the previous and best scores come from. The blur path
 * adds a line fit that can pull the step towards the predicted focus.
 */
#include "camfirm/drivers/Algorithm/3A/Focus/StepSize.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FrameReadings.h"
#include "camfirm/protocol/CameraChannels.h"

namespace af {
namespace {

constexpr int kRange = kMaxPosition + 1;
constexpr float kScanLimitMs = 900, kBlurScanLimitMs = 500;
constexpr float kStepOverheadMs = 16;  // beyond the two frames that a step takes
constexpr int kStepsMin = 10, kBlurStepsMin = 6, kTeleBlurStepsMin = 7;
constexpr int kHintStep = 10, kIncrementMin = 2;
constexpr double kExtentMax = 0.75;  // a frame that is more blurred than this tells nothing
constexpr std::uint32_t kFirstPredictingStep = 4;

template <typename T>
void Push(T (&history)[3], std::type_identity_t<T> newest) {
  history[0] = history[1];
  history[1] = history[2];
  history[2] = newest;
}

bool IsMeasurable(const double (&blur)[kMeasures]) {
  return blur[kSharpnessL1] > 0 && blur[kBlurExtent] < kExtentMax && blur[kBlurConf] > 0;
}

// The step that crosses the range within the time limit, but in no fewer than a certain number of steps.
int TimeStep(const sMetaData& meta, bool hurried) {
  // The frame rate is in 256ths of a frame per second. Over a range of 256 at 30 frames per
  // second, a step takes 82.7 ms, so 10 steps fit into 900 ms and the result is 25. Hurried, 5 fit
  // into 500 ms, which gives 51, but the minimum of 6 steps cuts that to 42. If not even one step
  // fits, the result is 1.
  const float frameMs = 1000 / (meta.frameRate / 256.0f);
  int steps = 0;
  while (steps < kRange &&
         frameMs + (2 * frameMs + kStepOverheadMs) * (steps + 1) < (hurried ? kBlurScanLimitMs : kScanLimitMs))
    ++steps;
  const int fewest = !hurried ? kStepsMin : meta.chIndex == kTeleChannel ? kTeleBlurStepsMin : kBlurStepsMin;
  return std::min(steps ? kRange / steps : 1, kRange / fewest);
}

}  // namespace

// Averages the slopes of the two segments: 80, 90, 100 at spacing 10 gives 0.01. A newest value
// below zero flips the sign, so 10, 5, -5 gives +0.15, which is how the excess reads as turning up
// when it drops through zero.
double NormalisedSlope(double oldest, double middle, double newest, int h2, int h1) {
  const double r1 = middle / newest, r2 = oldest / newest;
  return ((1 - r1) / h1 + (r1 - r2) / h2) * 0.5;
}

void CurveShape::Add(int position, double leadValue, double secondValue, double excessValue) {
  Push(positions, static_cast<std::int16_t>(position));
  const int h2 = differences[0] = positions[1] - positions[0], h1 = differences[1] = positions[2] - positions[1];
  const auto update = [&](Measure& measure, double value) {
    Push(measure.values, value);
    const double r1 = measure.values[1] / value, r2 = measure.values[0] / value;
    measure.slope = NormalisedSlope(measure.values[0], measure.values[1], value, h2, h1);
    // The newer segment's slope less the older one's, relative to the newest value: 70, 90, 100 at
    // spacing 10 gives (1 - 2) / 100 = -0.01.
    measure.curvature = 1.0 / h1 + (r2 / h2 - r1 * (h1 + h2) / (h1 * h2));
  };
  update(lead, leadValue);
  update(second, secondValue);
  update(excess, excessValue);
  score = leadValue;
  notConvex = lead.curvature < 0 || second.curvature < 0 || lead.slope > second.slope;
  slopeTurned = lead.TurnedDown() || second.TurnedDown() || excess.TurnedUp();
}

// The excess is fed 0, so its ratios are 0 / 0 and its slope is NaN, and TurnedUp cannot fire for
// a focus curve.
void CurveShape::Add(int position, const Scores& scores) {
  Add(position, static_cast<double>(scores.filter[kMainFilters[1]]),
      static_cast<double>(scores.filter[kMainFilters[0]]), 0);
}

void CurveShape::Add(int position, const double (&blur)[kMeasures]) {
  Add(position, blur[kSharpnessL1], blur[kSharpnessL2], blur[kBlurExtent] - blur[kBlurConf]);
}

void CurveShape::KeepSlopes() {
  for (Measure* measure : {&lead, &second, &excess}) {
    measure->previousSlope = measure->slope;
    measure->previousCurvature = measure->curvature;
  }
}

void StepSize::InitAdaptiveStepSizeParams(const sMetaData& meta, bool mainFiltersOnly, bool blurM, bool hint) {
  if (hint && !mainFiltersOnly) {
    // Equal limits fix the step, as growing and shrinking both end at 10.
    minimum = middle = maximum = kHintStep;
  } else {
    const std::int16_t* lens = meta.af.tuningTriple;
    minimum = lens[mainFiltersOnly ? kSmallStep : kMediumStep];
    middle = lens[mainFiltersOnly ? kMediumStep : kLargeStep];
    maximum = std::max<int>(lens[kLargeStep], TimeStep(meta, blurM && !mainFiltersOnly));
  }
  increment = std::max((middle - minimum) / 3, kIncrementMin);
  current = middle;
  peakPassed = false;
  parameters[0] = 25;
  parameters[1] = 10;
  fallingLimit = 2;
}

// This zeroes previousScore too, so the next one-shot sample counts as unmeasurable and the step
// goes to the maximum.
void StepSize::ClearFocusCurve() { focus = {}; }

void StepSize::ClearBlurCurve() {
  blur = {};
  lineSlope = lineIntercept = crossing = 0;
  std::ranges::fill(previousBlur_, 0);
}

void StepSize::Adapt(int& step, CurveShape& shape, bool measurable, bool turned, bool bends) {
  const int grown = std::min(step + increment, maximum), shrunk = std::max(step - increment, minimum);
  if (!measurable) {
    step = maximum;
    fallingCount = reduced = false;
    return;
  }
  if (turned) {
    step = grown;
    reduced = false;
    // A turn counts as a fall, and marks the peak as passed only if it brings the count to 2.
    if (++fallingCount >= 2) peakPassed = true;
    return;
  }

  shape.scoreDifference = shape.score - shape.previousScore;
  // `reduced` keeps the step shrinking on a rise even when the curve no longer bends.
  if (bends || (shape.lead.slope > 0 && reduced)) {
    step = shrunk;
    reduced = true;
    fallingCount = 0;
  } else if (shape.lead.slope < 0) {
    if (reduced) step = shrunk;
    // With a limit of 2, the first fall keeps the step, or shrinks it if it was reduced, and the
    // second sets the middle step.
    if (++fallingCount < fallingLimit) return;
    step = middle;
    reduced = false;
  } else {
    // A slope of 0 or NaN ends here too. Limits of 20, 40 and 60 with an increment of 6 give 40,
    // 46, 52, 58, 60.
    step = grown;
    fallingCount = reduced = false;
  }
}

void StepSize::LineFit() {
  const double* d = blur.excess.values;
  const std::int16_t* p = blur.positions;
  lineSlope = ((d[2] - d[1]) / blur.differences[1] + (d[1] - d[0]) / blur.differences[0]) * 0.5;
  lineIntercept = ((d[2] - lineSlope * p[2]) + (d[0] - lineSlope * p[0]) + (d[1] - lineSlope * p[1])) / 3;
  // Excesses of 0.6, 0.4, 0.2 at 100, 120, 140 give a slope of -0.01, an intercept of 1.6 and a
  // crossing at 160. NaN fails the test below and gives 0.
  const double zero = -lineIntercept / lineSlope;
  crossing = zero > 0 ? std::min<double>(zero, kMaxPosition) : 0;
}

void StepSize::LeanToCrossing(int distance, int limit) {
  // A step of 40 with the crossing 30 ahead becomes 35. A distance of 0 means that the crossing is
  // less than one position away.
  blurStep = distance == 0 ? minimum : (blurStep + std::min(distance, limit)) / 2;
}

void StepSize::GetStepSizeFromFocusCurve(std::uint32_t k, int position, const Scores& scores) {
  focus.Add(position, scores);
  if (k == 0) focus.slopeTurned = false;
  // A bend needs three real samples, hence k = 2. A turn also needs a previous slope made of
  // three, hence k = 3.
  Adapt(current, focus, focus.score != 0 && focus.previousScore != 0, k >= 3 && focus.slopeTurned,
        k >= 2 && focus.notConvex);
  focus.previousScore = focus.score;
  focus.largestScore = std::max(focus.largestScore, focus.score);
  focus.KeepSlopes();
}

void StepSize::GetStepSizeFromBlurMSharpnessCurve(std::uint32_t k, int position, const double (&values)[kMeasures]) {
  blur.Add(position, values);
  if (k == 0) blur.slopeTurned = false;
  LineFit();
  Adapt(blurStep, blur, IsMeasurable(values) && IsMeasurable(previousBlur_), k >= 3 && blur.slopeTurned,
        k >= 2 && blur.notConvex);
  // Adapt bounds only the side it moves towards, and an earlier lean may have left the step
  // outside the limits.
  blurStep = Clamp(blurStep, minimum, maximum);
  const double ahead = (crossing - position) * direction;
  if (k >= kFirstPredictingStep && values[kBlurConf] >= 0 && ahead > 0)
    LeanToCrossing(static_cast<int>(ahead), 2 * maximum);

  std::ranges::copy(values, previousBlur_);
  blur.previousScore = blur.score;
  blur.largestScore = std::max(blur.largestScore, blur.score);
  blur.KeepSlopes();
}

void StepSize::GetPeakTrackingStepSizeFromFocusCurve(std::uint32_t k, int position, const Scores& scores,
                                                     const Scores& previous, const Scores& reference) {
  focus.Add(position, scores);
  focus.notConvex &= k > 1;
  focus.slopeTurned &= k > 1;
  focus.previousScore = static_cast<double>(previous.filter[kMainFilters[1]]);
  focus.largestScore = static_cast<double>(reference.filter[kMainFilters[1]]);
  Adapt(current, focus, focus.score != 0 && focus.previousScore != 0, focus.slopeTurned, focus.notConvex);
  focus.KeepSlopes();
}

void StepSize::GetPeakTrackingStepSizeFromBlurMSharpnessCurve(std::uint32_t k, int position,
                                                              const double (&values)[kMeasures],
                                                              const double (&previous)[kMeasures], double reference) {
  blur.Add(position, values);
  blur.notConvex &= k > 1;
  blur.slopeTurned &= k > 2;
  blur.previousScore = previous[kSharpnessL1];
  blur.largestScore = reference;
  LineFit();
  Adapt(blurStep, blur, IsMeasurable(values) && IsMeasurable(previous), blur.slopeTurned, blur.notConvex);
  blurStep = Clamp(blurStep, minimum, maximum);
  // The crossing is truncated first, so one at 160.7 seen from 160 counts as reached and does not
  // change the step.
  const int ahead = (static_cast<int>(crossing) - position) * direction;
  if (k >= kFirstPredictingStep && values[kBlurConf] >= 0 && ahead > 0) LeanToCrossing(ahead, maximum);
  blur.KeepSlopes();
}

}  // namespace af
