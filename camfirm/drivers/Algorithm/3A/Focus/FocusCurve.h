#pragma once

#include <cstdint>
#include <span>

#include "camfirm/common/math/Quaternion.h"
#include "camfirm/drivers/Algorithm/3A/Focus/FocusScores.h"

// Tools for focus curves. A curve is a list of scores, each with the lens position of the same index; the positions
// need not be sorted. The functions that end in DBL serve the curves of the blur measure.
namespace af {

using Curve = std::span<const std::uint64_t>;
using CurveDBL = std::span<const double>;

// Averages each score with the one before it, and the first with 0.
void focusCurveSmooth(std::span<std::uint64_t> curve);
void focusCurveSmoothDBL(std::span<double> curve);

// Turns a measure of blur into one of sharpness, which is 0 where the blur is greatest.
void blurCurveFlipDBL(std::span<double> curve);

// Interpolates in values that descend. Returns kNoPercentile for a percentile below the rank of the last but one.
inline constexpr double kNoPercentile = -1;
float computePercentile(Curve values, double percent);
double computePercentileDBL(CurveDBL values, double percent);

// The central difference, one-sided at the ends. Fewer than two values give nothing.
void diff1d(std::span<const std::uint8_t> values, float* differences);

// Rates a peak from 0 to 10000: the product of the percentages by which the curve falls on either side of it.
std::uint64_t focusCurveQualityCheck(Curve curve);
double focusCurveQualityCheckDBL(CurveDBL curve);

// Places the peak between the highest score and its two neighbours. At an end of the range it stays on that score.
std::uint16_t PeakPredict(Curve curve, Positions positions);

// Fits a Gaussian, that is a parabola through the logarithms, to the same three scores; a missing neighbour is the
// mirror image of the other. Returns 0 if a score is 0 or the fit has no maximum.
int PeakPredictGauss(Curve curve, Positions positions);
int PeakPredictGaussDBL(CurveDBL curve, Positions positions);

// The largest angle between any two of the vectors, in radians. Zero vectors are left out.
float GetMaxGravityAngle(std::span<const _sVector3d> gravity);

}  // namespace af
