/*
 * Computes from a coarse grid of raw colours the chroma histogram that the statistics registers
 * ask for. Sampled cells inside the region pass through a matrix, a logarithm and a second matrix,
 * and two of the three results pick a bin. Sampled cells add equal weights, so the total follows
 * the picture's size and not the grid's.
 */
#include "standins/camhw/isp/ColourHistogram.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/drivers/FE/StatsRegisters.h"

namespace camhw {
namespace {

using namespace StatsRegisters;
using Matrix = std::array<std::int16_t, 9>;
using Colour = std::array<float, 3>;

constexpr int kSide = 64;
constexpr int kCellStep = 4;  // Every fourth cell of every fourth row stands for its neighbours.
constexpr int kPixelsPerSample = 16;
constexpr int kDarkest = 256, kBrightest = 0xff00;
constexpr float kStepsPerOctave = 32 * 256;

Colour product(const Matrix& matrix, const Colour& in) {
  Colour out;
  // A coefficient of 4096 stands for 1.
  for (int row = 0; row < 3; ++row)
    out[row] = (matrix[3 * row] * in[0] + matrix[3 * row + 1] * in[1] + matrix[3 * row + 2] * in[2]) / 4096;
  return out;
}

}  // namespace

std::vector<std::uint32_t> colourHistogram(const Bank& bank, std::uint32_t unit, std::uint32_t size,
                                           const RawGrid& grid) {
  const auto at = [&](std::uint32_t offset) { return bank[unit + offset]; };
  const auto matrixAt = [&](std::uint32_t offset) {
    Matrix matrix;
    for (std::size_t i = 0; i < matrix.size(); ++i) matrix[i] = static_cast<std::int16_t>(at(offset + 4 * i));
    return matrix;
  };
  const Matrix first = matrixAt(kCcm), second = matrixAt(kCsc), offsets = matrixAt(kCscLimits);
  const float scales[] = {at(kColorHistZoomX + 4) / 65536.0f, at(kColorHistZoomX + 12) / 65536.0f};
  const sBTRect region = RegionOf(at(kColorHistRegion), at(kColorHistRegion + 4));
  const std::uint32_t width = PairX(size), height = PairY(size);
  // The two factors of 16 cancel: a picture with 100 times as many pixels as the grid has cells
  // adds 100 per sample. The product is taken in 64 bits and the quotient is rounded down.
  const std::uint32_t samples =
      std::uint64_t{width} * height * kCellStep * kCellStep / kPixelsPerSample / grid.cells.size();

  std::vector<std::uint32_t> bins(kSide * kSide);
  for (int row = 0; row < RawGrid::kRows; row += kCellStep) {
    for (int column = 0; column < RawGrid::kColumns; column += kCellStep) {
      // The region is in pixels, so the cell's place is scaled to the picture first.
      const bool inside = column * width / RawGrid::kColumns - region.x < region.width &&
                          row * height / RawGrid::kRows - region.y < region.height;
      const RawGrid::Cell& cell = grid.at(column, row);
      if (!inside || std::ranges::min(cell) < kDarkest || std::ranges::max(cell) > kBrightest) continue;
      Colour colour;
      std::ranges::copy(cell, colour.begin());
      colour = product(first, colour);
      // Levels up to 256, negative ones included, give 0; 512 gives 8192, one octave.
      for (float& level : colour) level = kStepsPerOctave * std::log2(std::max(level / 256, 1.0f));
      colour = product(second, colour);
      const float x = (colour[1] + offsets[1]) * scales[0], y = (colour[2] + offsets[2]) * scales[1];
      // Tested before the cast, which would round -0.5 to bin 0. Colours outside are dropped, not
      // moved to the edge.
      if (x >= 0 && x < kSide && y >= 0 && y < kSide)
        bins[static_cast<int>(y) * kSide + static_cast<int>(x)] += samples;
    }
  }
  return bins;
}

}  // namespace camhw
