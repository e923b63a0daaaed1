/*
 * Measures how far colours leave a gamut, moves the white point of a colour matrix, and weights
 * the blocks of a grid by faces or by flash light. These jobs are independent and keep no state.
 * The gamut measure files each outlying pixel in a histogram by its excess, then walks down from
 * the largest excess. Both weight maps number the blocks row by row.
 */
#include "camfirm/drivers/Algorithm/3A/LTMColour.h"

#include <algorithm>
#include <cmath>

#include "camfirm/common/math/FixedPoint.h"

namespace ltm {
namespace {

using Colour = std::array<float, 3>;

// Each row adds up to 1, so greys pass unchanged, and the two matrices undo each other apart from
// rounding.
constexpr Matrix kP3ToBt709 = {1.224998f,  -0.224993f, -0.000005f, -0.042061f, 1.042062f,
                               -0.000001f, -0.019641f, -0.078641f, 1.098282f};
constexpr Matrix kBt709ToP3 = {0.822425f, 0.177571f, 0.000004f, 0.033196f, 0.966803f,
                               0.000001f, 0.017085f, 0.072402f, 0.910513f};
constexpr Colour kErrorWeights = {27.2169f, 6.7213f, 50.4819f};
constexpr int kExcessBins = 16;

Colour Apply(const Matrix& m, const Colour& c) {
  Colour out;
  for (int row = 0; row < 3; ++row) out[row] = m[3 * row] * c[0] + m[3 * row + 1] * c[1] + m[3 * row + 2] * c[2];
  return out;
}

Colour Clipped(Colour colour, float fullScale) {
  for (float& component : colour) component = Clamp(component, 0, fullScale);
  return colour;
}

// Negative green or blue does not count as outside.
void ExcessCount(const Colour& p3, float fullScale, float (&histogram)[kExcessBins]) {
  const Colour narrow = Apply(kP3ToBt709, p3);
  if (narrow[0] >= 0 && std::ranges::max(narrow) <= fullScale) return;
  const Colour back = Apply(kBt709ToP3, narrow);
  const Colour clippedBack = Clipped(Apply(kBt709ToP3, Clipped(narrow, fullScale)), fullScale);

  float excess = narrow[0] < 0 ? -narrow[0] / std::fabs(back[0] - clippedBack[0]) : 0, error = 0;
  for (int i = 0; i < 3; ++i) {
    // The overshoot as a part of what the conversion changed. At a full scale of 1, the P3 colour
    // (0.9, 0.4, 0.4) gets a red of about 1.0125, so the excess is 0.0125 / 0.1125 = 0.11, which
    // falls in bin 2.
    if (narrow[i] > fullScale) excess = std::max(excess, (narrow[i] - fullScale) / std::fabs(narrow[i] - back[i]));
    error += kErrorWeights[i] * std::fabs(back[i] - clippedBack[i]) / fullScale;
  }
  excess = std::min(excess, 1.0f);
  if (excess > 0) histogram[RoundAway((kExcessBins - 1) * excess)] += error * error / (excess + 1);
}

// A face along one direction, in blocks.
struct Extent {
  Extent(std::uint32_t start, std::uint32_t length, std::uint32_t areaStart, std::uint32_t areaLength, int blocks) {
    // Subtracted as floats, since unsigned values would wrap for a face that starts before the
    // area.
    const float from = std::max(0.0f, Quotient(static_cast<float>(start) - areaStart, areaLength));
    first = from * (blocks - 1);
    last = (from + std::min(1.0f, Quotient<float>(length, areaLength))) * (blocks - 1);
    centre = (first + last) / 2;
    reach = std::max(centre, blocks - 1 - centre);
  }
  // Negative if the face misses the block.
  float Overlap(int block) const { return std::min<float>(last, block + 1) - std::max<float>(first, block); }
  // A face that spans all blocks leaves none of them out.
  bool Spans(int blocks) const { return first <= 0 && last >= blocks - 1; }

  float first, last, centre, reach;
};

// The flash map covers the middle nine tenths of the image. Returns its last cell that belongs to the block.
int LastCellOf(int block, int blocks) {
  if (block < 0) return 0;
  // Counts the cells whose left edge lies before the block's right edge. Block 0 of 4 ends at
  // 0.25, past the edges of cells 0 to 3, the last at 0.21875, so the result is 3.
  int edge = 0;
  while (edge<kFlashMapSide&& static_cast<float>(block + 1) / blocks> 0.05f + 0.05625f * edge) ++edge;
  return std::max(edge - 1, 0);
}

}  // namespace

int gamutBoundaryRatio(const Thumbnail& thumbnail) {
  float histogram[kExcessBins] = {};
  for (int pixel = 0; pixel < thumbnail.Pixels(); ++pixel) {
    const auto at = [&](Thumbnail::eSample sample) -> float { return thumbnail.At(pixel, sample); };
    ExcessCount({at(Thumbnail::kRed), at(Thumbnail::kGreen), at(Thumbnail::kBlue)},
                thumbnail.halfScale ? 32767.5f : 65535, histogram);
  }
  float sum = 0;
  // The sum stays at or below 1 until the result is taken, so the divisor there is above 0. If
  // only bin 8 is filled, with 4, the position is 7.75, cut to 7, and 70 / 16 rounds to 4.
  for (int bin = kExcessBins - 1; bin >= 0; sum += histogram[bin--])
    if (sum + histogram[bin] > 1) return RoundAway(10 * std::trunc(bin - (1 - sum) / histogram[bin]) / kExcessBins);
  return 0;
}

std::array<std::int32_t, 9> ccmWithNewWhitePoint(const Matrix& ccm, float redRatio, float blueRatio) {
  // The indices wrap round, which gives the cofactors their signs without separate cases.
  const auto at = [&](int row, int column) -> double { return ccm[3 * (row % 3) + column % 3]; };
  const auto cofactor = [&](int row, int column) {
    return at(row + 1, column + 1) * at(row + 2, column + 2) - at(row + 1, column + 2) * at(row + 2, column + 1);
  };
  const double determinant = at(0, 0) * cofactor(0, 0) + at(0, 1) * cofactor(0, 1) + at(0, 2) * cofactor(0, 2);
  const Colour ratios = {redRatio, 1, blueRatio};
  std::array<std::int32_t, 9> out;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      double sum = 0;
      // The product of `ccm`, the ratios and the inverse of `ccm`, whose entry (i, column) is
      // cofactor(column, i) over the determinant. Ratios of 1 give the identity.
      for (int i = 0; i < 3; ++i) sum += at(row, i) * ratios[i] * cofactor(column, i);
      out[3 * row + column] = FloatToFixed<12>(determinant != 0 ? sum / determinant : row == column);
    }
  }
  return out;
}

void calculateSpatialCCMWeightMap(std::span<const sBTRect> faces, const sBTRect& area, Grid grid, WeightMap& out) {
  out = {};
  for (const sBTRect& face : faces) {
    const Extent x(face.x, face.width, area.x, area.width, grid.columns);
    const Extent y(face.y, face.height, area.y, area.height, grid.rows);
    for (int block = 0; block < grid.Blocks(); ++block) {
      const int row = block / grid.columns, column = block % grid.columns;
      const float distance = std::fabs(row - y.centre) + std::fabs(column - x.centre);
      // Reaches 0 at the corner farthest from the centre. With reaches of 4 and 4, a distance of 4
      // gives 0.5.
      float weight = Clamp(1 - Quotient(distance, x.reach + y.reach), 0, 1);
      // Both signs are tested because the product of two negative overlaps would be positive.
      if (x.Overlap(column) >= 0 && y.Overlap(row) >= 0) weight = std::max(weight, x.Overlap(column) * y.Overlap(row));
      // Positions end at blocks - 1, so even a face over the whole area has an overlap of 0 in the
      // last row and column.
      if (x.Spans(grid.columns) && y.Spans(grid.rows)) weight = 1;
      out[block] = std::max(out[block], weight);
    }
  }
  const float largest = std::ranges::max(out);
  for (float& weight : out) weight = Quotient(weight, largest);
}

// Neighbouring blocks share the cells on their border.
void calculateSpatialCCMWeightMapForSlowSyncFlash(const FlashMap& map, Grid grid, WeightMap& out) {
  for (int block = 0; block < grid.Blocks(); ++block) {
    const int row = block / grid.columns, column = block % grid.columns;
    float sum = 0, cells = 0;
    // Of 4 blocks, the first takes cells 0 to 3 and the last 12 to 15. The range holds at least
    // one cell, since LastCellOf never falls as the block number rises, so `cells` is not 0 below.
    for (int y = LastCellOf(row - 1, grid.rows); y <= LastCellOf(row, grid.rows); ++y)
      for (int x = LastCellOf(column - 1, grid.columns); x <= LastCellOf(column, grid.columns); ++x, ++cells)
        sum += map[y * kFlashMapSide + x];
    out[block] = sum / cells / kFlashMapUnit;
  }
}

}  // namespace ltm
