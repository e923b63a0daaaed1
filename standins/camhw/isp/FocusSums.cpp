/*
 * Builds a focus window's statistics from the simulated scene. The window, given in pixels,
 * becomes a fraction of the frame; its contrast fills the filter sums and the peak word, and an 8
 * by 8 sampling of the raw grid gives the channels' sums and sums of squares. A quarter of the
 * window's pixel count scales the sums.
 */
#include "standins/camhw/isp/FocusSums.h"

#include <algorithm>
#include <cstring>

namespace camhw {
namespace {

constexpr int kFilterSums = 12, kPeakWord = 24, kSamplesAcross = 8;
constexpr Color kChannels[] = {kGreen, kRed, kBlue, kGreen, kGreen};  // the last stands for luma

// A sum takes two 32-bit words, so the 12 filter sums fill words 0 to 23 and the peak word comes
// right after them.
void put(std::uint32_t* words, int index, double value) {
  const auto sum = static_cast<std::uint64_t>(value);
  std::memcpy(words + 2 * index, &sum, sizeof sum);
}

// In 8-bit units.
double meanLevel(const RawGrid& grid, const Region& region, Color color) {
  const auto cell = [](double start, double length, int sample, int cells) {
    return std::clamp<int>((start + length * (sample + 0.5) / kSamplesAcross) * cells, 0, cells - 1);
  };
  double sum = 0;
  for (int y = 0; y < kSamplesAcross; ++y)
    for (int x = 0; x < kSamplesAcross; ++x)
      sum += grid.at(cell(region.x, region.width, x, RawGrid::kColumns),
                     cell(region.y, region.height, y, RawGrid::kRows))[color];
  return sum / (kSamplesAcross * kSamplesAcross) / 256;
}

}  // namespace

_AF_Stat_Elem_Tq10 focusSums(const Frame& frame, const sBTRect& window, std::uint32_t width, std::uint32_t height) {
  const double across = std::max(width, 1u), down = std::max(height, 1u);
  const Region region = {window.x / across, window.y / down, window.width / across, window.height / down};
  const std::uint32_t cells = window.width * window.height / 4;
  const double contrast = frame.contrast(region);

  _AF_Stat_Elem_Tq10 sums = {};
  for (int i = 0; i < kFilterSums; ++i) put(sums.base, i, contrast * cells / 4);
  sums.base[kPeakWord] = static_cast<std::uint32_t>(contrast);
  for (int i = 0; i < std::ssize(kChannels); ++i) {
    const double level = meanLevel(frame.grid, region, kChannels[i]);
    put(sums.extA, i, level * cells);
    // The mean square is the squared mean plus the variance. A deviation of a tenth adds 0.01 of
    // the square: level 100 gives 10100 per cell.
    put(sums.extB, i, 1.01 * level * level * cells);
  }
  std::ranges::fill(sums.extC, cells);
  return sums;
}

}  // namespace camhw
