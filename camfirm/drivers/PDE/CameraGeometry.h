#pragma once

#include "camfirm/drivers/PDE/MathLibs.h"

// Geometry between two camera models. Nothing here checks its input: degenerate geometry gives infinities or NaN.
namespace MathLibs {

Matrix3 Intrinsics(const Camera& camera);  // From directions to homogeneous pixels.
Matrix3 InverseIntrinsics(const Camera& camera);

// Maps the pixels of `from` to those of `to` for points on the plane normal . X = distance, or Z = distance. It ignores
// distortion, and its last element is 1.
Matrix3 RegsUpdate_calcHomographyCoefficients(const Camera& from, const Camera& to, const Vector3& normal,
                                              double distance);
Matrix3 RegsUpdate_calcHomographyCoefficients(const Camera& from, const Camera& to, double distance);

// F, not normalised, with x2' F x1 = 0 for pixels that show the same point.
Matrix3 RegsUpdate_CalcFundamentalMatrix(const Camera& first, const Camera& second);

struct Point {
  double x;
  double y;
};

// Both apply the cameras' distortion.
Point RegsUpdate_ApplyHomographyBetweenCams(double distance, const Vector3& normal, const Camera& from,
                                            const Camera& to, Point pixel);
Point RegsUpdate_projectToCamera(const Camera& camera, const Vector3& world);

// Piecewise-linear look-ups in at least two rising knots; they extrapolate at both ends. The hinted one takes its
// queries in rising order, and keeps in `segment` where the last one ended.
using Knots = std::span<const double>;
double interpTable(Knots x, Knots y, double query, bool uniform);
double interpTableHinted(Knots x, Knots y, double query, std::size_t& segment);

enum class Radial { Distort, Undistort };
struct RemapOptions {
  double clampRadius = HUGE_VAL;  // Points beyond it are scaled by the ratio at this radius.
  bool hinted = false;
  bool uniform = false;
};

// Moves points of the image plane, relative to the principal point, along their radii.
void RegsUpdate_remapRadial(std::span<Point> points, const Camera& camera, Radial direction, RemapOptions options = {});

// How a table of the distortion unit samples the squared radius: in steps of 2^baseExponent, which are 2^fineStep times
// finer over the first 2^fineRegion of them.
struct LutShape {
  std::uint32_t entries;
  std::uint32_t baseExponent;
  std::uint32_t fractionBits;  // Of the step.
  std::uint32_t fineStep;
  std::uint32_t fineRegion;
  double limit = 0;  // The index at the camera's largest radius; 0 means LastIndex().
  double offset = -1;
  double clamp = 0.7;

  constexpr std::uint32_t LastIndex() const {
    return (entries - (((1u << fineStep) - 1) << fineRegion) - 1) << baseExponent;
  }
};

// The distortion unit's table of relative radial corrections. The unit indexes it with r^2 * step / 2^fractionBits,
// with r in pixels of the size `pixelScale`.
DynMatrix RegsUpdate_buildLUTForDUC1100(const Camera& camera, double pixelScale, const LutShape& shape,
                                        Radial direction, double& step);

}  // namespace MathLibs
