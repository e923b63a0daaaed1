// The kernels and inverse noise deviations of multi-band noise reduction.

#include <algorithm>
#include <cmath>

#include "camfirm/common/AlgoMisc/AlgoMath.h"
#include "camfirm/common/AlgoMisc/AlgoMiscTq11.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/common/math/Lookup.h"

namespace {

constexpr int kLevelStep = 1024;
constexpr float kUnitStrength = 128;
constexpr float kNarrowestSigma = 0.475f;

// A Gaussian at an offset from its centre. A kernel that is not `full` is 0 beyond the eight nearest neighbours.
std::int8_t Gaussian(float sigma, bool full, int x, int y) {
  constexpr std::int8_t kCentre = 64;
  const int squaredDistance = x * x + y * y;
  if (squaredDistance == 0) return kCentre;
  if (sigma == 0 || (!full && squaredDistance > 2)) return 0;
  return Saturate<std::int8_t>(kCentre * std::exp(-0.5f * squaredDistance / (sigma * sigma)) + 0.5);
}

void KernelFill(float sigma, bool full, bool compact, std::int8_t* kernel) {
  if (compact && !full) {
    for (int i = 0; i < 3; ++i) kernel[i] = Gaussian(sigma, full, i > 0, i > 1);
    return;
  }
  const int first = compact ? 0 : -2;
  for (int y = first; y <= 2; ++y)
    for (int x = first; x <= 2; ++x) *kernel++ = Gaussian(sigma, full, x, y);
}

// A curve over the gain whose first and last segments go on beyond its points.
template <std::size_t count>
float AtGain(const float (&gains)[count], const float (&values)[count], std::uint32_t gain) {
  const float x = FixedToFloat<8>(gain);
  std::size_t right = 1;
  while (right + 1 < count && x > gains[right]) ++right;
  return LineAt(x, gains[right - 1], gains[right], values[right - 1], values[right]);
}

// The hardware's form of a positive number: a signed exponent in bits 16-21 over a mantissa without its leading 1.
// Infinity, the inverse of no noise at all, becomes the largest number.
std::uint32_t InvStdWord(float value) {
  constexpr int kMinExponent = -32, kMaxExponent = 31;
  const auto word = [](int exponent, std::uint32_t mantissa) { return (exponent & 0x3F) << 16 | mantissa; };
  if (!(value > 0)) return word(kMinExponent, 0);
  if (std::isinf(value)) return word(kMaxExponent, 0xFFFF);
  const int exponent = std::ilogb(value);
  return word(Clamp(exponent, kMinExponent, kMaxExponent),
              FloatToFixed<16, std::uint16_t>(std::ldexp(value, -exponent) - 1));
}

}  // namespace

void AlgoMisc::CalcMBNRNFCoeff(std::uint32_t gain, std::uint8_t strength1, std::uint8_t strength2, float, int mode,
                               bool, std::int8_t* kernel1, std::int8_t* kernel2) const {
  const float widest = mode == 0 ? AtGain({1, 64, 96}, {kNarrowestSigma, 0.8f, 0.8f}, gain) : 0.9f;
  KernelFill(widest * strength1 / kUnitStrength, mode > 0, false, kernel1);
  if (mode == 0) std::fill_n(kernel2, 25, 0);
  if (mode > 0) KernelFill(strength2 * 1.8f / kUnitStrength, /*full=*/true, /*compact=*/false, kernel2);
}

void AlgoMiscTq11::CalcMBNRNFCoeff(std::uint32_t gain, std::uint8_t strength1, std::uint8_t strength2, float factor,
                                   int mode, bool, std::int8_t* kernel1, std::int8_t* kernel2) const {
  constexpr float kFixedSigma = 1.2f;
  float widest = kFixedSigma;
  if (mode == 0) {
    widest = std::max(kNarrowestSigma,
                      std::sqrt(factor) * AtGain({1, 8, 64, 512}, {kNarrowestSigma, 0.65f, 0.825f, 1.0f}, gain));
    std::fill_n(kernel2, 3, 0);
  }
  Calc5x5Coeff(widest * strength1 / kUnitStrength, mode > 0 ? strength2 * kFixedSigma / kUnitStrength : 0, mode > 0,
               kernel1, kernel2, true);
}

void AlgoMiscTq11::Calc5x5Coeff(float sigma1, float sigma2, bool full, std::int8_t* kernel1, std::int8_t* kernel2,
                                bool compact) const {
  KernelFill(sigma1, full, compact, kernel1);
  if (full) KernelFill(sigma2, true, compact, kernel2);
}

void AlgoMisc::CalcMBNRinvStdMemValue(std::uint16_t, const int* levels, const std::uint32_t* deviations, int count,
                                      std::uint32_t* out, std::uint8_t strength) const {
  int positions[kInvStdEntries];
  for (int i = 0; i < kInvStdEntries; ++i) positions[i] = i * kLevelStep;
  std::uint32_t resampled[kInvStdEntries];
  LinearInterpolate(count, levels, deviations, kInvStdEntries, positions, resampled);
  const auto scale = static_cast<float>(strength * 0.8 / kUnitStrength);
  for (int i = 0; i < kInvStdEntries; ++i) out[i] = InvStdWord(65536 / (scale * resampled[i]));
}

// The deviation of a weighted sum of the three colours. The first gain's colour, which has the second weight, sets the
// level; the others are read at the levels that their gains give.
void AlgoMiscTq11::CalcMBNRinvStdMemValue(const float* deviations, std::uint32_t* out, std::uint8_t strength,
                                          const std::uint16_t* gains, const std::int16_t* weights) const {
  const std::uint16_t least = std::min({gains[0], gains[1], gains[2]});
  const auto relative = [&](int color) { return static_cast<float>(gains[color]) / (least ? least : kFixedOne<12>); };
  const auto variance = [&](int color, int weight, float deviation) {
    const float weighted = FixedToFloat<12>(weights[weight]) * relative(color) * deviation;
    return weighted * weighted;
  };
  for (int i = 0; i < kInvStdEntries; ++i) {
    const auto deviationOf = [&](int color) {
      return SampledAt(deviations, kInvStdEntries, kLevelStep, relative(color) * i * kLevelStep);
    };
    const float sum = variance(0, 1, deviations[i]) + variance(1, 0, deviationOf(1)) + variance(2, 2, deviationOf(2));
    out[i] = InvStdWord(1 / (strength / kUnitStrength * std::sqrt(sum)));
  }
}

void AlgoMiscTq11::CalcMsMBNRinvStdMemValue(const std::uint32_t* deviations, std::uint32_t* out,
                                            std::uint8_t strength) const {
  for (int i = 0; i < kInvStdEntries; ++i)
    out[i] = InvStdWord(65536 * kUnitStrength / (static_cast<float>(strength) * deviations[i]));
}

void AlgoMiscTq11::GetMBNRInvStdScale(const std::uint32_t*& first, const std::uint32_t*& second) const {
  static constexpr std::uint32_t kFirst[] = {0x10CA1, 0x10C89, 0xE182}, kSecond[] = {0x263DB, 0x2006F};
  first = kFirst;
  second = kSecond;
}
