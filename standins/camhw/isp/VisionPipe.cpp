#include "standins/camhw/isp/VisionPipe.h"

#include <algorithm>
#include <cstring>

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "standins/camhw/isp/DmaPort.h"
#include "standins/camhw/scene/RawGrid.h"

namespace camhw {
namespace {

// From the start of the pipe. Pairs are of 16 bits, with the horizontal value first, or of two registers.
enum Register : std::uint32_t {
  kInputSize = 0x000,
  kOutputSize = 0x3b8,
  kStart = 0x3bc,
  kStep = 0x3c4,
  kStatistics = 0x3d8,
  kStatisticsSize = 0x3e0,
  kStatisticsStart = 0x3e4,
  kStatisticsRange = 0x3e8,
  kStatisticsCount = 0x3ec,
  kStatisticsExtremes = 0x3f0,
  kStatisticsSum = 0x3f4,  // This and the next have 64 bits.
  kStatisticsSquares = 0x3fc,
};
constexpr std::uint32_t kPipe = 0x6'0000;
constexpr std::uint32_t kStartsPerPixel = 8, kUnitStep = 65536;
constexpr std::uint32_t kEmbeddedRows = 2;
constexpr std::uint64_t kRunTicks = 200 * machine::Clock::kTicksPerMicrosecond;

std::uint32_t low(std::uint32_t pair) { return pair & 0x3fff; }
std::uint32_t high(std::uint32_t pair) { return pair >> 16 & 0x3fff; }

// The input as samples of 14 bits.
class Source {
 public:
  Source(machine::Machine& machine, const Bank& bank, std::uint32_t size)
      : port_(bank, DmaBlockOffset(kDmaVision1Input), ImagePort::kRead), width_(low(size)), height_(high(size)) {
    const bool isRaw =
        DmaRegisters::kPack.Get(bank[DmaBlockOffset(kDmaVision1Input) + ImagePort::kRead - 4]) == FE_PACKED;
    if (!port_.enabled || width_ == 0 || height_ == 0) return;
    if (isRaw) {
      grid_ = reinterpret_cast<const RawGrid*>(
          machine.memory.at(port_.address - kEmbeddedRows * port_.stride, sizeof(RawGrid)));
    } else if (2 * width_ <= port_.stride) {
      bytes_ = machine.memory.ofFirmware(port_.address, std::uint64_t{port_.stride} * height_);
    }
  }
  explicit operator bool() const { return grid_ || bytes_; }

  std::uint32_t at(std::uint32_t x, std::uint32_t y) const {
    x = std::min(x, width_ - 1);
    y = std::min(y, height_ - 1);
    if (grid_) {
      const auto& cell = grid_->at(x * RawGrid::kColumns / width_, y * RawGrid::kRows / height_);
      return (cell[kRed] + 2u * cell[kGreen] + cell[kBlue]) / 4 >> 2;
    }
    std::uint16_t sample;
    std::memcpy(&sample, bytes_ + y * port_.stride + 2 * x, sizeof sample);
    return sample;
  }

 private:
  ImagePort port_;
  std::uint32_t width_, height_;
  const RawGrid* grid_ = nullptr;
  const std::uint8_t* bytes_ = nullptr;
};

struct Statistics {
  Statistics(TableMemory& bank)
      : bank_(bank),
        left(low(at(kStatisticsStart))),
        top(high(at(kStatisticsStart))),
        right(left + low(at(kStatisticsSize))),
        bottom(top + high(at(kStatisticsSize))),
        lowest(at(kStatisticsRange) & 0xffff),
        highest(at(kStatisticsRange) >> 16) {}
  ~Statistics() {
    if (!(at(kStatistics) & 1)) return;
    at(kStatisticsCount) = count;
    at(kStatisticsExtremes) = (count ? smallest : 0) | largest << 16;
    for (const unsigned half : {0, 1}) {
      at(kStatisticsSum + 4 * half) = static_cast<std::uint32_t>(sum >> 32 * half);
      at(kStatisticsSquares + 4 * half) = static_cast<std::uint32_t>(squares >> 32 * half);
    }
  }

  void add(std::uint32_t x, std::uint32_t y, std::uint32_t sample) {
    const std::uint64_t value = sample >> 2;
    if (x < left || x >= right || y < top || y >= bottom || value < lowest || value > highest) return;
    ++count;
    sum += value;
    squares += value * value;
    smallest = std::min<std::uint32_t>(smallest, value);
    largest = std::max<std::uint32_t>(largest, value);
  }

 private:
  std::uint32_t& at(std::uint32_t offset) { return bank_.word(kPipe + offset); }

  TableMemory& bank_;
  std::uint32_t left, top, right, bottom, lowest, highest;
  std::uint32_t count = 0, smallest = ~0u, largest = 0;
  std::uint64_t sum = 0, squares = 0;
};

void run(machine::Machine& machine, TableMemory& registers, const Bank& bank) {
  const auto at = [&](std::uint32_t offset) { return registers.word(kPipe + offset); };
  const Source source(machine, bank, at(kInputSize));
  const ImagePort output(bank, DmaBlockOffset(kDmaVision1Output), ImagePort::kWrite);
  const std::uint32_t width = low(at(kOutputSize)), height = high(at(kOutputSize));
  std::uint8_t* out = output.memory(machine, std::uint64_t{output.stride} * height);
  if (!source || !out || 2 * width > output.stride) return;

  Statistics statistics(registers);
  const auto position = [&](unsigned axis, std::uint32_t index) {
    return at(kStart + 4 * axis) / kStartsPerPixel +
           static_cast<std::uint32_t>(std::uint64_t{index} * at(kStep + 4 * axis) / kUnitStep);
  };
  for (std::uint32_t y = 0; y < height; ++y, out += output.stride) {
    for (std::uint32_t x = 0; x < width; ++x) {
      const auto sample = static_cast<std::uint16_t>(source.at(position(0, x), position(1, y)));
      std::memcpy(out + 2 * x, &sample, sizeof sample);
      statistics.add(x, y, sample);
    }
  }
}

}  // namespace

VisionPipe::VisionPipe(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks) {
  top.onGo(eDataSource::VisionPipe1, [&machine, &top, banks](const TopLevel::Go& go) {
    run(machine, banks[go.bank], Bank(machine, go.bank));
    machine.clock.after(kRunTicks, [&top, source = go.source] { top.finish(source); });
  });
}

}  // namespace camhw
