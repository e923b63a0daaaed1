// Highlight recovery and its noise filter.

#include <algorithm>

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/IspEngine/driver/Tq11/CISPRawProcDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/HighlightTables.h"
#include "camfirm/IspEngine/driver/Tq11/NoiseCurves.h"
#include "camfirm/IspEngine/driver/Tq11/RawRegisters.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/math/Arithmetic.h"

using namespace RawRegisters;

namespace {

// The weights of a kernel add up to 64: each direction contributes 7 + 1, and 8 * 8 = 64.
constexpr std::uint32_t kSide = 5, kTaps = kSide * kSide, kKernelSum = 64;

// Bilinear weights between the centre and the pixels of its colour towards one corner. Bit 0 of `corner` selects the
// right side, and bit 1 the bottom.
constexpr std::uint32_t CornerWeight(std::uint32_t corner, std::uint32_t tap) {
  // For corner 0 the centre tap 12 gets 7 * 7 = 49, taps 2 and 10 get 7 and tap 0 gets 1, 64 in
  // total. The other taps are 0.
  const auto weight = [](std::uint32_t position, bool far) {
    return position == kSide / 2 ? 7u : position == (far ? kSide - 1 : 0) ? 1u : 0u;
  };
  return weight(tap % kSide, corner & 1) * weight(tap / kSide, corner & 2);
}

// Grid cells per pixel with 32 fraction bits.
std::uint32_t CellStep(std::uint16_t cells, std::uint16_t pixels) {
  // The product needs 64 bits. For 65 cells over 2048 pixels the step is 64 * 2^32 / 2048 = 2^27.
  // Once cells - 1 reaches the pixel count, the result no longer fits 32 bits and is saturated.
  return Saturate<std::uint32_t>(Quotient((std::int64_t{cells} - 1) * (std::int64_t{1} << 32), pixels));
}

}  // namespace

void CISPRawProcDrvTq11::HRBypass(bool bypass) { regs_.Set(kHrControl, kBypass, bypass); }
bool CISPRawProcDrvTq11::IsHRBypass() { return regs_.Get(kHrControl, kBypass); }
void CISPRawProcDrvTq11::HRConfigSet(const sHRMetaData*) { regs_.Touch(kHrControl); }
void CISPRawProcDrvTq11::HRInBlendLUTSet(const std::uint16_t* table) {
  TableWrite(regs_, kHrInBlendTable, table, HRInBlendSize);
}
void CISPRawProcDrvTq11::HRSoftClipLUTSet(const std::uint16_t* table) {
  TableWrite(regs_, kHrSoftClipTable, table, HRSoftClipSize);
}
void CISPRawProcDrvTq11::HRrcvLUTSet(const std::uint16_t* red, const std::uint16_t* green, const std::uint16_t* blue) {
  TableWrite(regs_, kHrRedTable, red, HRRrcvSize);
  TableWrite(regs_, kHrGreenTable, green, HRGrcvSize);
  TableWrite(regs_, kHrBlueTable, blue, HRBrcvSize);
}

// Loads the fixed lookup tables. It does not change the bypass bit or the per-frame values, which
// HRParamSet writes.
void CISPRawProcDrvTq11::HRBlockInit() {
  HRConfigSet(nullptr);
  TableWrite(regs_, kHrMixClipTable, HRMixClipLut.data(), HRMixClipLutSize);
  HRInBlendLUTSet(HRInBlend.data());
  TableWrite(regs_, kHrHighPassBlendTable, HRHPPPInBlend.data(), HRHppInBlendSize);
  HRrcvLUTSet(HRRrcv.data(), HRGrcv.data(), HRBrcv.data());
  HRSoftClipLUTSet(HRSoftClip.data());
  TableWrite(regs_, kHrBandTable, HRHpbp.data(), HRHpbpSize);
}

void CISPRawProcDrvTq11::HRParamSet(sHRout* hr, float ratio, const float wbGains[3], float scale, std::uint16_t level,
                                    float mix, std::uint32_t cellsX, std::uint32_t cellsY) {
  // Phases 0 and 3 take the middle white balance gain, phase 1 the first and phase 2 the last.
  constexpr std::uint32_t kColourOfPhase[] = {1, 0, 2, 1};
  // The middle weight is one larger so that the three add up to exactly 16384, which is 1.0 with
  // 14 fraction bits.
  constexpr std::uint16_t kThirds[] = {5461, 5462, 5461};
  // The exact value is about 28.85, rounded up.
  constexpr std::uint32_t kLogSlope = 29;  // 1 / (0.05 ln 2)
  HRBypass(!hr->enable);
  // When disabled, just the bypass bit is written. The other registers and the derived members of
  // the struct keep their previous values.
  if (!hr->enable) return;
  regs_.Set(kHrControl, FieldBit(2), 1);
  // The two codes differ in one bit, bit 21 of the register. The comparison is in double, where
  // the float 0.99f is slightly above 0.99 and so already selects 0x9E.
  regs_.Set(kHrControl, FieldBits(16, 23), static_cast<double>(mix) > 0.99 ? 0x9E : 0xBE);

  for (std::uint32_t phase = 0; phase < kBayerPhases; ++phase) {
    // Gains above 1 are capped, so no result exceeds the level. With a level of 4095, a gain of
    // 1.8 gives 4095, and 0.5 gives 2047.5, stored as 2048.
    hr->gain[phase] = RoundAway<std::uint16_t>(std::min(wbGains[kColourOfPhase[phase]], 1.0f) * level);
    regs_.Set(kHrGains + 4 * phase, BlockRegisters::kHalf, hr->gain[phase]);
    regs_.Set(kHrOffsets + 4 * phase, BlockRegisters::kHalf, 0);
  }
  for (std::uint32_t i = 0; i < std::size(kThirds); ++i) {
    hr->weight[i] = kThirds[i];
    regs_.Set(kHrWeights + 4 * i, FieldBits(0, 14), kThirds[i]);
  }
  // A level of 4095 and a scale of 2 give 2047.5, stored as 2048.
  hr->clipLevel = RoundAway<std::uint16_t>(Quotient<float>(level, scale));
  // Cells are measured on a grid of half the picture size: a width of 4000 with 50 cells gives
  // 2000 / 50 = 40. The steps below use these results, so the order matters.
  hr->cellWidth = static_cast<std::uint16_t>(Quotient(hr->width / 2u, cellsX));
  hr->cellHeight = static_cast<std::uint16_t>(Quotient(hr->height / 2u, cellsY));
  hr->stepX = CellStep(hr->cellWidth, hr->width);
  hr->stepY = CellStep(hr->cellHeight, hr->height);

  regs_.Set(kHrClipLevel, BlockRegisters::kHalf, hr->clipLevel);
  // The thresholds are read from the struct and never computed here, so the caller has to set them
  // first.
  regs_.Set(kHrThresholds, FieldBits(0, 28).Of(hr->thresholdA));
  regs_.Set(kHrThresholds + 4, FieldBits(0, 28).Of(hr->thresholdB));
  regs_.Set(kHrSteps, hr->stepX);
  regs_.Set(kHrSteps + 4, hr->stepY);
  regs_.PairSet(kHrCell, hr->cellWidth, hr->cellHeight, {FieldBits(0, 8), FieldBits(16, 28)});
  regs_.Set(kHrMix, FieldBits(0, 11), RoundAway<std::uint32_t>(mix * 4096));
  regs_.Set(kHrLogSlope, BlockRegisters::kHalf, kLogSlope);
  // With a scale of 1 and a ratio of 2 this is 4096 / 2 = 2048.
  regs_.Set(kHrScalePerRatio, BlockRegisters::kHalf, RoundAway<std::uint16_t>(Quotient(scale * 4096, ratio)));
  regs_.Set(kHrScale, BlockRegisters::kHalf, RoundAway<std::uint32_t>(scale * 4096));
}

void CISPRawProcDrvTq11::HRDBypass(bool bypass) { regs_.Set(kHrdControl, kBypass, bypass); }
void CISPRawProcDrvTq11::HRDProcess(const sMetaData* frame, std::uint8_t strength) {
  // Samples the frame's noise curve at 33 evenly spaced levels, one for each entry of the table
  // written below.
  const auto deviations = NoiseCurve(frame->sensorId, FrameNoiseRequest(*frame), kEvenLevels<33>);
  std::uint16_t thresholds[deviations.size()];
  // A threshold is 0.195 of the deviation at its level plus 7 times the one at the lowest level,
  // so it stays above zero in the dark. Deviations have 16 fraction bits, and a strength of 128
  // means 1.0. If both deviations are 10 * 65536, strength 128 gives 71.95, which rounds to 72.
  for (std::uint32_t i = 0; i < deviations.size(); ++i)
    thresholds[i] =
        Saturate<std::uint16_t>(strength / 128.0 * ((deviations[i] * 0.195 + 7.0 * deviations[0]) / 65536) + 0.5);
  TableWrite(regs_, kHrdNoiseTable, thresholds, std::size(thresholds));
}

void CISPRawProcDrvTq11::HRDConfig(const sHRDConfig* config, const sBCFPurpleFringeCoeff* fringes,
                                   eFEFirstPixelType first, bool fixedFilter) {
  constexpr std::uint32_t kFixedMask = 0x7'FFFE, kFixedMode = 0x7'F9BC, kPlainMask = 0x7'F83E, kPlainMode = 0x7'F81C,
                          kTunedMode = 0x2'201C, kUseKernels = 2;
  constexpr std::uint8_t kFixedFilter[] = {32, 32, 0, 0, 16, 16, 16, 16, 32, 32, 0, 0,
                                           32, 32, 0, 0, 16, 16, 16, 16, 32, 32, 0, 0};
  constexpr BlockRegisters::Pair kLevels = {FieldBits(0, 11), FieldBits(16, 27)};
  regs_.PairSet(kHrdScales, 64, 64, {FieldBits(0, 6), FieldBits(8, 14)});
  regs_.PairSet(kHrdThresholds, 32, 24, kLevels);
  regs_.PairSet(kHrdSlopes, 1, 1, kLevels);

  // The control word is read once and built in a local variable, so the register gets its new mode
  // in a single write after the filters are loaded.
  const std::uint32_t old = regs_.Get(kHrdControl);
  // Both masks leave bit 0 and the bits above 18 as they were. The plain mask also keeps bits 6 to
  // 10. Neither mode sets bit 1, so kernels stay off unless chosen below.
  std::uint32_t control = fixedFilter ? (old & ~kFixedMask) | kFixedMode : (old & ~kPlainMask) | kPlainMode;
  if (fixedFilter) {
    regs_.ArraySet(kHrdFixedFilter, kFixedFilter, std::size(kFixedFilter));
    regs_.Set(kHrdFixedWeights, 0x1010'1010);
  }
  // Kernels are used when the configuration asks for table kernels, or when it is enabled together
  // with the fixed filter.
  if (config->useTableKernels || (config->enable && fixedFilter)) {
    control |= kUseKernels;
    for (std::uint32_t phase = 0; phase < kBayerPhases; ++phase) {
      // The XOR turns the phase into a corner relative to the first pixel: phase 0 with first
      // pixel 1 gives corner 1. Types beyond the four Bayer phases use the phase unchanged.
      const std::uint32_t corner = first < kBayerPhases ? phase ^ first : phase;
      for (std::uint32_t tap = 0; tap < kTaps; ++tap) {
        // Without table kernels the centre tap gets the full 64 and the rest 0, which passes the
        // pixel through with the same sum as the bilinear kernels.
        const std::uint32_t weight = config->useTableKernels ? CornerWeight(corner, tap)
                                     : tap == kTaps / 2      ? kKernelSum
                                                             : 0;
        // Offsets are looked up by the plain phase, not by the corner. They are zero when the
        // configuration is disabled or no fringe data is given.
        const std::uint32_t offset = config->enable && fringes ? fringes->offsets[phase][tap] : 0;
        // Just the low eight bits are kept, so a weight of 7 with an offset of -9 is stored as
        // 0xFE.
        regs_.Set(kHrdKernels + 4 * (kTaps * phase + tap), static_cast<std::uint8_t>(weight + offset));
      }
    }
  } else if (config->enable) {
    // Each row of values is followed by one register set to 0, so a row of n values takes n + 1
    // words.
    std::uint32_t offset = kHrdValues;
    for (const auto& values : config->values) {
      regs_.ArraySet(offset, values, std::size(values));
      regs_.Set(offset + 4 * std::size(values), 0);
      offset += 4 * (std::size(values) + 1);
    }
    // This branch is reached only without the fixed filter, so it replaces the plain mode chosen
    // above and starts again from the old word to drop that mode's bits.
    control = (old & ~kPlainMask) | kTunedMode;
  }
  regs_.Set(kHrdControl, control);
}
