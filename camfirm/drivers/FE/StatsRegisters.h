#pragma once

#include <cstdint>

#include "hardware/RegisterField.h"

// A statistics unit of generation 11, by offsets from its base. A region is a start and an end register.
namespace StatsRegisters {

inline constexpr RegisterField kEnable = FieldBit(0), kBypass = FieldBit(0);  // a control register has one of them
inline constexpr RegisterField kInputSelect = FieldBits(8, 10);
inline constexpr RegisterField kWideValue = FieldBits(0, 16);

// The front part, which works on raw pixels.
inline constexpr std::uint32_t kFrameSize = 0x000, kFirstPixel = 0x004;
inline constexpr std::uint32_t kLinearisationControl = 0x054;
inline constexpr std::uint32_t kPhasePixels = 0x094;
inline constexpr std::uint32_t kDefectControl = 0x1A8, kDefectCounts = 0x1C0;
inline constexpr std::uint32_t kDecimationControl = 0x260, kDecimationRegion = 0x264;
inline constexpr std::uint32_t kBlackLevel = 0x274, kAfInverseBlackLevel = 0x9A8, kShading = 0xA30,
                               kInverseBlackLevel = 0xC50;

// The back part and its colour spaces.
inline constexpr std::uint32_t kBackFrameSize = 0x4000, kBackFirstPixel = 0x4004;
inline constexpr std::uint32_t kAfInput = 0x4054;
inline constexpr std::uint32_t kCcm = 0x405C, kCcmBefore = 0x4080, kCcmAfter = 0x408C;
inline constexpr std::uint32_t kGammaControl = 0x40B0;
inline constexpr std::uint32_t kCscControl = 0x40D4, kCsc = 0x40D8, kCscLimits = 0x4108, kCscRange = 0x412C;
inline constexpr std::uint32_t kCsc2Control = 0x4130, kCsc2 = 0x4134, kCsc2Before = 0x4158, kCsc2After = 0x4164,
                               kCsc2Range = 0x4188;
inline constexpr RegisterField kCscFlag = FieldBit(8);

inline constexpr std::uint32_t kColorHistControl = 0x418C, kColorHistRegion = 0x4190, kColorHistThresholds = 0x4198,
                               kColorHistBins = 0x41D8;
inline constexpr std::uint32_t kColorHistZoomX = 0x421C, kColorHistPanX = 0x4220, kColorHistZoomY = 0x4224,
                               kColorHistPanY = 0x4228;

// One register for each of the eight pixel filters.
inline constexpr std::uint32_t kFilterControl = 0x4284, kFilterC1Range = 0x42A4, kFilterC2Range = 0x42C4,
                               kFilterC1Delta = 0x42E4, kFilterC2Delta = 0x4304, kFilterOffset = 0x4324,
                               kFilterDistance = 0x4344, kFilterLumaRange = 0x4364;
inline constexpr std::uint32_t kDbOffsets = 0x438C, kDbGains = 0x43D4;

// A kind of window has an array each of control words, start words and end words.
struct Windows {
  std::uint32_t control;
  std::uint32_t count;

  constexpr std::uint32_t Control(std::uint32_t window) const { return control + 4 * window; }
  constexpr std::uint32_t Start(std::uint32_t window) const { return Control(window) + EndDistance(); }
  constexpr std::uint32_t End(std::uint32_t window) const { return Start(window) + EndDistance(); }
  constexpr std::uint32_t EndDistance() const { return 4 * count; }
};
inline constexpr Windows kAeWindows = {0x441C, 8}, kAfWindows = {0x4498, 16};
inline constexpr RegisterField kWindowOn = FieldBit(31), kAeWide = FieldBit(30);
inline constexpr RegisterField kAfSum = FieldBit(8), kAfSum2 = FieldBit(9), kAfCount = FieldBit(10),
                               kAfCameraCount = FieldBit(11), kAfCounts = FieldBits(10, 11);

inline constexpr std::uint32_t kTileFilters = 0x447C, kTileRegion = 0x4480, kTileInterval = 0x4488;
inline constexpr std::uint32_t kLumaSumControl = 0x448C, kLumaSumRegion = 0x4490;
inline constexpr RegisterField kRowSums = FieldBit(0), kColumnSums = FieldBit(1);

// Focus filters. An array has the first and the second filter of a kind.
inline constexpr std::uint32_t kAfThresholdModes = 0x4564, kAfFilterEnables = 0x4568, kAfIirBoundary = 0x456C,
                               kAfLutControl = 0x4570;
inline constexpr std::uint32_t kAfHorizontal = 0x457C;
inline constexpr std::uint32_t kAfCamera2D[] = {0x45BC, 0x45E0}, kAfBayer2D[] = {0x4610, 0x4634};
inline constexpr std::uint32_t kAfBayerWeights = 0x4604;
inline constexpr std::uint32_t kAfBandPassConfig = 0x4658;
inline constexpr std::uint32_t kAfBandPassHorizontal[] = {0x465C, 0x4688}, kAfBandPassVertical[] = {0x467C, 0x46A8};
inline constexpr std::uint32_t kAfHorizontalIir[] = {0x4804}, kAfVerticalIir[] = {0x481C};
inline constexpr std::uint32_t kAfCameraOutput = 0x46B4, kAfBayerOutput = 0x46B8;
inline constexpr std::uint32_t kAfHorizontalThresholds = 0x46BC;
inline constexpr std::uint32_t kAfBayerThreshold[] = {0x46CC, 0x46D0}, kAfCameraThreshold[] = {0x46DC, 0x46E0};
inline constexpr std::uint32_t kAfHorizontalIirThreshold = 0x46E4, kAfVerticalIirThreshold = 0x46E8;
inline constexpr std::uint32_t kAfHorizontalClips = 0x47EC, kAfCameraClip = 0x47FC, kAfBayerClip = 0x4800;
inline constexpr std::uint32_t kAfTileControl = 0x4834, kAfTileRegion = 0x4838, kAfTileInterval = 0x4840,
                               kAfTileOutputs = 0x4844, kAfTileIntegrals = 0x4848;

struct Histogram {
  std::uint32_t control, offsets, scales, region;
};
inline constexpr Histogram kHist0 = {0x46EC, 0x46F0, 0x46FC, 0x4738}, kHist0B = {0x4748, 0x474C, 0x4758, 0x4794};

// Thumbnails and local histograms.
inline constexpr std::uint32_t kLocalCcm = 0x4858, kLocalBefore = 0x487C, kLocalAfter = 0x4888;
inline constexpr std::uint32_t kLocalLumaWeights = 0x60F0;
inline constexpr std::uint32_t kThumbnailControl = 0x6170, kThumbnailRegion = 0x6188, kThumbnailDownsample = 0x6190;
inline constexpr RegisterField kThumbnailGenerator = FieldBits(16, 17);
inline constexpr std::uint32_t kLocalHistControl = 0x619C, kLocalHistRegion = 0x61A0, kLocalHistBlock = 0x61A8;

// The ports of the tables: an address register, which a data register follows.
inline constexpr std::uint32_t kLinearisationPort = 0x0088, kGammaPort = 0x40B4, kColorHistPort = 0x425C,
                               kAfLutPort = 0x4574, kHistogramPort = 0x4740, kLocalGainPort = 0x611C;

// The results of the exposure windows: 16 bytes for each window in every bank.
inline constexpr std::uint32_t kAeRed = 0x4A00, kAeGreen = 0x4A80, kAeBlue = 0x4B00, kAeCounts = 0x4B80;
inline constexpr std::uint32_t kAeWideResults[] = {0x4D80, 0x4E00};
inline constexpr std::uint32_t kAeResults[] = {kAeRed,    kAeGreen,          kAeBlue,
                                               kAeCounts, kAeWideResults[0], kAeWideResults[1]};

// The results of the focus windows, in the order of their records.
struct AfSums {
  std::uint32_t low;
  std::uint32_t high;    // 0 for sums of one word
  std::uint32_t stride;  // from window to window
  std::uint32_t count;
};
inline constexpr AfSums kAfBaseSums[] = {{0x5000, 0x5200, 32, 8}, {0x5C00, 0x5C40, 4, 1}, {0x5C80, 0x5CC0, 4, 1},
                                         {0x5D00, 0x5D80, 8, 2},  {0x5E00, 0, 8, 2},      {0x5E80, 0, 8, 2}};
inline constexpr AfSums kAfExtASums[] = {{0x5400, 0x5600, 32, 6}}, kAfExtBSums[] = {{0x5800, 0x5A00, 32, 6}};
inline constexpr std::uint32_t kAfValidCounts = 0x5F00, kAfValidCountStride = 28;
inline constexpr std::uint8_t kAfValidCountOrder[] = {0, 1, 2, 3, 5, 4, 6};

// No setting lies behind these.
inline constexpr std::uint32_t kSetUpBytes = kLocalHistBlock + 4;

// Where the two units and their DMA blocks lie in a register bank.
inline constexpr std::uint32_t kUnit[2] = {0x1C000, 0x28000}, kDmaBlock[2] = {0x78968, 0x78BC8};

// The outputs in the DMA block. Each starts with its enable word.
inline constexpr std::uint32_t kFixedPatternOutput = 0x000, kMiscOutput = 0x0EC, kTileOutput = 0x108,
                               kAFTileOutput = 0x124, kThumbnailOutput = 0x140, kLocalHistOutput = 0x15C;
inline constexpr std::uint32_t kOutputAddress = 0x10, kOutputSize = 0x14;

}  // namespace StatsRegisters

// The bits of its DMA interrupt, of its window interrupt (focus windows from bit 0), and of its pipe's by unit.
namespace StatsStatus {
inline constexpr std::uint32_t kFocusTiles = 1u << 14, kLocalHist = 1u << 22, kThumbnail = 1u << 23,
                               kHist0Done = 1u << 24, kColourHist = 1u << 26, kWindowRecords = 1u << 27,
                               kData = 1u << 30, kRowSumsDone = 1u << 31;
inline constexpr std::uint32_t kFirstAEAWBWindowBit = 16;
inline constexpr std::uint32_t kPipeDone[2] = {1u << 6, 1u << 7};
}  // namespace StatsStatus
