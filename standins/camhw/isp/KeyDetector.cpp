/*
 * Finds key points in a grey image, writes their list to memory and leaves their counts in the
 * bank's registers. The image comes in one of two ways: a go request has 8-bit pixels read through
 * the input DMA port after a fixed run time, while detectKeyPoints() resamples part of a scene
 * picture. Both clear the old results first and then share detect(), which computes a response for
 * each pixel, holds it against the threshold of its grid cell, thins the points if asked and hands
 * them to listWrite().
 */
#include "standins/camhw/isp/KeyDetector.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <map>
#include <vector>

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "camfirm/drivers/FE/VisionRegisters.h"
#include "standins/camhw/isp/DmaPort.h"

namespace camhw {
namespace {

// Sizes and positions are pairs of 16 bits: the horizontal value is the lower one.
enum Register : std::uint32_t {
  kInputSize = 0x6'4000,
  kControl = 0x6'4018,
  kGridStart = 0x6'402C,
  kCellSize = 0x6'4030,
  kThresholds = 0x6'4034,  // of the cells row by row, as their counts
  kCellCounts = 0x6'4098,
  kKeyPoints = 0x6'40FC,
  kOutShift = 0x6'4104,
  kClipped = 0x6'4110,
  kThinningStart = 0x6'4114,
  kThinningEnd = 0x6'4118,
  kThinningCell = 0x6'411C,  // a byte for each direction
};
constexpr std::uint32_t kSuppresses = 1 << 6, kThins = 1 << 16;
constexpr RegisterField kHalvings = FieldBits(17, 18), kResponseShift = FieldBits(8, 11),
                        kOutShiftBits = FieldBits(0, 3);
constexpr std::uint32_t kGridSide = 5;
constexpr int kLargestResponse = 65535, kLargestMagnitude = 511;
constexpr std::uint64_t kRunTicks = 200 * machine::Clock::kTicksPerMicrosecond;

struct Pair {
  explicit Pair(std::uint32_t word) : x(word & 0xFFFF), y(word >> 16) {}
  std::uint32_t x, y;
};

struct KeyPoint {
  std::uint32_t x, y;
  int response;
};

struct Image {
  Image(std::uint32_t columns, std::uint32_t rows) : width(columns), height(rows), samples(columns * rows) {}

  std::uint32_t width, height;
  std::vector<int> samples;
};

// How much each pixel differs from its neighbours. Those at the edge have no response.
std::vector<int> responsesOf(const Image& image, TableMemory& registers) {
  const std::uint32_t shift = kResponseShift.Get(registers.word(kControl));
  std::vector<int> responses(image.samples.size());
  // Written as y + 1 < height because height - 1 would wrap for an empty image.
  for (std::uint32_t y = 1; y + 1 < image.height; ++y) {
    const int* pixel = &image.samples[y * image.width + 1];
    for (std::uint32_t x = 1; x + 1 < image.width; ++x, ++pixel) {
      // Four times the pixel less its four direct neighbours: 0 on a flat area or an even slope,
      // 400 for a pixel of 100 among zeros.
      const int response = 4 * pixel[0] - pixel[-1] - pixel[1] - *(pixel - image.width) - pixel[image.width];
      // The shift works on the magnitude, so bright and dark spots round alike: with a shift of 1,
      // 5 and -5 end as 2 and -2, where shifting -5 itself would give -3.
      const int size = std::abs(response) >> shift;
      if (size > kLargestResponse) ++registers.word(kClipped);
      responses[y * image.width + x] = (response < 0 ? -1 : 1) * std::min(size, kLargestResponse);
    }
  }
  return responses;
}

// Among equal neighbours the first is the largest.
bool isLargest(const std::vector<int>& responses, std::size_t place, std::size_t width) {
  // Magnitudes are compared, so a dark spot can suppress a bright one. The test is strict against
  // the four neighbours that come earlier in row order only, so two equal neighbours don't
  // suppress each other. `place` mustn't lie on the image's edge, which the loops in detect()
  // leave out.
  const int size = std::abs(responses[place]);
  const auto at = [&](std::size_t neighbour) { return std::abs(responses[neighbour]); };
  return size > at(place - width - 1) && size > at(place - width) && size > at(place - width + 1) &&
         size > at(place - 1) && size >= at(place + 1) && size >= at(place + width - 1) && size >= at(place + width) &&
         size >= at(place + width + 1);
}

// Keeps the strongest of each cell.
std::vector<KeyPoint> thinned(const std::vector<KeyPoint>& found, TableMemory& registers) {
  const Pair start(registers.word(kThinningStart)), end(registers.word(kThinningEnd));
  const std::uint32_t width = registers.word(kThinningCell) & 0x7F, height = registers.word(kThinningCell) >> 8 & 0x7F;
  std::map<std::pair<std::uint32_t, std::uint32_t>, KeyPoint> kept;
  for (const KeyPoint& key : found) {
    // The end is exclusive. A cell size of 0 drops all points and keeps the division below from
    // failing.
    if (!width || !height || key.x < start.x || key.y < start.y || key.x >= end.x || key.y >= end.y) continue;
    // try_emplace() returns the cell's entry whether it is new or not. With a start of 0 and cells
    // of 16 by 16, a point at x 40, y 20 belongs to row 1, column 2. Of equally strong points the
    // first found stays.
    KeyPoint& best = kept.try_emplace({(key.y - start.y) / height, (key.x - start.x) / width}, key).first->second;
    if (std::abs(key.response) > std::abs(best.response)) best = key;
  }
  std::vector<KeyPoint> rest;
  for (const auto& [cell, key] : kept) rest.push_back(key);
  return rest;
}

// Writes a list of words into memory, as long as its port allows.
void listWrite(machine::Machine& machine, TableMemory& registers, std::span<const KeyPoint> keys) {
  using namespace DmaRegisters;
  const auto at = [&](std::uint32_t offset) { return registers.word(kDmaKeyPoints, offset); };
  if (!kEnableBit.Get(at(kEnable))) return;
  // The length counts words, one for each key point. Points beyond it are dropped, though
  // kKeyPoints still tells the full number.
  const std::uint32_t room = at(kLinearLength);
  std::uint8_t* next = machine.memory.at(at(kLinearAddress), std::uint64_t{room} * sizeof(std::uint32_t));
  if (!next) return;
  for (const KeyPoint& key : keys.first(std::min<std::size_t>(keys.size(), room))) {
    const std::uint32_t magnitude =
        std::min(std::abs(key.response) >> kOutShiftBits.Get(registers.word(kOutShift)), kLargestMagnitude);
    // From the lowest bit: 11 bits of x, 11 of y, the sign, then 9 of magnitude, hence the limit
    // of 511. Point (5, 2) with response -40 and a shift of 2 has magnitude 10 and gives
    // 0x05401005.
    const std::uint32_t word = key.x | key.y << 11 | (key.response < 0) << 22 | magnitude << 23;
    std::memcpy(next, &word, sizeof word);
    next += sizeof word;
  }
}

// A run adds to the cell counts and to kClipped, so it has to start from 0. Both ways in call this
// before they check their set-up, so a refused run leaves no old results behind.
void resultsClear(TableMemory& registers) {
  std::fill_n(&registers.word(kCellCounts), kGridSide * kGridSide, 0);
  registers.word(kKeyPoints) = registers.word(kClipped) = 0;
}

void detect(machine::Machine& machine, TableMemory& registers, const Image& image) {
  const Pair start(registers.word(kGridStart)), cell(registers.word(kCellSize));
  const std::uint32_t control = registers.word(kControl);
  if (!cell.x || !cell.y || !image.width) return;

  std::vector<KeyPoint> found;
  const std::vector<int> responses = responsesOf(image, registers);
  for (std::uint32_t y = 1; y + 1 < image.height; ++y) {
    for (std::uint32_t x = 1; x + 1 < image.width; ++x) {
      // Unsigned on purpose: a pixel before the grid's start wraps to a huge number, and the test
      // below drops it together with those past the fifth cell.
      const std::uint32_t column = (x - start.x) / cell.x, row = (y - start.y) / cell.y;
      if (column >= kGridSide || row >= kGridSide) continue;
      const std::size_t place = y * image.width + x, block = row * kGridSide + column;
      if (std::abs(responses[place]) <= static_cast<int>(registers.word(kThresholds + 4 * block))) continue;
      if (control & kSuppresses && !isLargest(responses, place, image.width)) continue;
      // Counted before thinning, so the cells can add up to more than kKeyPoints. Row 1, column 2
      // is block 7, at byte offset 28.
      ++registers.word(kCellCounts + 4 * block);
      found.push_back({x, y, responses[place]});
    }
  }
  if (control & kThins) found = thinned(found, registers);
  registers.word(kKeyPoints) = found.size();
  listWrite(machine, registers, found);
}

void detectInMemory(machine::Machine& machine, TableMemory& registers, const Bank& bank) {
  resultsClear(registers);
  const Pair size(registers.word(kInputSize));
  const ImagePort input(bank, DmaBlockOffset(kDmaKeyInput), ImagePort::kRead);
  const std::uint8_t* pixels = input.memory(machine, std::uint64_t{input.stride} * size.y);
  // A row longer than the stride would run into the next one, and the last row past the memory
  // that was asked for.
  if (!pixels || input.format != DMA_RAW8 || !size.x || size.x > input.stride) return;
  Image image(size.x, size.y);
  for (std::uint32_t y = 0; y < size.y; ++y) std::copy_n(pixels + y * input.stride, size.x, &image.samples[y * size.x]);
  detect(machine, registers, image);
}

}  // namespace

KeyDetector::KeyDetector(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks, Engine& engine) {
  top.onGo(eDataSource::KeyDetection, [&machine, banks, &engine](const TopLevel::Go& go) {
    // `go` is captured by value because the alarm fires after this handler has returned. The
    // registers are read only when the work runs, so they must hold their values until then.
    machine.clock.after(kRunTicks, [&machine, banks, &engine, go] {
      engine.finish(go.source,
                    [&machine, banks, go] { detectInMemory(machine, banks[go.bank], Bank(machine, go.bank)); });
    });
  });
}

void detectKeyPoints(machine::Machine& machine, TableMemory& registers, const Grid<float>& picture,
                     const Region& part) {
  using namespace VisionRegisters;
  constexpr std::uint32_t kStartsPerPixel = 8, kUnitStep = 65536;
  constexpr int kFineness = 128;
  resultsClear(registers);
  const auto resampler = [&](std::uint32_t offset) { return registers.word(kUnits[0] + kPipe0Resampler + offset); };
  const Pair source(resampler(Resampler::kSourceSize)), output(resampler(Resampler::kOutputSize));
  const std::uint32_t halvings = kHalvings.Get(registers.word(kControl));
  const Pair taken(registers.word(kInputSize));
  if (!source.x || !source.y || taken.x != output.x || taken.y != output.y) return;  // It isn't set up for this image.

  // Where a pixel of the detector's image lies, in cells of the picture.
  const auto cellAt = [&](std::uint32_t pixel, std::uint32_t start, std::uint32_t step, std::uint32_t length,
                          double partStart, double partLength, int cells) {
    // Starts are in eighths of a source pixel and steps in 65536ths. With start 0, a step of
    // 131072 and one halving, pixel 3 lies at (6 + 0.5) * 2 = 13. In a source 52 wide that is a
    // quarter of the way through the part.
    const double place = static_cast<double>(start) / kStartsPerPixel +
                         ((pixel << halvings) + 0.5) * static_cast<double>(step) / kUnitStep;
    return std::clamp(static_cast<int>((partStart + place / length * partLength) * cells), 0, cells - 1);
  };
  Image image(output.x >> halvings, output.y >> halvings);
  // The columns are the same for every row, so they are worked out once.
  std::vector<int> columns(image.width);
  for (std::uint32_t x = 0; x < image.width; ++x)
    columns[x] = cellAt(x, resampler(Resampler::kOffsetX), resampler(Resampler::kStepX), source.x, part.x, part.width,
                        Grid<float>::kColumns);
  for (std::uint32_t y = 0; y < image.height; ++y) {
    const int row = cellAt(y, resampler(Resampler::kOffsetY), resampler(Resampler::kStepY), source.y, part.y,
                           part.height, Grid<float>::kRows);
    // Samples are cut to whole levels before they are scaled, so the 7 added bits are 0: level 255
    // becomes 32640.
    for (std::uint32_t x = 0; x < image.width; ++x)
      image.samples[y * image.width + x] = static_cast<int>(picture.at(columns[x], row)[0]) * kFineness;
  }
  detect(machine, registers, image);
}

}  // namespace camhw
