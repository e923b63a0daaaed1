#pragma once

#include "camfirm/drivers/Algorithm/3A/LTMCurves.h"

// Tone allocation. Brightness here is perceived brightness: a logarithmic response to the difference between a
// luminance and the one to which the eye is adapted. A curve is built by sharing a budget of it among the bins of a
// histogram. Each bin has a slope limit, the step that it had in the scene, and gets the more of that the more pixels
// it holds.
namespace ltm {

// The brightness at each knot of the luminances from `black` to `black` + `range`, for an eye that is adapted to bin i
// with the weight `weights[i]`. It starts at 0, or with `differences` holds each bin's step instead.
void perceptualAdp(float range, float black, const Bins& weights, Curve& out, bool differences);

// The slope limits of a scene that spans `range`, for an eye that is adapted to its histogram, whose bins are `step`
// wide. A limit rises, by at most `limitFactor`, where the thumbnail's curve is steeper.
void perceptualAdp2(float range, float black, float step, const Bins& histogram, const Curve& thumbnailCurve,
                    float limitFactor, Bins& out);

// Finds the steps that add up to `target`. Starting from the preferences, the gains rise towards the lower bounds and
// then towards 1; if even that is too little they all rise alike. All spans have the same size.
void scaleToFitRange(std::span<float> steps, std::span<const float> lower, std::span<const float> preferences,
                     std::span<const float> limits, float target);

// What all allocations of a frame share.
struct AllocationModel {
  float exposure;    // how far the scene's range exceeds the image's
  float kernelSide;  // smooths the preferences
  int smoothingPasses;
  float exponent;           // flattens the preferences of the lower bins
  float fullBrightness;     // of the display's white
  const Curve& scaleCurve;  // from brightness, as a fraction of the above, to the output
};

struct AllocationRequest {
  std::span<const float, kBins> histogram;
  float target;  // the budget
  float split;   // the luma of the brightest colour; some of the budget is kept for the bins above it
  const Bins& limits;
  const Bins& lower;
  const Bins& mask;  // the least preference of each bin
};

// Gives the brightness at each knot, or with `local` the output there. `gains` receives each step over its limit.
void brightnessAllocTone(const AllocationModel& model, const AllocationRequest& request, bool local, Curve& curve,
                         Bins& gains);

}  // namespace ltm
