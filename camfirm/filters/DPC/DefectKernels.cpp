#include "camfirm/filters/DPC/DefectKernels.h"

#include <algorithm>

#include "camfirm/common/math/FixedPoint.h"

namespace dpc {
namespace {

constexpr std::uint32_t kNeighbours = sRawProcDPCTq8Settings::kNeighbours;
constexpr std::int32_t kFullWeight = 256;
using Kernel = std::array<std::int32_t, kNeighbours>;  // 16.16; the weights add up to 1

// For the first and last Bayer position, and for the two between them.
struct KernelPair {
  Kernel outer;
  Kernel inner;
};

// clang-format off
constexpr KernelPair kSharp = {
    {-5461, -5461, -5461, -5461, -5461,
     -5461, 27307, 10923, 27307, -5461,
     -5461, 10923,        10923, -5461,
     -5461, 27307, 10923, 27307, -5461,
     -5461, -5461, -5461, -5461, -5461},
    {  5461, -10923, 10923, -10923,   5461,
     -10923,      0, 21845,      0, -10923,
      10923,  21845,         21845,  10923,
     -10923,      0, 21845,      0, -10923,
       5461, -10923, 10923, -10923,   5461}};
constexpr KernelPair kSoft = {
    {-2731, -2731, -2731, -2731, -2731,
     -2731, 21845,  5461, 21845, -2731,
     -2731,  5461,         5461, -2731,
     -2731, 21845,  5461, 21845, -2731,
     -2731, -2731, -2731, -2731, -2731},
    { 5461, -5461, 10923, -5461,  5461,
     -5461,     0, 10923,     0, -5461,
     10923, 10923,        10923, 10923,
     -5461,     0, 10923,     0, -5461,
      5461, -5461, 10923, -5461,  5461}};
constexpr Kernel kSameColourMean = {
    8192, 0, 8192, 0, 8192,
       0, 0,    0, 0,    0,
    8192, 0,       0, 8192,
       0, 0,    0, 0,    0,
    8192, 0, 8192, 0, 8192};
// clang-format on
constexpr KernelPair kMean = {kSameColourMean, kSameColourMean};

// Each neighbour's index into WhiteBalanceRatios, by Bayer position.
constexpr std::uint8_t kRatioOf[kDPCBayerChannels][kNeighbours] = {
    {6, 0, 6, 0, 6, 1, 6, 1, 6, 1, 6, 0, 0, 6, 1, 6, 1, 6, 1, 6, 0, 6, 0, 6},
    {6, 2, 6, 2, 6, 2, 4, 2, 4, 2, 6, 2, 2, 6, 2, 4, 2, 4, 2, 6, 2, 6, 2, 6},
    {6, 3, 6, 3, 6, 3, 5, 3, 5, 3, 6, 3, 3, 6, 3, 5, 3, 5, 3, 6, 3, 6, 3, 6},
    {6, 1, 6, 1, 6, 0, 6, 0, 6, 0, 6, 1, 1, 6, 0, 6, 0, 6, 0, 6, 1, 6, 1, 6},
};

// The index of the neighbour at an offset from the centre, which is itself left out.
constexpr int At(int dx, int dy) {
  const int cell = (dy + 2) * 5 + dx + 2;
  return cell > 12 ? cell - 1 : cell;
}

Kernel Blend(const Kernel& first, const Kernel& second, std::int32_t weight) {
  Kernel blend;
  for (std::uint32_t i = 0; i < kNeighbours; ++i)
    blend[i] = FixedRound<8>(weight * first[i] + (kFullWeight - weight) * second[i]);
  return blend;
}

Kernel Mirrored(const Kernel& kernel, bool leftRight, bool topBottom) {
  Kernel mirrored;
  for (int dy = -2; dy <= 2; ++dy)
    for (int dx = -2; dx <= 2; ++dx)
      if (dx || dy) mirrored[At(dx, dy)] = kernel[At(leftRight ? -dx : dx, topBottom ? -dy : dy)];
  return mirrored;
}

// Binning spaces the samples unevenly: a pixel's right and lower neighbours are three times closer than the opposite
// ones. The weights of the eight nearest neighbours are shared out again accordingly, and their sum is kept.
Kernel Rearranged(Kernel kernel) {
  for (const auto& [near, far] : {std::pair{At(1, 0), At(-1, 0)}, std::pair{At(0, 1), At(0, -1)}}) {
    const std::int32_t sum = kernel[near] + kernel[far];
    kernel[far] = sum / 4;
    kernel[near] = sum - kernel[far];
  }
  const std::int32_t diagonals = kernel[At(-1, -1)] + kernel[At(1, -1)] + kernel[At(-1, 1)] + kernel[At(1, 1)];
  kernel[At(-1, -1)] = diagonals / 20;
  kernel[At(1, -1)] = kernel[At(-1, 1)] = diagonals / 5;
  kernel[At(1, 1)] = diagonals - diagonals / 20 - 2 * (diagonals / 5);
  return kernel;
}

// Turns a rearranged kernel towards the near neighbours of a Bayer position.
Kernel Oriented(const Kernel& kernel, std::uint32_t position, eFEFirstPixelType firstPixel) {
  const bool secondRow = position >= 2;
  const bool startsWithRedOrBlue = firstPixel == 1 || firstPixel == 2;
  return Mirrored(kernel, startsWithRedOrBlue == secondRow, secondRow);
}

}  // namespace

std::uint32_t TotalGain(std::uint32_t analog, std::uint32_t digital, std::uint32_t isp) {
  return Saturate<std::uint16_t>(std::uint64_t{analog} * digital * isp >> 16);
}

std::array<std::uint32_t, 7> WhiteBalanceRatios(const sBTRGGB16& gains) {
  const auto ratio = [](std::uint32_t over, std::uint32_t under) { return Quotient(over << 8, under); };
  return {ratio(gains.r, gains.gr),
          ratio(gains.b, gains.gr),
          ratio(gains.gr, gains.r),
          ratio(gains.gr, gains.b),
          ratio(gains.b, gains.r),
          ratio(gains.r, gains.b),
          kFixedOne<8>};
}

// Up to an analog gain of 8 the kernels go from sharp to soft. Digital gain, a total gain above 32, or darkness take
// them on from soft to the plain mean of the neighbours of the same colour.
KernelBlend KernelBlendAt(std::uint32_t analogGain, std::uint32_t digitalGain, std::uint32_t ispGain, std::uint32_t lux,
                          std::uint32_t lowLightLux) {
  constexpr std::uint32_t kUnity = kFixedOne<8>;
  constexpr std::uint32_t kLuxOfFullWeight = 5;
  // Falls from the full weight at `from` to 0 at `to`.
  const auto fade = [](std::uint32_t gain, std::uint32_t from, std::uint32_t to) {
    return static_cast<std::int32_t>((to - std::clamp(gain, from, to)) * kFullWeight / (to - from));
  };
  const std::uint32_t totalGain = TotalGain(analogGain, digitalGain, ispGain);
  if (digitalGain > kUnity) return {true, fade(digitalGain, kUnity, 2 * kUnity)};
  if (totalGain > 32 * kUnity) return {true, fade(totalGain, 32 * kUnity, 64 * kUnity)};
  if (lux < lowLightLux)
    return {true, static_cast<std::int32_t>(std::min(lux, kLuxOfFullWeight) * kFullWeight / kLuxOfFullWeight)};
  return {false, fade(analogGain, kUnity, 8 * kUnity)};
}

void KernelsCompute(KernelBlend blend, const sBTRGGB16& wbGains, bool binned, eFEFirstPixelType firstPixel,
                    sRawProcDPCTq8Settings& settings) {
  const KernelPair& first = blend.noisy ? kSoft : kSharp;
  const KernelPair& second = blend.noisy ? kMean : kSoft;
  const auto ratios = WhiteBalanceRatios(wbGains);
  for (std::uint32_t position = 0; position < kDPCBayerChannels; ++position) {
    const auto which = position == 1 || position == 2 ? &KernelPair::inner : &KernelPair::outer;
    Kernel kernel = Blend(first.*which, second.*which, blend.weight);
    if (binned) kernel = Oriented(Rearranged(kernel), position, firstPixel);
    for (std::uint32_t i = 0; i < kNeighbours; ++i)
      settings.coefficients[position][i] =
          Saturate<std::int16_t>(FixedRound<16>(std::int64_t{kernel[i]} * ratios[kRatioOf[position][i]]));
  }
}

}  // namespace dpc
