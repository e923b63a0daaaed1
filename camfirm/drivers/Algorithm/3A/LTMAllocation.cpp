/*
 * Turns a histogram into a tone curve by sharing out a budget of brightness. Preferences become
 * one gain per bin, and each step is a gain times the bin's limit. The whole range is solved
 * first, because the split check reads those steps; both sides are then solved again if the lower
 * one has used everything. The running sum of the steps is the curve, which only a local request
 * maps to output values.
 */
#include "camfirm/drivers/Algorithm/3A/LTMAllocation.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "camfirm/common/math/Lookup.h"

namespace ltm {
namespace {

constexpr int kModelSteps = 16;

// Positive above the reference, negative below it, and 0 where they are equal, so the two branches
// meet there.
float PerceptualStep(float reference, float luminance) {
  const float difference = std::fabs(luminance - reference);
  if (luminance >= reference) return 8.22f * std::log10(1 + 6.58f * difference / (reference + 0.39f));
  return -7.07f * std::log10(1 + 6.58f * 0.945f * difference / (luminance + 0.39f + 0.055f * difference));
}

float Dot(std::span<const float> a, std::span<const float> b) {
  return std::inner_product(a.begin(), a.end(), b.begin(), 0.0f);
}

Bins Preferences(const AllocationModel& model, const AllocationRequest& request) {
  constexpr float kHighlightExponent = 0.25f;
  Bins preferences;
  for (int k = 0; k < kBins; ++k) preferences[k] = Clamp(kBins * request.histogram[k], 0, 1);
  for (int pass = 0; pass < model.smoothingPasses; ++pass) Smooth(preferences, model.kernelSide);

  const float whiteBin = kBins / model.exposure;
  for (int k = 0; k < kBins; ++k) {
    // 0 up to white, and 1 from three times white. With an exposure of 4, white lies at a quarter
    // of the bins, and a bin that ends at half of them gets 0.5, which is the midway exponent.
    const float beyondWhite = Clamp((k + 1 - whiteBin) / (2 * whiteBin), 0, 1);
    preferences[k] =
        std::max(std::pow(preferences[k], Lerp(model.exponent, kHighlightExponent, beyondWhite)), request.mask[k]);
  }
  return preferences;
}

// If the bins below the split have taken the whole budget, both sides are solved on their own. The bin that holds the
// split takes part in both, with its share of the limit.
void Split(const AllocationModel& model, const AllocationRequest& request, const Bins& preferences, Bins& steps) {
  constexpr float kTolerance = 0.0001f;
  // The upper bound keeps the bin index below kBins.
  if (!(request.split > 0 && request.split < 1 - kTolerance)) return;
  const auto bin = static_cast<std::size_t>(kBins * request.split);
  const float fraction = kBins * request.split - bin;
  if (std::accumulate(steps.begin(), steps.begin() + bin, fraction * steps[bin]) < request.target - kTolerance) return;

  // Each call scales its own copies, so the second share is not applied on top of the first.
  const auto solve = [&](std::size_t first, std::size_t count, float share, float budget) {
    Bins limits = request.limits, lower = request.lower;
    limits[bin] *= share;
    lower[bin] *= share;
    scaleToFitRange({&steps[first], count}, {&lower[first], count}, {&preferences[first], count},
                    {&limits[first], count}, budget);
  };
  const float output = SampleAt(model.scaleCurve, kBins * request.target / model.fullBrightness);
  const float lowerBudget = std::min(output * model.fullBrightness, request.target);
  solve(bin, kBins - bin, 1 - fraction, request.target - lowerBudget);
  // The second solve overwrites steps[bin], so the upper side's part has to be saved and added
  // afterwards.
  const float upperPart = steps[bin];
  solve(0, bin + 1, fraction, lowerBudget);
  steps[bin] += upperPart;
}

}  // namespace

void perceptualAdp(float range, float black, const Bins& weights, Curve& out, bool differences) {
  const auto luminance = [&](int knot) { return range / kBins * knot + black; };
  for (int knot = 0; knot < kKnots; ++knot) {
    out[knot] = 0;
    for (int bin = 0; bin < kBins; ++bin)
      out[knot] += weights[bin] * PerceptualStep(luminance(bin + 1), luminance(knot));
  }
  const float origin = out[0];
  // Going upwards, each entry is overwritten only after its last use. With differences, the last
  // knot keeps its weighted sum, which is not a step.
  for (int knot = 0; knot < (differences ? kBins : kKnots); ++knot)
    out[knot] = differences ? out[knot + 1] - out[knot] : out[knot] - origin;
}

// The response is evaluated at 17 points, which lie closer together in the shadows.
void perceptualAdp2(float range, float black, float step, const Bins& histogram, const Curve& thumbnailCurve,
                    float limitFactor, Bins& out) {
  float at[kModelSteps + 1], response[kModelSteps + 1] = {};
  for (int point = 0; point <= kModelSteps; ++point) {
    at[point] = static_cast<float>(point * point) / (kModelSteps * kModelSteps);
    for (int bin = 0; bin < kBins; ++bin)
      if (histogram[bin] > 0)
        response[point] += histogram[bin] * PerceptualStep((bin + 1) * step + black, at[point] * range + black);
  }
  for (int k = 0; k < kBins; ++k) {
    const auto stepOf = [&](const Curve& curve) {
      return interpolate(at, response, curve[k + 1]) - interpolate(at, response, curve[k]);
    };
    const float limit = stepOf(kKnotPositions);
    // With a limit of 3 and a factor of 2, thumbnail steps of 2, 5 and 9 give 3, 5 and 6.
    out[k] = std::max(limit, std::min(limitFactor * limit, std::fabs(stepOf(thumbnailCurve))));
  }
}

void scaleToFitRange(std::span<float> steps, std::span<const float> lower, std::span<const float> preferences,
                     std::span<const float> limits, float target) {
  // The gains are worked out in the memory of the steps, so `steps` must not overlap the other
  // spans.
  const std::span<float> gains = steps;
  std::ranges::copy(preferences, gains.begin());
  // Moves the gains towards goal(k), as far as the target allows.
  const auto raise = [&](auto goal) {
    float reachable = 0;
    for (std::size_t k = 0; k < gains.size(); ++k) reachable += goal(k) * limits[k];
    const float sum = Dot(gains, limits);
    if (!(reachable > sum)) return;
    // The sum is linear in the fraction, so it lands on the target: from 4, with 8 in reach, a
    // target of 5 goes a quarter of the way.
    const float fraction = Clamp((target - sum) / (reachable - sum), 0, 1);
    for (std::size_t k = 0; k < gains.size(); ++k) gains[k] = Lerp(gains[k], goal(k), fraction);
  };

  const float preferred = Dot(preferences, limits), all = std::accumulate(limits.begin(), limits.end(), 0.0f);
  if (target < preferred) {
    for (float& gain : gains) gain *= target / preferred;
  } else {
    // With limits {2, 2}, preferences {0.5, 0} and lower bounds {0.5, 0.5}, a target of 3 first
    // gives gains of 0.5, then goes halfway to 1, so both steps are 1.5. A target of 6 exceeds the
    // limits' sum of 4, and both gains become 1.5.
    raise([&](std::size_t k) { return std::max(lower[k], preferences[k]); });
    if (target <= all)
      raise([](std::size_t) { return 1.0f; });
    else if (Dot(gains, limits) < target * (1 - 1e-6f))
      std::ranges::fill(gains, Quotient(target, all));
  }
  for (std::size_t k = 0; k < steps.size(); ++k) steps[k] = gains[k] * limits[k];
}

void brightnessAllocTone(const AllocationModel& model, const AllocationRequest& request, bool local, Curve& curve,
                         Bins& gains) {
  const Bins preferences = Preferences(model, request);
  Bins steps;
  scaleToFitRange(steps, request.lower, preferences, request.limits, request.target);
  Split(model, request, preferences, steps);

  curve[0] = 0;
  for (int k = 0; k < kBins; ++k) {
    // The gains below are taken from the clipped curve, so they can be less than the solved ones
    // once full brightness is reached.
    curve[k + 1] = std::min(curve[k] + steps[k], model.fullBrightness);
    gains[k] = Quotient(curve[k + 1] - curve[k], request.limits[k]);
  }
  if (!local) return;
  for (float& value : curve) value /= model.fullBrightness;
  // Works in place, and sets the last knot to 1 even if the steps ended below full brightness.
  interpLTC(model.scaleCurve, curve, curve);
  for (float& value : curve) value = Clamp(value, 0, 1);
}

}  // namespace ltm
