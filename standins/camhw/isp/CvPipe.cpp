/*
 * Scales a picture of luma and paired chroma and converts it to four bytes per pixel in memory. A
 * go from the top level makes run() read the pipe's registers and DMA ports, look up the nearest
 * lower input position for the output columns and rows, and write the pixels at once. The end is
 * reported to the top level later, on the machine's clock.
 */
#include "standins/camhw/isp/CvPipe.h"

#include <algorithm>

#include "standins/camhw/isp/DmaPort.h"

namespace camhw {
namespace {

constexpr struct {
  eDataSource source;
  std::uint32_t registers;
  _eISPHWTq11DMAId luma, chroma, output;
} kPipes[] = {{eDataSource::CvPipe0, 0x2'4000, kDmaCv0Input, kDmaCv0Second, kDmaCv0Output},
              {eDataSource::CvPipe1, 0x2'e1c0, kDmaCv1Input, kDmaCv1Second, kDmaCv1Output}};

// Pairs of 16 bits: the horizontal value is the lower one.
enum Register : std::uint32_t {
  kInputSize = 0x04,
  kOutputSize = 0x2C,
  kLumaStart = 0x30,
  kLumaStep = 0x38,
  kInputOffsets = 0x50,
  kMatrix = 0x5C,
};
constexpr std::uint32_t kStartsPerPixel = 8, kUnitStep = 16384, kUnitCoefficient = 4096;
constexpr std::uint32_t kYuv420 = 20;  // the DMA format of two 8-bit planes
constexpr std::uint64_t kRunTicks = 200 * machine::Clock::kTicksPerMicrosecond;

// Axis 0 is horizontal: of 0x00020010 it takes 0x10, and axis 1 takes 2.
std::uint32_t half(std::uint32_t pair, unsigned axis) { return pair >> 16 * axis & 0xFFFF; }

// For each output position along an axis, the position in the input.
std::vector<std::uint32_t> positions(std::uint32_t start, std::uint32_t step, std::uint32_t count, std::uint32_t size) {
  // Start 8 and step 32768 give 1, 3, 5 and so on, held at the last pixel. The size must not be 0,
  // or size - 1 would wrap; run() checks that first.
  std::vector<std::uint32_t> result(count);
  for (std::uint32_t i = 0; i < count; ++i)
    result[i] = std::min<std::uint32_t>(start / kStartsPerPixel + std::uint64_t{i} * step / kUnitStep, size - 1);
  return result;
}

// Turns Y, Cb and Cr into one of R, G and B.
struct Conversion {
  Conversion(TableMemory& bank, std::uint32_t registers, unsigned row) {
    for (unsigned i = 0; i < 3; ++i) {
      // Extends the sign from bit 16: 0x1FFF0 becomes -16.
      offset[i] = static_cast<std::int32_t>(bank.word(registers + kInputOffsets + 4 * i) << 15) >> 15;
      weight[i] = static_cast<std::int16_t>(bank.word(registers + kMatrix + 4 * (3 * row + i)));
    }
  }

  std::uint8_t operator()(int y, int cb, int cr) const {
    // Offsets come before the weights. A y of 116 with offset -16 and weight 4096, and chroma of
    // 128 with offsets of -128, gives 100.
    const int sum = weight[0] * (y + offset[0]) + weight[1] * (cb + offset[1]) + weight[2] * (cr + offset[2]);
    return static_cast<std::uint8_t>(std::clamp(sum / static_cast<int>(kUnitCoefficient), 0, 255));
  }

  int offset[3], weight[3];
};

void run(machine::Machine& machine, TableMemory& registers, const Bank& bank, const auto& pipe) {
  const auto at = [&](Register offset) { return registers.word(pipe.registers + offset); };
  const ImagePort luma(bank, DmaBlockOffset(pipe.luma), ImagePort::kRead);
  const ImagePort chroma(bank, DmaBlockOffset(pipe.chroma), ImagePort::kRead);
  const ImagePort output(bank, DmaBlockOffset(pipe.output), ImagePort::kWrite);
  const std::uint32_t width = at(kInputSize) & 0x3FFF, height = at(kInputSize) >> 16;
  const std::uint32_t outWidth = at(kOutputSize) & 0xFFF, outHeight = at(kOutputSize) >> 16;
  // A setup that fails these checks leaves the output as it was, but the pipe still finishes.
  if (luma.format != kYuv420 || !width || !height || width > std::min(luma.stride, chroma.stride)) return;
  if (!chroma.enabled || !outHeight || 4 * outWidth > output.stride) return;
  // The last row counts with its width alone, so a buffer without padding after it is long enough.
  const std::uint8_t* y = luma.memory(machine, std::uint64_t{luma.stride} * (height - 1) + width);
  // Two luma rows share a chroma row: with a height of 5 the last one is row 2.
  const std::uint8_t* c = machine.memory.at(chroma.address, std::uint64_t{chroma.stride} * ((height - 1) / 2) + width);
  std::uint8_t* out = output.memory(machine, std::uint64_t{output.stride} * outHeight);
  if (!y || !c || !out) return;

  const Conversion red(registers, pipe.registers, 0), green(registers, pipe.registers, 1),
      blue(registers, pipe.registers, 2);
  // Worked out once, since the columns are the same for all rows.
  const auto columns = positions(half(at(kLumaStart), 0), half(at(kLumaStep), 0), outWidth, width);
  const auto rows = positions(half(at(kLumaStart), 1), half(at(kLumaStep), 1), outHeight, height);
  for (std::uint32_t row = 0; row < outHeight; ++row, out += output.stride) {
    const std::uint8_t* lumaRow = y + rows[row] * luma.stride;
    const std::uint8_t* chromaRow = c + rows[row] / 2 * chroma.stride;
    for (std::uint32_t i = 0; i < outWidth; ++i) {
      const std::uint8_t luminance = lumaRow[columns[i]];
      // Rounds down to the start of a pair: luma columns 4 and 5 both use bytes 4 and 5.
      const std::uint8_t* pair = chromaRow + columns[i] / 2 * 2;
      std::uint8_t* pixel = out + 4 * i;
      pixel[0] = 0xFF;
      pixel[1] = red(luminance, pair[0], pair[1]);
      pixel[2] = green(luminance, pair[0], pair[1]);
      pixel[3] = blue(luminance, pair[0], pair[1]);
    }
  }
}

}  // namespace

CvPipes::CvPipes(machine::Machine& machine, TopLevel& top, std::span<TableMemory> banks) {
  for (const auto& pipe : kPipes) {
    // The handler outlives this constructor, so the machine, the top level and the banks must
    // outlive it too. The pipe is an entry of the static table.
    top.onGo(pipe.source, [&machine, &top, banks, &pipe](const TopLevel::Go& go) {
      run(machine, banks[go.bank], Bank(machine, go.bank), pipe);
      // The pixels are already written, yet the end comes 200 µs later.
      machine.clock.after(kRunTicks, [&top, source = go.source] { top.finish(source); });
    });
  }
}

}  // namespace camhw
