/*
 * Works out thumbnails and focus tiles from the coarse scene instead of from pixels. Both
 * functions read a region and a spacing from the registers of one statistics unit and relate them
 * to the frame's size, which comes as a packed pair. The results are flat lists in row order. They
 * are empty if the spacing is 0.
 */
#include "standins/camhw/isp/StatisticsMaps.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/drivers/FE/StatsRegisters.h"

namespace camhw {
namespace {

using namespace StatsRegisters;

struct Span {
  int first, end;
};

// The cells under some pixels, at least one.
Span cellsOf(std::uint32_t start, std::uint32_t length, std::uint32_t pixels, int cells) {
  // Pixel 1000 of 4000 on 64 cells gives cell 16. Ten pixels from there also end in cell 16, and
  // the clamp moves the end to 17, so that the span is never empty. Capping the first cell at the
  // last one keeps the clamp's bounds in order.
  const int first = std::min<int>(start * cells / std::max(pixels, 1u), cells - 1);
  return {first, std::clamp<int>((start + length) * cells / std::max(pixels, 1u), first + 1, cells)};
}

std::uint32_t sampleOf(const RawGrid::Cell& cell, std::uint32_t input) {
  constexpr std::uint32_t kFirstColor = 4;
  // Inputs from 4 on choose one colour of the cell. Any other input gives a weighted luma.
  if (input >= kFirstColor && input < kFirstColor + cell.size()) return cell[input - kFirstColor];
  return (2 * cell[kRed] + 5 * cell[kGreen] + cell[kBlue]) / 8;
}

}  // namespace

std::vector<std::uint16_t> thumbnails(const Bank& bank, std::uint32_t unit, std::uint32_t size, const RawGrid& grid) {
  std::vector<std::uint32_t> inputs;
  for (std::uint32_t i = 0; i < kFEStatsThumbnails; ++i)
    if (const std::uint32_t control = bank[unit + kThumbnailControl + 4 * i]; kEnable.Get(control))
      inputs.push_back(kInputSelect.Get(control));

  constexpr std::uint32_t kStep = kThumbnailDownsample + 4;
  const std::uint32_t step = bank[unit + kStep];
  const sBTRect region = RegionOf(bank[unit + kThumbnailRegion], bank[unit + kThumbnailRegion + 4]);
  const auto width = static_cast<std::uint16_t>(region.width), height = static_cast<std::uint16_t>(region.height);
  std::vector<std::uint16_t> samples;
  // A step of 0 would keep the loops below from ending.
  if (inputs.empty() || !PairX(step) || !PairY(step)) return samples;
  // Only whole steps count: a height of 100 with a step of 30 gives 3 rows.
  for (std::uint32_t y = 0; y + PairY(step) <= height; y += PairY(step)) {
    const Span rows = cellsOf(region.y + y, PairY(step), PairY(size), RawGrid::kRows);
    for (std::uint32_t x = 0; x + PairX(step) <= width; x += PairX(step)) {
      const Span columns = cellsOf(region.x + x, PairX(step), PairX(size), RawGrid::kColumns);
      // The thumbnails are interleaved: each position gives one sample for each enabled one, in
      // the order of their registers.
      for (const std::uint32_t input : inputs) {
        std::uint64_t sum = 0;
        for (int row = rows.first; row < rows.end; ++row)
          for (int column = columns.first; column < columns.end; ++column) sum += sampleOf(grid.at(column, row), input);
        samples.push_back(static_cast<std::uint16_t>(sum / ((rows.end - rows.first) * (columns.end - columns.first))));
      }
    }
  }
  return samples;
}

std::vector<std::uint32_t> focusTiles(const Bank& bank, std::uint32_t unit, std::uint32_t size, const Frame& frame) {
  constexpr std::uint32_t kRecordWords = kFEStatsDenseTileBytes / 4, kFilters = 12;
  const std::uint32_t interval = bank[unit + kAfTileInterval];
  const std::uint32_t width = PairX(interval, 12), height = PairY(interval, 12);
  const sBTRect region = RegionOf(bank[unit + kAfTileRegion], bank[unit + kAfTileRegion + 4]);
  if (!width || !height || !PairX(size) || !PairY(size)) return {};
  const std::uint32_t columns = std::min(region.width / width, kFEStatsDenseColsMax),
                      rows = std::min(region.height / height, kFEStatsDenseRowsMax);
  const double across = PairX(size), down = PairY(size);
  std::vector<std::uint32_t> records(rows * columns * kRecordWords);
  // The running sums of the columns. Together with left they make each record the total of its
  // tile and all tiles above and to the left: rows of 1, 2 and 3, 4 become 1, 3 and 4, 10. A
  // single tile comes back as 10 - 3 - 4 + 1 = 4.
  std::vector<double> above(columns);
  for (std::uint32_t row = 0; row < rows; ++row) {
    double left = 0;
    for (std::uint32_t column = 0; column < columns; ++column) {
      const double contrast = frame.contrast(
          {(region.x + column * width) / across, (region.y + row * height) / down, width / across, height / down});
      // Noise that a still scene keeps: focus takes tiles that agree to the last digit for a failure.
      const double noise = 1 + 0.03 * std::sin(contrast + 7.0 * column + 13.0 * row);
      left += noise * contrast * (width * height / 4) / 4;
      // The sum stays a double in above, and only the stored copy loses its fraction, so rounding
      // doesn't build up.
      const auto sum = static_cast<std::uint64_t>(above[column] += left);
      std::uint32_t* record = &records[(row * columns + column) * kRecordWords];
      // Each filter gets the same 64-bit sum, in two words. The rest of the record stays 0.
      for (std::uint32_t filter = 0; filter < kFilters; ++filter) std::memcpy(record + 2 * filter, &sum, sizeof sum);
    }
  }
  return records;
}

}  // namespace camhw
