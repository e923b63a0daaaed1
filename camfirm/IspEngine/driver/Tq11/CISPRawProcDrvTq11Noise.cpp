// The raw noise filter, the vertical filter and the first stage of multi-band noise reduction.

#include <algorithm>
#include <cmath>

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRawProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/NoiseCurves.h"
#include "camfirm/IspEngine/driver/Tq11/RawRegisters.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/AlgoMisc/AlgoMiscTq11.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/service/CTuningParamService.h"

using namespace RawRegisters;

namespace {

constexpr std::uint32_t kUnity = 4096;
constexpr std::int32_t kKernelSum = 16384;
constexpr std::uint32_t kKernelTaps = 9, kKernelCenter = 4, kNoiseEntries = 33;
constexpr RegisterField kKernelWeight = FieldBits(0, 16);
constexpr std::uint32_t kLargestInverse = 0x001F'3FFF, kDisabledInverse = 0x01F0'FFFF;
constexpr auto kRnfLevelGrid = [] {
  auto levels = noise::kStandardLevels;
  levels.back() = 1023;
  return levels;
}();

constexpr std::uint32_t BinningWord(std::uint8_t horizontal, std::uint8_t vertical) {
  return BlockRegisters::PairOf(horizontal ? 0x7F : 0x3F, vertical ? 0x7F : 0x3F);
}

// A 3 x 3 Gaussian of a variance in 16.16. The centre takes what truncation leaves, so that the sum is exact.
void GaussianKernel(std::uint64_t variance, std::int32_t kernel[kKernelTaps]) {
  const auto weight = [variance](std::uint64_t halfSquaredDistance) {
    return Saturate<std::int32_t>(std::exp(-static_cast<float>(Quotient(halfSquaredDistance, variance)) / 65536) *
                                  kKernelSum);
  };
  const std::int32_t corner = weight(1ull << 32), edge = weight(1ull << 31);
  const std::int32_t sum = 4 * (corner + edge) + kKernelSum;
  for (std::uint32_t i = 0; i < kKernelTaps; ++i) kernel[i] = (i % 2 ? edge : corner) * kKernelSum / sum;
  kernel[kKernelCenter] = kKernelSum - 4 * (kernel[0] + kernel[1]);
}

// The filter loses a quarter of its strength with each factor of 8 in gain, linearly in between and beyond.
float GainFactor(float gain) {
  const auto [start, value] = gain <= 8    ? std::pair{1.0f, 1.0f}
                              : gain <= 64 ? std::pair{8.0f, 0.75f}
                                           : std::pair{64.0f, 0.5f};
  return value - 0.25f * (gain - start) / (7 * start);
}

// 1 / deviation as 2^exponent * (1 + mantissa / 65536), for a deviation in 16.16.
std::uint32_t InverseDeviation(std::uint64_t deviation) {
  if (deviation == 0) return kLargestInverse;
  int exponent = 0;
  const float fraction = 2 * std::frexp(65536 / static_cast<float>(deviation), &exponent) - 1;
  return BlockRegisters::kHalf.Of(Saturate<std::uint32_t>(fraction * 65536)) |
         FieldBits(16, 21).Of(Clamp(exponent - 1, -32, 31));
}

// Interpolates values given at the gains 1, 4, 8 and 16, for an 8.8 gain in that range.
std::uint32_t AtGain(std::uint32_t gain, const std::array<std::uint32_t, 4>& values) {
  constexpr std::uint32_t kGains[] = {256, 1024, 2048, 4096};
  const std::uint32_t low = (gain > kGains[1]) + (gain > kGains[2]), high = low + 1;
  return (values[low] * (kGains[high] - gain) + values[high] * (gain - kGains[low])) / (kGains[high] - kGains[low]);
}

sRNFSTSParam StsParameters(const std::uint32_t colourGains[kBayerPhases], std::uint32_t gain, std::uint32_t totalGain) {
  constexpr std::uint32_t kChannelDivisor = 2662;
  constexpr std::uint16_t kTapWeights[] = {16442, 18390, 10584, 11642, 15016, 14059, 17269,
                                           10930, 9936,  17269, 15465, 15699, 10930, 10930};
  sRNFSTSParam p = {.levelSet = {25, 51, 104},
                    .weightTable = {374, 419, 264, 264, 342, 306, 342, 216, 216, 342, 306, 342, 216, 216},
                    .gainCodeEnable = 1,
                    .wordA = 384,
                    .wordB = 717,
                    .wordC = 1408,
                    .wordD = 384,
                    .wordE = 256,
                    .wordF = 384,
                    .modeByte = 2,
                    .wordG = 26,
                    .wordH = 256};
  for (std::uint32_t i = 0; i < std::size(p.channelScale); ++i)
    p.channelScale[i] =
        Saturate<std::uint8_t>((std::uint64_t{colourGains[i % kBayerPhases]} << 12) / kChannelDivisor >> 7);
  for (std::uint32_t i = 0; i < p.kTaps; ++i) {
    p.tableA[i] = p.tableB[i] = static_cast<std::uint16_t>(kTapWeights[i] * 3 >> 7);
    p.shiftA[i] = p.shiftB[i] = 7;
    p.tableC[i] = 0x1FFF;
    p.shiftC[i] = 2;
    p.byteTableB[i] = p.byteTableC[i] = 64;
  }
  p.gainCode = Saturate<std::uint8_t>((gain <= 2048 ? 9216 : 9216 + (gain - 2048) / 2) >> 10);
  p.gainWord = static_cast<std::uint16_t>(AtGain(Clamp(gain, 256, 4096), {1393, 1597, 2130, 2130}) >> 4);
  // A gain below 1 wraps round and counts as a high one.
  const std::uint32_t high = std::min((totalGain - 256) / 24, 256u), low = 256 - high;
  p.gainMixHigh = static_cast<std::uint16_t>((high * 2662 + low * 4096) >> 12);
  p.gainMixLow = static_cast<std::uint16_t>((high * 246 + low * 369) >> 12);
  return p;
}

void StsWrite(const BlockRegisters& regs, const sRNFSTSParam& p) {
  for (std::uint32_t i = 0; i < kBayerPhases; ++i)
    regs.Set(kRnfChannelScales + 4 * i, BlockRegisters::PairOf(p.channelScale[i], p.channelScale[i + kBayerPhases]));
  regs.Set(kRnfLevels, FieldBits(0, 8).Of(p.levelSet[0]) | FieldBits(10, 18).Of(p.levelSet[1]) |
                           FieldBits(20, 28).Of(p.levelSet[2]));
  regs.ArraySet(kRnfWeights, p.weightTable, p.kTaps, FieldBits(0, 12));
  regs.Set(kRnfGainCode, FieldBits(0, 3).Of(p.gainCode) | FieldBits(8, 11).Of(p.gainCodeEnable));
  const auto shifted = [](std::uint16_t value, std::uint8_t shift) {
    return FieldBits(0, 12).Of(value) | FieldBits(13, 15).Of(shift);
  };
  for (std::uint32_t i = 0; i < p.kTaps; ++i) {
    regs.Set(kRnfTableA + 4 * i, shifted(p.tableA[i], p.shiftA[i]));
    regs.Set(kRnfTableB + 4 * i, shifted(p.tableB[i], p.shiftB[i]));
    regs.Set(kRnfTableC + 4 * i, shifted(p.tableC[i], p.shiftC[i]));
    regs.Set(kRnfByteTables + 4 * i, FieldBits(0, 6).Of(p.byteTableA[i]) | FieldBits(10, 16).Of(p.byteTableB[i]) |
                                         FieldBits(20, 26).Of(p.byteTableC[i]));
  }
  regs.Set(kRnfWordsAB, FieldBits(0, 9).Of(p.wordB) | FieldBits(10, 18).Of(p.gainWord) | FieldBits(20, 29).Of(p.wordA));
  regs.Set(kRnfWordsCDE, FieldBits(0, 11).Of(p.wordC) | FieldBits(12, 21).Of(p.wordD) | FieldBits(22, 31).Of(p.wordE));
  regs.Set(kRnfMode, FieldBits(0, 11).Of(p.wordF) | FieldBits(13, 15).Of(p.modeByte));
  regs.Set(kRnfWordsGH, FieldBits(0, 8).Of(p.wordG) | FieldBits(10, 18).Of(p.wordH));
  regs.Set(kRnfGainMix, FieldBits(0, 9).Of(p.gainMixLow) | FieldBits(16, 25).Of(p.gainMixHigh));
}

}  // namespace

void CISPRawProcDrvTq11::RNFBypass(bool bypass) { regs_.Set(kRnfControl, kBypass, bypass); }
bool CISPRawProcDrvTq11::IsRNFBypass() { return regs_.Get(kRnfControl, kBypass); }
void CISPRawProcDrvTq11::RNFConfig(bool a, bool b, bool c, bool d) {
  regs_.BitsSet(kRnfControl, {1, 2, 3, 4, 12, 13, 14}, {a, b, c, d, 1, 0, 0});
}
void CISPRawProcDrvTq11::RNFBinningModeSet(std::uint8_t horizontal, std::uint8_t vertical) {
  regs_.Set(kRnfBinning, BinningWord(horizontal, vertical));
}
void CISPRawProcDrvTq11::RNFOptCenterSet(std::uint16_t x, std::uint16_t y) { regs_.PairSet(kRnfCenter, x, y, kCenter); }
void CISPRawProcDrvTq11::RNFRadialGainsInit(const std::uint16_t gains[257]) {
  std::copy_n(gains, kRadialGains, rnf_.radialGains);
}
void CISPRawProcDrvTq11::RNFRadialGainsSet(const std::uint16_t gains[257]) {
  TableWrite(regs_, kRnfRadialGainTable, gains, kRadialGains);
}
void CISPRawProcDrvTq11::RNFRadialGainsGet(std::uint16_t gains[257]) {
  TableRead(regs_, kRnfRadialGainTable, gains, kRadialGains);
}
void CISPRawProcDrvTq11::RNFInverseNoiseDevSet(std::uint8_t phase, const std::uint32_t table[33]) {
  TableWrite(regs_, kRnfNoiseTable, table, kNoiseEntries, SegmentOf(phase));
}
void CISPRawProcDrvTq11::RNFInverseNoiseDevGet(std::uint8_t phase, std::uint32_t table[33]) {
  TableRead(regs_, kRnfNoiseTable, table, kNoiseEntries, SegmentOf(phase));
}
void CISPRawProcDrvTq11::GetSTSParam(sRNFSTSParam* params) { *params = rnf_.sts; }
void CISPRawProcDrvTq11::RNFRadiusScaleSet(std::uint16_t scale) {
  regs_.Set(kRnfControl, FieldBits(8, 10), scale);
  RNFBinningModeSet(0, 0);
}

void CISPRawProcDrvTq11::RNFBypassThresholdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) {
  const std::uint16_t thresholds[] = {b, a, d, c};
  for (std::uint32_t i = 0; i < kBayerPhases; ++i)
    regs_.Set(kRnfThresholds + 4 * i, BlockRegisters::kHalf, thresholds[i]);
}

void CISPRawProcDrvTq11::RNFCoefficientsSet(std::uint8_t phase, const std::int32_t kernel[9]) {
  if (phase < kBayerPhases) regs_.ArraySet(kRnfKernels + 4 * kKernelTaps * phase, kernel, kKernelTaps, kKernelWeight);
}

void CISPRawProcDrvTq11::RNFCoefficientsGet(std::uint8_t phase, std::int32_t kernel[9]) {
  if (phase < kBayerPhases) regs_.ArrayGet(kRnfKernels + 4 * kKernelTaps * phase, kernel, kKernelTaps, kKernelWeight);
}

// The filter is bilateral: a spatial Gaussian, and range weights scaled by the inverse of the noise deviation at the
// pixel's level. The deviations come from the sensor's model, and grow with the root of each colour's white-balance
// gain.
void CISPRawProcDrvTq11::RNFProcess(const sRNFProcessInput& input) {
  const std::uint64_t totalGain = std::uint64_t{input.noise.analogGain} * input.noise.digitalGain * input.ispGain >> 16;
  std::uint32_t colourGains[kBayerPhases] = {kUnity, kUnity, kUnity, kUnity};  // green, red, blue, green
  if (input.strength == 0) {
    std::ranges::fill(rnf_.kernel, 0);
    rnf_.kernel[kKernelCenter] = kKernelSum;
    for (auto& table : rnf_.inverseNoise) std::ranges::fill(table, kDisabledInverse);
  } else {
    CSensorTuningParam* tuning =
        CTuningParamService::instance ? CTuningParamService::instance->TuningParamsByID(input.sensorId) : nullptr;
    const sRNFSettings* settings = tuning ? tuning->RNFSettings() : nullptr;
    GaussianKernel(settings ? std::uint64_t{settings->filterWidth} * settings->filterWidth >> 16 : 65536, rnf_.kernel);
    const auto rootGain = [&](std::uint16_t gain) {
      return Saturate<std::uint32_t>(std::sqrt(Quotient<float>(gain, input.whiteBalance[1])) * kUnity);
    };
    colourGains[1] = rootGain(input.whiteBalance[0]);
    colourGains[2] = rootGain(input.whiteBalance[2]);

    auto deviations = NoiseCurve(input.sensorId, input.noise, kRnfLevelGrid);
    if (!input.boostFree) deviations[0] = Saturate<std::uint32_t>(deviations[0] * 1.15 + 0.5);
    constexpr float kStrengthScale = 95027;  // 1.45 in 16.16
    const auto scale =
        static_cast<std::uint32_t>(std::uint64_t{input.strength} * 512 *
                                       Saturate<std::uint32_t>(GainFactor(totalGain / 256.0f) * kStrengthScale) >>
                                   16);
    for (std::uint32_t phase = 0; phase < kBayerPhases; ++phase)
      for (std::uint32_t i = 0; i < kNoiseEntries; ++i)
        rnf_.inverseNoise[phase][i] =
            InverseDeviation(((std::uint64_t{deviations[i]} * colourGains[phase] >> 12) * scale + 32768) >> 16);
  }
  rnf_.sts = StsParameters(colourGains, input.gain, static_cast<std::uint32_t>(totalGain));
}

void CISPRawProcDrvTq11::RNFApply(bool strongRadial) {
  for (std::uint8_t phase = 0; phase < kBayerPhases; ++phase) {
    RNFCoefficientsSet(phase, rnf_.kernel);
    RNFInverseNoiseDevSet(phase, rnf_.inverseNoise[phase]);
  }
  // Each gain moves away from 1 by a factor of 1.375 or 1.25.
  const std::int64_t stretch = strongRadial ? 0x1'6000 : 0x1'4000;
  std::uint16_t gains[kRadialGains];
  for (std::uint32_t i = 0; i < kRadialGains; ++i)
    gains[i] = Saturate<std::uint16_t>(kUnity + (std::int64_t{rnf_.radialGains[i]} - kUnity) * stretch / 65536);
  RNFRadialGainsSet(gains);
  DemosaicRadialGainsSet(gains);
  StsWrite(regs_, rnf_.sts);
}

void CISPRawProcDrvTq11::RVFBypass(bool bypass) { regs_.Set(kRvfControl, kBypass, bypass); }
void CISPRawProcDrvTq11::RVFConfig(const sRVFConfig* config) {
  constexpr std::uint32_t kModes = 0x770, kFiltering = 0x220;
  if (!config->enable) return regs_.Set(kRvfControl, regs_.Get(kRvfControl) | kModes);
  for (const auto& [offset, weights] :
       {std::pair{kRvfVertical, +config->vertical}, std::pair{kRvfHorizontal, +config->horizontal}}) {
    regs_.ArraySet(offset, weights, 4);
    regs_.Set(offset + 16, 0);
  }
  regs_.Set(kRvfControl, (regs_.Get(kRvfControl) & ~kModes) | kFiltering);
  RVFBypass(false);
}

void CISPRawProcDrvTq11::MBNRBypass(bool bypass) {
  regs_.Set(kMbnrControl, kBypass, bypass);
  regs_.Set(kSbsControl, FieldBit(1), !bypass);
}

void CISPRawProcDrvTq11::MBNRSetup(std::uint16_t mode) {
  regs_.Set(kMbnrControl, FieldBits(0, 5), FieldBits(3, 5).Of(mode) | 6);
}
void CISPRawProcDrvTq11::MBNRBinningModeSet(std::uint8_t horizontal, std::uint8_t vertical) {
  regs_.Set(kMbnrBinning, BinningWord(horizontal, vertical));
}
void CISPRawProcDrvTq11::MBNROptCenterSet(std::uint16_t x, std::uint16_t y) {
  regs_.PairSet(kMbnrCenter, x, y, kCenter);
}
void CISPRawProcDrvTq11::MBNRNFCoeffSet(const std::int8_t coefficients[3]) {
  regs_.ArraySet(kMbnrKernel, coefficients, 3, FieldBits(0, 7));
}
void CISPRawProcDrvTq11::MBNRConfig(const sMBNRConfigInput& input) {
  constexpr std::uint32_t kEntries = AlgoMisc::kInvStdEntries;
  const AlgoMiscTq11 algorithms = {};
  regs_.PairSet(kMbnrBinning, input.binningH, input.binningV, {FieldBits(0, 7), FieldBits(16, 23)});
  if (!input.keepControl) regs_.Set(kMbnrFilter, 0x2'0800);
  const std::uint32_t *first = nullptr, *second = nullptr;
  algorithms.GetMBNRInvStdScale(first, second);
  regs_.ArraySet(kMbnrScalesA, first, 3, BlockRegisters::kWord);
  regs_.ArraySet(kMbnrScalesB, second, 2, BlockRegisters::kWord);
  regs_.Set(kMbnrBias, 0);

  const auto curve =
      NoiseCurve(input.frame->sensorId, FrameNoiseRequest(*input.frame, input.gainDivisor), kEvenLevels<kEntries>);
  float deviations[kEntries];
  for (std::uint32_t i = 0; i < kEntries; ++i) deviations[i] = static_cast<float>(curve[i]) * input.stdScale / 65536;
  std::uint32_t inverses[kEntries];
  algorithms.CalcMBNRinvStdMemValue(deviations, inverses, input.mode, input.curve, input.offsets);
  TableWrite(regs_, kMbnrNoiseTable, inverses, kEntries);
  RadialGainsCopy(regs_, kMbnrRadialTable);
}
