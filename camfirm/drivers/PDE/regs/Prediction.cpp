// The prediction stage, which tells the matching where in the second image to look for a pixel of the first: along the
// epipolar line, between the pixel's images at the nearest and at the farthest working depth.

#include "camfirm/drivers/PDE/RegsUpdateImpl.h"

using namespace DSIFixedPoint;
using namespace MathLibs;

namespace {

// Words of the prediction area.
enum : std::uint32_t {
  // Nine successive words, one for each position in a 3 x 3 neighbourhood. kMoreLimits and
  // kStepLimits are laid out the same way.
  kLimits = 0x00,
  kMoreLimits = 0x24,
  kBlockLimits = 0x48,
  kStepLimits = 0x4c,
  kBlockLimits2 = 0x70,
  kAdjustX = 0x74,
  kAdjustY = 0x75,
  kHomography1 = 0x78,
  kHomography2 = 0x9c,
  kEpipolar = 0xc0,
  kEpipolar2 = 0xe4,
};
// Words of the RG area.
enum : std::uint32_t {
  // These offsets count from the start of the block, since they include kRg. Those above count
  // from the start of the prediction area.
  kRgOffsets = kRg + 0xcc,
  kRgRangeX = kRg + 0xd0,
  kRgRangeY = kRg + 0xd8,
  kRgSeeding = kRg + 0x11c
};

// Row by row, as total bits and fractional bits. The terms of the third row are tiny once the
// matrix is divided by its last element, so they get 35 fractional bits, while the translations
// get 8.
constexpr Format kHomographyFormats[] = {{31, 19}, {31, 19}, {22, 8},  {31, 19}, {31, 19},
                                         {22, 8},  {32, 35}, {32, 35}, {24, 22}};
constexpr Format kEpipolarFormats[] = {{31, 29}, {31, 29}, {22, 18}, {31, 19}, {31, 19},
                                       {22, 8},  {32, 35}, {32, 35}, {24, 22}};
constexpr LutShape kTableShape = {
    .entries = 64, .baseExponent = 14, .fractionBits = 11, .fineStep = 1, .fineRegion = 1};

struct Range {
  Point min;
  Point max;
};

// A direct pair needs one homography at the given depth. Otherwise the path has two steps, one at
// the depth and one over the reference plane, and the point found in camera 2 is handed to camera
// 3 unchanged, or the reverse when the sides are swapped.
Point InSecondImage(const RegsUpdateImpl& p, Point pixel, double depth) {
  const auto atDepth = [&](int from, int to, Point at) {
    return RegsUpdate_ApplyHomographyBetweenCams(depth, kAxisZ, p.cam[from], p.cam[to], at);
  };
  const auto atReference = [&](int from, int to, Point at) {
    return RegsUpdate_ApplyHomographyBetweenCams(p.refPlaneDist, p.refPlaneNormal, p.cam[from], p.cam[to], at);
  };
  if (p.cfg->directPair) return atDepth(0, 1, pixel);
  return p.cfg->swapSides ? atDepth(2, 1, atReference(0, 3, pixel)) : atReference(3, 1, atDepth(0, 2, pixel));
}

// The displacements that occur, from a grid of 4 x 4 pixels at both working depths.
Range DisplacementRange(const RegsUpdateImpl& p) {
  const PCEDepthConfig& cfg = *p.cfg;
  // Configured bounds are used as they are, without the margins and the rounding below.
  if (!cfg.predRangeFromCalib) return {{cfg.predMinDx, cfg.predMinDy}, {cfg.predMaxDx, cfg.predMaxDy}};
  // Infinite start values let the first point set all four bounds.
  Point low = {HUGE_VAL, HUGE_VAL}, high = {-HUGE_VAL, -HUGE_VAL};
  for (int i = 0; i < 16; ++i) {
    // `i / 4` picks the column and `i % 4` the row. Dividing width - 1 by 3 puts the outer points
    // exactly on the border: for 640 pixels, columns 0, 213, 426 and 639.
    const Point pixel = {i / 4 * ((p.cam[0].width - 1.0) / 3), i % 4 * ((p.cam[0].height - 1.0) / 3)};
    for (const double depth : {cfg.farDepth, cfg.nearDepth}) {
      const Point image = InSecondImage(p, pixel, depth);
      low = {std::min(low.x, image.x - pixel.x), std::min(low.y, image.y - pixel.y)};
      high = {std::max(high.x, image.x - pixel.x), std::max(high.y, image.y - pixel.y)};
    }
  }
  return {{std::floor(low.x - cfg.predMarginX), std::floor(low.y - cfg.predMarginY)},
          {std::ceil(high.x + cfg.predMarginX), std::ceil(high.y + cfg.predMarginY)}};
}

void MatricesSet(const RegsUpdateImpl& p, Area area) {
  const PCEDepthConfig& cfg = *p.cfg;
  double depths[2] = {cfg.nearDepth, cfg.farDepth};
  // The sign of the base decides which depth gives the smaller displacement, so the two matrices
  // trade places when the first camera does not lie at the smaller x.
  if (!(p.cam[0].position[0] < p.cam[cfg.directPair ? 1 : 2].position[0])) std::swap(depths[0], depths[1]);
  // Moving the principal point takes the offset out of the predicted coordinates. The offsets must
  // therefore be final before this runs, and the RG ranges are written less the same offset.
  Camera shifted = p.cam[1];
  shifted.cx -= shifted.pixelScale * p.predOffsetX;
  shifted.cy -= shifted.pixelScale * p.predOffsetY;

  Matrix3 h[2], f;
  if (cfg.directPair) {
    for (int i = 0; i < 2; ++i) h[i] = RegsUpdate_calcHomographyCoefficients(p.cam[0], shifted, depths[i]);
    f = RegsUpdate_CalcFundamentalMatrix(p.cam[0], shifted);
  } else {
    // With swapped sides the matrices are first computed from camera to projector, as in the
    // ordinary case, and turned round further down.
    const Camera &camera = cfg.swapSides ? shifted : p.cam[0], &projector = cfg.swapSides ? p.cam[0] : shifted;
    const Matrix3 toReference =
        RegsUpdate_calcHomographyCoefficients(p.cam[3], projector, p.refPlaneNormal, p.refPlaneDist);
    const Matrix3 fromReference =
        RegsUpdate_calcHomographyCoefficients(projector, p.cam[3], p.refPlaneNormal, p.refPlaneDist);
    for (int i = 0; i < 2; ++i) h[i] = toReference * RegsUpdate_calcHomographyCoefficients(camera, p.cam[2], depths[i]);
    // A projector pixel p reaches the reference image as fromReference * p. Putting that into the
    // epipolar equation moves the transposed matrix to the left of the fundamental matrix.
    f = Transposed(fromReference) * RegsUpdate_CalcFundamentalMatrix(camera, p.cam[2]);
    if (cfg.swapSides) {
      f = Transposed(f);
      // Inverting reverses the displacement, so the matrices also change places: h[0] receives the
      // inverse of the old h[1], and h[1] that of the old h[0].
      h[1] = Inverse(std::exchange(h[0], Inverse(h[1])));
    }
  }
  area.SetMatrix(kHomography1, kHomographyFormats, (h[0] / h[0][8]).e);
  area.SetMatrix(kHomography2, kHomographyFormats, (h[1] / h[1][8]).e);
  // The engine wants each epipolar line as y = slope * x + intercept.
  const Matrix3 lines = Matrix3{{-f[0], -f[1], -f[2], -f[6], -f[7], -f[8], f[3], f[4], f[5]}} / f[5];
  // For a line a * x + b * y + c = 0 the slope is -a / b and the intercept -c / b. The rows thus
  // hold the numerator of the slope, that of the intercept and their common denominator. Both
  // copies are equal.
  for (const std::uint32_t offset : {kEpipolar, kEpipolar2}) area.SetMatrix(offset, kEpipolarFormats, lines.e);
}

void LimitsSet(const RegsUpdateImpl& p, Area area) {
  const PCEDepthConfig& cfg = *p.cfg;
  struct Place {
    std::uint32_t offset;
    RegisterField field;
    int sign;
  };
  // Row i belongs to predLimits[i]. The sign turns a configured distance into a lower or an upper
  // bound.
  constexpr Place kPlaces[] = {{kLimits, FieldBits(0, 7), -1},     {kLimits, FieldBits(8, 15), 1},
                               {kLimits, FieldBits(16, 19), -1},   {kLimits, FieldBits(20, 23), 1},
                               {kLimits, FieldBits(24, 27), -1},   {kLimits, FieldBits(28, 31), 1},
                               {kMoreLimits, FieldBits(0, 3), -1}, {kMoreLimits, FieldBits(4, 7), -1}};
  for (std::uint32_t position = 0; position < 9; ++position) {
    const auto at = [position](PCEDepthConfig::Limit limit) {
      // Position 4 is the centre, 1, 3, 5 and 7 are the edges, and 0, 2, 6 and 8 the corners.
      return position == 4 ? limit.centre : position % 2 ? limit.edge : limit.corner;
    };
    const Area words = area.At(4 * position);
    for (std::size_t i = 0; i < std::size(kPlaces); ++i)
      words.Set(kPlaces[i].offset, kPlaces[i].field, kPlaces[i].sign * at(cfg.predLimits[i]));
    for (std::uint32_t i = 0; i < 2; ++i)
      words.SetByte(kStepLimits + i, 4 * at(cfg.predStepLimits[i]));  // Quarter pixels.
  }

  const auto lastBlock = [&](int scale, double pixels) {
    // The index of the last block of 8 pixels: 640 pixels at scale 1 give floor(639 / 8) = 79.
    return Fix(std::floor((cfg.predBlockScale[scale] * pixels - 1) / 8));
  };
  const std::uint32_t width = p.cam[0].width, height = p.cam[0].height;
  // The bytes alternate between columns and rows, while predBlockScale lists both column scales
  // first; hence the indices 0, 2, 1, 3.
  const std::int32_t blocks[] = {lastBlock(0, width), lastBlock(2, height), lastBlock(1, width), lastBlock(3, height)};
  for (const std::uint32_t offset : {kBlockLimits, kBlockLimits2})
    for (std::uint32_t i = 0; i < std::size(blocks); ++i) area.SetByte(offset + i, blocks[i]);
  // Sixteenths of a pixel, with x negated: 0.5 is written as -8 for x and as 8 for y.
  area.SetByte(kAdjustX, Fix(-16 * cfg.predAdjustX));
  area.SetByte(kAdjustY, Fix(16 * cfg.predAdjustY));
}

void RadialTablesSet(const RegsUpdateImpl& p, Area area) {
  constexpr std::int32_t kReach = 2000;  // Pixels around the centre.
  struct Unit {
    std::uint32_t table;
    std::uint32_t geometry;
    int camera;
    Radial direction;
  };
  constexpr Unit kUnits[] = {
      {0x200, 0x108, 0, Radial::Undistort}, {0x300, 0x128, 1, Radial::Undistort}, {0x400, 0x118, 1, Radial::Distort}};
  for (const Unit& unit : kUnits) {
    const Camera& camera = p.cam[unit.camera];
    const double pixelScale = p.cfg->swapSides ? p.cam[0].pixelScale : camera.pixelScale;
    // Set by the table builder and written as the last word of the geometry, so the table has to
    // be built first.
    double step;
    area.SetTable(unit.table, {16, 15},
                  RegsUpdate_buildLUTForDUC1100(camera, pixelScale, kTableShape, unit.direction, step).Values());
    // Just camera 1 is shifted, to agree with the principal point that MatricesSet moves. A
    // negative offset wraps in unsigned arithmetic, and the subtraction below wraps it back.
    const std::uint32_t offsetX = unit.camera ? p.predOffsetX : 0, offsetY = unit.camera ? p.predOffsetY : 0;
    area.SetPair(unit.geometry, 12, Fix(camera.CentreX()) - offsetX, Fix(camera.CentreY()) - offsetY);
    area.SetPair(unit.geometry + 4, 13, kReach, kReach);
    area.SetPair(unit.geometry + 8, 13, -kReach, -kReach);
    area.SetPair(unit.geometry + 12, 15, Fix(step), Fix(step));
  }
}

}  // namespace

// Finds the range of displacements, derives the offsets from it, and then writes matrices, limits
// and tables that rely on those offsets. The ranges and offsets in the RG area are written even
// when prediction is off.
int RegsUpdateImpl::ProducePredictionConfig() {
  const auto [min, max] = DisplacementRange(*this);
  predOffsetX = cfg->predOffsetX;
  predOffsetY = cfg->predOffsetY;
  if (cfg->directPair) {
    // The row range has signed fields of 8 bits. When its upper end would pass 127, the offset
    // moves the range so that it starts near zero.
    if (max.y > INT8_MAX) predOffsetY = Saturate<std::int16_t>(min.y);
    // The offset is a multiple of 4 that lies at least 10 below the smallest displacement: -37.5
    // becomes -38, then -48, which is already a multiple, and 25 gives 12.
    predOffsetX = Saturate<std::int16_t>(4 * std::floor((std::floor(min.x) - 10) / 4));
  }

  const Area block = regs->At();
  if (cfg->predEnable) {
    MatricesSet(*this, block.At(kPrediction));
    LimitsSet(*this, block.At(kPrediction));
    RadialTablesSet(*this, block.At(kPrediction));
  }
  block.Set(kRgSeeding, FieldBits(27, 28), cfg->predEnable ? 3 : 0);
  block.SetBit(kRgControl, 19, cfg->predEnable && cfg->predControlBit);

  // Two equal copies in neighbouring words, both relative to the offsets written below.
  for (const std::uint32_t copy : {0, 4}) {
    block.SetPair(kRgRangeX + copy, 9, Fix(min.x - predOffsetX), Fix(max.x - predOffsetX));
    block.SetPair(kRgRangeY + copy, 8, Fix(min.y - predOffsetY), Fix(max.y - predOffsetY));
  }
  // Uses the full displacement, before the offset is taken off, rounded up to a multiple of 4: 5.2
  // gives 8.
  block.SetLow(kRgLookAhead, 11, Fix(4 * std::ceil(max.y / 4)));
  block.SetLow(kRgOffsets, 12, predOffsetX);
  block.Set(kRgOffsets, FieldBits(16, 26), predOffsetY);
  return 0;
}
