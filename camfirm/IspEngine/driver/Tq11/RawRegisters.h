#pragma once

#include <cstdint>

#include "camfirm/IspEngine/driver/Tq11/BlockRegisters.h"

// The raw-processing block's registers and tables. Its Bayer stages and its RGB stages have a section each.
namespace RawRegisters {

inline constexpr RegisterField kBypass = FieldBit(0);
inline constexpr BlockRegisters::Pair kCenter = {FieldBits(0, 13), FieldBits(16, 29)};

inline constexpr std::uint32_t kBayerBase = 0x3'8000, kRgbBase = 0x3'C000;
inline constexpr std::uint32_t kFirstPixel = 8;  // from each base

inline constexpr std::uint32_t kRnfControl = 0x3'802C, kRnfThresholds = 0x3'8038, kRnfCenter = 0x3'8048,
                               kRnfBinning = 0x3'8054, kRnfKernels = 0x3'8058, kRnfChannelScales = 0x3'80F0,
                               kRnfWeights = 0x3'8100, kRnfTableA = 0x3'8138, kRnfTableB = 0x3'8170,
                               kRnfTableC = 0x3'81A8, kRnfByteTables = 0x3'81E0, kRnfLevels = 0x3'8218,
                               kRnfGainMix = 0x3'821C, kRnfGainCode = 0x3'8220, kRnfWordsAB = 0x3'8224,
                               kRnfWordsCDE = 0x3'8228, kRnfWordsGH = 0x3'822C, kRnfMode = 0x3'8230;
inline constexpr std::uint32_t kRvfControl = 0x3'8238, kRvfVertical = 0x3'823C, kRvfHorizontal = 0x3'8250;
inline constexpr std::uint32_t kHrdControl = 0x3'8268, kHrdKernels = 0x3'8274, kHrdScales = 0x3'8404,
                               kHrdThresholds = 0x3'8410, kHrdSlopes = 0x3'8414, kHrdFixedFilter = 0x3'8420,
                               kHrdFixedWeights = 0x3'8480, kHrdValues = 0x3'8484;
inline constexpr std::uint32_t kShadingStage = 0x3'84D8, kWhiteBalanceStage = 0x3'8558;
inline constexpr std::uint32_t kHrControl = 0x3'85E0, kHrGains = 0x3'85EC, kHrOffsets = 0x3'85FC, kHrCell = 0x3'860C,
                               kHrSteps = 0x3'8610, kHrThresholds = 0x3'8618, kHrLogSlope = 0x3'8620,
                               kHrClipLevel = 0x3'8624, kHrMix = 0x3'8630, kHrWeights = 0x3'8664, kHrScale = 0x3'8670,
                               kHrScalePerRatio = 0x3'8674;

inline constexpr std::uint32_t kDemosaicControl = 0x3'C04C, kDemosaicRadial = 0x3'C050, kGnuValue = 0x3'C05C,
                               kGnuTables = 0x3'C060, kDemosaicCenter = 0x3'C12C, kDemosaicNoise = 0x3'C13C,
                               kDemosaicInverseNoise = 0x3'C148, kDemosaicLimits = 0x3'C154;
inline constexpr std::uint32_t kGammaControl = 0x3'C1E8, kCscControl = 0x3'C1F8, kCscMatrix = 0x3'C210;
inline constexpr std::uint32_t kFsclControl = 0x3'C274, kFsclLumaH = 0x3'C288, kFsclChromaH = 0x3'C4C8,
                               kFsclLumaV = 0x3'C708, kFsclChromaV = 0x3'C948, kFsclOutputSize = 0x3'CB88,
                               kFsclOffsets = 0x3'CB8C, kFsclRatios = 0x3'CB94, kFsclDecimation = 0x3'CB9C,
                               kFsclDotDetect = 0x3'CBB4, kFsclSuppression = 0x3'CC38, kFsclGray = 0x3'CC78,
                               kFsclHighPass = 0x3'CC7C, kFsclTargetMixShift = 0x3'CCA8,
                               kFsclHighFrequencyShift = 0x3'CCB4, kFsclLumaShift = 0x3'CCC0;
inline constexpr std::uint32_t kSbsInputControl = 0x3'CCD0, kSbsControl = 0x3'CD44, kSbsWeights = 0x3'CD48,
                               kSbsSegments = 0x3'CD50, kSbsLast = 0x3'CD60;
inline constexpr std::uint32_t kMbnrControl = 0x3'CCF8, kMbnrFilter = 0x3'CD00, kMbnrBias = 0x3'CD04,
                               kMbnrKernel = 0x3'CD08, kMbnrOptions = 0x3'CD14, kMbnrScalesA = 0x3'CD1C,
                               kMbnrScalesB = 0x3'CD28, kMbnrCenter = 0x3'CD30, kMbnrBinning = 0x3'CD34,
                               kMbnrRadial = 0x3'CD38;

enum Table : std::uint32_t {
  kRnfNoiseTable = 57,
  kHrdNoiseTable,
  kHrMixClipTable,
  kHrInBlendTable,
  kHrHighPassBlendTable,
  kHrRedTable,
  kHrGreenTable,
  kHrBlueTable,
  kHrSoftClipTable,
  kHrBandTable,
  kDemosaicRadialTable = 68,
  kFsclTargetMixTable = 70,
  kFsclHighFrequencyTable,
  kFsclLumaTable,
  kFsclOriTable,
  kMbnrNoiseTable,
  kMbnrRadialTable,
  kSbsTable,
};

}  // namespace RawRegisters
