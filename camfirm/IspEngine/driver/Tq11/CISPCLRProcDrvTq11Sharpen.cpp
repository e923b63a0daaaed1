// The luma sharpener and local contrast enhancement. Both compare a pixel with a Gaussian mean of its neighbours and
// amplify the difference, the less the higher the sensor's gain and the narrower the kernel.
#include <algorithm>
#include <cmath>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPCLRProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/ColorRegisters.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"

using namespace ColorRegisters;

namespace {

constexpr float kMinSigma = 0.5f;
constexpr std::uint32_t kUnityGain = 256;
constexpr std::uint32_t kRange = 0x6'0000;
constexpr RegisterField kMode = FieldBits(0, 1);

// A table that stays at one level, follows a slope, and stays at another level.
constexpr std::array<std::uint16_t, 65> Ramp(std::uint32_t slopeStart, std::uint16_t from,
                                             std::initializer_list<std::uint16_t> slope, std::uint16_t to) {
  std::array<std::uint16_t, 65> table = {};
  // Fills the whole table with the end level first, then overwrites the front, so the tail needs
  // no count. `fill_n` returns the position after the last `from`, which is where the slope
  // begins. slopeStart plus the slope's length must not exceed 65; for a constexpr table an
  // overrun fails to compile.
  table.fill(to);
  std::ranges::copy(slope, std::fill_n(table.begin(), slopeStart, from));
  return table;
}
// Entries 0 to 28 hold 4096, 29 to 31 the slope, and 32 to 64 hold 410.
constexpr auto kYshFirstWeights = Ramp(29, 4096, {3174, 2253, 1331}, 410);
constexpr auto kYshSecondWeights =
    Ramp(25, 4096, {4088, 4064, 4026, 3975, 3912, 3840, 3759, 3671, 3578, 3480, 3379, 3277,
                    3175, 3074, 2976, 2882, 2794, 2714, 2641, 2579, 2528, 2490, 2466},
         2458);
constexpr auto kLceWeights = Ramp(25, 1024, {1027, 1037, 1053, 1075, 1101, 1131, 1164, 1201, 1240, 1281, 1323, 1365,
                                             1408, 1450, 1491, 1530, 1566, 1600, 1630, 1656, 1677, 1693, 1703},
                                  1707);

// The sharpener's response to positive differences. That to negative ones is its mirror image.
constexpr std::int16_t kResponse[65] = {0,     256,   640,   991,   1331,  1658,  1972,  2273,  2560,  2838,  3115,
                                        3389,  3660,  3928,  4194,  4456,  4715,  4970,  5221,  5468,  5710,  5948,
                                        6181,  6409,  6631,  6848,  7059,  7264,  7463,  7656,  7842,  8020,  8192,
                                        8359,  8525,  8690,  8853,  9015,  9174,  9332,  9487,  9641,  9792,  9941,
                                        10087, 10230, 10371, 10509, 10644, 10775, 10904, 11029, 11150, 11268, 11382,
                                        11492, 11598, 11700, 11798, 11891, 11980, 12064, 12144, 12218, 12288};

// Takes the weights by value, so that AccessTable gets a writable pointer while the constants stay
// constant.
int WeightsWrite(const BlockRegisters& regs, Table table, std::array<std::uint16_t, 65> weights) {
  return regs.Image().AccessTable(table, weights.data(), weights.size(), 0, 0, true);
}

// The 5 x 5 kernel leaves out the centre, and gives the four nearest neighbours 64.
void KernelWrite(const BlockRegisters& regs, std::uint32_t offset, float sigma, std::uint32_t flags) {
  // Writes 25 consecutive registers row by row. The flags go into each of them, the centre
  // included. Sigma must not be 0, which both callers ensure by raising it to kMinSigma first.
  for (int y = -2; y <= 2; ++y) {
    for (int x = -2; x <= 2; ++x, offset += 4) {
      const int squared = x * x + y * y;
      // Subtracting 1 from the squared distance scales the curve so that distance 1 gives exactly
      // 64. With sigma 1 a diagonal neighbour gets 64 * exp(-0.5), or 39; with sigma 0.5 it gets 9
      // and the outer ring rounds to 0.
      const float weight = squared ? 64 * std::exp((1 - squared) / (2 * sigma * sigma)) + 0.5f : 0;
      regs.Set(offset, Saturate<std::uint32_t>(weight) | flags);
    }
  }
}

// The gain is a plain factor, not fixed point. A gain of 36, halfway between 8 and 64, gives
// 0.625.
float GainAttenuation(float gain) {
  static constexpr float kGains[] = {1, 8, 64, 512}, kFactors[] = {1, 0.75f, 0.5f, 0.25f};
  return PiecewiseLinear(kGains, kFactors, gain);
}

void YshGainsWrite(const BlockRegisters& regs, std::uint32_t gain) {
  for (std::uint32_t i = 0; i < kYshGainCount; ++i) regs.Set(kYshGains + 4 * i, gain);
}

// Scales differences to the noise, and makes up for the little that a narrow kernel blurs.
std::uint16_t YshGain(const sYSHInput& input, float sigma) {
  // The noise counts by its square root, so four times the noise halves the gain. A noise of 16
  // gives 256 / 7.5, rounded to 34.
  const float base = input.noiseAware
                         ? std::round(static_cast<float>(kUnityGain / (std::sqrt(double{input.noise}) * 1.875)))
                         : kUnityGain;
  // Rises linearly from 0.01 at sigma 0.5 to 1 at sigma 1. Sigma 0.75 gives 0.505, which turns a
  // base of 256 into 507; at 0.5 and below the base grows a hundredfold, to 25600.
  const float blur = sigma <= kMinSigma ? 0.01f : sigma >= 1 ? 1 : (sigma - kMinSigma) * 0.99f * 2 + 0.01f;
  return Saturate<std::uint16_t>(std::round(base / blur) + 0.5f);
}

// `factor` is 4.12.
int YshResponseWrite(const BlockRegisters& regs, std::int32_t factor) {
  // The table has 129 entries, with a difference of 0 at index 64.
  constexpr int kCentre = std::size(kResponse) - 1;
  std::uint32_t table[2 * kCentre + 1];
  for (int i = -kCentre; i <= kCentre; ++i) {
    const std::int32_t response = i < 0 ? -kResponse[-i] : kResponse[i];
    // A factor of 4096 leaves the response as it is. The shift rounds down, so negative entries
    // can end one further from 0 than their mirror images: 62.5 becomes 62 and -62.5 becomes -63.
    // The product must fit in 32 bits, which limits the factor to 174762.
    table[kCentre + i] = Clamp(response * factor >> 12, -65536, 65535);
  }
  return regs.Image().AccessTable(kYshResponseTable, table, std::size(table), 0, 0, true);
}

}  // namespace

// Programs what YSHProcess leaves alone, namely the range, the coring and the first weight table,
// so it has to run as well. The unity gains last until YSHProcess replaces them.
void CISPCLRProcDrvTq11::YSHInit() {
  regs_.Set(kYshRange, kRange);
  regs_.Set(kYshCoring, 0);
  WeightsWrite(regs_, kYshFirstWeightTable, kYshFirstWeights);
  regs_.Set(kYshFirstWeightMode, kMode, 1);
  YshGainsWrite(regs_, kUnityGain);
}

void CISPCLRProcDrvTq11::YSHBypass(bool bypass) { regs_.Set(kYshControl, kBypass, bypass); }

int CISPCLRProcDrvTq11::YSHProcess(const sYSHInput& input) {
  constexpr std::uint32_t kKernelFlag = 0x100, kControlBits = 0xDF, kSharpening = 0x5C;
  // The raw sigma goes on to YshGain and to the width below; the kernel alone sees it raised to
  // kMinSigma.
  const float sigma = FixedToFloat<8>(input.sigma);
  KernelWrite(regs_, kYshKernel, std::max(sigma, kMinSigma), kKernelFlag);
  // Bits outside 0xDF, such as bit 5, keep their value.
  regs_.Set(kYshControl, (regs_.Get(kYshControl) & ~kControlBits) | kSharpening);
  YshGainsWrite(regs_, YshGain(input, sigma));
  WeightsWrite(regs_, kYshSecondWeightTable, kYshSecondWeights);
  regs_.Set(kYshSecondWeightMode, kMode, 0);

  const float width = sigma <= 0.25f ? 0.4f : sigma >= 1 ? 1 : (sigma - 0.25f) * 0.6f / 0.75f + 0.4f;
  const float attenuation = GainAttenuation(FixedToFloat<8>(input.gain));
  // Multiplying by 32 turns a strength of 128 into 4096, which is 1.0 in 4.12. With a gain of 8
  // (0.75) and sigma 0.625 (0.7) the factor becomes 2150. Only the result of this table write is
  // returned.
  const int result = YshResponseWrite(regs_, Saturate<std::int32_t>(attenuation * width * input.strength * 32));
  regs_.Set(kYshResponseMode, kMode, 3);
  return result;
}

void CISPCLRProcDrvTq11::LCEBypass(bool bypass) { regs_.Set(kLceControl, kBypass, bypass); }

int CISPCLRProcDrvTq11::LCEProcess(std::uint8_t strength, std::uint16_t gain1, std::uint16_t gain2, std::uint16_t gain3,
                                   float sigma) {
  constexpr BlockRegisters::Pair kAmounts = {FieldBits(0, 9), FieldBits(16, 25)};
  const float attenuation = GainAttenuation(FixedToFloat<8>(gain1) * FixedToFloat<8>(gain2) * FixedToFloat<8>(gain3));
  // Unlike the sharpener's width, this one reaches 0, so a sigma of 0.25 or less switches the
  // enhancement's amount off.
  const float width = Clamp((sigma - 0.25f) / 0.75f, 0, 1);
  regs_.Set(kLceControl, FieldBits(0, 2), 0);
  KernelWrite(regs_, kLceKernel, std::max(sigma, kMinSigma) * 0.8f, 0);
  regs_.Set(kLceRange, FieldBits(0, 18), kRange);
  regs_.Set(kLceCoring, FieldBits(0, 14), 0);
  const float amount = FixedToFloat<7>(strength) * attenuation * 0.5f * width;
  // The amount goes into the upper field and the lower one gets 0. Strength 128 at unity gain and
  // sigma 1 gives 0.5 * 64 = 32; the largest strength, 255, gives 64, which fits the 10 bits.
  regs_.PairSet(kLceAmount, 0, Saturate<std::uint32_t>(amount * 64 + 0.5f), kAmounts);
  return WeightsWrite(regs_, kLceTable, kLceWeights);
}
