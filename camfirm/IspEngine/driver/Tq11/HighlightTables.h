#pragma once

#include <array>
#include <cstdint>

// The default tables of highlight recovery.

inline constexpr std::uint32_t HRMixClipLutSize = 65, HRInBlendSize = 129, HRHppInBlendSize = 129, HRRrcvSize = 17 * 17,
                               HRGrcvSize = HRRrcvSize, HRBrcvSize = HRRrcvSize, HRSoftClipSize = 5 * 65,
                               HRHpbpSize = 33 * 33;

inline constexpr std::array<std::uint16_t, HRMixClipLutSize> HRMixClipLut = {203};
inline constexpr std::array<std::uint16_t, HRHppInBlendSize> HRHPPPInBlend = {
    4096, 4096, 4090, 4019, 3868, 3639, 3331, 2944, 2478, 1936, 1422, 988, 632, 356, 158, 40};

inline constexpr auto HRInBlend = [] {
  constexpr std::uint16_t kFade[] = {4092, 4081, 4064, 4041, 4012, 3976, 3934, 3886, 3832, 3771, 3704, 3631, 3552,
                                     3466, 3374, 3276, 3171, 3061, 2944, 2821, 2691, 2556, 2414, 2266, 2111, 1953,
                                     1800, 1653, 1513, 1378, 1250, 1128, 1013, 903,  800,  703,  613,  528,  450,
                                     378,  313,  253,  200,  153,  113,  78,   50,   28,   13,   3,    0};
  constexpr std::uint32_t kFadeStart = HRInBlendSize - std::size(kFade);
  std::array<std::uint16_t, HRInBlendSize> table = {};
  for (std::uint32_t i = 0; i < table.size(); ++i) table[i] = i < kFadeStart ? 4096 : kFade[i - kFadeStart];
  return table;
}();

inline constexpr auto HRRrcv = [] {
  constexpr std::uint16_t kRow[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 32, 392, 1152, 2296, 3296, 3896, 4096};
  std::array<std::uint16_t, HRRrcvSize> table = {};
  for (std::uint32_t i = 0; i < table.size(); ++i) table[i] = kRow[i % std::size(kRow)];
  return table;
}();
inline constexpr const auto& HRGrcv = HRRrcv;
inline constexpr const auto& HRBrcv = HRRrcv;

// Five curves, each linear between its knots.
inline constexpr auto HRSoftClip = [] {
  constexpr std::uint32_t kEntries = 65, kKnots[] = {0, 1, 16, 32, 48, 64};
  constexpr std::uint32_t kValues[][6] = {{0, 154, 4615, 13757, 24494, 32768},
                                          {0, 1720, 17190, 24684, 29149, 32768},
                                          {0, 3901, 24417, 29588, 31788, 32768},
                                          {0, 7443, 28266, 31170, 32268, 32768},
                                          {0, 12432, 30418, 31959, 32507, 32768}};
  std::array<std::uint16_t, HRSoftClipSize> table = {};
  for (std::uint32_t i = 0; i < table.size(); ++i) {
    const std::uint32_t x = i % kEntries, *values = kValues[i / kEntries];
    std::uint32_t k = 0;
    while (x > kKnots[k + 1]) ++k;
    table[i] = static_cast<std::uint16_t>(values[k] +
                                          (values[k + 1] - values[k]) * (x - kKnots[k]) / (kKnots[k + 1] - kKnots[k]));
  }
  return table;
}();

// A separable bump.
inline constexpr auto HRHpbp = [] {
  constexpr std::uint32_t kPeak = 253, kSide = 33;
  constexpr std::uint32_t kProfile[kSide] = {0,   0,   0,   1,   3,   7,  17, 33, 60, 98, 144, 193, 232,
                                             253, 249, 221, 178, 129, 85, 50, 27, 13, 6,  2,   1};
  std::array<std::uint16_t, HRHpbpSize> table = {};
  for (std::uint32_t i = 0; i < table.size(); ++i)
    table[i] = static_cast<std::uint16_t>((kProfile[i / kSide] * kProfile[i % kSide] + kPeak / 2) / kPeak);
  return table;
}();
