#include "standins/camhw/isp/Engine.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>

#include "camfirm/drivers/FE/DmaRegisters.h"
#include "camfirm/drivers/FE/VisionRegisters.h"
#include "standins/camhw/isp/DmaPort.h"
#include "standins/camhw/isp/KeyDetector.h"
#include "standins/camhw/isp/LocalToneMapping.h"
#include "standins/camhw/isp/PhasePixels.h"
#include "standins/camhw/isp/RawBuffer.h"
#include "standins/camhw/isp/ToneStatistics.h"

namespace camhw {
namespace {

using Cells = Grid<float>;

constexpr std::size_t kMaxWaiting = 4;  // A picture that no later source has taken up is forgotten.
constexpr float kUnity = 4096, kFullScale = 65535;
enum DmaFormat : std::uint32_t { kYuv420 = 20, kPlane8 = 22 };  // two 8-bit planes, and one plane of a pyramid

// Blocks by the offset of their control word, whose bit 0 bypasses them.
enum Block : std::uint32_t {
  kBlackLevel = 0x30200,
  kWhiteBalance = 0x38558,
  kColorMatrix = 0x40698,
  kColorGain = 0x5023C,
  kGamma = 0x503C8,
  kToYCbCr = 0x504DC,
};
constexpr unsigned kGammaTable = 105;

// A scaler takes a part of its source. Each position and step stands in two registers, for x and y.
struct Scaler {
  std::uint32_t sourceSize, outputSize, start, step, axisDistance;
};
constexpr Scaler kFrontScaler = {0x3C000, 0x3CB88, 0x3CB8C, 0x3CB94, 4};
constexpr Scaler kMainScaler = {0x4C004, 0x4C008, 0x4C4D4, 0x4C4D8, 8};
constexpr Scaler kAuxScaler = {0x58004, 0x58008, 0x5800C, 0x58010, 8};
constexpr std::uint32_t kFrontScalerMode = 0x3C274, kFrontScales = 3 << 1;
constexpr std::uint32_t kPyramidControl = 0x584AC;
constexpr std::uint32_t kAuxSource = 0x5DC, kMainScalerOutput = 0x2F;
constexpr std::uint32_t kVisionFromMainScaler = 0x12;

// A step is at most 4. That doesn't tell how many more pixels were meant to be skipped, so the part is taken to lie in
// the middle of the source, unless the output is known to be large enough.
Region partTakenBy(TableMemory& bank, const Scaler& scaler, bool staysWithinStep = false) {
  constexpr std::uint32_t kUnitStep = 65536, kLargestStep = 4 * kUnitStep;
  struct Span {
    double start = 0, length = 0;  // nothing while the scaler isn't set up
  };
  const auto span = [&](unsigned axis) -> Span {
    const std::uint32_t source = bank.word(scaler.sourceSize) >> 16 * axis & 0x3FFF,
                        output = bank.word(scaler.outputSize) >> 16 * axis & 0x3FFF,
                        start = bank.word(scaler.start + axis * scaler.axisDistance) >> 16,
                        step = bank.word(scaler.step + axis * scaler.axisDistance);
    if (!source || !output || !step) return {};
    const bool isExact = step < kLargestStep || staysWithinStep;
    const double length = isExact ? std::round(static_cast<double>(step) * output / kUnitStep) : source - 2.0 * start;
    return {static_cast<double>(start) / source, length / source};
  };
  const Span x = span(0), y = span(1);
  return {x.start, y.start, x.length, y.length};
}

// The part of a stored frame that the job reads. Two ports may read a half each, and the second one begins shortly
// before the middle.
Region partRead(const Bank& bank, const RawBuffer& raw, const ImagePort& port, bool inHalves) {
  constexpr std::uint32_t kOverlap = 64;
  if (!raw.width || !raw.height || !port.width || !port.height) return {};
  const ImagePort second(bank, DmaBlockOffset(kDmaRawInput1), ImagePort::kRead);
  const double width = raw.width, height = raw.height,
               columns = inHalves ? 2.0 * (second.left + kOverlap) - 2.0 * port.left : port.width;
  return {port.left / width, port.top / height, columns / width, port.height / height};
}

bool bypassed(TableMemory& bank, Block block) { return bank.word(block) & 1; }

float limited(float value) { return std::clamp(value, 0.0f, kFullScale); }

void scale(Cells& grid, const std::array<float, 3>& gains) {
  for (Cells::Cell& cell : grid.cells)
    for (int color = 0; color < 3; ++color) cell[color] = limited(cell[color] * gains[color]);
}

// A gain for each place of the Bayer cell: green, red, blue, green. The grid has no black level, so offsets are left
// out.
void applyBayerGains(TableMemory& bank, Block block, Cells& grid) {
  if (bypassed(bank, block)) return;
  const auto gain = [&](unsigned place) {
    const std::uint32_t word = bank.word(block + 0x14 + 4 * place);
    return static_cast<float>((word & 0xFFFF) << (word >> 20 & 7)) / kUnity;
  };
  scale(grid, {gain(1), gain(0), gain(2)});
}

// Offsets before at +0x0C, nine coefficients at +0x18 and offsets after at +0x3C.
void applyMatrix(TableMemory& bank, Block block, Cells& grid) {
  if (bypassed(bank, block)) return;
  const auto offset = [&](std::uint32_t at) {
    return static_cast<float>(static_cast<std::int32_t>(bank.word(block + at) << 15) >> 15);
  };
  float before[3], matrix[9], after[3];
  for (unsigned i = 0; i < 3; ++i) {
    before[i] = offset(0x0C + 4 * i);
    after[i] = offset(0x3C + 4 * i);
  }
  for (unsigned i = 0; i < 9; ++i) matrix[i] = static_cast<std::int16_t>(bank.word(block + 0x18 + 4 * i)) / kUnity;
  for (Cells::Cell& cell : grid.cells) {
    const float in[] = {cell[0] + before[0], cell[1] + before[1], cell[2] + before[2]};
    for (int row = 0; row < 3; ++row)
      cell[row] =
          limited(matrix[3 * row] * in[0] + matrix[3 * row + 1] * in[1] + matrix[3 * row + 2] * in[2] + after[row]);
  }
}

void applyGamma(TableMemory& bank, Cells& grid) {
  if (bypassed(bank, kGamma)) return;
  for (unsigned color = 0; color < 3; ++color) {
    const std::span<const std::uint32_t> curve = bank.table(kGammaTable, color);
    for (Cells::Cell& cell : grid.cells) {
      const float position = cell[color] / 256;
      const auto left = static_cast<std::size_t>(position);
      const float low = curve[left] & 0xFFFF, high = curve[left + 1] & 0xFFFF;
      cell[color] = low + (high - low) * (position - left);
    }
  }
}

void applyColorBlock(TableMemory& bank, Cells& grid) {
  const auto gain = [&](unsigned color) { return (bank.word(kColorGain + 0x0C + 4 * color) & 0xFFFF) / kUnity; };
  if (!bypassed(bank, kColorGain)) scale(grid, {gain(0), gain(1), gain(2)});
  applyGamma(bank, grid);
  applyMatrix(bank, kToYCbCr, grid);
  measureBrightness(bank, grid);
}

// In the pipeline's order.
constexpr struct {
  eDataDestination destination;
  void (*apply)(TableMemory& bank, Cells& grid);
} kStages[] = {
    // A gain too large for the black-level block stands in the linearisation table, which is not modelled.
    {eDataDestination::RawScale0, [](TableMemory& bank, Cells& grid) { applyBayerGains(bank, kBlackLevel, grid); }},
    {eDataDestination::Bayer,
     [](TableMemory& bank, Cells& grid) {
       applyBayerGains(bank, kWhiteBalance, grid);
       const Region part = bank.word(kFrontScalerMode) & kFrontScales ? partTakenBy(bank, kFrontScaler) : Region();
       if (part != Region()) grid = *partOf(grid, part);
     }},
    {eDataDestination::Noise, [](TableMemory& bank, Cells& grid) { applyMatrix(bank, kColorMatrix, grid); }},
    {eDataDestination::Color, applyColorBlock},
    {eDataDestination::Bes, [](TableMemory&, Cells&) {}},
};

// Fills a plane from the nearest cells of a part of the grid, with `count` components from `first` on for each sample.
void fillPlane(std::uint8_t* plane, std::uint32_t stride, std::uint32_t width, std::uint32_t height, const Cells& grid,
               const Region& part, int first, int count) {
  const auto cellAt = [](double start, double length, int cells) {
    return std::clamp(static_cast<int>((start + length) * cells), 0, cells - 1);
  };
  std::vector<int> columns(width);
  for (std::uint32_t x = 0; x < width; ++x)
    columns[x] = cellAt(part.x, part.width * (x + 0.5) / width, Cells::kColumns);
  int previousRow = -1;
  for (std::uint32_t y = 0; y < height; ++y, plane += stride) {
    const int row = cellAt(part.y, part.height * (y + 0.5) / height, Cells::kRows);
    if (row == previousRow) {
      std::memcpy(plane, plane - stride, width * count);
      continue;
    }
    previousRow = row;
    for (std::uint32_t x = 0; x < width; ++x)
      for (int i = 0; i < count; ++i)
        plane[x * count + i] = static_cast<std::uint8_t>(grid.at(columns[x], row)[first + i] / 256);
  }
}

// The nearest samples of a 4:2:0 picture in memory. False if there is none.
bool readPicture(machine::Machine& machine, const Bank& bank, std::array<_eISPHWTq11DMAId, 2> planes, Cells& grid) {
  const ImagePort luma(bank, DmaBlockOffset(planes[0]), ImagePort::kRead);
  const ImagePort chroma(bank, DmaBlockOffset(planes[1]), ImagePort::kRead);
  const std::uint8_t* y = luma.memory(machine, std::uint64_t{luma.stride} * luma.height);
  const std::uint8_t* c = machine.memory.at(chroma.address, std::uint64_t{chroma.stride} * (luma.height / 2));
  if (luma.format != kYuv420 || luma.width > std::min(luma.stride, chroma.stride) || !luma.height || !y || !c)
    return false;
  for (int row = 0; row < Cells::kRows; ++row) {
    const std::uint32_t line = row * (luma.height / 2) / Cells::kRows;
    for (int column = 0; column < Cells::kColumns; ++column) {
      const std::uint32_t pair = column * (luma.width / 2) / Cells::kColumns;
      const std::uint8_t* colour = c + line * chroma.stride + 2 * pair;
      grid.at(column, row) = {256.0f * y[2 * line * luma.stride + 2 * pair], 256.0f * colour[0], 256.0f * colour[1]};
    }
  }
  return true;
}

// Where the largest level lies. 0 if the port is off.
std::uint32_t levelsAt(const Bank& bank, _eISPHWTq11DMAId dma) {
  const std::uint32_t block = DmaBlockOffset(dma);
  return bank[block] & 1 ? bank[block + DmaRegisters::kLinearAddress] : 0;
}

std::optional<_eISPHWTq11DMAId> RawInputDma(eDataSource source) {
  if (source == eDataSource::RawInputPair) return kDmaRawInput0;
  constexpr _eISPHWTq11DMAId kInputs[] = {kDmaRawInput0, kDmaRawInput1, kDmaRawInput2, kDmaRawInput3};
  for (std::uint32_t i = 0; i < std::size(kInputs); ++i)
    if (source == RawInputSource(i)) return kInputs[i];
  return std::nullopt;
}

}  // namespace

Engine::Engine(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks,
               std::span<StatisticsUnit> statistics)
    : machine_(machine), top_(top), banks_(banks), statistics_(statistics) {
  using enum eDataSource;
  for (const eDataSource source :
       {RawInput0, RawInputPair, MultiScaleSynthesis, NoiseInput, ColorInput, BesInput, PyramidInput})
    top.onGo(source, [this](const TopLevel::Go& go) { start(go); });
  top.onReset = [this] {
    ++resets_;
    waiting_.clear();
    unfinished_.clear();
    TableMemory::lose(banks_[0], banks_[1]);
    if (silence_ == Silence::UntilReset) silence_ = Silence::None;
  };
}

// A source reads its bank and its input until it ends, so both must last that long.
void Engine::start(const TopLevel::Go& go) {
  machine_.clock.after(sourceTicks, [this, go, resets = resets_] {
    if (resets != resets_) return;  // It may run again by now.
    finish(go.source, [this, go] { go.source == eDataSource::PyramidInput ? resample(go.bank) : run(go); });
  });
}

void Engine::resample(unsigned bank) {
  auto picture = std::make_unique<Cells>();
  if (readPicture(machine_, Bank(machine_, bank), {kDmaPyramidLumaIn, kDmaPyramidChromaIn}, *picture))
    writePyramid(bank, *picture);
}

void Engine::finish(eDataSource source, std::function<void()> work) {
  if (silence_ != Silence::None) {
    unfinished_.emplace_back(source, std::move(work));
  } else if (top_.isBusy(source)) {  // It was not reset meanwhile.
    work();
    top_.finish(source);
  }
}

void Engine::setSilent(Silence silence) {
  silence_ = silence;
  if (silence != Silence::None) return;
  for (auto& [source, work] : std::exchange(unfinished_, {})) finish(source, std::move(work));
}

void Engine::run(const TopLevel::Go& go) {
  if (go.destinations == 0) return;  // what its ports name belongs to an earlier job
  const auto last = std::find_if(std::rbegin(kStages), std::rend(kStages),
                                 [&](const auto& stage) { return go.feeds(stage.destination); });
  const std::size_t stages = std::rend(kStages) - last;
  const std::optional<_eISPHWTq11DMAId> input = RawInputDma(go.source);
  if (input) read(go, *input);
  const bool begins = input || readFinished(go);

  const std::uint32_t address = begins ? 0 : readsFrom(go);
  const auto found = std::find_if(waiting_.rbegin(), waiting_.rend(),
                                  [&](const Picture& each) { return begins || (address && each.address == address); });
  if (found == waiting_.rend()) return;
  const auto picture = std::prev(found.base());
  for (; picture->stagesDone < stages; ++picture->stagesDone) {
    const auto& stage = kStages[picture->stagesDone];
    if (!go.feeds(stage.destination)) continue;  // Its registers in this bank are those of an earlier job.
    if (stage.destination == eDataDestination::Color) {
      measureTones(machine_, banks_[go.bank], picture->grid);
      mapLocalTones(machine_, go.bank, banks_[go.bank], picture->grid);
    }
    stage.apply(banks_[go.bank], picture->grid);
  }
  if (go.feeds(eDataDestination::Color)) writeColour(go.bank, picture->grid);
  if (go.feeds(eDataDestination::AuxScaler)) writePyramid(go.bank, picture->grid);
  if (go.feeds(eDataDestination::KeyDetection)) {
    const bool isScaled = Bank(machine_, go.bank)[VisionRegisters::kInputSelects[0]] == kVisionFromMainScaler;
    detectKeyPoints(machine_, banks_[go.bank], picture->grid,
                    isScaled ? partTakenBy(banks_[go.bank], kMainScaler) : Region());
  }
  const bool complete = stages == std::size(kStages);
  if (complete) write(go.bank, picture->grid);
  picture->address = complete ? 0 : leavesAt(go);
  if (picture->address == 0) waiting_.erase(picture);
}

// Noise reduction over several scales writes its levels in one source and reads them in the next. The warp reads what
// the colour block has written.
std::uint32_t Engine::leavesAt(const TopLevel::Go& go) const {
  const Bank bank(machine_, go.bank);
  if (go.feeds(eDataDestination::MultiScaleAnalysis)) return levelsAt(bank, kDmaMsLevel0Out);
  const ImagePort colour(bank, DmaBlockOffset(kDmaClrLumaCompressed), ImagePort::kWrite);
  return go.feeds(eDataDestination::Color) && colour.enabled ? colour.address : 0;
}

std::uint32_t Engine::readsFrom(const TopLevel::Go& go) const {
  const Bank bank(machine_, go.bank);
  if (go.source == eDataSource::MultiScaleSynthesis) return levelsAt(bank, kDmaMsLevel0In);
  const ImagePort warp(bank, DmaBlockOffset(kDmaBesLumaInCompressed), ImagePort::kRead);
  return go.source == eDataSource::BesInput && warp.enabled ? warp.address : 0;
}

void Engine::read(const TopLevel::Go& go, _eISPHWTq11DMAId dma) {
  if (waiting_.size() == kMaxWaiting) waiting_.pop_front();
  Cells& grid = waiting_.emplace_back().grid;
  ImagePort input(Bank(machine_, go.bank), DmaBlockOffset(dma), ImagePort::kRead);
  const auto* raw = reinterpret_cast<const RawBuffer*>(input.memory(machine_, sizeof(RawBuffer)));
  if (!raw) return;
  extractPhasePixels(machine_, go, *raw);
  if (onRaw) onRaw(go, raw->grid);
  const bool isSecond = raw->secondLight > 0 && input.top >= raw->height;
  if (isSecond) input.top -= raw->height;
  const Region part = partRead(Bank(machine_, go.bank), *raw, input, go.feeds(eDataDestination::RawScale1));
  const auto cropped = part == Region() && !isSecond ? nullptr : partOf(raw->grid, part);
  if (isSecond) dim(*cropped, raw->secondLight);
  const RawGrid& seen = cropped ? *cropped : raw->grid;
  for (StatisticsUnit& unit : statistics_) unit.measure(go, seen, raw->steps, within(raw->view, part));
  for (std::size_t i = 0; i < grid.cells.size(); ++i) std::ranges::copy(seen.cells[i], grid.cells[i].begin());
}

// A finished picture goes straight to the scalers. What the warp reads back is compressed, and still waits here.
bool Engine::readFinished(const TopLevel::Go& go) {
  if (go.source != eDataSource::BesInput) return false;
  auto picture = std::make_unique<Picture>();
  if (!readPicture(machine_, Bank(machine_, go.bank), {kDmaBesLumaInCompressed, kDmaBesChromaInCompressed},
                   picture->grid))
    return false;
  picture->stagesDone = std::size(kStages) - 1;
  if (waiting_.size() == kMaxWaiting) waiting_.pop_front();
  waiting_.push_back(*picture);
  return true;
}

void Engine::write(unsigned bankIndex, const Cells& grid) {
  const Bank bank(machine_, bankIndex);
  const ImagePort luma(bank, DmaBlockOffset(kDmaBesLuma), ImagePort::kWrite);
  const ImagePort chroma(bank, DmaBlockOffset(kDmaBesChroma), ImagePort::kWrite);
  const std::uint32_t right = luma.left + luma.width, bottom = luma.top + luma.height;
  if (luma.format != kYuv420 || right > luma.stride || right > chroma.stride) return;
  const auto begin = [&](const ImagePort& port, std::uint32_t top, std::uint32_t rows) -> std::uint8_t* {
    std::uint8_t* memory = port.enabled ? machine_.memory.at(port.address, std::uint64_t{port.stride} * rows) : nullptr;
    return memory ? memory + std::uint64_t{port.stride} * top + luma.left : nullptr;
  };
  const Region part = partTakenBy(banks_[bankIndex], kMainScaler);
  if (std::uint8_t* plane = begin(luma, luma.top, bottom))
    fillPlane(plane, luma.stride, luma.width, luma.height, grid, part, 0, 1);
  if (std::uint8_t* plane = begin(chroma, luma.top / 2, bottom / 2))
    fillPlane(plane, chroma.stride, luma.width / 2, luma.height / 2, grid, part, 1, 2);
}

// The colour block's own output is not scaled: each port writes a region of the picture. That of chroma counts its
// samples, of which there are half as many in each direction, while its picture's size is that of luma.
void Engine::writeColour(unsigned bankIndex, const Cells& grid) {
  const Bank bank(machine_, bankIndex);
  for (const bool isChroma : {false, true}) {
    const std::uint32_t block = DmaBlockOffset(isChroma ? kDmaClrChroma : kDmaClrLuma), components = isChroma ? 2 : 1;
    const ImagePort port(bank, block, ImagePort::kWrite);
    const std::uint32_t start = bank[block + DmaRegisters::kRegionStart], end = bank[block + DmaRegisters::kRegionEnd],
                        left = start & 0x3FFF, top = start >> 16 & 0x3FFF, width = std::max(end & 0x3FFF, left) - left,
                        height = std::max(end >> 16 & 0x3FFF, top) - top;
    if (port.format != kYuv420 || !width || !height || width * components > port.stride) continue;
    const double across = static_cast<double>(components) / port.width,
                 down = static_cast<double>(components) / port.height;
    if (std::uint8_t* plane = port.memory(machine_, std::uint64_t{port.stride} * height))
      fillPlane(plane, port.stride, width, height, grid, {left * across, top * down, width * across, height * down},
                isChroma, components);
  }
}

// The auxiliary scaler's ports: luma and chroma by turns, each level with a size of its own. The first two can also
// write an ordinary image, whose chroma has half its size.
void Engine::writePyramid(unsigned bankIndex, const Cells& grid) {
  const Bank bank(machine_, bankIndex);
  const ImagePort base(bank, DmaBlockOffset(kDmaAuxLuma), ImagePort::kWrite);
  // The base of a pyramid is made large enough, but for one that begins with an image for the host.
  const bool isPyramid = !(banks_[bankIndex].word(kPyramidControl) & 1) && base.format != kYuv420;
  Region part = partTakenBy(banks_[bankIndex], kAuxScaler, isPyramid);
  if (bank[kAuxSource] == kMainScalerOutput) part = within(partTakenBy(banks_[bankIndex], kMainScaler), part);
  for (std::uint32_t dma = kDmaAuxLuma; dma <= kDmaPyramidChroma4; ++dma) {
    const bool isChroma = (dma - kDmaAuxLuma) % 2;
    const ImagePort port(bank, DmaBlockOffset(_eISPHWTq11DMAId{dma}), ImagePort::kWrite);
    const std::uint32_t reduction = isChroma && port.format == kYuv420 ? 2 : 1, components = isChroma ? 2 : 1;
    const std::uint32_t width = port.width / reduction, height = port.height / reduction;
    if ((port.format != kYuv420 && port.format != kPlane8) || width * components > port.stride) continue;
    if (std::uint8_t* plane = port.memory(machine_, std::uint64_t{port.stride} * height))
      fillPlane(plane, port.stride, width, height, grid, part, isChroma, components);
  }
}

}  // namespace camhw
