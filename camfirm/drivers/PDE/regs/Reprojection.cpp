// The two RGS/RFV units, each of which carries a disparity map from a camera A into the grid of a camera B. A pixel x
// of inverse depth u lands at H x + u e, where H is the homography at infinity and e the epipole.

#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/drivers/PDE/RegsUpdateImpl.h"

using namespace DSIFixedPoint;
using namespace MathLibs;

namespace {

// Words of an area, beside those in TolvinRegs.h.
enum : std::uint32_t {
  kOutputOrigin = 0x04,
  kHoleFilling = 0x0c,
  kSplatSizes = 0x24,
  kDisparityLimits = 0x28,
  kSourceMin = 0x40,
  kSourceMax = 0x44,
  kSourceSteps = 0x48,
  kStereoReach = 0x50,
  kTargetMin = 0x5c,
  kTargetMax = 0x64,
  kTargetSteps = 0x6c,
  kSpareSteps = 0x74,
  kIndexLimits = 0x84,
  kPolynomial = 0xc4,
  kEpipoleOffsets = 0xd0,
  kEpipoleSpare = 0xd8,
  kEpipole = 0xdc,
  kEpipoleSlopes = 0xe4,
  kTargetTable = 0x300,
  kSourceTable = 0x480,
  kSpareTables = 0x5b0,
};
constexpr std::uint32_t kRoundings[] = {0xbc, 0x118};

constexpr Format kMatrixFormats[] = {{26, 24}, {26, 24}, {25, 12}, {26, 24}, {26, 24},
                                     {25, 12}, {31, 34}, {31, 34}, {24, 22}};
constexpr Format kScaleFormat = {23, 17}, kTargetCentreFormat = {18, 7};
constexpr LutShape kTableShape = {
    .entries = 76, .baseExponent = 14, .fractionBits = 10, .fineStep = 2, .fineRegion = 2};
constexpr LutShape kSpareShape = {
    .entries = 16, .baseExponent = 16, .fractionBits = 10, .fineStep = 0, .fineRegion = 0};

double Quartic(const double (&q)[5], double x) {
  return q[1] * x + q[0] + q[2] * std::pow(x, 2) + q[3] * std::pow(x, 3) + q[4] * std::pow(x, 4);
}

struct Quadratic {
  double square;
  double linear;
  double constant;
};

// The inverse depth u = slope * d + intercept of a disparity d, as seen from `axial` further along the optical axis.
// The quartics are a fit of u / (1 + axial * u) over the working range.
Quadratic InverseDepthPolynomial(double slope, double intercept, double axial) {
  double a = 0, b = 0, c = 1;
  if (axial != 0) {
    a = Quartic(
        {1.102740098525856e-10, -0.999999966914988, 0.011039371132776, -1.037937287708287e-04, 9.463922584672482e-07},
        axial);
    c = Quartic({0.999999999999605, -1.144642326119051e-10, -2.453525427235669e-05, 3.033059709007154e-07,
                 -3.085868774908691e-09},
                axial);
    b = Quartic({9.82304383217777e-17, 2.801983895882887e-14, 5.430460587647579e-09, -7.110416730675044e-11,
                 7.434758025171421e-13},
                axial);
  }
  return {a * slope * slope, c * slope + 2 * a * slope * intercept, b + c * intercept + a * intercept * intercept};
}

// The affine map from the output camera's pixels to those of the cropped and resized output.
Matrix3 Resampling(const RegsUpdateImpl& p) {
  const PCEDepthConfig& cfg = *p.cfg;
  const double toMap = cfg.scale * 0.5 * (p.outCam.width / (cfg.scale * p.cam[0].fullWidth * 0.5));
  const auto end = [&](int last, std::uint32_t full) {
    return toMap * static_cast<std::int16_t>(cfg.cropGiven ? last + 1 : full);
  };
  const double left = cfg.cropGiven ? toMap * cfg.cropX0 : 0, top = cfg.cropGiven ? toMap * cfg.cropY0 : 0;
  const double x = cfg.outWidth / (end(cfg.cropX1, p.cam[0].fullWidth) - left);
  const double y = cfg.outHeight / (end(cfg.cropY1, p.cam[0].fullHeight) - top);
  return {{x, 0, -left * x, 0, y, -top * y, 0, 0, 1}};
}

void MappingSet(Area area, const Matrix3& h, const Vector3& epipole, Quadratic depth) {
  const double norm = std::max({1.0, std::fabs(h[0]), std::fabs(h[1]), std::fabs(h[3]), std::fabs(h[4])});
  for (const std::uint32_t offset : Rgs::kMatrices) area.SetMatrix(offset, kMatrixFormats, (h / norm).e);

  // The gain moves from the polynomial to the epipole, where it keeps more bits.
  const double gain = std::fabs(depth.linear) < 1 ? std::fabs(depth.linear) : 1;
  area.SetFixed(kPolynomial, {25, 30}, depth.square / gain);
  area.SetFixed(kPolynomial + 4, {28, 25}, depth.linear / gain);
  area.SetFixed(kPolynomial + 8, {23, 12}, depth.constant / gain);
  const Matrix3 perspective = h * -epipole[2] * gain / norm;
  area.SetXY(kEpipoleOffsets, {26, 23}, perspective[2], perspective[5]);
  area.SetLow(kEpipoleSpare, 29, 0);
  area.SetXY(kEpipole, {26, 23}, gain * epipole[0], gain * epipole[1]);
  area.SetXY(kEpipoleSlopes, {30, 34}, perspective[0], perspective[1]);
  area.SetXY(kEpipoleSlopes + 8, {30, 34}, perspective[3], perspective[4]);
}

void ScalesSet(Area area, double x, double y) {
  for (std::uint32_t j = 0; j < Rgs::kScaleBlocks; ++j)
    area.SetFixed(Rgs::Scale(j), kScaleFormat, j < Rgs::kScaleBlocks / 2 ? x : y);
}

void OutputSizeSet(Area area, std::uint32_t width, std::uint32_t height) {
  constexpr std::uint32_t kMargin = 10;
  area.SetPair(Rgs::kOutputSize, 10, width - 1, height - 1);
  area.SetPair(Rgs::kOutputColumns, 11, -kMargin, width - 1 + kMargin);
}

void FixedWordsSet(Area area, double splatSize) {
  area.SetPair(kOutputOrigin, 10, 0, 0);
  area.SetLow(kHoleFilling, 26, 0);
  area.Fill(kHoleFilling + 0x04, 2, 32, 0x01010001);
  area.SetLow(kHoleFilling + 0x0c, 27, 10 | 20 << 9 | 30 << 18);
  area.SetExcept(kHoleFilling + 0x10, 0xc0c0c0c0, 0x02020202);
  area.SetPair(kHoleFilling + 0x14, 10, 3, 3);
  for (unsigned i = 0; i < 4; ++i) area.Set(kSplatSizes, FieldBits(5 * i, 5 * i + 4), Fix(splatSize, 5));
  area.SetPair(kDisparityLimits, 12, 2047, 2047);
  area.Fill(kSpareSteps, 2, 22, 0);
  area.Fill(kSpareSteps + 8, 2, 21, 0);
  area.Fill(kIndexLimits, 2, 26, (std::min(kTableShape.LastIndex(), kSpareShape.LastIndex()) - 1) * 64);
  area.Fill(kSpareTables, 12 * kSpareShape.entries, 20, 0);
  for (std::uint32_t j = 0; j < Rgs::kScaleBlocks; ++j) {
    area.Fill(Rgs::ScaleBlock(j), 3, 18, 0);
    area.Fill(Rgs::ScaleBlock(j) + 12, 2, 21, 0);
  }
}

void DistortionSet(Area area, const Camera& a, const Camera& b) {
  constexpr double kMargin = 32;  // Pixels.
  const std::uint32_t centreX = Fix(a.CentreX()), centreY = Fix(a.CentreY());
  for (std::uint32_t i = 0; i < 4; ++i) area.SetPair(Rgs::kSourceLimits + 4 * i, 11, centreX - 1, centreY - 1);
  area.SetPair(Rgs::kSourceCentre, 10, centreX, centreY);
  area.SetPair(kSourceMin, 11, Fix(-kMargin - a.CentreX()), Fix(-kMargin - a.CentreY()));
  area.SetPair(kSourceMax, 11, Fix(a.CentreX() + kMargin), Fix(a.CentreY() + kMargin));
  area.SetXY(Rgs::kTargetCentre, kTargetCentreFormat, b.CentreX(), b.CentreY());
  area.SetXY(kTargetMin, {19, 7}, -kMargin - b.CentreX(), -kMargin - b.CentreY());
  area.SetXY(kTargetMax, {19, 7}, b.CentreX() + kMargin, b.CentreY() + kMargin);

  double step;
  area.SetTable(kSourceTable, {20, 19},
                RegsUpdate_buildLUTForDUC1100(a, a.pixelScale, kTableShape, Radial::Undistort, step).Values());
  area.Fill(kSourceSteps, 2, 20, Fix(step));
  area.SetTable(kTargetTable, {20, 19},
                RegsUpdate_buildLUTForDUC1100(b, b.pixelScale, kTableShape, Radial::Distort, step).Values());
  area.Fill(kTargetSteps, 2, 20, Fix(step));
}

}  // namespace

int RegsUpdateImpl::ProduceRgsRfvConfig(const Camera& A, const Camera& B, RgsRfvMode_t mode, tolvin_Rgs_t area) {
  const bool toOutput = mode == RGS_TO_OUTPUT, stereo = toOutput && cfg->directPair,
             resized = toOutput && cfg->resizeOutput;
  const Camera& side = cam[cfg->swapSides ? 1 : 0];
  const double slope = -side.pixelScale / (side.focal * baseline);
  const double intercept = (cfg->directPair ? 0 : 1 / refPlaneDist) - slope * disparityOffset;
  const Quadratic depth =
      InverseDepthPolynomial(slope, intercept, Dot(outCam.OpticalAxis(), B.position - outCam.position));

  const Matrix3 resampling = resized && !cfg->swapSides ? Resampling(*this) : kIdentity;
  const Matrix3 toTarget = resampling * Intrinsics(B) * Transposed(B.rotation);
  // With the sides swapped the map is in the reference image, whose rays come from the reference plane.
  const Matrix3 toWorld = !cfg->swapSides ? A.rotation
                                          : cam[2].rotation * Transposed(cam[3].rotation) *
                                                (kIdentity * refPlaneDist - Outer(cam[3].position, refPlaneNormal));
  const Vector3 origin = cfg->swapSides ? cam[2].position : A.position;
  MappingSet(area, toTarget * toWorld * InverseIntrinsics(A), toTarget * (origin - B.position), depth);

  ScalesSet(area, resampling[0], resampling[4]);
  OutputSizeSet(area, resized ? cfg->outWidth : B.width, resized ? cfg->outHeight : B.height);
  FixedWordsSet(area, toOutput ? cfg->rgsParam0 : cfg->rgsParam1);
  DistortionSet(area, A, B);
  for (const std::uint32_t offset : kRoundings) area.Fill(offset, 2, 25, stereo ? 0x800 : 0);
  if (stereo) {
    area.SetLow(kStereoReach, 10, 15);
    for (const std::uint32_t block : {0u, Rgs::kScaleBlocks / 2}) area.SetFixed(Rgs::Scale(block), kScaleFormat, 2.0);
  }

  area.Set(Rgs::kControl, FieldBits(1, 2), stereo ? 0 : 1);
  area.SetBit(Rgs::kControl, 3, slope >= 0);
  area.Set(Rgs::kControl, FieldBits(4, 6), 0b010);
  area.SetBit(Rgs::kControl, 7, !toOutput);
  area.Set(Rgs::kControl, FieldBits(12, 17), stereo ? 5 : 7);
  area.SetBit(Rgs::kControl, 18, !toOutput);
  if (!toOutput) area.SetBit(Rgs::kControl, 19, true);
  area.Set(Rgs::kControl, kEnable, 1);
  return 0;
}

// For the rear pair the second unit only scales: the map covers the requested size, and is centred in it.
void RegsUpdate_RearSdofScaleRgs(const PCEDepthConfig* cfg, tolvinRegs_t* regs) {
  constexpr int kBorder = 8;
  const Area block = regs->At(), area = block.At(kRgs[1]);
  const int x0 = SignExtend<10>(block[kRgWindowX]), columns = SignExtend<10>(block[kRgWindowX] >> 16) - x0 + kBorder;
  const int y0 = SignExtend<10>(block[kRgWindowY]), rows = SignExtend<10>(block[kRgWindowY] >> 16) - y0 + kBorder;
  const int width = cfg->targetWidth, height = cfg->targetHeight;
  const double scale = std::max(cfg->targetWidthF / columns, cfg->targetHeightF / rows);
  const double affine[] = {scale, 0,     (3.5 - x0) * scale + (width - scale * columns) / 2,
                           0,     scale, (3.5 - y0) * scale + (height - scale * rows) / 2};
  for (const std::uint32_t offset : Rgs::kMatrices)
    area.SetMatrix(offset, std::span(kMatrixFormats, std::size(affine)), affine);
  for (std::uint32_t i = 0; i < 4; ++i) area.SetPair(Rgs::kSourceLimits + 4 * i, 11, columns / 2, rows / 2);
  area.SetPair(Rgs::kSourceCentre, 10, columns / 2, rows / 2);
  area.SetXY(Rgs::kTargetCentre, kTargetCentreFormat, width / 2, height / 2);
  ScalesSet(area, scale, scale);
  OutputSizeSet(area, width, height);
  area.SetLow(Rgs::kControl, 3, 0b011);
}
