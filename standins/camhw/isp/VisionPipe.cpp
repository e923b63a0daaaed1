/*
 * Scales frames into grey images in firmware memory and adds up statistics over the result. A live
 * frame, a stored raw frame and a go word for an image in memory all end in scale, which reads
 * through a Source, writes through an ImagePort and stores its Statistics; only a bypassed pipe
 * copies the frame instead. The registers come from the bank that the go names and are read while
 * the work is done, so that bank must be filled before the start. Images are written at once, and
 * a memory job reports its end later through the clock.
 */
#include "standins/camhw/isp/VisionPipe.h"

#include <algorithm>
#include <cstring>

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "camfirm/drivers/FE/VisionRegisters.h"
#include "standins/camhw/isp/DmaPort.h"

namespace camhw {
namespace {

using namespace VisionRegisters;

// Start offsets count eighths of a pixel and steps count 65536ths, so start 16 and step 131072 put
// output index 3 at source pixel 2 + 6 = 8.
constexpr std::uint32_t kStartsPerPixel = 8, kUnitStep = 65536;
constexpr std::uint32_t kEmbeddedRows = 2;
constexpr std::uint64_t kRunTicks = 200 * machine::Clock::kTicksPerMicrosecond;
constexpr std::uint32_t kDmaDone = 1 << 2;  // of the first pipe

struct Size {
  // The width lies in bits 0 to 12 and the height in bits 16 to 28, so 0x04380780 means 1920 by
  // 1080.
  explicit Size(std::uint32_t pair) : width(pair & 0x1fff), height(pair >> 16 & 0x1fff) {}
  std::uint32_t width, height;
};

// Samples of 14 bits.
class Source {
 public:
  // Keeps a pointer to the grid, which must therefore outlive the Source.
  Source(const RawGrid& grid, Size size) : size_(size), grid_(&grid) {}
  Source(machine::Machine& machine, const Bank& bank, Size size) : size_(size) {
    const ImagePort port(bank, DmaBlockOffset(kDmaVision1Input), ImagePort::kRead);
    stride_ = port.stride;
    const std::uint32_t format = bank[DmaBlockOffset(kDmaVision1Input) + ImagePort::kRead - 4];
    if (!port.enabled) return;
    if (DmaRegisters::kPack.Get(format) == FE_PACKED) {
      // The raw grid begins two rows before the address in the register, so stepping back over
      // them finds its first cell.
      grid_ = reinterpret_cast<const RawGrid*>(
          machine.memory.at(port.address - kEmbeddedRows * port.stride, sizeof(RawGrid)));
    } else if (2 * size_.width <= port.stride) {
      // A row of two-byte samples fits the stride here, which keeps at() within stride times
      // height.
      bytes_ = machine.memory.ofFirmware(port.address, std::uint64_t{port.stride} * size_.height);
    }
  }
  // Also false for an empty size. at() subtracts 1 from both sides and divides by them, so it may
  // run only after this test.
  explicit operator bool() const { return size_.width && size_.height && (grid_ || bytes_); }

  std::uint32_t at(std::uint32_t x, std::uint32_t y) const {
    x = std::min(x, size_.width - 1);
    y = std::min(y, size_.height - 1);
    if (grid_) {
      // Cells are found in proportion: x = 2016 of a width of 4032 falls in column 2016 * 160 /
      // 4032 = 80.
      const auto& cell = grid_->at(x * RawGrid::kColumns / size_.width, y * RawGrid::kRows / size_.height);
      // Green counts twice, and the shift takes 16 bits to 14, so a full-scale cell gives 65535 >>
      // 2 = 16383.
      return (cell[kRed] + 2u * cell[kGreen] + cell[kBlue]) / 4 >> 2;
    }
    std::uint16_t sample;
    std::memcpy(&sample, bytes_ + std::uint64_t{y} * stride_ + 2 * x, sizeof sample);
    return sample;
  }

 private:
  Size size_;
  std::uint32_t stride_ = 0;
  const RawGrid* grid_ = nullptr;
  const std::uint8_t* bytes_ = nullptr;
};

// The registers of one pipe in one bank.
struct Pipe {
  std::uint32_t& operator[](std::uint32_t offset) const { return bank.word(kUnits[unit] + offset); }

  TableMemory& bank;
  unsigned unit;
};

// Over 12 bits of the samples.
class Statistics {
 public:
  explicit Statistics(const Pipe& pipe)
      : start_(pipe[kMmsWindowStart]),
        size_(pipe[kMmsWindowSize]),
        lowest_(pipe[kMmsRange] & 0xffff),
        highest_(pipe[kMmsRange] >> 16) {}

  void add(std::uint32_t x, std::uint32_t y, std::uint32_t sample) {
    const std::uint32_t value = sample >> 2;
    // The subtraction is unsigned: a position before the window's start wraps to a huge number and
    // fails the size test, so one comparison covers both edges.
    if (x - start_.width >= size_.width || y - start_.height >= size_.height || value < lowest_ || value > highest_)
      return;
    ++count_;
    sum_ += value;
    squares_ += std::uint64_t{value} * value;
    smallest_ = std::min(smallest_, value);
    largest_ = std::max(largest_, value);
  }
  void store(const Pipe& pipe) const {
    // Without any counted sample the smallest value is stored as 0, not as its initial ~0. The
    // 64-bit sums go out low word first.
    const std::uint32_t words[] = {count_,
                                   (count_ ? smallest_ : 0) | largest_ << 16,
                                   static_cast<std::uint32_t>(sum_),
                                   static_cast<std::uint32_t>(sum_ >> 32),
                                   static_cast<std::uint32_t>(squares_),
                                   static_cast<std::uint32_t>(squares_ >> 32)};
    for (std::uint32_t i = 0; i < std::size(words); ++i) pipe[kMmsResults + 4 * i] = words[i];
  }

 private:
  Size start_, size_;
  std::uint32_t lowest_, highest_;
  std::uint32_t count_ = 0, smallest_ = ~0u, largest_ = 0;
  std::uint64_t sum_ = 0, squares_ = 0;
};

// Scales the source, whose samples the resampler counts, into the output.
void scale(machine::Machine& machine, const Pipe& pipe, const Source& source, const ImagePort& output) {
  const auto resampler = [&](std::uint32_t offset) { return pipe[kPipe0Resampler + offset]; };
  const Size size(resampler(Resampler::kOutputSize));
  // An output row that is wider than the stride would run into the next one, so such a job writes
  // neither image nor statistics.
  if (!source || !output.enabled || 2 * size.width > output.stride) return;
  std::uint8_t* out = machine.memory.ofFirmware(output.address, std::uint64_t{output.stride} * size.height);
  if (!out) return;

  Statistics statistics(pipe);
  const auto position = [](std::uint32_t start, std::uint32_t step, std::uint32_t index) {
    return start / kStartsPerPixel + static_cast<std::uint32_t>(std::uint64_t{index} * step / kUnitStep);
  };
  for (std::uint32_t y = 0; y < size.height; ++y, out += output.stride) {
    const std::uint32_t row = position(resampler(Resampler::kOffsetY), resampler(Resampler::kStepY), y);
    for (std::uint32_t x = 0; x < size.width; ++x) {
      const std::uint32_t column = position(resampler(Resampler::kOffsetX), resampler(Resampler::kStepX), x);
      const auto sample = static_cast<std::uint16_t>(source.at(column, row));
      std::memcpy(out + 2 * x, &sample, sizeof sample);
      // The window is compared with output coordinates, so it applies after scaling.
      statistics.add(x, y, sample);
    }
  }
  if (pipe[kMmsControl] & 1) statistics.store(pipe);
}

}  // namespace

VisionPipes::VisionPipes(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks)
    : machine_(machine), top_(top), banks_(banks) {
  // The handler stored in the top level holds `this`, so the object must stay at its address as
  // long as a go can arrive.
  top.onGo(eDataSource::VisionPipe1, [this](const TopLevel::Go& go) {
    const Pipe pipe{banks_[go.bank], 1};
    const Bank bank(machine_, go.bank);
    scale(machine_, pipe, Source(machine_, bank, Size(pipe[kInputSize])),
          ImagePort(bank, DmaBlockOffset(kDmaVision1Output), ImagePort::kWrite));
    // This is scheduled even if scale wrote nothing, so that the source still gets finished. The
    // source is copied because `go` is only a reference and the call comes later.
    machine_.clock.after(kRunTicks, [this, source = go.source] { top_.finish(source); });
  });
}

// A pipe whose resampler is off passes the frame on as the sensor has sent it.
void VisionPipes::take(const TopLevel::Go& go, const Frame& frame) {
  constexpr eDataDestination kPipes[] = {eDataDestination::VisionPipe0, eDataDestination::VisionPipe1};
  // The second pipe goes first, so its image is already in memory when the first one raises the
  // interrupt.
  for (const unsigned unit : {1, 0}) {
    if (!go.feeds(kPipes[unit])) continue;
    const Pipe pipe{banks_[go.bank], unit};
    const ImagePort output(Bank(machine_, go.bank), kUnits[unit] + kPipe0Dma, ImagePort::kWrite);
    // The bypass copies the three components unscaled and leaves the statistics registers as they
    // were.
    if (pipe[kPipe0Resampler] & kBypass.Mask()) {
      if (std::uint8_t* memory = machine_.memory.at(output.address, sizeof frame.grid); memory && output.enabled)
        std::memcpy(memory, &frame.grid, sizeof frame.grid);
    } else {
      scale(machine_, pipe, Source(frame.grid, Size(pipe[kPipe0Resampler + Resampler::kSourceSize])), output);
    }
    if (unit == 0) top_.raise(eAispInterruptSource::VisionDmaDone, kDmaDone);
  }
}

void VisionPipes::takeStored(const TopLevel::Go& go, const RawGrid& grid) {
  constexpr std::uint32_t kFirstRawInput = 4, kLastRawInput = 7;
  const Bank bank(machine_, go.bank);
  const std::uint32_t input = kInputSelect.Get(bank[kInputSelects[0]]);
  // The frame is dropped without a write unless the go feeds the first pipe and that pipe's input
  // select is 4 to 7.
  if (!go.feeds(eDataDestination::VisionPipe0) || input < kFirstRawInput || input > kLastRawInput) return;
  const Pipe pipe{banks_[go.bank], 0};
  scale(machine_, pipe, Source(grid, Size(pipe[kPipe0Resampler + Resampler::kSourceSize])),
        ImagePort(bank, kUnits[0] + kPipe0Dma, ImagePort::kWrite));
}

}  // namespace camhw
