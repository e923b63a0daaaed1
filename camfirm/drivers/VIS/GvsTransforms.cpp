// The warps that turn the picture of the camera into that of the virtual one.

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/VIS/Gvs.h"
#include "camfirm/drivers/VIS/Rotations.h"

namespace {

constexpr float kNegligible = 1e-8f;

struct Point {
  float x, y;
};

// Enlarges the picture about a point. A zoom of 0 stands for none.
GvsMatrix ZoomAbout(double x, double y, float zoom) {
  const double scale = zoom > 0 ? 1.0 / zoom : 1;
  return {static_cast<float>(scale),
          0,
          static_cast<float>(x * (1 - scale)),
          0,
          static_cast<float>(scale),
          static_cast<float>(y * (1 - scale)),
          0,
          0,
          1};
}

GvsMatrix PureZoom(std::int32_t width, std::int32_t height, float zoom) {
  return ZoomAbout((width - 1) / 2.0, (height - 1) / 2.0, zoom);
}

GvsMatrix Product(const GvsMatrix& a, const GvsMatrix& b) {
  GvsMatrix product;
  for (int row = 0; row < 3; ++row)
    for (int column = 0; column < 3; ++column)
      product[3 * row + column] =
          a[3 * row] * b[column] + a[3 * row + 1] * b[3 + column] + a[3 * row + 2] * b[6 + column];
  return product;
}

GvsMatrix Blend(const GvsMatrix& transform, const GvsMatrix& zoom, float share) {
  GvsMatrix blend;
  for (std::size_t i = 0; i < blend.size(); ++i) blend[i] = share * transform[i] + (1 - share) * zoom[i];
  return blend;
}

void MakeAffine(GvsMatrix& transform) {
  transform[6] = transform[7] = 0;
  transform[8] = 1;
}

float Row(const GvsMatrix& m, int row, Point p) { return m[3 * row] * p.x + m[3 * row + 1] * p.y + m[3 * row + 2]; }

// The valid input without half a pixel on each side.
struct Bounds {
  explicit Bounds(const _sGvsRect& valid)
      : low{valid.x + 0.5f, valid.y + 0.5f},
        high{valid.x + valid.width - 1 - 0.5f, valid.y + valid.height - 1 - 0.5f} {}

  Point low, high;
};

// With `numerator / depth` outside the range, returns the share of the transform at which the blend lies on the bound.
float AxisBlendLimit(float numerator, float depth, float zoomed, float low, float high) {
  const float position = std::fabs(depth) > kNegligible ? numerator / depth : numerator * depth;
  if (position >= low && position <= high) return 1;
  const float bound = position > high ? high : low;
  const float denominator = (numerator - zoomed) - bound * (depth - 1);
  return std::fabs(denominator) < kNegligible ? -1 : (bound - zoomed) / denominator;
}

float GVSCornerBlendLimit(const GvsMatrix& transform, const GvsMatrix& zoom, const Bounds& bounds, Point corner) {
  const float depth = Row(transform, 2, corner);
  const float x = AxisBlendLimit(Row(transform, 0, corner), depth, Row(zoom, 0, corner), bounds.low.x, bounds.high.x);
  const float y = AxisBlendLimit(Row(transform, 1, corner), depth, Row(zoom, 1, corner), bounds.low.y, bounds.high.y);
  return y < x || y != y ? y : x;
}

// The scaler keeps only a few lines, so a row of the output may cross only that many rows of the input.
struct SkewLimit {
  static SkewLimit For(std::int32_t width) {
    constexpr std::int32_t kNarrow = 2048;
    return width <= kNarrow ? SkewLimit{21, 20.999f} : SkewLimit{9, 8.999f};
  }

  float rows, clamp;
};

// Turns the row about its middle until it crosses no more rows than allowed, and moves it back into the valid input.
void GVSLimitBandSkew(GvsMatrix& m, const _sTransformContext& frame, std::int32_t row) {
  constexpr double kLeast = 1e-10;
  const SkewLimit limit = SkewLimit::For(frame.inWidth);
  const double left = frame.marginX, right = frame.inWidth - 1 - frame.marginX, centre = (left + right) / 2;
  const double depthLeft = m[6] * left + m[7] * row + m[8], depthRight = m[6] * right + m[7] * row + m[8];
  if (!(std::fabs(depthLeft) > kLeast && std::fabs(depthRight) > kLeast)) return;

  const auto inputRow = [&](double x, double depth) { return (m[3] * x + m[4] * row + m[5]) / depth; };
  const double span = inputRow(right, depthRight) - inputRow(left, depthLeft);
  if (!(std::fabs(span) > limit.rows)) return;

  const double divisor = (right - centre) * depthLeft - (left - centre) * depthRight;
  if (std::fabs(divisor) <= kLeast) return;
  const double middle = m[4] * row + m[5] + centre * m[3];
  const double slope = m[3];
  m[3] = (depthLeft * depthRight * std::copysign(limit.clamp, span) + (depthRight - depthLeft) * middle) / divisor;
  m[5] += centre * (slope - m[3]);

  const double first = frame.validInput.y, last = first + frame.validInput.height - 1;
  const auto moveTo = [&](double target, double x, double depth) { m[5] = target * depth - m[3] * x - m[4] * row; };
  const bool falls = inputRow(left, depthLeft) < inputRow(right, depthRight);
  const double upperX = falls ? left : right, upperDepth = falls ? depthLeft : depthRight;
  const double lowerX = falls ? right : left, lowerDepth = falls ? depthRight : depthLeft;
  if (inputRow(upperX, upperDepth) < first)
    moveTo(first + 0.5, upperX, upperDepth);
  else if (inputRow(lowerX, lowerDepth) > last)
    moveTo(last - 0.5, lowerX, lowerDepth);
}

// The correction of a row between two slices.
GvsMatrix BandTransform(const _sGVSStorageCore& core, const _sGVSPicInData& pic, std::size_t band, std::int32_t row) {
  const _sTransformContext& frame = core.transform;
  const std::int32_t lastSlice = frame.slices - 1;
  const float position =
      Clamp(static_cast<float>(lastSlice * row) / std::max(frame.inHeight - 1, 1), 0, static_cast<float>(lastSlice));
  const std::int32_t slice = std::min(static_cast<std::int32_t>(position), lastSlice - 1);
  const _sQuaternion from = core.sliceCorrection[slice], to = core.sliceCorrection[slice + 1];
  const _sQuaternion rotation = GVSInterpolateQuaternionsByAngle(&from, &to, position - slice, 0);
  const bool hasShift = core.lensShiftEnable && band < kGvsBandShifts;
  const _sPosition shift = hasShift ? core.hallShift[band] : _sPosition{};
  return GVSComputeTransformFromCameraMotion(rotation, core, pic, &shift);
}

void BandLimit(GvsMatrix& transform, const _sTransformContext& frame, float zoom, std::int32_t row) {
  if (frame.IsAffine()) MakeAffine(transform);
  if (frame.slices >= 2 && frame.clampEnable && frame.clampAlpha < 1)
    transform = Blend(transform, PureZoom(frame.inWidth, frame.inHeight, zoom), frame.clampAlpha);
  if (frame.warpMode == _sTransformContext::kLimitedSkew) GVSLimitBandSkew(transform, frame, row);
}

}  // namespace

float GVSFocalLength(const _sCameraCharacterizationData& camera, float focusPosition) {
  return focusPosition < camera.focusThreshold ? camera.focalNear0 + camera.focalNear1 * focusPosition
                                               : camera.focalFar0 + camera.focalFar1 * focusPosition;
}

// The transform is K R K', with the rotation R between the cameras and the projection K, which scales by the focal
// length and puts the optical axis at the principal point; K' is its inverse. The picture's axes are exchanged against
// the attitude's.
GvsMatrix GVSComputeTransformFromCameraMotion(_sQuaternion rotation, const _sGVSStorageCore& core,
                                              const _sGVSPicInData& pic, const _sPosition* shift) {
  constexpr double kPixelPitch = 1.4;  // micrometres
  const _sCameraCharacterizationData& camera = core.camera;
  const double focal = pic.focalPx != 0 ? pic.focalPx : GVSFocalLength(camera, pic.focusPosition) * camera.pixelScale;
  const double centreX = camera.principalX, centreY = camera.principalY;
  const GvsMatrix zoom = ZoomAbout(centreX, centreY, pic.zoom);
  if (focal == 0) return zoom;
  if (camera.mirror) rotation = {rotation.w, -rotation.x, rotation.y, -rotation.z};

  double r[9];
  GVSRotationMatrixFromQuaternion(r, rotation.w, rotation.y, rotation.x, rotation.z);
  for (int row = 0; row < 3; ++row) {
    double* const terms = r + 3 * row;
    terms[0] /= focal;
    terms[1] /= focal;
    terms[2] -= terms[0] * centreX + terms[1] * centreY;
  }
  GvsMatrix transform;
  for (int column = 0; column < 3; ++column) {
    transform[column] = focal * r[column] + centreX * r[6 + column];
    transform[3 + column] = focal * r[3 + column] + centreY * r[6 + column];
    transform[6 + column] = r[6 + column];
  }

  if (shift && core.lensShiftEnable) {
    const float pixels = camera.pixelScale * pic.focalRatio / (pic.unscaledShift ? 1 : kPixelPitch);
    transform[2] += shift->x * pixels;
    transform[5] += shift->y * pixels;
  }
  return pic.zoom > 0 ? Product(transform, zoom) : transform;
}

void GVSComputeTranslationFromCameraMotion(_sQuaternion rotation, const _sCameraCharacterizationData& camera,
                                           const _sPicMetadata& pic, _sPosition& out) {
  const float sign = camera.mirror ? -1 : 1;
  const float w = rotation.w, x = sign * rotation.x, y = rotation.y, z = sign * rotation.z;
  const double depth = 1.0 - 2 * y * y - 2 * x * x;
  if (!(std::fabs(depth) >= kNegligible)) return;
  const double focal = pic.focalPx != 0 ? pic.focalPx : GVSFocalLength(camera, pic.focusPosition) * camera.pixelScale;
  out = {static_cast<float>((2 * y * z - 2 * w * x) * focal / depth),
         static_cast<float>((2 * w * y + 2 * x * z) * focal / depth)};
}

int GVSFindBestPerspectiveTransform(GvsMatrix& transform, std::int32_t width, std::int32_t height, std::int32_t insetX,
                                    std::int32_t insetY, const _sGvsRect& valid, bool affine, float zoom,
                                    float* alphaOut) {
  const GvsMatrix pureZoom = PureZoom(width, height, zoom);
  const Bounds bounds(valid);
  GvsMatrix wanted = transform;
  if (affine) MakeAffine(wanted);

  float alpha = 1;
  const float left = insetX, top = insetY, right = width - 1 - insetX, bottom = height - 1 - insetY;
  for (const Point corner : {Point{left, top}, {right, top}, {left, bottom}, {right, bottom}}) {
    const float limit = GVSCornerBlendLimit(wanted, pureZoom, bounds, corner);
    if (!(limit >= 0)) return -1;
    alpha = std::min(alpha, limit);
  }
  if (alphaOut) *alphaOut = alpha;
  transform = alpha < 1 ? Blend(wanted, pureZoom, alpha) : wanted;
  return 0;
}

void GVSComputeTransforms(const _sGVSStorageCore& core, const _sGVSPicInData& pic,
                          std::span<GvsMatrix, kGvsBandsMax> out) {
  const _sTransformContext& frame = core.transform;
  const GvsMatrix zoom = ZoomAbout(core.camera.principalX, core.camera.principalY, pic.zoom);
  std::int32_t row = frame.marginY;
  for (std::size_t band = 0; band < out.size() && row < frame.inHeight - frame.marginY; ++band, row += frame.bandRows) {
    if (frame.identity) {
      out[band] = zoom;
    } else if (band > 0 && frame.slices == 1) {
      out[band] = out[0];
    } else {
      out[band] = frame.slices >= 2 ? BandTransform(core, pic, band, row) : core.sliceMatrix[0];
      BandLimit(out[band], frame, pic.zoom, row);
    }
  }
}
