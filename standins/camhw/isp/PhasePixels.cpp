#include "standins/camhw/isp/PhasePixels.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>
#include <span>
#include <vector>

#include "camfirm/IspEngine/IspDmaMap.h"
#include "standins/camhw/isp/DmaPort.h"

namespace camhw {
namespace {

constexpr int kPitch = 8;  // pixels from one pair to the next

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
PixelPair pixelsAt(const RawBuffer& frame, int x) {
  const auto stripes = [&](double at) {
    return frame.textureLevel *
           (1 + 0.2 * std::sin(2 * std::numbers::pi * at / 67) + 0.1 * std::sin(2 * std::numbers::pi * at / 43));
  };
  const std::uint16_t left = stripes(x - frame.disparity / 2), right = stripes(x + frame.disparity / 2);
  const std::uint16_t whole = (left + right) / 2;
  return {{{left, whole}, {right, whole}}};
}

// The hardware gives the disparity as a ratio of phase to magnitude, scaled by a class that grows with its size.
EstimatePair estimateOf(double disparity) {
  constexpr int kMagnitude = 1000, kWeight = 20, kCount = 16, kLastClass = 5;
  int sizeClass = 0;
  while (sizeClass < kLastClass && std::abs(disparity) >= 0.5 * (1 << sizeClass)) ++sizeClass;
  const int phase = std::clamp<int>(std::lround(disparity * kMagnitude / (1 << std::max(sizeClass, 2))), -4095, 4095);
  EstimatePair pair;
  for (auto& pixel : pair.pixels)
    pixel = {static_cast<std::int16_t>(phase * 8), static_cast<std::int16_t>(kMagnitude * 8 + sizeClass),
             kWeight * 16 + kCount - 1};
  return pair;
}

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
constexpr std::uint32_t kFirstPixel = 0x170, kPixelCounts = 0x1B0, kNodeStepX = 0x1F0, kNodeOrigin = 0x1F8;

}  // namespace

void storePhasePixels(RawBuffer& raw, const Frame& frame) {
  constexpr double kBrightest = 40000;  // keeps the stripes below saturation
  raw.disparity = frame.disparity;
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

    std::ranges::fill(estimates, estimateOf(frame.disparity));
    for (std::size_t i = 0; i < estimates.size(); i += kFlatEvery)
      for (auto& pixel : estimates[i].pixels) pixel.phase = kFlat;

    // The gain table's origin and step tell where the scaler's input begins on the sensor.
    const std::uint32_t nodeStep = bank[scaler.base + kNodeStepX] & 0x3FF'FFFF;
    const int origin = nodeStep ? std::lround((bank[scaler.base + kNodeOrigin] & 0xFFFF) * 65536.0 / nodeStep) : 0;
    const int first = origin + (bank[scaler.base + kFirstPixel] & 0x1FFF);
    std::vector<PixelPair> row(bank[scaler.base + kPixelCounts] & 0x7FF);
    for (std::size_t i = 0; i < row.size(); ++i) row[i] = pixelsAt(frame, first + kPitch * i);
    for (std::size_t at = 0; !row.empty() && at + row.size() <= pixels.size(); at += row.size())
      std::memcpy(&pixels[at], row.data(), row.size() * sizeof(PixelPair));
  }
}

}  // namespace camhw
