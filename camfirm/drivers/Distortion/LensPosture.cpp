#include "camfirm/drivers/Distortion/LensPosture.h"

#include <cmath>

#include "camfirm/common/math/Arithmetic.h"

namespace {

// The functions of gravity's direction that the shifts are fitted to, and the coefficients of one fit.
enum Term { kOne, kSinEl, kCosEl, kEl, kCosAzCosEl, kSinAzCosEl, kSinAz, kTerms };
using Terms = float[kTerms];

struct Direction {
  explicit Direction(const _sVector3d& gravity) {
    const double x = gravity.x, y = gravity.y;
    const auto azimuth = static_cast<float>(std::atan2(y, x));
    const auto elevation = static_cast<float>(std::atan2(double{gravity.z}, std::sqrt(x * x + y * y)));
    const float cosine = std::cos(elevation);
    terms[kOne] = 1;
    terms[kSinEl] = std::sin(elevation);
    terms[kCosEl] = cosine;
    terms[kEl] = elevation;
    terms[kCosAzCosEl] = std::cos(azimuth) * cosine;
    terms[kSinAzCosEl] = std::sin(azimuth) * cosine;
    terms[kSinAz] = std::sin(azimuth);
  }

  float Fit(const Terms& coefficients) const {
    float sum = 0;
    for (int i = 0; i < kTerms; ++i) sum += terms[i] * coefficients[i];
    return sum;
  }

  Terms terms;
};

struct Fits {
  Terms x, y;
};

constexpr Fits kShift[] = {
    {{0, 1.034086f, 0, 0, 0, 4.864801f, 0}, {0, 0, 0, 0, 2.510263f, 0.240303f, 0}},
    {{0, 0, 0.4442f, 0, -0.4507f, 3.221f, 0}, {0, -0.5483f, 0, 0, 3.727f, -0.3952f, 0}},
};

// Modules whose pose is of version kFloatPoseVersion have fits of their own, in pixels, which include the posture at
// the calibration. The shift that both lenses have in common is taken out.
constexpr Fits kPixelShift[] = {
    {{-2.3899f, 0, 0.4297f, -0.2925f, 1.8906f, 0.9063f, 0},
     {-5.50351f, -3.34399f, 0.61617f, -0.36738f, 4.74256f, 0.84921f, 0}},
    {{2.59675f, -0.825f, 0.33823f, 0, -4.2379f, 5.48039f, 0},
     {-8.91112f, -3.63707f, 0.77067f, 0, 9.48073f, -5.1313f, 0}},
};
constexpr Fits kCommonShift = {{0, 0.13094f, 0, 0, -0.755935f, -0.210135f, 0},
                               {0, 0.60667f, 0, 0, 0.313285f, 0, -0.141368f}};
constexpr float kCommonScale = 2.24f * 2.5047438f;
constexpr float kDestinationScale = kCommonScale / 1.22f * 0.969697f;
constexpr float kDestinationDivisor = -1.6f;

bool IsCalibratedFacingUp(const sDistortionCalData* record, const sDistExtCalData& pose) {
  constexpr std::uint32_t kFirstVersionWithPosture = 0xC303;
  if (pose.version == sExtBaseCalData::kSensorVersion && pose.postureFlag == 1) return true;
  return record && record->version >= kFirstVersionWithPosture && record->dual_info_CalibrationPosture == 1;
}

}  // namespace

LensShift unshifted_pc(eDistLens lens, const _sVector3d& gravity) {
  const Direction direction(gravity);
  const Fits& fits = kShift[lens];
  return {-direction.Fit(fits.x), -direction.Fit(fits.y)};
}

LensShift PostureCorrection_12616(eDistLens lens, const _sVector3d& gravity) {
  const Direction direction(gravity);
  const auto shift = [&](const Terms& own, const Terms& common) {
    const float scale = lens == DIST_LENS_SOURCE ? kCommonScale : kDestinationScale;
    const float moved = direction.Fit(own) - direction.Fit(common) * scale;
    return lens == DIST_LENS_SOURCE ? -moved : moved / kDestinationDivisor;
  };
  return {shift(kPixelShift[lens].x, kCommonShift.x), shift(kPixelShift[lens].y, kCommonShift.y)};
}

LensShift PostureCorrection(eDistLens lens, const sDistortionCalData* record, const sDistExtCalData& pose,
                            const _sVector3d& gravity, float pixelSizeMm) {
  if (pose.version == sExtBaseCalData::kFloatPoseVersion) return PostureCorrection_12616(lens, gravity);
  const _sVector3d reference = IsCalibratedFacingUp(record, pose) ? _sVector3d{0, 0, 1} : _sVector3d{-1, 0, 0};
  const LensShift now = unshifted_pc(lens, gravity), then = unshifted_pc(lens, reference);
  const float pixelUm = pixelSizeMm * 1000;
  return {Quotient(now.x - then.x, pixelUm), Quotient(now.y - then.y, pixelUm)};
}
