#include <algorithm>
#include <array>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/FE/CFEStatsDrvTq11.h"
#include "camfirm/drivers/FE/FEStats.h"
#include "camfirm/drivers/FE/StatisticsRegisters.h"

using namespace StatisticsRegisters;

namespace {

constexpr std::uint32_t kSlinBypass = 0x0054;
constexpr std::uint32_t kSlinTable = 0x0088;
constexpr std::uint32_t kDprBypass = 0x01A8;
constexpr std::uint32_t kSumCounts = 0x0228;
constexpr std::uint32_t kColourHistDmaCopy = 0x0234;
constexpr std::uint32_t kHist0DmaCopy = 0x0238;
constexpr std::uint32_t kHist0BDmaCopy = 0x023C;
constexpr std::uint32_t kDecimation = 0x0260;
constexpr std::uint32_t kDecimationRegion = 0x0264;
constexpr std::uint32_t kAFInput = 0x4054;
constexpr std::uint32_t kCcmOffsets = 0x4080;
constexpr std::uint32_t kGammaBypass = 0x40B0;
constexpr std::uint32_t kGammaTable = 0x40B4;
constexpr std::uint32_t kCscControl = 0x40D4;
constexpr std::uint32_t kCscRange = 0x412C;
constexpr std::uint32_t kCsc2Control = 0x4130;
constexpr std::uint32_t kCsc2 = 0x4134;
constexpr std::uint32_t kCsc2Offsets = 0x4158;
constexpr std::uint32_t kCsc2Limits = 0x4170;
constexpr std::uint32_t kCsc2Range = 0x4188;
constexpr std::uint32_t kColourHistThresholds = 0x4198;
constexpr std::uint32_t kColourHistShifts = 0x41D8;
constexpr std::uint32_t kPixelFilters = 0x4284;
constexpr std::uint32_t kPixelFilterWindows = 0x42A4;
constexpr std::uint32_t kPixelFilterLuma = 0x4364;
constexpr std::uint32_t kWindowOffsets = 0x438C;
constexpr std::uint32_t kWindowGains = 0x43D4;
constexpr std::uint32_t kTileFilters = 0x447C;
constexpr std::uint32_t kAFThresholdModes = 0x4564;
constexpr std::uint32_t kAFFilterEnables = 0x4568;
constexpr std::uint32_t kAFIirBoundary = 0x456C;
constexpr std::uint32_t kAFLutBypass = 0x4570;
constexpr std::uint32_t kAFLut = 0x4574;
constexpr std::uint32_t kHorizontalTaps = 0x457C;
constexpr std::uint32_t kBayerToLuma = 0x4604;
constexpr std::uint32_t kBandPassConfig = 0x4658;
constexpr std::uint32_t kAFCameraYOutput = 0x46B4;
constexpr std::uint32_t kAFBayerYOutput = 0x46B8;
constexpr std::uint32_t kHorizontalThresholds = 0x46BC;
constexpr std::uint32_t kBayerYThreshold0 = 0x46CC;
constexpr std::uint32_t kBayerYThreshold1 = 0x46D0;
constexpr std::uint32_t kBandPassThresholds = 0x46D4;
constexpr std::uint32_t kCameraYThreshold0 = 0x46DC;
constexpr std::uint32_t kCameraYThreshold1 = 0x46E0;
constexpr std::uint32_t kHiirThreshold = 0x46E4;
constexpr std::uint32_t kViirThreshold = 0x46E8;
constexpr std::uint32_t kHist0Offsets = 0x46F0;
constexpr std::uint32_t kHist0Scales = 0x46FC;
constexpr std::uint32_t kHist0Region = 0x4738;
constexpr std::uint32_t kHist0BRegion = 0x4794;
constexpr std::uint32_t kHorizontalClips = 0x47EC;
constexpr std::uint32_t kCameraYClip = 0x47FC;
constexpr std::uint32_t kBayerYClip = 0x4800;
constexpr std::uint32_t kHiirTaps = 0x4804;
constexpr std::uint32_t kViirTaps = 0x481C;
constexpr std::uint32_t kAFTileControl = 0x4834;
constexpr std::uint32_t kAFTileRegion = 0x4838;
constexpr std::uint32_t kAFTileInterval = 0x4840;
constexpr std::uint32_t kAFTileOutputs = 0x4844;
constexpr std::uint32_t kAFTileIntegrals = 0x4848;
constexpr std::uint32_t kLocalMatrix = 0x4858;
constexpr std::uint32_t kLocalOffsets = 0x487C;
constexpr std::uint32_t kToneWeights = 0x60F0;
constexpr std::uint32_t kThumbnailControl = 0x6170;
constexpr std::uint32_t kThumbnailRegion = 0x6188;
constexpr std::uint32_t kThumbnailPhase = 0x6190;
constexpr std::uint32_t kThumbnailStep = 0x6194;
constexpr std::uint32_t kThumbnailScale = 0x6198;
constexpr std::uint32_t kLocalHistControl = 0x619C;
constexpr std::uint32_t kLocalHistRegion = 0x61A0;
constexpr std::uint32_t kLocalHistBlock = 0x61A8;
constexpr std::uint32_t kKernels[2][2] = {{0x45BC, 0x45E0}, {0x4610, 0x4634}};
constexpr std::uint32_t kBandPassHorizontal[] = {0x465C, 0x4688}, kBandPassVertical[] = {0x467C, 0x46A8};

constexpr std::uint32_t kTileOutputSets[] = {0x1FFFFF, 0xC5F30, 0x85300};
constexpr std::uint32_t kAligned = 0x1FFC, kExact = 0x1FFF, k17Bits = 0x1FFFF;
constexpr RegisterField kSelection = FieldBits(8, 10);

}  // namespace

void CFEStatsDrvTq11::TileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kTileRegion, kTileRegion + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::LumaRowSumRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kSumRegion, kSumRegion + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::HistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kHist0Region, kHist0Region + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::Histogram0BRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kHist0BRegion, kHist0BRegion + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::ColorHistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kColourHistRegion, kColourHistRegion + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::AFTileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kAFTileRegion, kAFTileRegion + 4, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kThumbnailRegion, kThumbnailRegion + 4, {x0, y0, x1, y1}, kExact);
}

void CFEStatsDrvTq11::LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kLocalHistRegion, kLocalHistRegion + 4, {x0, y0, x1, y1}, kExact);
}

void CFEStatsDrvTq11::SDECRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  Rectangle(kDecimationRegion, kDecimationRegion + 4, {x0, y0, x1, y1}, kExact);
}

void CFEStatsDrvTq11::AWBAEWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                                         std::uint16_t y1) {
  Rectangle(kAEAWBStart + 4 * window, kAEAWBEnd + 4 * window, {x0, y0, x1, y1}, kAligned);
}

void CFEStatsDrvTq11::AWBAEWindowGet(std::uint32_t window, sBTRect* region) {
  *region = RegionOf(Unit().Read(kAEAWBStart + 4 * window), Unit().Read(kAEAWBEnd + 4 * window));
}

bool CFEStatsDrvTq11::IsAWBAEWindowEnable(std::uint32_t window) {
  return Unit().Read(kAEAWBControl + 4 * window) & kWindowOn;
}

void CFEStatsDrvTq11::AFWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                                      std::uint16_t y1) {
  Rectangle(kAFStart + 4 * window, kAFEnd + 4 * window, {x0, y0, x1, y1}, kExact);
}

void CFEStatsDrvTq11::AFWindowGet(std::uint32_t window, sBTRect* region) {
  *region = RegionOf(Unit().Read(kAFStart + 4 * window), Unit().Read(kAFEnd + 4 * window));
}

bool CFEStatsDrvTq11::IsAFWindowEnable(std::uint32_t window) {
  return Unit().Read(kAFControl + 4 * window) & kWindowOn;
}

void CFEStatsDrvTq11::AWBAECongfig(std::uint32_t window, bool on) { Switch(kAEAWBControl + 4 * window, {{31, on}}); }

void CFEStatsDrvTq11::AFCongfig(std::uint32_t window, bool on) {
  Switch(kAFControl + 4 * window, {{31, on}, {10, false}, {11, false}});
}

void CFEStatsDrvTq11::AFHorzFiltSumModeSet(std::uint16_t windows, bool a, bool b, bool c, bool d) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window)
    if (windows >> window & 1) Switch(kAFControl + 4 * window, {{0, a}, {1, b}, {2, c}, {3, d}});
}

void CFEStatsDrvTq11::AFBayerYSumModeSet(std::uint32_t window, bool a, bool b) {
  Switch(kAFControl + 4 * window, {{4, a}, {5, b}});
}

void CFEStatsDrvTq11::AFCamYSumModeSet(std::uint32_t window, bool a, bool b) {
  Switch(kAFControl + 4 * window, {{6, a}, {7, b}});
}

void CFEStatsDrvTq11::AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(std::uint32_t window, bool a, bool b, bool c, bool d) {
  Switch(kAFControl + 4 * window, {{12, a}, {13, b}, {14, c}, {15, d}});
}

void CFEStatsDrvTq11::AFSumEnableSet(bool on) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window) Switch(kAFControl + 4 * window, {{8, on}});
}

void CFEStatsDrvTq11::AFSum2EnableSet(bool on) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window) Switch(kAFControl + 4 * window, {{9, on}});
}

void CFEStatsDrvTq11::AFCountValidPixEnableSet(bool on) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window) Switch(kAFControl + 4 * window, {{10, on}});
}

void CFEStatsDrvTq11::AFCountCamYValidPixEnableSet(bool on) {
  for (std::uint32_t window = 0; window < kFEStatsAFWindows; ++window) Switch(kAFControl + 4 * window, {{11, on}});
}

void CFEStatsDrvTq11::AFThdModeSet(bool a, bool b, bool c, bool d, bool e, bool f) {
  Switch(kAFThresholdModes, {{0, a}, {1, b}, {2, c}, {3, d}, {4, e}, {5, f}});
}

void CFEStatsDrvTq11::AFHorzFiltEnableSet(bool a, bool b, bool c, bool d) {
  Switch(kAFFilterEnables, {{4, a}, {5, b}, {6, c}, {7, d}});
}

void CFEStatsDrvTq11::AFCamYFiltEnableSet(bool a, bool b) { Switch(kAFFilterEnables, {{8, a}, {9, b}}); }

void CFEStatsDrvTq11::AFBayerYFiltEnableSet(bool a, bool b) { Switch(kAFFilterEnables, {{10, a}, {11, b}}); }

void CFEStatsDrvTq11::AFBayerYBPFiltEnableSet(bool a, bool b) { Switch(kAFFilterEnables, {{12, a}, {13, b}}); }

void CFEStatsDrvTq11::AFBayerYHIIRFiltEnableSet(bool on) { Switch(kAFFilterEnables, {{14, on}}); }

void CFEStatsDrvTq11::AFBayerYVIIRFiltEnableSet(bool on) { Switch(kAFFilterEnables, {{15, on}}); }

void CFEStatsDrvTq11::AFFiltIIRBoundarySet(bool on) { Switch(kAFIirBoundary, {{0, on}}); }

void CFEStatsDrvTq11::AFCamYOutputFunctionSet(bool a, bool b, bool c, bool d) {
  Switch(kAFCameraYOutput, {{0, a}, {1, b}, {4, c}, {5, d}});
}

void CFEStatsDrvTq11::AFBayerYOutputFunctionSet(bool a, bool b, bool c, bool d, bool e, bool f) {
  Switch(kAFBayerYOutput, {{0, a}, {1, b}, {4, c}, {8, d}, {9, e}, {12, f}});
}

void CFEStatsDrvTq11::AFBayerY_FIRBP_VIIR_OutputFunctionSet(bool a, bool b, bool c, bool d, bool e, bool f) {
  Switch(kAFBayerYOutput, {{2, a}, {3, b}, {5, c}, {10, d}, {11, e}, {13, f}});
}

void CFEStatsDrvTq11::AFInSelSet(bool on) { Switch(kAFInput, {{8, on}}); }

void CFEStatsDrvTq11::AFTileConfigHorizSumModeSet(bool a, bool b, bool c, bool d) {
  Switch(kAFTileControl, {{0, a}, {1, b}, {2, c}, {3, d}});
}

void CFEStatsDrvTq11::AFTileConfigBayerYSumModeSet(bool a, bool b, bool c, bool d, bool e, bool f) {
  Switch(kAFTileControl, {{4, a}, {5, b}, {12, c}, {13, d}, {14, e}, {15, f}});
}

void CFEStatsDrvTq11::AFTileConfigCamYSumModeSet(bool a, bool b) { Switch(kAFTileControl, {{6, a}, {7, b}}); }

void CFEStatsDrvTq11::AFTileCountValidPixEnableSet(bool on) { Switch(kAFTileControl, {{10, on}}); }

void CFEStatsDrvTq11::AFTileCountCamYValidPixEnableSet(bool on) { Switch(kAFTileControl, {{11, on}}); }

void CFEStatsDrvTq11::LumaRowSumEnable(bool on) { Switch(kSumControl, {{0, on}}); }

void CFEStatsDrvTq11::LumaColSumEnable(bool on) { Switch(kSumControl, {{1, on}}); }

void CFEStatsDrvTq11::DecimationClipPreserveSet(bool on) { Switch(kDecimation, {{4, on}}); }

void CFEStatsDrvTq11::LocalHistogramEnable(bool on) { Switch(kLocalHistControl, {{0, on}}); }

void CFEStatsDrvTq11::AFLutEnable(bool on) { Switch(kAFLutBypass, {{0, !on}}); }

void CFEStatsDrvTq11::SlinEnable(bool on) { Switch(kSlinBypass, {{0, !on}}); }

void CFEStatsDrvTq11::DPREnable(bool on) { Switch(kDprBypass, {{0, !on}}); }

void CFEStatsDrvTq11::HistogramEnable(bool on) {
  Switch(kHist0Control, {{0, on}});
  Dma().Write(kHist0DmaCopy, Unit().Read(kHist0Control));
}

void CFEStatsDrvTq11::Histogram0BEnable(bool on) {
  Switch(kHist0BControl, {{0, on}});
  Dma().Write(kHist0BDmaCopy, Unit().Read(kHist0BControl));
}

void CFEStatsDrvTq11::ColorHistogramEnable(bool on) {
  Switch(kColourHistControl, {{0, on}});
  Dma().Write(kColourHistDmaCopy, Unit().Read(kColourHistControl));
}

void CFEStatsDrvTq11::HistogramConfig(eFEStatsColor color) {
  Unit().Set(kHist0Control, kSelection, color);
  Dma().Write(kHist0DmaCopy, Unit().Read(kHist0Control));
}

void CFEStatsDrvTq11::HistogramConfigGet(eFEStatsColor* color) {
  *color = eFEStatsColor{Unit().Read(kHist0Control, kSelection)};
}

void CFEStatsDrvTq11::HistogramScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) {
  Unit().Write(kHist0Offsets + 4 * channel, offset);
  Unit().Write(kHist0Scales + 4 * channel, scale);
}

void CFEStatsDrvTq11::HistogramScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) {
  *offset = Unit().Read(kHist0Offsets + 4 * channel);
  *scale = Unit().Read(kHist0Scales + 4 * channel) & k17Bits;
}

void CFEStatsDrvTq11::AFbayerYThdF0Set(std::uint32_t level) { Unit().Write(kBayerYThreshold0, level); }

void CFEStatsDrvTq11::AFbayerYThdF1Set(std::uint32_t level) { Unit().Write(kBayerYThreshold1, level); }

void CFEStatsDrvTq11::AFcamYThdF0Set(std::uint32_t level) { Unit().Write(kCameraYThreshold0, level); }

void CFEStatsDrvTq11::AFcamYThdF1Set(std::uint32_t level) { Unit().Write(kCameraYThreshold1, level); }

void CFEStatsDrvTq11::AFhiirBayerYThdSet(std::uint32_t level) { Unit().Write(kHiirThreshold, level); }

void CFEStatsDrvTq11::AFviirBayerYThdSet(std::uint32_t level) { Unit().Write(kViirThreshold, level); }

void CFEStatsDrvTq11::AFCamYFiltClipThresSet(std::uint32_t level) { Unit().Write(kCameraYClip, level); }

void CFEStatsDrvTq11::AFBayerYFiltClipThresSet(std::uint32_t level) { Unit().Write(kBayerYClip, level); }

void CFEStatsDrvTq11::AFbayerYBPThdSet(std::uint16_t filter, std::uint32_t level) {
  if (filter < 2) Unit().Write(kBandPassThresholds + 4 * filter, level);
}

void CFEStatsDrvTq11::AFHorzFiltThdSet(std::uint16_t a, std::uint16_t b, std::uint16_t c, std::uint16_t d) {
  Words(kHorizontalThresholds, std::array{a, b, c, d}.data(), 4);
}

void CFEStatsDrvTq11::AFHorzClipThresSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
  Words(kHorizontalClips, std::array{green, red, blue, green}.data(), 4);
}

void CFEStatsDrvTq11::LTMCoeffAvgYSet(std::uint16_t red, std::uint16_t green, std::uint16_t blue) {
  Words(kToneWeights, std::array{red, green, blue}.data(), 3);
}

void CFEStatsDrvTq11::AFHorzFiltCoefSet(const std::int16_t taps[4][4]) {
  for (std::uint32_t i = 0; i < 4; ++i) Words(kHorizontalTaps + 16 * i, taps[i], 4);
}

void CFEStatsDrvTq11::AFbayerYCSCCoeffSet(const std::int16_t values[3]) { Words(kBayerToLuma, values, 3); }

void CFEStatsDrvTq11::AFbayerYCSCCoeffGet(std::int16_t values[3]) { WordsRead(kBayerToLuma, values, 3); }

void CFEStatsDrvTq11::CCMCoefficientsSet(const std::int16_t values[9]) { Words(kCcm, values, 9); }

void CFEStatsDrvTq11::CCMCoefficientsGet(std::int16_t values[9]) { WordsRead(kCcm, values, 9); }

void CFEStatsDrvTq11::csc2CoefficientsSet(const std::int16_t values[9]) { Words(kCsc2, values, 9); }

void CFEStatsDrvTq11::csc2CoefficientsGet(std::int16_t values[9]) { WordsRead(kCsc2, values, 9); }

void CFEStatsDrvTq11::SetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                        const std::int16_t taps[9]) {
  if (space < 2 && filter < 2) Words(kKernels[space][filter], taps, 9);
}

void CFEStatsDrvTq11::GetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t taps[9]) {
  if (space < 2 && filter < 2) WordsRead(kKernels[space][filter], taps, 9);
}

void CFEStatsDrvTq11::SetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                         const std::int16_t taps[8]) {
  if (space == FE_AF_BAYER_LUMA && filter < 2) Words(kBandPassHorizontal[filter], taps, 8);
}

void CFEStatsDrvTq11::SetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                        const std::int16_t taps[3]) {
  if (space == FE_AF_BAYER_LUMA && filter < 2) Words(kBandPassVertical[filter], taps, 3);
}

void CFEStatsDrvTq11::AFHIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t taps[6]) {
  if (space == FE_AF_BAYER_LUMA && filter == 0) Words(kHiirTaps, taps, 6);
}

void CFEStatsDrvTq11::AFVIIRCoeffSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t taps[6]) {
  if (space == FE_AF_BAYER_LUMA && filter == 0) Words(kViirTaps, taps, 6);
}

void CFEStatsDrvTq11::AFYBPConfigSet(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
  Unit().SetPair(kBandPassConfig, 3, (a & 1) | b << 1, (c & 1) | d << 1);
}

void CFEStatsDrvTq11::CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  Words(kCcmOffsets, before, 3);
  Words(kCcmOffsets + 12, after, 3);
}

void CFEStatsDrvTq11::CSC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  Words(kCsc2Offsets, before, 3);
  Words(kCsc2Offsets + 12, after, 3);
}

void CFEStatsDrvTq11::LocalStatOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  Words(kLocalOffsets, before, 3, k17Bits);
  Words(kLocalOffsets + 12, after, 3, k17Bits);
}

void CFEStatsDrvTq11::LocalStatCCMSet(const std::int32_t matrix[9]) { Words(kLocalMatrix, matrix, 9, k17Bits); }

void CFEStatsDrvTq11::AWBAEStatsDBOffsetSet(const std::int32_t values[6][3]) {
  for (std::uint32_t i = 0; i < 6; ++i) Words(kWindowOffsets + 12 * i, values[i], 3, 0xFFFF);
}

void CFEStatsDrvTq11::AWBAEStatsDBGainSet(const std::int32_t values[6][3]) {
  for (std::uint32_t i = 0; i < 6; ++i) Words(kWindowGains + 12 * i, values[i], 3, 0xFFFF);
}

void CFEStatsDrvTq11::AWBAEPixelFilterSel(std::uint32_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                          std::uint8_t d) {
  Unit().Set(kAEAWBControl + 4 * window, FieldBits(0, 15), (a & 15) << 12 | (b & 15) << 8 | (c & 15) << 4 | (d & 15));
}

void CFEStatsDrvTq11::TilePixelFilterSel(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
  Unit().Set(kTileFilters, FieldBits(0, 15), (a & 15) << 12 | (b & 15) << 8 | (c & 15) << 4 | (d & 15));
}

void CFEStatsDrvTq11::TileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) {
  Unit().SetPair(kTileInterval, 12, std::max(horizontal & ~3, 8), vertical & ~3);
}

void CFEStatsDrvTq11::AFTileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) {
  Unit().SetPair(kAFTileInterval, 12, std::max(horizontal & ~3, 8), vertical & ~3);
}

void CFEStatsDrvTq11::AFTileOutSelectSet(eAFTileOutSelMode mode) {
  Unit().Write(kAFTileOutputs, mode < 3 ? kTileOutputSets[mode] : 0);
}

void CFEStatsDrvTq11::AFTileIntegralModeSet(eAFTileOutSelMode mode, bool on) {
  Unit().Write(kAFTileIntegrals, on && mode < 3 ? kTileOutputSets[mode] : 0);
}

void CFEStatsDrvTq11::PixelFilterConfig(std::uint32_t filter, eFEStatsColor color, eFEStatsPFCondSel condition,
                                        bool flag) {
  Switch(kPixelFilters + 4 * filter, {{0, (condition & 1) != 0}, {1, flag}});
  Unit().Set(kPixelFilters + 4 * filter, kSelection, color);
}

void CFEStatsDrvTq11::PixelFilterLumaMinMaxConfig(std::uint32_t filter, std::uint16_t min, std::uint16_t max) {
  Unit().Write(kPixelFilterLuma + 4 * filter, PairWord(min, max));
}

void CFEStatsDrvTq11::PixelFilterWinConfig(std::uint32_t filter, std::uint16_t c1Min, std::uint16_t c1Max,
                                           std::uint16_t c2Min, std::uint16_t c2Max, std::uint32_t c1Delta,
                                           std::uint32_t c2Delta, std::uint32_t offset, std::uint32_t distanceMax) {
  const std::uint32_t words[] = {
      PairWord(c1Min, c1Max), PairWord(c2Min, c2Max), c1Delta & k17Bits, c2Delta & k17Bits, offset, distanceMax};
  for (std::uint32_t i = 0; i < 6; ++i) Unit().Write(kPixelFilterWindows + 32 * i + 4 * filter, words[i]);
}

void CFEStatsDrvTq11::AFLutMemAccess(std::uint32_t* data, std::uint32_t start, std::uint32_t count, bool write) {
  Table(kAFLut, start & 0x1FF, data, count, write);
}

void CFEStatsDrvTq11::SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t start,
                                    std::uint32_t count, bool write) {
  Table(kSlinTable, (start & 0x1FF) | (channel == FE_STATS_ALL_CHANNELS ? 0 : (channel + 1) & 7) << 24, data, count,
        write);
}

void CFEStatsDrvTq11::SetCSCGamma(const std::uint16_t* table, std::uint16_t count) {
  Switch(kGammaBypass, {{0, false}});
  Unit().Write(kGammaTable, 0);
  for (std::uint32_t i = 0; i < count; ++i) Unit().Write(kGammaTable + 4, table[i]);
}

void CFEStatsDrvTq11::CSCSet(const sFEStatCSCConfig* config) {
  Switch(kCscControl, {{8, config->enable != 0}, {0, false}});
  Words(kCcm, config->coefficients[0], 9);
  Words(kCscSecond, config->coefficients[1], 9);
  Words(kCscThird, config->coefficients[2], 9);
  Unit().Write(kCscRange, PairWord(config->range[0], config->range[1]));
}

void CFEStatsDrvTq11::CSCGet(sFEStatCSCConfig* config) {
  WordsRead(kCcm, config->coefficients[0], 9);
  WordsRead(kCscSecond, config->coefficients[1], 9);
  WordsRead(kCscThird, config->coefficients[2], 9);
  config->range[0] = PairX(Unit().Read(kCscRange));
  config->range[1] = PairY(Unit().Read(kCscRange));
  config->enable = Unit().Read(kCscControl, FieldBit(8));
}

void CFEStatsDrvTq11::CSC2Set(const sFEStatCSC2Config* config) {
  Switch(kCsc2Control, {{8, config->enable != 0}, {0, false}});
  Words(kCsc2, config->coefficients, 9);
  Words(kCsc2Limits, config->offsets + 3, 6);
  Unit().Write(kCsc2Range, PairWord(config->range[0], config->range[1]));
}

void CFEStatsDrvTq11::CSC2Get(sFEStatCSC2Config* config) {
  WordsRead(kCsc2, config->coefficients, 9);
  WordsRead(kCsc2Limits, config->offsets + 3, 6);
  config->range[0] = PairX(Unit().Read(kCsc2Range));
  config->range[1] = PairY(Unit().Read(kCsc2Range));
  config->enable = Unit().Read(kCsc2Control, FieldBit(8));
}

void CFEStatsDrvTq11::SetColorHistConfig(const sFEStatColorHistConfig* config) {
  Words(kColourHistThresholds, config->lumaThreshold, 15);
  Words(kColourHistShifts, config->binSelect, 16, 0xF);
  const std::uint32_t view[] = {config->horizontalZoom, config->horizontalPan, config->verticalZoom,
                                config->verticalPan};
  Words(kColourHistView, view, 4, k17Bits);
}

void CFEStatsDrvTq11::GetColorHistConfig(sFEStatColorHistConfig* config) {
  WordsRead(kColourHistThresholds, config->lumaThreshold, 15);
  WordsRead(kColourHistShifts, config->binSelect, 16);
  WordsRead(kColourHistView + 0, &config->horizontalZoom, 1);
  WordsRead(kColourHistView + 4, &config->horizontalPan, 1);
  WordsRead(kColourHistView + 8, &config->verticalZoom, 1);
  WordsRead(kColourHistView + 12, &config->verticalPan, 1);
}

void CFEStatsDrvTq11::DecimationConfig(bool horizontal, bool vertical) {
  Switch(kDecimation, {{0, !horizontal && !vertical}, {1, horizontal}, {2, vertical}});
}

void CFEStatsDrvTq11::ThumbnailEnable(std::uint16_t index, bool on) {
  Switch(kThumbnailControl + 4 * index, {{0, on}});
}

void CFEStatsDrvTq11::ThumbnailConfig(std::uint16_t index, eFEStatsThumbnailGenSel generator,
                                      eFEStatsThumbnailInputSel input) {
  Unit().Set(kThumbnailControl + 4 * index, FieldBits(16, 17), generator);
  Unit().Set(kThumbnailControl + 4 * index, kSelection, input);
}

void CFEStatsDrvTq11::ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY) {
  constexpr std::uint32_t kEvenPair = 0x1FFE1FFE;
  const std::uint32_t x = factorX & ~1, y = factorY & ~1;
  Unit().Write(kThumbnailStep, PairWord(x, y) & kEvenPair);
  Unit().Write(kThumbnailPhase, PairWord(x / 2 + 1, y / 2 + 1) & kEvenPair);
  Unit().Write(kThumbnailScale, Quotient(std::uint64_t{1} << 34, x * y));
}

void CFEStatsDrvTq11::LocalHistogramConfig(eFEStatsLocalHistInputSel input) {
  Unit().Set(kLocalHistControl, kSelection, input);
}

void CFEStatsDrvTq11::LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height) {
  Unit().SetPair(kLocalHistBlock, 13, width, height);
}

void CFEStatsDrvTq11::Config(std::uint16_t width, std::uint16_t height, eFEFirstPixelType first) {
  for (std::uint32_t size : {kInputSize, kMeasuredSize}) Unit().Set(size + 4, FieldBits(0, 1), first);
  Unit().SetInPlace(kInputSize, FieldBits(0, 13), width);
  Unit().Set(kInputSize, FieldBits(16, 28), height);
}

void CFEStatsDrvTq11::StatBESrcFrameSizeSet(std::uint16_t width, std::uint16_t height) {
  Unit().Set(kMeasuredSize, FieldBits(0, 13), width);
  Unit().Set(kMeasuredSize, FieldBits(16, 28), height);
}

void CFEStatsDrvTq11::StatsDMATransfer(void* misc, void* tiles, std::uint32_t miscBytes, std::uint32_t tileBytes,
                                       std::uint32_t rows, std::uint32_t columns) {
  Target(kMiscOutput, DmaAddress(misc), miscBytes / 4);
  Target(kTileOutput, DmaAddress(tiles), tileBytes / 4);
  Dma().SetPair(kSumCounts, 13, rows / 4, columns / 4);
}

void CFEStatsDrvTq11::ThumbnailDMATransfer(void* address, std::uint32_t bytes) {
  Dma().Set(kThumbnailOutput, FieldBit(0), address != nullptr);
  Target(kThumbnailOutput, DmaAddress(address), bytes / 2);
}

void CFEStatsDrvTq11::LocalHistogramDMATransfer(void* address, std::uint32_t bytes) {
  Dma().Set(kLocalHistOutput, FieldBit(0), address != nullptr);
  Target(kLocalHistOutput, DmaAddress(address), bytes / 2);
}

void CFEStatsDrvTq11::AFTileDMATransfer(std::uint32_t address, std::uint32_t bytes) {
  Target(kAFTileOutput, address, bytes / 4);
}

void CFEStatsDrvTq11::AFTileDMAOutputEnable(bool on) { Dma().Set(kAFTileOutput, FieldBit(0), on); }

void CFEStatsDrvTq11::TileMiscStatDMAOutputEnable(bool on) {
  Dma().Set(kTileOutput, FieldBit(0), on);
  Dma().Set(kMiscOutput, FieldBit(0), on);
}

void CFEStatsDrvTq11::RegionGet(eCFEStatComponent component, sBTRect* region) {
  const auto read = [&](std::uint32_t start) { *region = RegionOf(Unit().Read(start), Unit().Read(start + 4)); };
  switch (component) {
    case CFESTAT_COMPONENT_BLC:
      return blc_.RegionGet(region);
    case CFESTAT_COMPONENT_IBLC:
      return afIblc_.RegionGet(region);
    case CFESTAT_COMPONENT_LSC:
      return lsc_.RegionGet(region);
    case CFESTAT_COMPONENT_COLOR_HIST:
      return read(kColourHistRegion);
    case CFESTAT_COMPONENT_LUMA_SUMS:
      return read(kSumRegion);
    case CFESTAT_COMPONENT_HIST0:
      return read(kHist0Region);
    case CFESTAT_COMPONENT_TILES:
      return read(kTileRegion);
    case CFESTAT_COMPONENT_THUMBNAIL:
      return read(kThumbnailRegion);
    case CFESTAT_COMPONENT_LOCAL_HIST:
      return read(kLocalHistRegion);
    case CFESTAT_COMPONENT_HIST0B:
      return read(kHist0BRegion);
    default:
      return;
  }
}
