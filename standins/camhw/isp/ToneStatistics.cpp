/*
 * Computes histograms and thumbnails from a coarse grid of cells, though the registers describe
 * their regions in pixels. Picture maps a region to cells, and its histogram scales the counts
 * back to pixels. measureTones and measureBrightness read the settings from the bank and write
 * straight into its tables, while samples bound for memory are collected first and then pass
 * through store. A histogram that is switched off leaves its table as it was.
 */
#include "standins/camhw/isp/ToneStatistics.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "camfirm/IspEngine/driver/Tq11/ColorRegisters.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "standins/camhw/isp/LocalToneMapping.h"

namespace camhw {
namespace {

using namespace ColorRegisters;
using Cells = Grid<float>;

constexpr unsigned kGlobalHistTable = 102;
constexpr std::size_t kBins = 256, kLocalBins = 64, kLocalColumns = 8, kLocalRows = 6;
constexpr float kFullScale = 65535, kUnitGlobalScale = 256, kUnitLocalScale = 2048;
// The numbers are those of the registers' select fields. The last three are consecutive, because
// valueOf subtracts kInputRed to get the component's index.
enum Input : std::uint32_t { kAverage = 0, kLargest = 1, kMixed = 2, kInputRed = 4, kInputGreen = 5, kInputBlue = 6 };
// The order decides where each histogram lies in its table: red has bins 0 to 255, and the average
// has 768 to 1023.
constexpr Input kHistogramInputs[] = {kInputRed, kInputGreen, kInputBlue, kAverage};

// Two 13-bit numbers in one word, x in the low half and y in the high half, so neither exceeds
// 8191.
struct Pair {
  explicit Pair(std::uint32_t word) : x(word & 0x1FFF), y(word >> 16 & 0x1FFF) {}
  std::uint32_t x, y;
};

struct Area {
  std::uint32_t x, y, width, height;
};

// The end is exclusive. An end before the start gives a size of 0 instead of a huge unsigned
// number: from 100 to 50 is max(50, 100) - 100 = 0.
Area regionAt(TableMemory& bank, std::uint32_t offset) {
  const Pair start(bank.word(offset)), end(bank.word(offset + 4));
  return {start.x, start.y, std::max(end.x, start.x) - start.x, std::max(end.y, start.y) - start.y};
}

// Spreads the grid over a picture of the given size in pixels; a size of zero counts as one, so
// that cellsOf can divide by it. The grid is held by reference and has to outlive the object.
class Picture {
 public:
  Picture(const Cells& grid, Pair size, ToneLuma luma = {})
      : grid_(grid), width_(std::max(size.x, 1u)), height_(std::max(size.y, 1u)), luma_(luma) {}

  float valueOf(const Cells::Cell& cell, std::uint32_t input) const {
    switch (input) {
      case kAverage:
        return luma_.average(cell);
      case kLargest:
        return luma_.largest(cell);
      case kMixed:
        return luma_.mixed(cell);
      default:
        // Selections without a meaning of their own go to the nearest component: 3 reads the
        // first, and 7 or more the last.
        return cell[std::clamp<std::uint32_t>(input, kInputRed, kInputBlue) - kInputRed];
    }
  }

  // Visits the cells that the area covers, at least one, and returns their number.
  template <typename Visit>
  int forEachCell(Area area, Visit visit) const {
    const auto [left, right] = cellsOf(area.x, area.width, width_, Cells::kColumns);
    const auto [top, bottom] = cellsOf(area.y, area.height, height_, Cells::kRows);
    for (int row = top; row < bottom; ++row)
      for (int column = left; column < right; ++column) visit(grid_.at(column, row));
    return (right - left) * (bottom - top);
  }

  template <typename Count>
  void histogram(Area area, std::uint32_t input, float scale, unsigned shift, std::span<Count> bins) const {
    // The bins first count cells. Dividing by 65536 while values stop at 65535 keeps the index in
    // range: with 256 bins, full scale gives 255.99 and so bin 255.
    std::ranges::fill(bins, 0);
    const int cells = forEachCell(area, [&](const Cells::Cell& cell) {
      ++bins[static_cast<std::size_t>(std::min(valueOf(cell, input) * scale, kFullScale) * bins.size() / 65536)];
    });
    // Half of the area's pixels, halved again for each step of shift, are shared among the cells.
    // An area of 1000 x 800 over 100 cells gives 4000 for each cell. An empty area still visits a
    // cell but ends with zeros. The shift matters for the local histograms, whose counts have to
    // fit in 16 bits.
    const double pixelsPerCell = static_cast<double>(area.width * area.height >> (shift + 1)) / cells;
    for (Count& bin : bins) bin = static_cast<Count>(std::lround(bin * pixelsPerCell));
  }

 private:
  // Gives a half-open range with at least one cell, so callers can divide by the count. With 10
  // cells over 1000 pixels, 300 pixels from 250 on give cells 2 to 4, as the end of 5.5 is rounded
  // down. With 30 pixels the end would be 2 and is raised to 3.
  static std::pair<int, int> cellsOf(std::uint32_t start, std::uint32_t length, std::uint32_t whole, int cells) {
    const int first = std::min<int>(start * cells / whole, cells - 1);
    return {first, std::clamp<int>((start + length) * cells / whole, first + 1, cells)};
  }

  const Cells& grid_;
  std::uint32_t width_, height_;
  ToneLuma luma_;
};

std::vector<std::uint16_t> thumbnails(TableMemory& bank, const Picture& picture) {
  const Area region = regionAt(bank, kThumbnailRegion);
  const Pair step(bank.word(kThumbnailDownsample + 4));
  std::vector<std::uint16_t> samples;
  // A step of zero would keep the loops below from ending.
  if (step.x == 0 || step.y == 0) return samples;
  // Only whole steps count: a width of 100 with a step of 32 gives three samples in a row. At each
  // position the enabled thumbnails follow each other, so with 0 and 2 on the order is 0, 2, 0, 2.
  for (std::uint32_t y = 0; y + step.y <= region.height; y += step.y) {
    for (std::uint32_t x = 0; x + step.x <= region.width; x += step.x) {
      for (std::uint32_t index = 0; index < kThumbnails; ++index) {
        const std::uint32_t control = bank.word(kThumbnailControl + 4 * index);
        if (!kEnable.Get(control)) continue;
        float sum = 0;
        const int cells = picture.forEachCell(
            {region.x + x, region.y + y, step.x, step.y},
            [&](const Cells::Cell& cell) { sum += picture.valueOf(cell, kInputSelect.Get(control)); });
        samples.push_back(static_cast<std::uint16_t>(std::min(sum / cells, kFullScale)));
      }
    }
  }
  return samples;
}

std::vector<std::uint16_t> localHistograms(TableMemory& bank, const Picture& picture) {
  const std::uint32_t control = bank.word(kLocalHistControl);
  const Area region = regionAt(bank, kLocalHistRegion);
  const Pair block(bank.word(kLocalHistBlock)), stride(bank.word(kLocalHistStride));
  const float scale = kScale.Get(bank.word(kLocalHistScale)) / kUnitLocalScale;
  // When switched off, the vector is empty, the loop doesn't run and store copies nothing.
  // Otherwise it has 6 * 8 * 64 = 3072 counts, block after block along the rows: block 19 is
  // column 3 of row 2 and starts at count 1216.
  std::vector<std::uint16_t> counts(kEnable.Get(control) ? kLocalRows * kLocalColumns * kLocalBins : 0);
  for (std::uint32_t i = 0; i < counts.size() / kLocalBins; ++i) {
    const std::uint32_t column = i % kLocalColumns, row = i / kLocalColumns;
    picture.histogram({region.x + column * stride.x, region.y + row * stride.y, block.x, block.y},
                      kInputSelect.Get(control), scale, kLocalHistShift.Get(control),
                      std::span(counts).subspan(i * kLocalBins, kLocalBins));
  }
  return counts;
}

// These ports write a plain run of samples, and no more than their length.
void store(machine::Machine& machine, TableMemory& bank, _eISPHWTq11DMAId dma, std::span<const std::uint16_t> samples) {
  if (!kEnable.Get(bank.word(dma, DmaRegisters::kEnable))) return;
  // The length is in samples, not bytes.
  const std::size_t length = DmaRegisters::kLinearLengthBits.Get(bank.word(dma, DmaRegisters::kLinearLength));
  const auto written = samples.first(std::min(samples.size(), length));
  std::uint8_t* memory = machine.memory.at(bank.word(dma, DmaRegisters::kLinearAddress), written.size_bytes());
  if (memory && !written.empty()) std::memcpy(memory, written.data(), written.size_bytes());
}

}  // namespace

void measureTones(machine::Machine& machine, TableMemory& bank, const Cells& rgb) {
  const Pair size(bank.word(kSourceSize));
  // The two differ in their luma weights: the global histograms, thumbnails and local histograms
  // use the bank's, the RGB histogram the default ones.
  const Picture picture(rgb, size, ToneLuma(bank)), plain(rgb, size);
  for (std::uint32_t i = 0; i < std::size(kHistogramInputs); ++i) {
    if (!kBypass.Get(bank.word(kHistControl)))
      plain.histogram(regionAt(bank, kHistRegion), kHistogramInputs[i], 1, 0,
                      bank.table(kHistTable).subspan(i * kBins, kBins));
    if (kEnable.Get(bank.word(kGlobalHistControl)))
      picture.histogram(regionAt(bank, kGlobalHistRegion), kHistogramInputs[i],
                        (bank.word(kGlobalHistScales + 4 * i) & 0xFFFF) / kUnitGlobalScale, 0,
                        bank.table(kGlobalHistTable).subspan(i * kBins, kBins));
  }
  store(machine, bank, kDmaClrThumbnail, thumbnails(bank, picture));
  store(machine, bank, kDmaClrLocalHistogram, localHistograms(bank, picture));
}

void measureBrightness(TableMemory& bank, const Cells& yCbCr) {
  if (kBypass.Get(bank.word(kBHistControl))) return;
  // Selects component 0, which is the luma here. An average or a maximum would mix in the chroma.
  constexpr Input kFirstComponent = kInputRed;
  Picture(yCbCr, Pair(bank.word(kSourceSize)))
      .histogram(regionAt(bank, kBHistRegion), kFirstComponent, 1, 0, bank.table(kBHistTable).first(kBins));
}

}  // namespace camhw
