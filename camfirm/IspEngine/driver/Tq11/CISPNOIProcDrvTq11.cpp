/*
 * Drives the noise block: colour conversions, gamma tables, a filter against the last frame (CTF)
 * and the luma and chroma noise filters (NF and CNF). Plain setters pack their arguments into
 * registers through regs_. Two paths adapt to the sensor's noise. CTFProcess computes its tables
 * and weights and writes them at once. NFProcess only computes, leaving its results in lumaStd_,
 * cbStd_, crStd_ and strengths_, and NFApply writes them, so NFProcess has to run first. Reset
 * clears the registers, restores the defaults and ends with NFBlockInit, which leaves the noise
 * filter running.
 */
#include "camfirm/IspEngine/driver/Tq11/CISPNOIProcDrvTq11.h"

#include <algorithm>
#include <cmath>

#include "camfirm/IspEngine/driver/NoiseFilterTypes.h"
#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/IspEngine/driver/Tq11/NoiseCurves.h"
#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/bases/SensorTuningRecords.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/math/FixedPoint.h"
#include "camfirm/service/CTuningParamService.h"

namespace {

constexpr std::uint32_t kFirst = 0x4'0000, kLast = 0x4'0710, kSourceSize = 0x4'0004;
constexpr std::uint32_t kLumaFormats[] = {0x4'0024, 0x4'0034}, kChromaFormats[] = {0x4'002C, 0x4'003C};
constexpr std::uint32_t kInputGamma = 0x4'00D0, kOutputGamma = 0x4'0688;
constexpr std::uint32_t kCtfControl = 0x4'015C, kCtfRegion = 0x4'0168, kCtfWeights = 0x4'0188, kCtfChromaIn = 0x4'0194,
                        kCtfChromaOut = 0x4'01A0, kCtfScales = 0x4'01B4, kCtfMotionScale = 0x4'0254,
                        kCtfLevelShift = 0x4'0258, kCtfGains = 0x4'0288;
constexpr std::uint32_t kNfControl = 0x4'0460, kNfLumaShift = 0x4'0474, kNfKernel = 0x4'04E8, kNfThreshold = 0x4'0550,
                        kNfLowLimits = 0x4'05D8, kNfHighLimits = 0x4'05E4;
constexpr std::uint32_t kCnfFirstControl = 0x4'0554, kCnfFirstTaps = 0x4'0558, kCnfKernel = 0x4'055C,
                        kCnfFirstScales = 0x4'0570, kCnfLumaStrength = 0x4'0578, kCnfLowLimits = 0x4'057C,
                        kCnfHighLimits = 0x4'0584, kCnfSecondControl = 0x4'059C, kCnfHorizontal = 0x4'05A0,
                        kCnfSecondTaps = 0x4'05A4, kCnfSecondShifts = 0x4'05AC, kCnfSecondScale = 0x4'05B4,
                        kCnfVerticalShift = 0x4'05C0, kCnfVerticalWeights = 0x4'05C4, kCnfStrengths = 0x4'05D0;
// Offsets in a colour conversion.
constexpr std::uint32_t kBefore = 0x0C, kMatrix = 0x18, kAfter = 0x3C, kLowClips = 0x48, kHighClips = 0x54,
                        kLowCounts = 0x60, kHighCounts = 0x6C;
constexpr std::uint32_t kInputGammaTable = 77, kMotionTable = 79, kCtfLumaTable = 80, kCtfChromaTable = 81,
                        kCtfBlendTable = 82, kCtfStatTable = 84, kNfLumaTable = 86, kNfCbTable = 88, kNfCrTable = 89,
                        kCnfVerticalTable = 91, kOutputGammaTable = 92;

// A level has 17 bits so that it can be negative: it spans -65536 to 65535.
constexpr RegisterField kBypass = FieldBit(0), kByte = FieldBits(0, 7), kLevel = FieldBits(0, 16);
constexpr std::uint32_t kPoints = 33, kChromaSide = 17, kUnityScale = 1024;

// Bit 0 is the bypass. It is set here for the CTF and both gammas, and clear in the 0x1'C1E4 of
// the noise filter.
constexpr BlockRegisters::Setting kDefaults[] = {
    {kCtfControl, 0x8'0001},    {kCtfWeights, 0x40},      {kCtfGains, 0x1000},
    {kNfControl, 0x1'C1E4},     {kCnfLumaStrength, 0x10}, {kCnfVerticalShift, 4},
    {kCnfStrengths, 0x10'000B}, {kInputGamma, 1},         {kOutputGamma, 1}};
constexpr BlockRegisters::Setting kMotionDefaults[] = {{0x4'0304, 0x20E0}, {0x4'0308, 0x40A0}, {0x4'030C, 0x8060},
                                                       {0x4'0310, 0x8020}, {0x4'0344, 0xFFC0}, {0x4'0348, 0xFF80},
                                                       {0x4'034C, 0xFF40}};

// 0 for a component that is no colour conversion.
constexpr std::uint32_t ConversionOf(eCNoiClrProcComponent component) {
  // The conversions share one inner layout, so a base plus the offsets above reaches any of their
  // registers. The accessors test the result and do nothing on 0, which makes a gamma component
  // harmless to them.
  switch (component) {
    case NOI_INPUT_CSC:
      return 0x4'0054;
    case NOI_FILTER_CSC:
      return 0x4'00E0;
    case NOI_INVERSE_CSC:
      return 0x4'060C;
    case NOI_OUTPUT_CSC:
      return 0x4'0698;
    default:
      return 0;
  }
}

void LevelsGet(const BlockRegisters& regs, std::uint32_t offset, std::int32_t levels[3]) {
  // The register returns 17 plain bits, so the sign has to be spread by hand: 0x1'FFFF reads back
  // as -1, not 131071.
  for (std::uint32_t i = 0; i < 3; ++i) levels[i] = SignExtend<kLevel.width>(regs.Get(offset + 4 * i));
}

std::uint32_t TapsWord(const sCNFConfiguration::Taps& taps) {
  // The first chroma stage has one such word and the second has two; ConfigCNF builds all three
  // here.
  return taps.enable[0] << 4 | taps.enable[1] << 16 | FieldBits(0, 1).Of(taps.spacing[0]) |
         FieldBits(8, 9).Of(taps.spacing[1]);
}

// The deviation after a gain. The floor of the variance grows with the gain's square, the shot noise with the gain.
float Amplified(float floor, float variance, float gain) {
  // This equals the root of gain * gain * floor + gain * (variance - floor). With floor 5,
  // variance 21 and gain 4 it is 4 * sqrt(5 + 16 / 4) = 12. The lower bound of 0 keeps the root
  // defined when the variance lies far enough below the floor.
  return gain * std::sqrt(std::max(floor + Quotient(variance - floor, gain), 0.0f));
}

// A curve over the standard levels, at a multiple of 32. Each such level is a standard one or lies midway between two.
std::uint64_t Sample(const float curve[kPoints], std::uint32_t level) {
  // Finds the first standard level that is not below the wanted one. The level must not exceed the
  // last standard level, or the index would run past the curve.
  const auto high = std::ranges::lower_bound(noise::kStandardLevels, level) - noise::kStandardLevels.begin();
  // Rounds to the nearest integer: neighbours of 10 and 13 average 11.5 and give 12. The 64-bit
  // result lets callers multiply it by a 32-bit gain without overflow.
  return Saturate<std::uint32_t>(
      (noise::kStandardLevels[high] == level ? curve[high] : (curve[high - 1] + curve[high]) / 2) + 0.5f);
}

}  // namespace

CISPNOIProcDrvTq11::CISPNOIProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image)
    : CISPNOIProcDrv(name, parent), regs_(image) {
  Reset();
}

int CISPNOIProcDrvTq11::Reset() {
  // The range covers every register set below, so clearing any later would wipe the defaults.
  regs_.Clear(kFirst, kLast);
  regs_.Set(kDefaults);
  for (const auto component : {NOI_INPUT_CSC, NOI_FILTER_CSC, NOI_INVERSE_CSC}) CSCBypass(component, true);

  // The output conversion holds the colour matrix, and nobody switches it on.
  constexpr std::int16_t kIdentity[] = {4096, 0, 0, 0, 4096, 0, 0, 0, 4096};
  constexpr std::int32_t kBlack[] = {0, 0, 0};
  constexpr std::uint32_t kWhite[] = {0xFFFF, 0xFFFF, 0xFFFF};
  // In these matrices 4096 stands for one, the same scale by which NFProcess divides. With an
  // identity and the full 16-bit clip range, the conversion passes colours through until a real
  // matrix arrives.
  CSCCoefficientsSet(NOI_OUTPUT_CSC, kIdentity);
  CSCClipSet(NOI_OUTPUT_CSC, kBlack, kWhite);
  NFBlockInit();
  return 0;
}

int CISPNOIProcDrvTq11::Standby(bool) { return 0; }
void CISPNOIProcDrvTq11::SetSrcSize(std::uint32_t width, std::uint32_t height) {
  regs_.PairSet(kSourceSize, width, height);
}
// Opens the CTF region to the whole picture, from the origin to its width and height.
void CISPNOIProcDrvTq11::IOConfig(const sNOIProcIOConfig* config) { CTFRegionSet(0, 0, config->width, config->height); }

void CISPNOIProcDrvTq11::CSCBypass(eCNoiClrProcComponent component, bool bypass) {
  if (const std::uint32_t base = ConversionOf(component)) regs_.Set(base, kBypass, bypass);
}

void CISPNOIProcDrvTq11::CSCCoefficientsSet(eCNoiClrProcComponent component, const std::int16_t matrix[9]) {
  if (const std::uint32_t base = ConversionOf(component)) regs_.ArraySet(base + kMatrix, matrix, 9);
}

void CISPNOIProcDrvTq11::CSCCoefficientsGet(eCNoiClrProcComponent component, std::int16_t matrix[9]) {
  if (const std::uint32_t base = ConversionOf(component)) regs_.ArrayGet(base + kMatrix, matrix, 9);
}

void CISPNOIProcDrvTq11::CSCOffsetSet(eCNoiClrProcComponent component, const std::int32_t before[3],
                                      const std::int32_t after[3]) {
  if (const std::uint32_t base = ConversionOf(component)) {
    // Offsets are signed, hence the 17-bit field; CSCOffsetGet reads them back with their sign.
    regs_.ArraySet(base + kBefore, before, 3, kLevel);
    regs_.ArraySet(base + kAfter, after, 3, kLevel);
  }
}

void CISPNOIProcDrvTq11::CSCOffsetGet(eCNoiClrProcComponent component, std::int32_t before[3], std::int32_t after[3]) {
  if (const std::uint32_t base = ConversionOf(component)) {
    LevelsGet(regs_, base + kBefore, before);
    LevelsGet(regs_, base + kAfter, after);
  }
}

void CISPNOIProcDrvTq11::CSCClipSet(eCNoiClrProcComponent component, const std::int32_t low[3],
                                    const std::uint32_t high[3]) {
  if (const std::uint32_t base = ConversionOf(component)) {
    // Only the low clips can be negative. The high ones are unsigned, so CSCClipGet restores the
    // sign for the low ones alone.
    regs_.ArraySet(base + kLowClips, low, 3, kLevel);
    regs_.ArraySet(base + kHighClips, high, 3);
  }
}

void CISPNOIProcDrvTq11::CSCClipGet(eCNoiClrProcComponent component, std::int32_t low[3], std::uint32_t high[3]) {
  if (const std::uint32_t base = ConversionOf(component)) {
    LevelsGet(regs_, base + kLowClips, low);
    regs_.ArrayGet(base + kHighClips, high, 3);
  }
}

void CISPNOIProcDrvTq11::CSCClipCountGet(eCNoiClrProcComponent component, std::uint32_t low[3], std::uint32_t high[3]) {
  if (const std::uint32_t base = ConversionOf(component)) {
    regs_.ArrayGet(base + kLowCounts, low, 3, BlockRegisters::kWord);
    regs_.ArrayGet(base + kHighCounts, high, 3, BlockRegisters::kWord);
  }
}

void CISPNOIProcDrvTq11::GammaBypass(eCNoiClrProcComponent component, bool bypass) {
  if (component == NOI_INPUT_GAMMA) regs_.Set(kInputGamma, kBypass, bypass);
  if (component == NOI_OUTPUT_GAMMA) regs_.Set(kOutputGamma, kBypass, bypass);
}

int CISPNOIProcDrvTq11::GammaMemAccess(eCNoiClrProcComponent component, std::uint16_t* data, std::uint16_t,
                                       std::uint16_t channel, std::uint16_t count, bool write) {
  // Any other component has no gamma table, and the call returns 0 without touching data.
  if (component != NOI_INPUT_GAMMA && component != NOI_OUTPUT_GAMMA) return 0;
  return TableAccess(regs_, component == NOI_INPUT_GAMMA ? kInputGammaTable : kOutputGammaTable, data, count, write,
                     channel);
}

void CISPNOIProcDrvTq11::CTFBypass(bool bypass) { regs_.Set(kCtfControl, kBypass, bypass); }
bool CISPNOIProcDrvTq11::IsCTFBypass() { return regs_.Get(kCtfControl, kBypass); }
void CISPNOIProcDrvTq11::CTFRegionGet(sBTRect* region) { *region = regs_.RegionGet(kCtfRegion); }
void CISPNOIProcDrvTq11::CTFdTotCoeffSet(const std::uint8_t weights[3]) { regs_.ArraySet(kCtfWeights, weights, 3); }
void CISPNOIProcDrvTq11::CTFRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.Set(kCtfRegion, BlockRegisters::PairOf(x0, y0));
  regs_.Set(kCtfRegion + 4, BlockRegisters::PairOf(x1, y1));
}

void CISPNOIProcDrvTq11::CTFConfig(std::uint16_t a, std::uint16_t b, bool c, bool d, eNoiProcMLUTMode mode) {
  // Sets bits 14 and 15 and clears 12 and 24. From the reset value 0x8'0001 with b and c zero, the
  // control word becomes 0x208'C001.
  CTFConfig(a, b, c, d, mode, 1, 1, 0, 0);
}
void CISPNOIProcDrvTq11::CTFConfig(std::uint16_t, std::uint16_t b, bool c, bool, eNoiProcMLUTMode, std::uint32_t e,
                                   std::uint32_t f, std::uint32_t g, std::uint32_t h) {
  // Bits 1, 2, 11 to 17, 24 and 25 are rebuilt and the rest survive, including the bypass in bit
  // 0. Bits 11, 13, 16 and 17 are not set again, so this call clears them.
  constexpr std::uint32_t kKept = 0xFCFC'07F9;
  regs_.Set(kCtfControl, (regs_.Get(kCtfControl) & kKept) | FieldBit(1).Of(c) | FieldBit(2).Of(b) | FieldBit(12).Of(h) |
                             FieldBit(14).Of(f) | FieldBit(15).Of(e) | FieldBit(24).Of(g) | FieldBit(25).Of(1));
}

int CISPNOIProcDrvTq11::CTFMotionMemAccess(std::uint16_t* data, std::uint16_t, std::uint16_t count, bool write) {
  return TableAccess(regs_, kMotionTable, data, count, write);
}
int CISPNOIProcDrvTq11::CTFMotionMemAccess(std::uint16_t* data, std::uint16_t start, std::uint16_t count,
                                           std::uint16_t& shift, std::uint16_t& scale, bool write) {
  constexpr BlockRegisters::Pair kFields = {FieldBits(0, 3), FieldBits(16, 31)};
  const int result = CTFMotionMemAccess(data, start, count, write);
  // The shift and scale belong to the table and travel with it: a write takes them from the
  // caller, a read hands them back through the references.
  if (write) {
    regs_.PairSet(kCtfMotionScale, shift, scale, kFields);
  } else {
    shift = static_cast<std::uint16_t>(regs_.Get(kCtfMotionScale, kFields.x));
    scale = static_cast<std::uint16_t>(regs_.Get(kCtfMotionScale, kFields.y));
  }
  return result;
}

void CISPNOIProcDrvTq11::CTFChromaCoeffInOutSet(const std::int8_t in[3], const std::int8_t out[5]) {
  regs_.ArraySet(kCtfChromaIn, in, 3, kByte);
  regs_.ArraySet(kCtfChromaOut, out, 5, kByte);
}

void CISPNOIProcDrvTq11::CTFDataFormatConfig(std::uint8_t format, std::uint8_t pack, bool c, bool d, bool e, bool f) {
  const std::uint32_t flags = FieldBit(16).Of(pack) | FieldBit(17).Of(f) | FieldBit(18).Of(d) | FieldBit(19).Of(e);
  // With c set, the luma code is one below the chroma code: format 5 writes 4 here and 5 in the
  // chroma registers.
  for (const std::uint32_t offset : kLumaFormats) regs_.Set(offset, flags | FieldBits(8, 15).Of(format - c));
  for (const std::uint32_t offset : kChromaFormats) regs_.Set(offset, flags | FieldBits(8, 15).Of(format));
}

// The filter takes a difference from the last frame for motion when it is large against the noise. Its tables hold the
// deviation by luma and by chroma, and the weights of the total difference follow the deviation at a level that falls
// as the gain rises.
void CISPNOIProcDrvTq11::CTFProcess(const sCTFProcessInput& input, float levelStd[5], float* weight) {
  constexpr std::uint16_t kGains[] = {0x1000, 0x1000, 0x1000};
  constexpr std::uint32_t kSide = 9, kLevels = 5;
  // The gain comes in with 256 as one and is not allowed below it, which keeps the logarithm and
  // the level index further down in range.
  const float gain = std::max(input.gain / 256.0f, 1.0f);
  // 1.4427 turns the natural logarithm into base 2, and adding 0.5 rounds. A gain of 1024 is 4.0
  // and gives 2 octaves; 4096 would give 4 and is held at 3, so that the shift by 3 - octaves
  // stays non-negative.
  const auto octaves = Saturate<std::uint32_t>(std::min(std::log(gain) * 1.44269504088896, 3.0) + 0.5);
  regs_.ArraySet(kCtfGains, kGains, std::size(kGains));

  sNoiseTableRequest request = input.noise;
  request.useModelB = false;
  request.digitalGain = Saturate<std::uint16_t>(Quotient<float>(request.digitalGain, input.digitalGainDivisor));
  // Without a noise model, or for a sensor index out of range, the curve stays zero and so do all
  // deviations taken from it.
  std::uint32_t curve[kPoints] = {};
  if (CNoiseModel::instance && input.sensorIndex < kServiceChannels)
    CNoiseModel::instance->GetStdTable(input.sensorIndex, request, kEvenLevels<kPoints>.data(), kPoints, curve);
  float deviations[kPoints];
  std::uint16_t luma[kPoints], chroma[kSide * kSide];
  for (std::uint32_t i = 0; i < kPoints; ++i) {
    // A stdScale of 1024 and a stdGain of 128 are one, and stdScale can only lower the curve. The
    // result is 16.16: 0x3'0000 at a stdScale of 512 and a stdGain of 256 is halved, then doubled,
    // and stays 3.0.
    const std::uint64_t scaled =
        (std::uint64_t{curve[i]} * std::min(input.stdScale, kUnityScale) >> 10) * input.stdGain >> 7;
    deviations[i] = static_cast<float>(scaled) / 65536;
    luma[i] = Saturate<std::uint16_t>(scaled >> 16);
  }
  // Each entry adds a deviation that follows the row to one that follows the column's distance
  // from the middle. Entry 20 is row 2, column 2 and adds deviations[8] and deviations[16]. Both
  // indices reach 32 at most, the last point.
  for (std::uint32_t i = 0; i < std::size(chroma); ++i)
    chroma[i] = Saturate<std::uint16_t>(deviations[4 * (i / kSide)] +
                                        deviations[8 * AbsoluteDifference(i % kSide, kSide / 2)] + 0.5f);
  static constexpr std::uint16_t kBlend[kPoints] = {128};
  TableWrite(regs_, kCtfLumaTable, luma, kPoints);
  TableWrite(regs_, kCtfChromaTable, chroma, std::size(chroma));
  TableWrite(regs_, kCtfBlendTable, kBlend, kPoints);
  // The five levels move closer to black as the gain rises: points 0, 8, 16, 24 and 32 at no
  // octaves, but 0 to 4 at three. The register below gets the same octave count, so the two must
  // change together.
  for (std::uint32_t i = 0; i < kLevels; ++i) levelStd[i] = deviations[i << (3 - octaves)];
  regs_.Set(kCtfLevelShift, octaves);
  // The tables and levelStd are complete by now, but weight, the scales and the motion registers
  // are left as they were.
  if (input.sensorIndex >= kServiceChannels) return;

  // The factors remain zero when there is no tuning for the channel.
  std::uint8_t q[4] = {};
  if (CSensorTuningParam* tuning = CTuningParamService::instance
                                       ? CTuningParamService::instance->TuningParamsByChannel(input.sensorIndex)
                                       : nullptr)
    tuning->CTFScaleFactorGet(request.quarterDigitalGain, static_cast<std::uint16_t>(input.gain), &q[0], &q[1], &q[2],
                              &q[3]);
  // Packs luma into the low byte and the same chroma factor into the next two: scale(16, 16) is
  // 0x10'1010.
  const auto scale = [](std::uint32_t forLuma, std::uint32_t forChroma) {
    return forLuma | forChroma << 8 | forChroma << 16;
  };
  const std::uint32_t scales[] = {scale(q[0], q[1]),
                                  scale(q[2], q[3]),
                                  scale(q[2], q[3]),
                                  scale(16, 16),
                                  scale(16, 16),
                                  scale(64, 64),
                                  scale(64, 64),
                                  scale(64, 64),
                                  scale(64, 64),
                                  scale(64, 64),
                                  0,
                                  0};
  regs_.ArraySet(kCtfScales, scales, std::size(scales), BlockRegisters::kWord);

  constexpr float kTotalWeight = 9830.4f;
  constexpr std::uint32_t kLumaShare = 16;
  const std::uint32_t chromaShare = input.strongChroma ? 8 : 0;
  // Gain 1 takes levelStd[4], gain 2 takes levelStd[2] because 5 / 2 rounds up to 3, and from gain
  // 5 on it is levelStd[0]. As the gain is at least 1, the index cannot leave 0 to 4.
  const float deviation = levelStd[Saturate<std::uint32_t>(std::ceil(kLevels / gain)) - 1];
  // A noisier level gets a smaller factor. At a deviation of 1000 without strongChroma this is
  // 9882 / 1000 + 0.5, so 10, and the weights are 160, 0, 0. With strongChroma it is 5 and they
  // are 80, 40, 40. Either way weight becomes 9830.4 / 160 = 61.44. The limit of 15 keeps 16 *
  // factor within a byte, and the limit of 1 keeps the sum from being zero. A zero deviation
  // counts as 1 to avoid dividing by it.
  const std::uint32_t factor = Clamp(
      Saturate<std::uint32_t>(
          kTotalWeight / (kLumaShare + 2 * chromaShare) * 64 * 0.2513158f / (deviation > 0 ? deviation : 1) + 0.5f),
      1, 15);
  const std::uint8_t weights[] = {Saturate<std::uint8_t>(kLumaShare * factor),
                                  Saturate<std::uint8_t>(chromaShare * factor),
                                  Saturate<std::uint8_t>(chromaShare * factor)};
  *weight = kTotalWeight / (weights[0] + weights[1] + weights[2]);
  CTFdTotCoeffSet(weights);
  // Only a motion reset goes further: it clears bit 13 of the control and restores the motion
  // defaults.
  if (!input.resetMotion) return;
  regs_.Set(kCtfControl, FieldBit(13), 0);
  regs_.Set(kMotionDefaults);
}

void CISPNOIProcDrvTq11::CTFStatProcess() {
  std::array<std::uint32_t, 64> entries = {};
  TableRead(regs_, kCtfStatTable, entries.data(), entries.size());
  // Only the last of the 64 entries counts. Its two low bytes are signed, and the lowest one is
  // made even. For 0xFE05, even is 4 and second is -2, kept as 0xFFFE; second * 64 then wraps to
  // 0xFF80, which is -128 in 16 bits.
  const auto even = static_cast<std::uint16_t>(static_cast<std::int8_t>(entries.back()) & ~1),
             second = static_cast<std::uint16_t>(static_cast<std::int8_t>(entries.back() >> 8));
  statSummary_ = {128, 128, second, even, static_cast<std::uint16_t>(second * 64), even};
}

void CISPNOIProcDrvTq11::NFBypass(bool bypass) { regs_.Set(kNfControl, kBypass, bypass); }
// Bits 2 and 8 are the chroma flags of ConfigNF and bits 5 to 7 the stages of ConfigCNF, so this
// overrides both configurations at once.
void CISPNOIProcDrvTq11::EnableCNF(bool on) { regs_.BitsSet(kNfControl, {2, 5, 6, 7, 8}, {on, on, on, on, on}); }
void CISPNOIProcDrvTq11::CNFFiltCoeffSet(const std::uint16_t coefficients[5]) {
  regs_.ArraySet(kCnfKernel, coefficients, 5, FieldBits(0, 10));
}
void CISPNOIProcDrvTq11::CNFHorzFiltCoeffSet(std::uint16_t coefficient) {
  regs_.Set(kCnfHorizontal, FieldBits(0, 14).Of(coefficient));
}
int CISPNOIProcDrvTq11::NFCbLUTAccess(std::uint16_t data[17][17], bool write) {
  // The rows lie one after another in memory, so the table passes as one run of 289 values.
  return TableAccess(regs_, kNfCbTable, &data[0][0], kChromaSide * kChromaSide, write);
}
int CISPNOIProcDrvTq11::NFCrLUTAccess(std::uint16_t data[17][17], bool write) {
  return TableAccess(regs_, kNfCrTable, &data[0][0], kChromaSide * kChromaSide, write);
}
int CISPNOIProcDrvTq11::NFstdYLUTAccess(std::uint16_t data[33], std::uint8_t shift, bool write) {
  // The shift is written whichever way the table goes, so a reader has to pass the shift that is
  // in use.
  regs_.Set(kNfLumaShift, FieldBits(0, 2), shift);
  return TableAccess(regs_, kNfLumaTable, data, kPoints, write);
}

int CISPNOIProcDrvTq11::NFVertFiltLUTAccess(std::uint16_t data[65], std::uint8_t shift, bool write) {
  // As with the luma table, a read sets the shift too.
  regs_.Set(kCnfVerticalShift, FieldBits(0, 2), shift);
  return TableAccess(regs_, kCnfVerticalTable, data, 65, write);
}

void CISPNOIProcDrvTq11::NFYCoeffAccess(std::uint8_t coefficients[25], bool signs[25], bool write) {
  constexpr RegisterField kSign = FieldBit(31);
  // Each word holds a coefficient in its low byte and its sign flag in bit 31, so the two arrays
  // take separate passes over the same 25 registers.
  BankAccess(regs_, kNfKernel, coefficients, 25, kByte, write);
  if (!write) return regs_.ArrayGet(kNfKernel, signs, 25, kSign);
  for (std::uint32_t i = 0; i < 25; ++i) regs_.Set(kNfKernel + 4 * i, kSign, signs[i]);
}

void CISPNOIProcDrvTq11::ConfigNF(const sNFConfiguration* configuration) {
  const sNFConfiguration& c = *configuration;
  // This control word is shared with ConfigCNF and NFBypass. ConfigNF touches bits 2, 8 and 16 to
  // 18, ConfigCNF bits 5 to 7, 14 and 15, and NFBypass bit 0. A whole-word write in one of them
  // would undo the others.
  regs_.BitsSet(kNfControl, {2, 8, 17, 18}, {c.chromaFilter, c.chromaOutput, c.options[0], c.options[1]});
  regs_.Set(kNfControl, FieldBit(16), c.mode);
  regs_.ArraySet(kNfLowLimits, c.lowLimits, 3, kLevel);
  regs_.ArraySet(kNfHighLimits, c.highLimits, 3);
  regs_.Set(kNfThreshold, FieldBits(0, 14).Of(c.threshold));
}

void CISPNOIProcDrvTq11::ConfigCNF(const sCNFConfiguration* configuration) {
  const sCNFConfiguration& c = *configuration;
  regs_.BitsSet(kNfControl, {5, 6, 7}, {c.stages[0], c.stages[1], c.stages[2]});
  regs_.PairSet(kNfControl, c.modes[0], c.modes[1], {FieldBit(14), FieldBit(15)});
  regs_.Set(kCnfFirstControl, FieldBit(4).Of(c.firstOptions[0]) | FieldBit(3).Of(c.firstOptions[1]) |
                                  FieldBits(1, 2).Of(c.firstMode) | FieldBit(0).Of(c.firstFlag));
  regs_.Set(kCnfFirstTaps, TapsWord(c.firstTaps));
  regs_.ArraySet(kCnfFirstScales, c.firstScales, 2);
  regs_.ArraySet(kCnfLowLimits, c.lowLimits, 2, kLevel);
  regs_.ArraySet(kCnfHighLimits, c.highLimits, 2);
  regs_.Set(kCnfSecondControl, FieldBit(7).Of(c.secondOptions[0]) | FieldBit(6).Of(c.secondOptions[1]) |
                                   FieldBit(5).Of(c.secondOptions[2]) | FieldBit(4).Of(c.secondOptions[3]) |
                                   FieldBits(0, 1).Of(c.secondMode));
  // Both words of the second stage use the layout of the first stage's taps.
  for (std::uint32_t i = 0; i < 2; ++i) regs_.Set(kCnfSecondTaps + 4 * i, TapsWord(c.secondTaps[i]));
  regs_.ArraySet(kCnfSecondShifts, c.secondShifts, 2, FieldBits(0, 3));
  regs_.Set(kCnfSecondScale, c.secondScale);
  regs_.ArraySet(kCnfVerticalWeights, c.verticalWeights, 3);
}

void CISPNOIProcDrvTq11::NFBlockInit() {
  // Both records are used with the default values of their members, so changing those defaults
  // changes the state after a reset.
  constexpr sNFConfiguration kLuma;
  constexpr sCNFConfiguration kChroma;
  constexpr std::uint16_t kChromaKernel[] = {2047, 2047, 2047, 2047, 2047};
  constexpr std::uint32_t kRampEnd = 48;
  NFBypass(false);
  ConfigNF(&kLuma);
  ConfigCNF(&kChroma);
  // A 5x5 kernel, row by row and symmetric, whose centre weight is 0; its weights add up to 56.
  std::uint8_t kernel[] = {1, 2, 2, 2, 1, 2, 3, 4, 3, 2, 2, 4, 0, 4, 2, 2, 3, 4, 3, 2, 1, 2, 2, 2, 1};
  bool signs[std::size(kernel)];
  std::ranges::fill(signs, true);
  NFYCoeffAccess(kernel, signs, true);
  CNFFiltCoeffSet(kChromaKernel);
  // This is the largest value that the 15-bit field takes, as 2047 is for the 11-bit fields of the
  // chroma kernel.
  CNFHorzFiltCoeffSet(32767);
  std::uint16_t ramp[65] = {};
  // A straight fall from 4096 at entry 0 through 2048 at entry 24 to 85 at entry 47; entries 48 to
  // 64 stay 0.
  for (std::uint32_t i = 0; i < kRampEnd; ++i)
    ramp[i] = static_cast<std::uint16_t>(4096 - QuotientNearest(4096 * i, kRampEnd));
  NFVertFiltLUTAccess(ramp, 4, true);
}

// Carries the sensor's noise curve through the white balance and the conversion to YCbCr, and scales the three
// resulting curves by the tuning and the strengths into the filters' thresholds.
void CISPNOIProcDrvTq11::NFProcess(const sNFProcessInput& input) {
  // The curve holds deviations at the standard levels. The first, at the darkest level, serves as
  // the noise floor below.
  const auto curve = NoiseCurve(input.sensorId, input.noise, noise::kStandardLevels);
  const auto square = [](float value) { return value * value; };
  const sBTRGGB16& wb = *input.whiteBalance;
  const float scale = static_cast<float>(std::min(input.stdScale, kUnityScale)) / kUnityScale;
  // White balance is taken relative to green, so green keeps a gain of 1.
  const float gains[] = {Quotient<float>(wb.r, wb.gr), 1, Quotient<float>(wb.b, wb.gr)};
  float variances[3][kPoints], converted[3][kPoints] = {};
  for (std::uint32_t colour = 0; colour < 3; ++colour)
    for (std::uint32_t i = 0; i < kPoints; ++i)
      variances[colour][i] = square(Amplified(square(curve[0]), square(curve[i]), scale * gains[colour]));
  // k walks the matrix row by row: k / 3 is the output component and k % 3 the colour. Absolute
  // coefficients are used because a negative one adds noise too, and it is the deviations that are
  // summed, not the variances.
  for (std::uint32_t k = 0; k < 9; ++k)
    for (std::uint32_t i = 0; i < kPoints; ++i)
      converted[k / 3][i] += Amplified(variances[k % 3][0], variances[k % 3][i], std::fabs(input.toYCbCr[k] / 4096.0f));
  // Raises the luma threshold at the darkest level fourfold. It has to follow the summing and
  // precede the sampling.
  converted[0][0] *= 4;

  sCLRProcNFConfigTq10 tuned;
  if (CSensorTuningParam* tuning =
          CTuningParamService::instance ? CTuningParamService::instance->TuningParamsByID(input.sensorId) : nullptr)
    tuning->NFSettingTq10(input.tuningMode, &tuned);
  // A strength of 128 leaves the tuned gain as it is.
  const std::uint32_t lumaGain = std::uint32_t{tuned.lumaGain} * input.lumaStrength >> 7;
  // Half of the divisor is added first to round: a sample of 512 at a lumaGain of 1 << 20 gives 8.
  for (std::uint32_t i = 0; i < kPoints; ++i)
    lumaStd_[i] = Saturate<std::uint16_t>((Sample(converted[0], kEvenLevels<kPoints>[i]) * lumaGain + (1 << 25)) >> 26);

  const std::uint32_t chromaGain = static_cast<std::uint32_t>(tuned.chromaGain) * input.chromaStrength;
  std::uint64_t cb[kChromaSide], cr[kChromaSide];
  for (std::uint32_t i = 0; i < kChromaSide; ++i) {
    // Distance from neutral, which sits at index 8: index 10 reads level 256, and both ends read
    // 1024. The levels are multiples of 32, as Sample requires.
    const std::uint32_t level = 128 * AbsoluteDifference(i, kChromaSide / 2);
    // This shift of 17 and the later one of 16 make 33 bits, the same as the 7 and 26 of the luma
    // path, so gains and strengths weigh alike in both.
    cb[i] = Sample(converted[1], level) * chromaGain >> 17;
    cr[i] = Sample(converted[2], level) * chromaGain >> 17;
  }
  // An entry is the rounded sum of a Cb part and a Cr part. The Cr table holds the same values
  // transposed, with its own component as the first index.
  for (std::uint32_t i = 0; i < kChromaSide; ++i)
    for (std::uint32_t j = 0; j < kChromaSide; ++j)
      cbStd_[i][j] = crStd_[j][i] = static_cast<std::uint16_t>((cb[i] + cr[j] + 0x8000) >> 16);

  const std::uint32_t strength = 16u * input.chromaStrength;
  // Dividing by lumaGain expresses a value relative to the luma thresholds, so a stronger luma
  // setting lowers it. At a chromaStrength of 128, strength is 2048, and a value of 64 with a
  // lumaGain of 64 gives 2048 >> 7 = 16.
  const auto relative = [&](std::uint32_t value) { return Quotient(strength * value, lumaGain) >> 7; };
  // This one ignores the luma gain and rounds to nearest: a value of 128 at the same strength
  // gives 2.
  const auto absolute = [&](std::uint32_t value) { return (strength * value + 0x1'0000) >> 17; };
  strengths_ = {
      static_cast<std::uint8_t>(relative(tuned.lumaScale)), Saturate<std::uint8_t>(relative(tuned.strength[0])),
      Saturate<std::uint8_t>(absolute(tuned.strength[1])), Saturate<std::uint8_t>(relative(tuned.strength[2])),
      Saturate<std::uint8_t>(absolute(tuned.strength[3]))};
}

int CISPNOIProcDrvTq11::NFApply() {
  // Writes what the last NFProcess left in the members, and sets the luma shift to 0 to match
  // those values.
  NFstdYLUTAccess(lumaStd_, 0, true);
  NFCbLUTAccess(cbStd_, true);
  regs_.Set(kCnfLumaStrength, strengths_[0]);
  // The four remaining strengths go out in pairs, in the order in which NFProcess stored them.
  regs_.Set(kCnfStrengths, BlockRegisters::PairOf(strengths_[1], strengths_[2]));
  regs_.Set(kCnfStrengths + 4, BlockRegisters::PairOf(strengths_[3], strengths_[4]));
  // The result handed back is that of this last table.
  return NFCrLUTAccess(crStd_, true);
}
