/*
 * Makes up phase pixels and disparity estimates from the few focus values that a raw buffer
 * carries. storePhasePixels puts those values into the buffer, and extractPhasePixels later turns
 * them into two planes of records in the host's memory. The registers of the job's bank tell where
 * each plane lies and which sensor position its first sample has. Both planes use the same block
 * test, so that they agree about which disparity holds where.
 */
#include "standins/camhw/isp/PhasePixels.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <span>

#include "camfirm/IspEngine/IspDmaMap.h"
#include "standins/camhw/isp/DmaPort.h"

namespace camhw {
namespace {

constexpr int kPitch = 8;                       // pixels from one pair to the next, along a row and from row to row
constexpr double kAcross = 4224, kDown = 3176;  // the pixels of either rear sensor

bool isInBlock(const RawBuffer& frame, int y) {
  return y >= frame.block.y * kDown && y < (frame.block.y + frame.block.height) * kDown;
}
bool isInBlock(const RawBuffer& frame, int x, int y) {
  return x >= frame.block.x * kAcross && x < (frame.block.x + frame.block.width) * kAcross && isInBlock(frame, y);
}

struct PixelPair {
  struct {
    std::uint16_t half, whole;
  } pixels[2];
};

struct EstimatePair {
  struct {
    std::int16_t phase, magnitude;
    std::uint16_t weight;
  } pixels[2];
};

// Vertical stripes of two periods, so that they don't repeat within the correlation's range.
PixelPair pixelsAt(const RawBuffer& frame, int x, int y) {
  // The disparity is split evenly between the halves: with 8 at x = 100, the left one samples the
  // stripes at 96 and the right one at 104.
  const double disparity = isInBlock(frame, x, y) ? frame.blockDisparity : frame.disparity;
  const auto stripes = [&](double at) {
    return frame.textureLevel *
           (1 + 0.2 * std::sin(2 * std::numbers::pi * at / 67) + 0.1 * std::sin(2 * std::numbers::pi * at / 43));
  };
  const std::uint16_t left = stripes(x - disparity / 2), right = stripes(x + disparity / 2);
  const std::uint16_t whole = (left + right) / 2;
  return {{{left, whole}, {right, whole}}};
}

// The hardware gives the disparity as a ratio of phase to magnitude, scaled by a class that grows with its size.
EstimatePair estimateOf(double disparity) {
  constexpr int kMagnitude = 1000, kWeight = 20, kCount = 16, kLastClass = 5;
  int sizeClass = 0;
  while (sizeClass < kLastClass && std::abs(disparity) >= 0.5 * (1 << sizeClass)) ++sizeClass;
  // A disparity of 3 reaches the limits 0.5, 1 and 2 but not 4, so its class is 3 and its phase 3
  // * 1000 / 8 = 375. Classes 0 to 2 share the divisor 4. The clamp keeps the phase within 16
  // signed bits when it is multiplied by 8 below: 4095 * 8 = 32760.
  const int phase = std::clamp<int>(std::lround(disparity * kMagnitude / (1 << std::max(sizeClass, 2))), -4095, 4095);
  EstimatePair pair;
  // The low bits hold second values: class 3 makes the magnitude 8000 + 3, and the weight's lowest
  // four bits are the count less one.
  for (auto& pixel : pair.pixels)
    pixel = {static_cast<std::int16_t>(phase * 8), static_cast<std::int16_t>(kMagnitude * 8 + sizeClass),
             kWeight * 16 + kCount - 1};
  return pair;
}

// Views a port's memory as records. The span is empty if the port is off or its memory can't be
// had, so callers can loop over it without a test.
template <typename Record>
std::span<Record> planeOf(machine::Machine& machine, const Bank& bank, _eISPHWTq11DMAId dma) {
  constexpr std::uint32_t kAddress = 0x10, kWords = 0x14;
  const std::uint32_t block = DmaBlockOffset(dma), bytes = 4 * bank[block + kWords];
  auto* memory = bank[block] & 1 ? machine.memory.at(bank[block + kAddress], bytes) : nullptr;
  return {reinterpret_cast<Record*>(memory), memory ? bytes / sizeof(Record) : 0};
}

constexpr struct {
  eDataDestination destination;
  std::uint32_t base;
  _eISPHWTq11DMAId pixels, estimates;
} kScalers[] = {{eDataDestination::RawScale0, 0x30000, kDmaRscl0Fpc, kDmaRscl0Afe},
                {eDataDestination::RawScale1, 0x34000, kDmaRscl1Fpc, kDmaRscl1Afe}};
constexpr std::uint32_t kFirstPixel = 0x170, kPixelCounts = 0x1B0, kNodeStepX = 0x1F0, kNodeStepY = 0x1F4,
                        kNodeOrigin = 0x1F8, kEstimatesStart = 0x944, kEstimatesEnd = 0x948;

}  // namespace

void storePhasePixels(RawBuffer& raw, const Frame& frame) {
  // The stripes reach at most 1.3 times this level, and 40000 * 1.3 = 52000 fits in 16 bits.
  constexpr double kBrightest = 40000;  // keeps the stripes below saturation
  raw.disparity = frame.focus.disparity;
  raw.blockDisparity = frame.blockFocus.disparity;
  raw.block = frame.block;
  raw.textureLevel = frame.fineTexture ? std::min(kMidGrey * frame.greenLevel, kBrightest) : 0;
}

void extractPhasePixels(machine::Machine& machine, const TopLevel::Go& go, const RawBuffer& frame) {
  constexpr std::int16_t kFlat = 1;  // marks an estimate whose pixels serve only to check the gain
  constexpr std::size_t kFlatEvery = 5;
  const Bank bank(machine, go.bank);
  for (const auto& scaler : kScalers) {
    if (!go.feeds(scaler.destination)) continue;
    const auto estimates = planeOf<EstimatePair>(machine, bank, scaler.estimates);
    const auto pixels = planeOf<PixelPair>(machine, bank, scaler.pixels);
    if (!(frame.textureLevel > 0)) {
      if (!estimates.empty()) std::memset(estimates.data(), 0, estimates.size_bytes());
      if (!pixels.empty()) std::memset(pixels.data(), 0, pixels.size_bytes());
      continue;
    }

    // The gain table's origin and steps tell where the scaler's input begins on the sensor.
    const auto onSensor = [&](std::uint32_t step, std::uint32_t nodes, std::uint32_t offset) -> int {
      // The step counts 1/65536 of a node per pixel: an origin of 2 nodes with a step of 1024 lies
      // 2 * 65536 / 1024 = 128 pixels in. With a step of 0 the origin is left out, as it would
      // divide by zero.
      const std::uint32_t nodeStep = bank[scaler.base + step] & 0x3FF'FFFF;
      return (nodeStep ? std::lround(nodes * 65536.0 / nodeStep) : 0) + (offset & 0x1FFF);
    };
    const std::uint32_t nodeOrigin = bank[scaler.base + kNodeOrigin];
    const auto xOf = [&](std::uint32_t start) { return onSensor(kNodeStepX, nodeOrigin & 0xFFFF, start); };
    const auto yOf = [&](std::uint32_t start) { return onSensor(kNodeStepY, nodeOrigin >> 16, start >> 16); };

    const std::uint32_t start = bank[scaler.base + kEstimatesStart], end = bank[scaler.base + kEstimatesEnd];
    // At least 1, because the loop below divides by it. A range from 0 to 4224 gives 528 columns.
    const std::size_t columns = std::max<int>(((end & 0x1FFF) - (start & 0x1FFF)) / kPitch, 1);
    const int left = xOf(start), top = yOf(start);
    const EstimatePair ground = estimateOf(frame.disparity), block = estimateOf(frame.blockDisparity);
    for (std::size_t i = 0; i < estimates.size(); ++i) {
      const int x = left + kPitch * (i % columns), y = top + kPitch * (i / columns);
      estimates[i] = isInBlock(frame, x, y) ? block : ground;
      if (i % kFlatEvery != 0) continue;
      for (auto& pixel : estimates[i].pixels) pixel.phase = kFlat;
    }

    const std::uint32_t first = bank[scaler.base + kFirstPixel];
    const int firstX = xOf(first), firstY = yOf(first);
    const std::size_t count = bank[scaler.base + kPixelCounts] & 0x7FF;
    // Only whole rows are written. A count of 0 would never advance, so it ends the loop at once.
    for (std::size_t at = 0; count && at + count <= pixels.size(); at += count) {
      const int y = firstY + kPitch * (at / count);
      // The stripes are vertical, so a row equals the one before it unless the block begins or
      // ends between them. Copying needs the rows to be filled in order.
      if (at && isInBlock(frame, y) == isInBlock(frame, y - kPitch)) {
        std::memcpy(&pixels[at], &pixels[at - count], count * sizeof(PixelPair));
        continue;
      }
      for (std::size_t i = 0; i < count; ++i) pixels[at + i] = pixelsAt(frame, firstX + kPitch * i, y);
    }
  }
}

}  // namespace camhw
