// Turns the calibration and the configuration into the camera models from which all registers are computed.

#include "camfirm/drivers/PDE/RegsUpdateImpl.h"

using namespace MathLibs;

namespace {

// One axis changes sign as x and y trade places, which keeps this a rotation and not a mirroring.
constexpr Matrix3 kQuarterTurn = {{0, 1, 0, -1, 0, 0, 0, 0, 1}};  // The RGB sensor is mounted across the IR sensor.
constexpr std::uint32_t kLastKnot = Camera::kKnots - 1;

void TablesCopy(Camera& camera, const sTolvinIntrinsics& from) {
  camera.tableLength = Camera::kKnots;
  std::ranges::copy(from.undistortedRadii, camera.undistortedRadii);
  std::ranges::copy(from.distortedRadii, camera.distortedRadii);
}

// Two knots, 0 to 0 and 1 to 1, make the mapping the identity. Entries past tableLength keep their
// old contents.
void NoDistortionSet(Camera& camera) {
  camera.tableLength = 2;
  camera.undistortedRadii[0] = camera.distortedRadii[0] = 0;
  camera.undistortedRadii[1] = camera.distortedRadii[1] = 1;
}

// Takes the calibration's intrinsics or another Camera. The pixel scale is left to the caller, as
// it depends on the engine's scale.
void LensCopy(Camera& camera, const auto& from) {
  camera.focal = from.focal;
  camera.cx = from.cx;
  camera.cy = from.cy;
}

std::uint32_t Pixels(double size) { return Saturate<std::uint32_t>(size); }

}  // namespace

int RegsUpdateImpl::ProduceDefaultChipConfig(const Calibration& calibration) {
  // Columns that bring the target's width up to a multiple of 16: a width of 500 gives 512 - 500 =
  // 12.
  const int padX = Saturate<int>(std::ceil(cfg->targetWidthF / 16) * 16 - cfg->targetWidthF);
  cam[1].position = {};
  cam[1].rotation = kIdentity;
  cfg->directPair ? StereoCamerasSet(calibration, padX) : StructuredLightCamerasSet(calibration);
  ReferenceCamerasSet(calibration);
  // The sign tells on which side the second camera lies and picks the offset's formula below. In
  // structured light the second pose comes from cam[2], because cam[1] stays at the origin.
  baseline = cam[cfg->directPair ? 1 : 2].position[0] - cam[0].position[0];
  OutputCameraSet(calibration, padX);
  // The swap has to wait until here: the reference cameras copy cam[1], and the output camera may
  // read cam[0], both in their unswapped places. What follows uses the swapped order.
  if (cfg->swapSides) std::swap(cam[0], cam[1]);
  RgsPairsSet();

  constexpr double kStereoLeadIn = 4;  // Pixels.
  // Pixels of disparity per unit of inverse depth. A baseline of 50, a focal length of 4 and a
  // pixel of 0.004 give 50000, which is 50 pixels at depth 1000.
  const double gain = baseline * cam[0].focal / cam[0].pixelScale;
  const double offset = !cfg->directPair ? SearchOffset(gain, baseline > 0)
                        : baseline > 0   ? std::ceil(gain / cfg->nearDepth)
                                         : kStereoLeadIn;
  disparityOffset = static_cast<std::uint16_t>(Saturate<int>(offset));

  constexpr unsigned kWindowMax = 16;
  // The window must be even and at most 16. On failure the cameras and the disparity offset are
  // already new, while the thresholds and the conversion below keep their former values.
  if (cfg->rgMode % 2 || cfg->rgMode > kWindowMax) return RegsUpdate::kBadWindow;
  const unsigned area = cfg->rgMode * cfg->rgMode;
  // Both thresholds are given for a 16 x 16 window and shrink with the area. For a window of 8 the
  // area is 64, so 100 becomes 64 * 100 / 256 = 25.
  rgThresholdLow = static_cast<std::uint8_t>(QuotientUp(area * cfg->rgBytes[0], kWindowMax * kWindowMax));
  rgThresholdHigh = static_cast<std::uint8_t>(area * (cfg->chipWord & 0xff) / (kWindowMax * kWindowMax));
  // This is -1 / gain, so an output equal to disparityOffset means the reference plane. With a
  // gain of 50000, a near depth of 300 and the plane at 1000, the structured light offset is 117,
  // and output 0 gives 0.001 + 117 / 50000 = 0.00334, just nearer than 300.
  dxToDispScale = -cam[0].pixelScale / (cam[0].focal * baseline);
  dxToDispOffset = 1 / refPlaneDist - dxToDispScale * disparityOffset;
  return 0;
}

// With a positive baseline the near end sets the shift, otherwise the far end does, taken at an
// inverse depth of 1e-5. For a gain of -50000 and a plane at 1000 that is 49.5, rounded up to 50,
// plus the margin: 60.
double RegsUpdateImpl::SearchOffset(double gain, bool positiveBaseline) const {
  constexpr double kInverseInfinity = 1e-5, kMargin = 10;
  if (positiveBaseline) return std::ceil(gain * (1 / cfg->nearDepth - 1 / refPlaneDist));
  return std::ceil(gain * (kInverseInfinity - 1 / refPlaneDist)) + kMargin;
}

void RegsUpdateImpl::StructuredLightCamerasSet(const Calibration& c) {
  // The scale and the pads must be set before the cameras, whose grid sizes and projector width
  // are computed from these members.
  engineScale = cfg->scale;
  refPadLeft = static_cast<std::uint8_t>(c.refPadLeft);
  refPadRight = static_cast<std::uint8_t>(c.refPadRight);
  const auto set = [&](Camera& camera, const sTolvinIntrinsics& from, std::uint32_t width) {
    LensCopy(camera, from);
    TablesCopy(camera, from);
    camera.maxRadius = from.distortedRadii[kLastKnot];
    camera.fullWidth = width;
    camera.fullHeight = c.irHeight;
    camera.width = GridSize(engineScale, width);
    camera.height = GridSize(engineScale, c.irHeight);
    camera.pixelScale = from.pixelSize / engineScale;
  };
  set(cam[0], c.ir, c.irWidth);
  set(cam[1], c.proj, refPadLeft + c.irWidth + refPadRight);
  cam[0].position = {};
  cam[0].rotation = cam[3].rotation = kIdentity;
  // The left pad moves the image's origin, so the centre moves by as much. It has to follow the
  // copy of the lens, which overwrites cx.
  cam[1].cx += c.proj.pixelSize * refPadLeft;
}

void RegsUpdateImpl::StereoCamerasSet(const Calibration& c, int padX) {
  Camera& rgb = cam[0];
  // The sensor's width runs along the target's height because of the quarter turn. A crop 1280
  // wide on 640 rows makes a grid pixel of 2 sensor pixels.
  const double pixel = c.rgb.pixelSize, gridPixel = pixel * cfg->targetWidth / cfg->targetHeightF;
  const double halfWidth = pixel * c.rgbWidth / 2, halfHeight = pixel * c.rgbHeight / 2;
  rgb.width = rgb.fullWidth = Pixels(cfg->targetWidthF + padX);
  rgb.height = rgb.fullHeight = Pixels(cfg->targetHeightF);
  rgb.focal = c.rgb.focal;
  rgb.pixelScale = gridPixel;
  // The new x axis is the sensor's y axis reversed, hence the minus before cy. The crop is
  // centred, so half of what it cuts off shifts the centre, and the padding lies on the left.
  rgb.cx = gridPixel * padX + gridPixel * cfg->targetWidthF - c.rgb.cy + pixel * (c.rgbHeight - cfg->targetHeight) / 2;
  rgb.cy = c.rgb.cx - pixel * (c.rgbWidth - cfg->targetWidth) / 2;
  rgb.position = Vector3::From(c.rgbPosition);
  rgb.maxRadius = std::sqrt(halfWidth * halfWidth + halfHeight * halfHeight);
  rgb.rotation = Matrix3::From(c.rgbRotation) * kQuarterTurn;
  TablesCopy(rgb, c.rgb);

  // The IR image is scaled to the RGB camera's focal length in pixels, in steps of 1/32.
  refPadLeft = refPadRight = 0;
  // A nonzero chipScale overrides the computed scale. The lenses come from the stored calibration,
  // not from the argument. Focal lengths of 700 and 1000 pixels give 32 * 0.7 = 22.4, rounded to
  // 22, so 0.6875.
  engineScale = cfg->chipScale
                    ? cfg->chipScale
                    : std::round(32 * (calib.rgb.focal / gridPixel) * calib.ir.pixelSize / calib.ir.focal) / 32;
  Camera& ir = cam[1];
  ir.fullWidth = c.irWidth;
  ir.fullHeight = c.irHeight;
  ir.width = GridSize(engineScale, c.irWidth);
  ir.height = GridSize(engineScale, c.irHeight);
  ir.pixelScale = c.ir.pixelSize / engineScale;
  ir.maxRadius = c.ir.undistortedRadii[kLastKnot];
  LensCopy(ir, c.ir);
  TablesCopy(ir, c.ir);
}

void RegsUpdateImpl::ReferenceCamerasSet(const Calibration& c) {
  refPlaneDist = c.refPlaneDist;
  refPlaneNormal = Vector3::From(c.refPlaneNormal);
  // Relies on cam[1] being complete. The full sizes are not copied.
  for (Camera* camera : {&cam[2], &cam[3]}) {
    LensCopy(*camera, cam[1]);
    camera->width = cam[1].width;
    camera->height = cam[1].height;
    camera->pixelScale = cam[1].pixelScale;
    camera->maxRadius = cam[1].maxRadius;
  }
  cam[2].position = Vector3::From(c.refToCamTranslation);
  cam[2].rotation = Matrix3::From(c.refToCamRotation);
  NoDistortionSet(cam[2]);
  cam[3].position = Vector3::From(c.refOrigin);
  cam[3].tableLength = Camera::kKnots;
  for (std::uint32_t i = 0; i < Camera::kKnots; ++i)
    cam[3].undistortedRadii[i] = cam[3].distortedRadii[i] = i == 1 || i == kLastKnot;
}

void RegsUpdateImpl::OutputCameraSet(const Calibration& c, int padX) {
  if (!cfg->chipFlag && !cfg->directPair) {
    outCam.width = 552;
    outCam.height = 656;
    outCam.position = {};
    outCam.rotation = kIdentity;
    // The fixed width still covers the whole IR image: at an irWidth of 1104 each output pixel
    // spans two sensor pixels.
    outCam.pixelScale = c.ir.pixelSize * c.irWidth / outCam.width;
    LensCopy(outCam, c.ir);
    NoDistortionSet(outCam);
    return;
  }

  // The view of the RGB camera.
  const double width = cfg->targetWidthF, height = cfg->targetHeightF, pixel = c.rgb.pixelSize;
  const double gridPixel = pixel * cfg->targetWidth / height;
  outCam.width = Pixels(width);
  outCam.height = Pixels(height);
  outCam.position = Vector3::From(c.rgbPosition);
  outCam.rotation = Matrix3::From(c.rgbRotation) * kQuarterTurn;
  outCam.pixelScale = gridPixel;
  outCam.focal = c.rgb.focal;
  TablesCopy(outCam, c.rgb);
  if (cfg->chipFlag) {
    // Written out, this gives the same centre as StereoCamerasSet without the padding, since
    // gridPixel * height equals pixel * targetWidth. It does not read cam[0], so it also works for
    // structured light.
    const double along = pixel * cfg->targetWidth / 2 + c.rgb.cx - pixel * c.rgbWidth / 2 - gridPixel * height / 2;
    const double across = c.rgb.cy - pixel * c.rgbHeight / 2 + pixel * cfg->targetHeight / 2 - gridPixel * width / 2;
    outCam.cx = gridPixel * width / 2 - across;
    outCam.cy = gridPixel * height / 2 + along;
    return;
  }
  const Matrix3& r = outCam.rotation;
  // The output has no padding, so its share of the centre is taken off again.
  outCam.cx = cam[0].cx - gridPixel * padX;
  outCam.cy = cam[0].cy;
  outCam.maxRadius = cam[0].maxRadius;
  const double pitch = std::atan2(-r(2, 0), std::sqrt(r(2, 1) * r(2, 1) + r(2, 2) * r(2, 2)));
  // Angles about x, y and z, in thousandths of a radian.
  outCam.eulerAngles = Vector3{{std::atan2(r(2, 1), r(2, 2)), pitch, std::atan2(r(1, 0), r(0, 0))}} * 1000;
}

// The engine's map has half the resolution of the first camera, less a border. The first RGS unit carries it into the
// view of the second camera, and the second unit from there into the output's.
void RegsUpdateImpl::RgsPairsSet() {
  constexpr double kBorder = 4;  // Pixels of the map.
  // The pair receives a copy, so cam[0] itself keeps its full resolution. The scale is doubled
  // before the border is taken off, because the border counts in map pixels.
  Camera& map = rgsPair[0].A = cam[0];
  map.pixelScale *= 2;
  map.cx -= kBorder * map.pixelScale;
  map.cy -= kBorder * map.pixelScale;
  map.width /= 2;
  map.height /= 2;
  // With the sides swapped, the first unit goes straight to the output camera.
  if (cfg->swapSides) {
    rgsPair[1].A = map;
    CopyCamParams(rgsPair[0].B, outCam);
    return;
  }

  Camera& view = rgsPair[0].B = cam[cfg->directPair ? 1 : 2];
  // In structured light the engine's scale cancels out, leaving the sensor's pixel size times its
  // width over the output's width.
  const double scale = cfg->scale, pixel = map.pixelScale * scale * cam[0].fullWidth / 2 / outCam.width;
  // Keeps the centre's distance from the middle of the image while the grid changes. It needs the
  // old pixel scale and size, so these may be replaced only afterwards.
  view.cx = view.cx - view.pixelScale * view.width / 2 + pixel * outCam.width / 2 + pixel * scale * refPadLeft / 2;
  view.cy = view.cy - view.pixelScale * view.height / 2 + pixel * outCam.height / 2;
  // Cancels the parallax at the reference plane: for a distance of 50, a focal length of 4 and a
  // plane at 1000 the centre moves by 0.2.
  if (!cfg->directPair) view.cx += (view.position[0] - map.position[0]) * view.focal / refPlaneDist;
  view.pixelScale = pixel;
  view.height = outCam.height;
  // Room for the pads, rounded up to a multiple of 4: a scale of 0.5 with pads of 10 and 10 adds 5
  // to 552, and 557 becomes 560.
  view.width = Pixels(std::ceil(std::ceil(scale * (refPadLeft + refPadRight) / 2 + outCam.width) / 4) * 4);
  view.rotation = outCam.rotation;
  // The second unit reads what the first one writes, so it must get the view after its last
  // change.
  rgsPair[1].A = view;
  CopyCamParams(rgsPair[1].B, outCam);
}
