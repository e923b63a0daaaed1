// The DSC area takes the distortion out of both ends of a match. The DXC area then brings them into a common rectified
// frame, in which their horizontal distance is the disparity.

#include "camfirm/drivers/PDE/RegsUpdateImpl.h"

using namespace DSIFixedPoint;
using namespace MathLibs;

namespace {

constexpr LutShape kDscTable = {.entries = 316, .baseExponent = 12, .fractionBits = 10, .fineStep = 4, .fineRegion = 2};
constexpr LutShape kDscSpareTable = {
    .entries = 140, .baseExponent = 13, .fractionBits = 10, .fineStep = 2, .fineRegion = 2};
constexpr std::uint32_t kIndexLimit = std::min(kDscTable.LastIndex(), kDscSpareTable.LastIndex());

// Cameras at one position see every plane alike.
constexpr double kAnyDepth = 1000;

// The contents of the DXC area. The defaults bypass it.
struct Rectification {
  Matrix3 first = kIdentity;
  Matrix3 second = kIdentity;
  Point firstOffset = {};
  Point secondOffset = {};
  double depthScale = 1;
  double referenceDisparity = 0;
  double axial[4] = {0, 0, 0, 1};  // From depth in the rectified frame to depth along the output camera's axis.
};

Camera Centred(Camera camera, const Camera& image) {
  camera.cx -= image.pixelScale * image.width / 2;
  camera.cy -= image.pixelScale * image.height / 2;
  return camera;
}

// From the reference image through the reference plane into the rectified frame.
Matrix3 ReferenceHomography(const RegsUpdateImpl& p, const Camera& projector, const Camera& rectified) {
  Camera origin = Centred(p.cam[3], projector);
  const Matrix3 toOrigin = RegsUpdate_calcHomographyCoefficients(projector, origin, p.refPlaneNormal, p.refPlaneDist);
  origin.focal = rectified.focal;
  origin.pixelScale = p.cam[2].pixelScale;
  origin.cx = origin.cy = 0;
  origin.rotation = rectified.rotation;
  const Matrix3 h = RegsUpdate_calcHomographyCoefficients(Centred(p.cam[2], p.cam[2]), origin, kAnyDepth) * toOrigin;
  return h / h[8];
}

// The rectified frame has its x axis along the baseline, and its z axis as near to the first camera's as that allows.
void Rectify(const RegsUpdateImpl& p, Rectification& r) {
  constexpr double kDisparityMax = 512;
  const PCEDepthConfig& cfg = *p.cfg;
  const int own = cfg.swapSides && !cfg.directPair;
  const Camera camera = Centred(p.cam[own], p.cam[own]), partner = Centred(p.cam[1 - own], p.cam[1 - own]);
  const Vector3 base = (cfg.directPair ? partner : p.cam[2]).position - camera.position;
  const Vector3 x = base / (base[0] < 0 ? -Norm(base) : Norm(base));
  const Vector3 axis = p.cam[0].OpticalAxis(), upright = axis - x * Dot(x, axis);
  const Vector3 z = upright / Norm(upright), y = Cross(z, x);

  Camera rectified = camera;
  rectified.cx = rectified.cy = 0;
  rectified.rotation = {{x[0], y[0], z[0], x[1], y[1], z[1], x[2], y[2], z[2]}};
  r.first = RegsUpdate_calcHomographyCoefficients(camera, rectified, kAnyDepth);
  rectified.position = partner.position;
  r.second = cfg.directPair ? RegsUpdate_calcHomographyCoefficients(partner, rectified, kAnyDepth)
                            : ReferenceHomography(p, partner, rectified);

  if (cfg.swapSides) std::swap(r.first, r.second);
  const Camera &first = cfg.swapSides ? partner : camera, &second = cfg.swapSides ? camera : partner;
  r.firstOffset = {first.width / -2.0, first.height / -2.0};
  r.secondOffset = {second.width / -2.0 - cfg.rectParamA + p.predOffsetX,
                    second.height / -2.0 - cfg.rectParamB + p.predOffsetY};

  const double focal = camera.focal / camera.pixelScale;
  r.depthScale = (cfg.swapSides ? -1 : 1) * std::fabs(p.baseline / Norm(base));
  r.referenceDisparity =
      std::min((cfg.directPair ? 0 : focal * p.baseline / p.refPlaneDist) + p.disparityOffset, kDisparityMax);
  const Vector3 view = p.outCam.OpticalAxis();
  r.axial[0] = Dot(view, p.outCam.position - camera.position) / (focal * p.baseline);
  r.axial[1] = Dot(x, view) / focal;
  r.axial[2] = Dot(y, view) / focal;
  r.axial[3] = Dot(z, view);
}

// Stereo disparities are converted to the units of structured light, so that the two maps can be merged.
void StructuredLightUnitsApply(const RegsUpdateImpl& p, Rectification& r) {
  const double unit = p.cam[1].pixelScale * p.engineScale / 0.8 / (p.cam[1].focal * p.cam[2].position[0]);
  const double infinity = std::ceil((1 / unit) * (0.00001 - 1 / p.refPlaneDist));
  r.depthScale = -(p.cam[0].pixelScale / p.cam[0].focal / p.cam[0].position[0]) / unit;
  r.referenceDisparity = (1 / p.refPlaneDist + (infinity + 10) * unit) / unit;
}

}  // namespace

int RegsUpdateImpl::ProduceDscConfig() {
  enum : std::uint32_t {
    kControl = 0,
    kSpareSteps = 0x44,
    kIndexLimits = 0x54,
    kSpareControl = 0x5c,
    kSpareTables = 0xd00
  };
  constexpr std::uint32_t kGeometry[2] = {0x04, 0x1c}, kSteps[2] = {0x34, 0x3c}, kTables[2] = {0x200, 0x800};
  constexpr double kBorder = 8, kReach = 2000;  // Pixels.
  const Area dsc = regs->At(kDsc);
  const Point shifts[2] = {{0, 0}, {cfg->rectParamA - predOffsetX, cfg->rectParamB - predOffsetY}};
  LutShape shape = kDscTable;
  shape.limit = kIndexLimit;

  dsc.Set(kControl, kEnable, 1);
  for (int i = 0; i < 2; ++i) {
    double step;
    dsc.SetTable(kTables[i], {20, 19},
                 RegsUpdate_buildLUTForDUC1100(cam[i], cam[i].pixelScale, shape, Radial::Undistort, step).Values());
    dsc.SetXY(kGeometry[i], {20, 9}, cam[i].CentreX() - kBorder + shifts[i].x,
              cam[i].CentreY() - kBorder + shifts[i].y);
    dsc.SetXY(kGeometry[i] + 8, {21, 9}, -kReach, -kReach);
    dsc.SetXY(kGeometry[i] + 16, {21, 9}, kReach, kReach);
    dsc.Fill(kSteps[i], 2, 20, Fix(step));
  }
  dsc.Fill(kSpareSteps, 4, 24, 0);
  dsc.Fill(kIndexLimits, 2, 26, (kIndexLimit - 1) * 64);
  dsc.Set(kSpareControl, kEnable, 0);
  for (std::uint32_t table = 0; table < 12; ++table)
    dsc.Fill(kSpareTables + 0x300 * table, kDscSpareTable.entries, 20, 0);
  return 0;
}

int RegsUpdateImpl::ProduceDxcConfig() {
  enum : std::uint32_t {
    kControl = 0,
    kSecondOffset = 0x04,
    kFirstOffset = 0x0c,
    kDepthScale = 0x14,
    kDepthTerms = 0x18,
    kReferenceDisparity = 0x20,
    kAxialSlopes = 0x24,
    kAxialOffset = 0x2c,
    kAxialScale = 0x30,
    kConfidenceRange = 0x38,
    kSecondMatrix = 0x40,
    kFirstMatrix = 0x58,
    kStereo = 0x7c
  };
  constexpr Format kAffineRow[] = {{26, 24}, {26, 24}, {27, 14}}, kLastRow[] = {{31, 34}, {31, 34}, {23, 22}};
  constexpr std::uint32_t kRowBytes = 12;
  constexpr double kDepthScaleLimit = 8;

  Rectification r = {.referenceDisparity = static_cast<double>(disparityOffset)};
  if (!cfg->dxcFlag) Rectify(*this, r);
  if (cfg->directPair) StructuredLightUnitsApply(*this, r);
  if (cfg->directPair && !(std::fabs(r.depthScale) < kDepthScaleLimit)) return RegsUpdate::kMapTooCoarse;

  const Area dxc = regs->At(kDxc);
  dxc.SetLow(kControl, 2, 3);
  dxc.SetXY(kSecondOffset, {20, 8}, r.secondOffset.x, r.secondOffset.y);
  dxc.SetXY(kFirstOffset, {20, 8}, r.firstOffset.x, r.firstOffset.y);
  dxc.SetFixed(kDepthScale, {24, 20}, r.depthScale);
  dxc.SetLow(kDepthTerms, 21, 0);
  dxc.SetLow(kDepthTerms + 4, 25, 0);
  dxc.SetFixed(kReferenceDisparity, {21, 10}, r.referenceDisparity);
  dxc.SetXY(kAxialSlopes, {19, 28}, r.axial[1], r.axial[2]);
  dxc.SetFixed(kAxialOffset, {16, 25}, r.axial[0]);
  dxc.SetFixed(kAxialScale, {24, 23}, r.axial[3]);
  dxc.SetPair(kConfidenceRange, 8, 0, 0xff);
  // Of the second image only the column is needed.
  dxc.SetMatrix(kSecondMatrix, kAffineRow, &r.second[0]);
  dxc.SetMatrix(kSecondMatrix + kRowBytes, kLastRow, &r.second[6]);
  dxc.SetMatrix(kFirstMatrix, kAffineRow, &r.first[0]);
  dxc.SetMatrix(kFirstMatrix + kRowBytes, kAffineRow, &r.first[3]);
  dxc.SetMatrix(kFirstMatrix + 2 * kRowBytes, kLastRow, &r.first[6]);
  dxc.Set(kStereo, kEnable, cfg->directPair != 0);
  return 0;
}
