/*
 * Turns a frame's grid of light into what a front-end statistics unit leaves behind: result
 * registers, buffers in memory and interrupt status. The main measure reads its settings from the
 * bank that the go names, applies the gain to a copy of the grid, and has the helpers append their
 * records to word vectors, which store then copies to the outputs' addresses. Focus sums and focus
 * tiles take the frame itself, without this gain. Status is raised last, because that can drive an
 * interrupt line at once, and whoever answers it has to find the results in place.
 */
#include "standins/camhw/isp/StatisticsUnit.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <span>
#include <vector>

#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/drivers/FE/RegisterBlock.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/drivers/FE/SubBlockRegisters.h"
#include "standins/camhw/isp/ColourHistogram.h"
#include "standins/camhw/isp/DmaPort.h"
#include "standins/camhw/isp/FocusSums.h"
#include "standins/camhw/isp/StatisticsMaps.h"

namespace camhw {
namespace {

using namespace StatsRegisters;
using namespace StatsStatus;
using Words = std::vector<std::uint32_t>;

constexpr std::uint32_t kWindowStatus[] = {0x36C, 0x3CC}, kDmaStatus[] = {0x374, 0x3D4}, kPipeStatus = 0x68;
constexpr std::uint32_t kPixelsPerSample = 16, kBins = 256;
constexpr float kPedestalRoom = 289.0f / 256;

// Works on a copy, because the caller's frame is const and the focus sums still need its levels
// without the gain. Levels stop at full scale, as a bright cell would otherwise leave the 16-bit
// range that the histogram bins rely on.
std::unique_ptr<RawGrid> amplify(const RawGrid& input, float gain) {
  auto grid = std::make_unique<RawGrid>(input);
  for (RawGrid::Cell& cell : grid->cells)
    for (auto& level : cell) level = std::min(level * gain, 65535.0f);
  return grid;
}

// Appends R, G, B and N, each for the four pixel filters. `input` is the size that the grid covers.
void appendSums(Words& words, const RawGrid& grid, const sBTRect& area, std::uint32_t input) {
  // Maps a pixel to its cell by proportion. If 40 cells covered 4000 pixels, pixel 1999 would fall
  // in cell 19. Pixels beyond the input land in the last cell, and an input size of zero counts as
  // one.
  const auto cell = [](std::uint32_t pixel, std::uint32_t whole, int cells) {
    return std::min<int>(pixel * cells / std::max(whole, 1u), cells - 1);
  };
  const int left = cell(area.x, PairX(input), RawGrid::kColumns),
            right = cell(area.x + area.width - 1, PairX(input), RawGrid::kColumns);
  const int top = cell(area.y, PairY(input), RawGrid::kRows),
            bottom = cell(area.y + area.height - 1, PairY(input), RawGrid::kRows);
  // The area gives the number of samples, while the cells give only the mean level. A window of 64
  // x 32 pixels has 2048 / 16 = 128 samples, however few cells it touches.
  const std::uint64_t cells = std::max((right - left + 1) * (bottom - top + 1), 1),
                      samples = area.width * area.height / kPixelsPerSample;
  for (Color color : {kRed, kGreen, kBlue}) {
    // The mean of the cells times the samples, brought from 16 bits to 8. With 128 samples and a
    // mean of 32768 the sum is 32768 * 128 >> 8 = 16384, which is 128 for each sample.
    std::uint64_t sum = 0;
    for (int row = top; row <= bottom; ++row)
      for (int column = left; column <= right; ++column) sum += grid.at(column, row)[color];
    // A sample has eight bits.
    words.insert(words.end(), kFEStatsPixelFilters, std::min(sum * samples / cells >> 8, 255 * samples));
  }
  words.insert(words.end(), kFEStatsPixelFilters, samples);
}

// The weights add up to 8, so a white cell of 65535 stays 65535, and its upper byte is a valid
// index into 256 bins.
std::uint32_t luma(const RawGrid::Cell& cell) { return (2 * cell[kRed] + 5 * cell[kGreen] + cell[kBlue]) / 8; }

// The luma's histogram over the whole input; the other two channels stay zero.
void appendHistogram(Words& words, const RawGrid& grid, std::uint32_t input) {
  std::uint64_t cells[kBins] = {};
  for (const RawGrid::Cell& cell : grid.cells) ++cells[luma(cell) >> 8];
  // Scales from cells to samples: an input of 4000 x 3000 has 750000 samples, so a bin with half
  // of all cells gets 375000. The division rounds down, so the bins may add up to slightly less
  // than the total.
  for (std::uint64_t count : cells)
    words.push_back(count * PairX(input) * PairY(input) / kPixelsPerSample / grid.cells.size());
  words.resize(words.size() + 2 * kBins);
}

// The record's length follows from the window's control bits, so whoever reads the buffer needs
// the same bits to find the next record. Either of the two count bits is enough to add the counts
// and their closing zero word.
void appendFocusRecord(Words& words, const _AF_Stat_Elem_Tq10& sums, std::uint32_t control) {
  constexpr std::uint32_t kSums = 1u << 8, kSquares = 1u << 9, kCounts = 3u << 10;
  const auto append = [&](const auto& part) { words.insert(words.end(), std::begin(part), std::end(part)); };
  append(sums.base);
  if (control & kSums) append(sums.extA);
  if (control & kSquares) append(sums.extB);
  if (!(control & kCounts)) return;
  append(sums.extC);
  words.push_back(0);
}

void writeFocusResults(const Bank& bank, std::uint32_t unit, std::uint32_t window, const _AF_Stat_Elem_Tq10& sums) {
  using namespace StatsRegisters;
  // Each sum takes two words, the low one first. A run without a high register still steps over
  // both, or all the sums after it would be shifted. The registers get every part, whatever the
  // control bits select for the record in memory.
  const auto write = [&](std::span<const AfSums> runs, const std::uint32_t* words) {
    for (const AfSums& run : runs) {
      for (std::uint32_t k = 0; k < run.count; ++k, words += 2) {
        bank.write(unit + run.low + run.stride * window + 4 * k, words[0]);
        if (run.high) bank.write(unit + run.high + run.stride * window + 4 * k, words[1]);
      }
    }
  };
  write(kAfBaseSums, sums.base);
  write(kAfExtASums, sums.extA);
  write(kAfExtBSums, sums.extB);
  for (std::uint32_t k = 0; k < std::size(sums.extC); ++k)
    bank.write(unit + kAfValidCounts + kAfValidCountStride * window + 4 * kAfValidCountOrder[k], sums.extC[k]);
}

// One sum of luma for every four lines of the region, with noise as if its units were photons. Without noise the
// flicker detector would find bands in the last digits.
Words rowSums(const RawGrid& grid, const sBTRect& region, std::uint32_t input, std::minstd_rand& random) {
  Words sums;
  // A last group of fewer than four lines is dropped: 1080 lines give 270 sums, 1083 lines as
  // well.
  for (std::uint32_t y = region.y; y + 4 <= region.y + region.height; y += 4) {
    const int row = std::min<int>(y * RawGrid::kRows / std::max(PairY(input), 1u), RawGrid::kRows - 1);
    std::uint64_t sum = 0;
    for (int column = 0; column < RawGrid::kColumns; ++column) sum += luma(grid.at(column, row));
    // Mean luma times the samples in four lines, in 8-bit units. A mean of 25600 over a width of
    // 4000 gives 100 * 1000 = 100000, with a deviation of about 316. The added 1 keeps the
    // deviation above zero for a black row, as the distribution requires, and negative draws
    // become 0 before they turn unsigned.
    const double photons = static_cast<double>(sum) * region.width * 4 / kPixelsPerSample / RawGrid::kColumns / 256;
    sums.push_back(std::lround(std::max(std::normal_distribution(photons, std::sqrt(photons + 1))(random), 0.0)));
  }
  return sums;
}

}  // namespace

bool StatisticsUnit::isFedBy(const TopLevel::Go& go) const {
  return go.feeds(eDataDestination{Number(eDataDestination::Stats0FrontEnd) + unit_});
}

void StatisticsUnit::measure(const TopLevel::Go& go, const Frame& frame) {
  if (!isFedBy(go)) return;
  const Bank bank(machine_, go.bank);
  const auto at = [&](std::uint32_t offset) { return bank[kUnit[unit_] + offset]; };
  const auto isOn = [&](std::uint32_t output) { return bank[kDmaBlock[unit_] + output] & 1; };
  // An output's size counts what it writes: words, or samples of a thumbnail.
  const auto store = [&]<typename Unit>(std::uint32_t output, std::uint32_t skip, const std::vector<Unit>& units) {
    // Room and skip are in bytes. What doesn't fit is cut off, and the test of skip against room
    // keeps the subtraction below from wrapping. The address is rounded down to a multiple of 64.
    const std::uint64_t room = sizeof(Unit) * bank[kDmaBlock[unit_] + output + kOutputSize];
    std::uint8_t* memory = machine_.memory.at(bank[kDmaBlock[unit_] + output + kOutputAddress] & ~0x3Fu, room);
    if (isOn(output) && memory && skip < room && !units.empty())
      std::memcpy(memory + skip, units.data(), std::min<std::uint64_t>(room - skip, sizeof(Unit) * units.size()));
  };
  // The grid shows the first exposure only. The second one follows its lines.
  const std::uint32_t whole = at(kBackFrameSize);
  const std::uint32_t input = frame.secondLight ? PairWord(PairX(whole), PairY(whole) / 2) : whole;

  // The inverse black level applies the ISP's gain, less the room for a pedestal, which the grid doesn't have.
  const float gain = (at(kInverseBlackLevel + GocRegisters::kGain) & 0xFFFF) * kPedestalRoom / 4096;
  const bool amplifies = !(at(kInverseBlackLevel + GocRegisters::kControl) & 1) && gain > 1.001f;
  const auto amplified = amplifies ? amplify(frame.grid, gain) : nullptr;
  const RawGrid& grid = amplified ? *amplified : frame.grid;

  Words tiles;
  const sBTRect region = RegionOf(at(kTileRegion), at(kTileRegion + 4));
  const std::uint32_t width = PairX(at(kTileInterval), 12), height = PairY(at(kTileInterval), 12);
  // An interval of zero gives no tiles, where it would otherwise loop forever. A tile that starts
  // inside the region counts in full: a width of 100 with an interval of 32 gives four columns.
  for (std::uint32_t y = 0; height && y < static_cast<std::uint16_t>(region.height); y += height)
    for (std::uint32_t x = 0; width && x < static_cast<std::uint16_t>(region.width); x += width)
      appendSums(tiles, grid, {region.x + x, region.y + y, width, height}, input);
  store(kTileOutput, 0, tiles);

  // The parts follow each other without gaps: colour histogram, luma histograms, exposure windows,
  // focus windows. A part that is off moves all later ones forward.
  Words misc = at(kColorHistControl) & 1 ? colourHistogram(bank, kUnit[unit_], input, grid) : Words();
  for (std::uint32_t control : {kHist0.control, kHist0B.control})
    if (at(control) & 1) appendHistogram(misc, grid, input);
  std::uint32_t windows = 0;
  for (std::uint32_t i = 0; i < kFEStatsAEAWBWindows; ++i) {
    const sBTRect window = RegionOf(at(kAeWindows.Start(i)), at(kAeWindows.End(i)));
    if (!(at(kAeWindows.Control(i)) & kWindowOn.Mask()) || !(window.width | window.height)) continue;
    const std::size_t record = misc.size();
    appendSums(misc, grid, window, input);
    // Word k belongs to channel k / 4 and filter k % 4. For window 2, word 6 is green's third
    // filter and goes to kAeResults[1] + 32 + 8. This comes before the resize, whose extra words
    // have no registers.
    for (std::uint32_t k = 0; record + k < misc.size(); ++k)
      bank.write(kUnit[unit_] + kAeResults[k / 4] + 16 * i + 4 * (k % 4), misc[record + k]);
    if (at(kAeWindows.Control(i)) & kAeWide.Mask()) misc.resize(record + sizeof(_AEAWB_Stat_Elem) / 4);
    windows |= 1u << (kFirstAEAWBWindowBit + i);
  }
  for (std::uint32_t i = 0; i < kFEStatsAFWindows; ++i) {
    if (!(at(kAfWindows.Control(i)) & kWindowOn.Mask())) continue;
    const sBTRect window = RegionOf(at(kAfWindows.Start(i)), at(kAfWindows.End(i)));
    const _AF_Stat_Elem_Tq10 focus = focusSums(frame, window, PairX(input), PairY(input));
    appendFocusRecord(misc, focus, at(kAfWindows.Control(i)));
    writeFocusResults(bank, kUnit[unit_], i, focus);
    windows |= 1u << i;
  }
  const sBTRect sums = RegionOf(at(kLumaSumRegion), at(kLumaSumRegion + 4));
  if (at(kLumaSumControl) & 1) store(kMiscOutput, 0, rowSums(grid, sums, input, noise_));
  // The row sums take one word for four lines, so for a height that is a multiple of four their
  // size in bytes equals the height: 1080 lines fill 1080 bytes. The records start behind them.
  store(kMiscOutput, (at(kLumaSumControl) & 1 ? sums.height : 0) + (at(kLumaSumControl) & 2 ? sums.width : 0), misc);

  if (isOn(kThumbnailOutput)) store(kThumbnailOutput, 0, thumbnails(bank, kUnit[unit_], input, grid));
  if (isOn(kAFTileOutput)) store(kAFTileOutput, 0, focusTiles(bank, kUnit[unit_], input, frame));

  top_.raise(kWindowStatus[unit_], windows);
  top_.raise(kDmaStatus[unit_], isOn(kMiscOutput) * (kData | kRowSumsDone | kColourHist | kHist0Done | kWindowRecords) |
                                    isOn(kAFTileOutput) * kFocusTiles | isOn(kThumbnailOutput) * kThumbnail |
                                    isOn(kLocalHistOutput) * kLocalHist);
  top_.raise(kPipeStatus, kPipeDone[unit_]);
}

void StatisticsUnit::measure(const TopLevel::Go& go, const RawGrid& stored, const Frame::Steps& steps,
                             const Region& view) {
  if (!isFedBy(go)) return;
  const auto frame = std::make_unique<Frame>();
  frame->grid = stored;
  frame->steps = steps;
  frame->view = view;
  measure(go, *frame);
}

}  // namespace camhw
