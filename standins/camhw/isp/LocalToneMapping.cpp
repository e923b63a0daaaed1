/*
 * Applies local tone curves to a picture of RGB cells. A grid of curves, each with a colour matrix
 * if the control word asks for it, is read through a DMA port. For each cell the code blends the
 * curves around its position, looks up the cell's luma and turns the result into one gain for the
 * three channels. The matrix is applied before the gain, and the bank's global curve, if enabled,
 * comes last.
 */
#include "standins/camhw/isp/LocalToneMapping.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "camfirm/IspEngine/driver/Tq11/ColorRegisters.h"
#include "standins/camhw/isp/DmaPort.h"

namespace camhw {
namespace {

using namespace ColorRegisters;
using Cells = Grid<float>;

constexpr unsigned kGlobalCurveTable = 98;
// With a matrix, a grid cell takes 33 + 9 * 3 = 60 entries.
constexpr std::uint32_t kKnots = 33, kCoefficientCopies = 3, kEntriesWithMatrix = kKnots + 9 * kCoefficientCopies;
constexpr float kFullScale = 65535, kUnitWeight = 2048, kUnitCoefficient = 4096;

// Interpolates between the first `count` values that `at` gives.
template <typename At>
float between(float position, std::uint32_t count, At at) {
  // `count` must be at least 1, since count - 1 would wrap. Position 2.25 gives three quarters of
  // value 2 and one quarter of value 3.
  position = std::clamp<float>(position, 0, count - 1);
  const auto first = static_cast<std::uint32_t>(position);
  return std::lerp(static_cast<float>(at(first)), static_cast<float>(at(std::min(first + 1, count - 1))),
                   position - first);
}

// Where the middle of a cell lies in the grid of curves. `axis` is 0 across and 1 down.
float gridPosition(TableMemory& bank, unsigned axis, int cell, int cells) {
  const float pixel = (cell + 0.5f) / cells * (bank.word(kSourceSize) >> 16 * axis & 0x1FFF);
  // Shifting up and back down extends the sign of a 26-bit number: 0x3FFFFFF becomes -1.
  const std::int32_t offset = static_cast<std::int32_t>(bank.word(kLtmGridOffset + 4 * axis) << 6) >> 6;
  // The offset has 16 fraction bits and the step 32. A step of 0x1000000 is 1/256 of a grid cell
  // per pixel, so pixel 640 lies 2.5 cells from the offset.
  return std::ldexp(offset, -16) + pixel * std::ldexp(bank.word(kLtmGridStep + 4 * axis), -32);
}

// By the matrix whose coefficients `at` gives, row by row.
template <typename At>
void multiply(Cells::Cell& cell, At at) {
  // Copied because the first row overwrites a channel that the next rows still need.
  const Cells::Cell in = cell;
  for (unsigned row = 0; row < 3; ++row)
    cell[row] = at(3 * row) * in[0] + at(3 * row + 1) * in[1] + at(3 * row + 2) * in[2];
}

}  // namespace

ToneLuma::ToneLuma(TableMemory& bank) {
  for (unsigned color = 0; color < 3; ++color) {
    // Weights of the average are signed and those of the maximum aren't; 2048 stands for 1 in
    // both.
    averageWeights_[color] = static_cast<std::int16_t>(bank.word(kLtmAverageWeights + 4 * color)) / kUnitWeight;
    maximumWeights_[color] = (bank.word(kLtmMaximumWeights + 4 * color) & 0xFFFF) / kUnitWeight;
  }
}

float ToneLuma::average(const Cells::Cell& cell) const {
  return std::inner_product(cell.begin(), cell.end(), averageWeights_.begin(), 0.0f);
}

float ToneLuma::largest(const Cells::Cell& cell) const {
  return std::max({cell[0] * maximumWeights_[0], cell[1] * maximumWeights_[1], cell[2] * maximumWeights_[2]});
}

void mapLocalTones(machine::Machine& machine, unsigned bankIndex, TableMemory& bank, Cells& rgb) {
  const std::uint32_t control = bank.word(kLtmControl);
  if (kBypass.Get(control) || !kLtmLocalCurves.Get(control)) return;
  const ImagePort port(Bank(machine, bankIndex), DmaBlockOffset(kDmaClrToneMapping), ImagePort::kRead);
  const std::uint8_t* table = port.memory(machine, std::uint64_t{port.stride} * port.height);
  const std::uint32_t entries = kLtmMatrices.Get(control) ? kEntriesWithMatrix : kKnots;
  // The stride is in bytes and an entry has two. Taking the smaller of both widths keeps a row's
  // curves within its stride: 240 entries with matrices make 4 columns.
  const std::uint32_t columns = std::min(port.width, port.stride / 2) / entries;
  if (!table || columns == 0 || port.height == 0) return;

  // `at` takes a value from the entries of one cell of the grid.
  const auto local = [&](float x, float y, auto at) {
    return between(y, port.height, [&](std::uint32_t row) {
      return between(x, columns, [&](std::uint32_t column) {
        return at(reinterpret_cast<const std::uint16_t*>(table + row * port.stride) + column * entries);
      });
    });
  };
  const std::span<const std::uint32_t> global = bank.table(kGlobalCurveTable);
  const ToneLuma toneLuma(bank);
  const float coefficient = static_cast<std::int16_t>(bank.word(kLtmFilter)) / kUnitCoefficient;
  for (int row = 0; row < Cells::kRows; ++row) {
    const float y = gridPosition(bank, 1, row, Cells::kRows);
    for (int column = 0; column < Cells::kColumns; ++column) {
      const float x = gridPosition(bank, 0, column, Cells::kColumns);
      Cells::Cell& cell = rgb.at(column, row);
      // At least 1, so that a black cell doesn't divide by 0 in the gain.
      const float luma = std::max(toneLuma.mixed(cell), 1.0f);
      const float mapped = local(x, y, [&](const std::uint16_t* curve) {
        // The 33 knots span the full scale in 32 steps, so a luma of half the full scale falls on
        // knot 16.
        return between(luma / kFullScale * (kKnots - 1), kKnots, [&](std::uint32_t knot) { return curve[knot]; });
      });
      const float gain = coefficient * mapped / luma;
      if (entries == kEntriesWithMatrix)
        multiply(cell, [&](unsigned i) {
          // Each coefficient takes three entries, of which the first is read: coefficient 1 is
          // entry 36.
          return local(x, y, [&](const std::uint16_t* curve) {
            return static_cast<std::int16_t>(curve[kKnots + kCoefficientCopies * i]) / kUnitCoefficient;
          });
        });
      for (float& value : cell) {
        value = std::clamp(value * gain, 0.0f, kFullScale);
        // The curve has an entry for every 256 levels: 640 lies midway between entries 2 and 3.
        if (kLtmGlobalCurve.Get(control))
          value = between(value / 256, global.size(), [&](std::uint32_t i) { return global[i] & 0xFFFF; });
      }
    }
  }
}

}  // namespace camhw
