/*
 * Sets up the multi-scale block through the register image handed to the constructor. Frame size
 * and mode go to both register blocks alike. The configuration methods compose a whole control
 * word with the bypass flag in bit 0, and the bypass methods later change that bit alone.
 * MsMBNRSetup adapts the noise reduction to a frame: it turns the sensor's noise curve into a
 * table of inverse deviations and the sigmas into one pair of kernels per scale. It also rewrites
 * the stage, option and filter-mode bits that SetMsProcMsMBNRConfig chose, so the later of the two
 * calls wins.
 */
#include "camfirm/IspEngine/driver/Tq11/CISPMSProcDrvTq11.h"

#include "camfirm/IspEngine/driver/Tq11/BlockTables.h"
#include "camfirm/IspEngine/driver/Tq11/NoiseCurves.h"
#include "camfirm/bases/sMetaData.h"
#include "camfirm/common/AlgoMisc/AlgoMiscTq11.h"
#include "camfirm/common/math/Arithmetic.h"

namespace {

constexpr std::uint32_t kBases[] = {0x4'4000, 0x4'8000};  // each begins with the source size and the mode
constexpr std::uint32_t kPyramidControl = 0x4'4028, kMbnrControl = 0x4'40B0, kFirstMatrix = 0x4'40C0,
                        kSecondMatrix = 0x4'40FC, kLumaFilters = 0x4'412C, kChromaFilters = 0x4'4140,
                        kKernels = 0x4'4158, kInvStdScales = 0x4'4214, kCenter = 0x4'4454, kBinning = 0x4'4458,
                        kSbsControl = 0x4'4468, kSbmControl = 0x4'8018, kLast = 0x4'8030;
constexpr std::uint32_t kNoiseTable = 93, kRadialTable = 94;
constexpr std::uint32_t kScales = 5, kTaps = 9;
constexpr RegisterField kBypass = FieldBit(0);

// 24 factors for each scale, then 24 for the transitions between them; 16.16.
constexpr std::uint32_t kInvStdScaleValues[] = {
    79428,  58362,  78984,  69448,  54979,  57576,  54595,  50462,  79669,  64939,  79698,  71701,  63340,  64968,
    63353,  61314,  79152,  57897,  79553,  69644,  54984,  58547,  55286,  50795,  132752, 106097, 132551, 118377,
    103971, 105833, 103918, 101405, 146110, 131310, 146069, 137796, 129619, 131261, 129666, 127481, 132761, 106151,
    132882, 118682, 104124, 106257, 104320, 101762, 185514, 161998, 185695, 172701, 160798, 162318, 160969, 159232,
    211458, 196743, 211577, 203274, 195212, 196868, 195383, 193253, 186225, 162758, 186279, 173361, 161416, 162817,
    161483, 159628, 245297, 223967, 245671, 233962, 223036, 224472, 223430, 221758, 276959, 261528, 277361, 268963,
    260535, 262305, 260855, 258372, 245299, 223104, 245882, 234022, 222627, 223853, 222935, 220817, 307888, 287806,
    307692, 296134, 286242, 286962, 286129, 284825, 340987, 325290, 340755, 332463, 322620, 324386, 322513, 319863,
    303710, 282917, 305143, 293385, 282742, 285110, 283529, 281433, 168533, 142360, 171602, 142859, 168818, 142560,
    218790, 194980, 237967, 209050, 219029, 195451, 275925, 247431, 303393, 274429, 276407, 248096, 338279, 308502,
    369224, 340650, 338320, 308752};
// The 144 words take 0x240 bytes, which from kInvStdScales reach exactly up to kCenter; a further
// row would run over it.
static_assert(std::size(kInvStdScaleValues) == 24 * (kScales + 1));

void FiltersSet(const BlockRegisters& regs) {
  for (std::uint32_t scale = 0; scale < kScales; ++scale) {
    regs.Set(kLumaFilters + 4 * scale, 0x6'0800);
    regs.Set(kChromaFilters + 4 * scale, 0x4'0E00);
  }
}

}  // namespace

CISPMSProcDrvTq11::CISPMSProcDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image)
    : CISPDriver(name, parent), regs_(image) {
  Reset();
}

int CISPMSProcDrvTq11::Reset() {
  // Read with the layouts below, 0xFC switches on stages[0] to stages[3] of the noise reduction
  // with filter mode 3, 6 switches on both scaler stages, and 2 is mixer mode 1. Bit 0 is clear in
  // all three, so none is bypassed.
  constexpr BlockRegisters::Setting kDefaults[] = {{kMbnrControl, 0xFC}, {kSbsControl, 6}, {kSbmControl, 2}};
  // Clearing starts behind the pyramid control, so the first block keeps its size, mode and
  // pyramid setting, while the second is cleared from its size onwards. Both ranges must be
  // cleared before the defaults go in.
  regs_.Clear(kPyramidControl + 4, kSbsControl);
  regs_.Clear(kBases[1], kLast);
  regs_.Set(kDefaults);
  FiltersSet(regs_);
  return 0;
}

void CISPMSProcDrvTq11::SetMsProcSrcFrame(std::uint32_t width, std::uint32_t height) {
  for (const std::uint32_t base : kBases) regs_.Set(base, BlockRegisters::PairOf(width, height));
}

void CISPMSProcDrvTq11::SetMsProcConfig(const sMsProcConfig& config) {
  for (const std::uint32_t base : kBases) regs_.Set(base + 4, FieldBits(0, 1).Of(config.mode));
}

void CISPMSProcDrvTq11::SetMsProcMsPYRConfig(const sMsProcMsPYRConfig& config, bool bypass) {
  // Modes 3, 2, 1, 0 without bypass give 3 << 7 | 2 << 5 | 1 << 3 = 0x1C8.
  regs_.Set(kPyramidControl, bypass | FieldBits(7, 8).Of(config.modes[0]) | FieldBits(5, 6).Of(config.modes[1]) |
                                 FieldBits(3, 4).Of(config.modes[2]) | FieldBits(1, 2).Of(config.modes[3]));
}
void CISPMSProcDrvTq11::SetMsProcMsMBNRConfig(const sMsProcMsMBNRConfig& config, bool bypass) {
  std::uint32_t word = bypass | FieldBits(6, 8).Of(config.filterMode) | FieldBits(14, 21).Of(config.extra);
  // Options run down from bit 13 to bit 9 and stages from bit 5 to bit 1. Options are masked to
  // one bit but stages are not, so a stage must be 0 or 1: a 2 in stages[0] would reach bit 6, the
  // filter mode.
  for (std::uint32_t i = 0; i < kScales; ++i) word |= (config.options[i] & 1) << (13 - i) | config.stages[i] << (5 - i);
  regs_.Set(kMbnrControl, word);
}

void CISPMSProcDrvTq11::SetMsProcMsSBSConfig(const sMsProcMsSBSConfig& config, bool bypass) {
  regs_.Set(kSbsControl, bypass | config.stages[0] << 2 | config.stages[1] << 1);
}
void CISPMSProcDrvTq11::SetMsProcMsSBMConfig(const sMsProcMsSBMConfig& config, bool bypass) {
  regs_.Set(kSbmControl, bypass | config.mode << 1);
}
void CISPMSProcDrvTq11::MsProcMsPYRBypass(bool bypass) { regs_.Set(kPyramidControl, kBypass, bypass); }
void CISPMSProcDrvTq11::MsProcMsMBNRBypass(bool bypass) { regs_.Set(kMbnrControl, kBypass, bypass); }
void CISPMSProcDrvTq11::MsProcMsSBSBypass(bool bypass) { regs_.Set(kSbsControl, kBypass, bypass); }
void CISPMSProcDrvTq11::MsProcMsSBMBypass(bool bypass) { regs_.Set(kSbmControl, kBypass, bypass); }
void CISPMSProcDrvTq11::MsProcMsMBNRCSC1CoeffSet(const std::int16_t matrix[9]) {
  regs_.ArraySet(kFirstMatrix, matrix, 9);
}
void CISPMSProcDrvTq11::MsProcMsMBNRCSC2CoeffSet(const std::int16_t matrix[9]) {
  regs_.ArraySet(kSecondMatrix, matrix, 9);
}
void CISPMSProcDrvTq11::MsMBNROptCenterSet(std::uint16_t x, std::uint16_t y) {
  // Each coordinate has 14 bits, so the centre must lie below 16384 both ways.
  regs_.Set(kCenter, BlockRegisters::PairOf(x, y, {FieldBits(0, 13), FieldBits(16, 29)}));
}
void CISPMSProcDrvTq11::MsMBNRInvStdScaleSetup() {
  regs_.ArraySet(kInvStdScales, kInvStdScaleValues, std::size(kInvStdScaleValues), BlockRegisters::kWord);
}

void CISPMSProcDrvTq11::MsMBNRSetup(const sMsMBNRInput& input) {
  constexpr std::uint32_t kEntries = AlgoMisc::kInvStdEntries;
  const AlgoMiscTq11 algorithms = {};
  regs_.PairSet(kBinning, input.levelA, input.levelB, {FieldBits(0, 7), FieldBits(16, 23)});
  // Drops the old stages, filter mode and options but keeps the bypass in bit 0. The 0xF below
  // then switches on stages[0] to stages[3], and stages[4] in bit 1 stays off, as after a reset.
  regs_.Set(kMbnrControl, FieldBits(1, 14), 0);
  regs_.PairSet(kMbnrControl, 0xF, input.filterMode, {FieldBits(2, 5), FieldBits(6, 8)});

  // The frame is dereferenced here and defaults to null in the record, so the caller has to set
  // it.
  const auto curve =
      NoiseCurve(input.frame->sensorId, FrameNoiseRequest(*input.frame, input.gainDivisor), kEvenLevels<kEntries>);
  std::uint32_t inverses[kEntries];
  // The strength has to fit a byte: 200 at a strengthScale of 1 becomes 280 when scaleSelect is
  // off and is held at 255.
  algorithms.CalcMsMBNRinvStdMemValue(
      curve.data(), inverses,
      Saturate<std::uint8_t>(input.strength * input.strengthScale * (input.scaleSelect ? 1.0f : 1.4f)));
  TableWrite(regs_, kNoiseTable, inverses, kEntries);
  RadialGainsCopy(regs_, kRadialTable);
  MsMBNRInvStdScaleSetup();

  for (std::uint32_t scale = 0; scale < kScales; ++scale) {
    // The boost leaves luma at scale 0 alone but raises chroma at every scale, from 1.1 to 1.65. A
    // sigmaY of 128 at scale 1, boosted and without scaleSelect, makes a deviation of 0.9 * 1.5 =
    // 1.35 pixels.
    const float lumaFactor = (input.scaleSelect ? 1.1f : 0.9f) * (input.boostCoarse && scale > 0 ? 1.5f : 1);
    const float chromaFactor = input.boostCoarse ? 1.65f : 1.1f;
    std::int8_t luma[kTaps], chroma[kTaps];
    algorithms.Calc5x5Coeff(lumaFactor * input.sigmaY[scale] / 128, input.sigmaC[scale] / 128.0f * chromaFactor, true,
                            luma, chroma, true);
    // Nine words per scale, each with the luma tap in its low byte and the chroma tap in bits 16
    // to 23; scale 2 starts at word 18.
    for (std::uint32_t tap = 0; tap < kTaps; ++tap)
      regs_.Set(kKernels + 4 * (kTaps * scale + tap),
                BlockRegisters::PairOf(luma[tap], chroma[tap], {FieldBits(0, 7), FieldBits(16, 23)}));
  }
  FiltersSet(regs_);
}
