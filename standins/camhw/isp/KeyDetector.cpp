#include "standins/camhw/isp/KeyDetector.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "camfirm/common/misc/PixelFormats.h"
#include "camfirm/drivers/FE/DmaRegisters.h"
#include "standins/camhw/isp/DmaPort.h"

namespace camhw {
namespace {

// Sizes and positions are pairs of 16 bits: the horizontal value is the lower one.
enum Register : std::uint32_t {
  kInputSize = 0x6'4000,
  kGridStart = 0x6'402C,
  kCellSize = 0x6'4030,
  kThresholds = 0x6'4034,  // of the cells row by row, as their counts
  kCellCounts = 0x6'4098,
  kKeyPoints = 0x6'40FC,
};
constexpr std::uint32_t kGridSide = 5;
constexpr int kLargestMagnitude = 511;
constexpr std::uint64_t kRunTicks = 200 * machine::Clock::kTicksPerMicrosecond;

struct Pair {
  explicit Pair(std::uint32_t word) : x(word & 0xFFFF), y(word >> 16) {}
  std::uint32_t x, y;
};

// A list of words in memory, as long as its port allows.
class KeyList {
 public:
  KeyList(machine::Machine& machine, TableMemory& registers) {
    using namespace DmaRegisters;
    const auto at = [&](std::uint32_t offset) { return registers.word(kDmaKeyPoints, offset); };
    if (!kEnableBit.Get(at(kEnable))) return;
    room_ = at(kLinearLength);
    next_ = machine.memory.at(at(kLinearAddress), std::uint64_t{room_} * sizeof(std::uint32_t));
    if (!next_) room_ = 0;
  }

  void append(std::uint32_t x, std::uint32_t y, int response) {
    if (room_ == 0) return;
    const std::uint32_t magnitude = std::min(std::abs(response), kLargestMagnitude);
    const std::uint32_t word = x | y << 11 | (response < 0) << 22 | magnitude << 23;
    std::memcpy(next_, &word, sizeof word);
    next_ += sizeof word;
    --room_;
  }

 private:
  std::uint8_t* next_ = nullptr;
  std::uint32_t room_ = 0;
};

void detect(machine::Machine& machine, TableMemory& registers, const Bank& bank) {
  std::uint32_t* const counts = &registers.word(kCellCounts);
  std::fill_n(counts, kGridSide * kGridSide, 0);
  registers.word(kKeyPoints) = 0;

  const Pair size(registers.word(kInputSize)), start(registers.word(kGridStart)), cell(registers.word(kCellSize));
  const ImagePort input(bank, DmaBlockOffset(kDmaKeyInput), ImagePort::kRead);
  const std::uint8_t* image = input.memory(machine, std::uint64_t{input.stride} * size.y);
  if (!image || input.format != DMA_RAW8 || size.x > input.stride || !cell.x || !cell.y) return;

  KeyList keys(machine, registers);
  for (std::uint32_t y = 1; y + 1 < size.y; ++y) {
    for (std::uint32_t x = 1; x + 1 < size.x; ++x) {
      const std::uint32_t column = (x - start.x) / cell.x, row = (y - start.y) / cell.y;
      if (column >= kGridSide || row >= kGridSide) continue;
      const std::uint8_t* pixel = image + y * input.stride + x;
      const int response = 4 * pixel[0] - pixel[-1] - pixel[1] - *(pixel - input.stride) - pixel[input.stride];
      const std::uint32_t place = row * kGridSide + column;
      if (std::abs(response) <= static_cast<int>(registers.word(kThresholds + 4 * place))) continue;
      ++counts[place];
      ++registers.word(kKeyPoints);
      keys.append(x, y, response);
    }
  }
}

}  // namespace

KeyDetector::KeyDetector(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks, Engine& engine) {
  top.onGo(eDataSource::KeyDetection, [&machine, banks, &engine](const TopLevel::Go& go) {
    machine.clock.after(kRunTicks, [&machine, banks, &engine, go] {
      engine.finish(go.source, [&machine, banks, go] { detect(machine, banks[go.bank], Bank(machine, go.bank)); });
    });
  });
}

}  // namespace camhw
