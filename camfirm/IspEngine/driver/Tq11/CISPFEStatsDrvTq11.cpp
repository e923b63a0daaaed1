#include "camfirm/IspEngine/driver/Tq11/CISPFEStatsDrvTq11.h"

#include <algorithm>

#include "camfirm/IspEngine/Tq11/CIspHWRegConfigTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPGOCDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPLSCDrvTq11.h"
#include "camfirm/IspEngine/driver/Tq11/CISPPDPDrvTq11.h"
#include "camfirm/drivers/FE/StatsRegisters.h"
#include "camfirm/drivers/FE/SubBlockRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"

using namespace StatsRegisters;

namespace {

constexpr BlockRegisters::Pair kFrame = {FieldBits(0, 13), FieldBits(16, 28)};
constexpr BlockRegisters::Pair kHalves = {FieldBits(0, 15), FieldBits(16, 31)};
constexpr RegisterField kBinSelect = FieldBits(0, 3);
constexpr RegisterField kDecimateX = FieldBit(1), kDecimateY = FieldBit(2), kPreserveClipping = FieldBit(4);

constexpr std::uint32_t kFrontLast = 0xCD0, kBackLast = kLocalAfter + 8;
constexpr BlockRegisters::Setting kDefaults[] = {{kFirstPixel, 2},
                                                 {kLinearisationControl, 1},
                                                 {kPhasePixels, 1},
                                                 {kDecimationControl, 1},
                                                 {kGammaControl, 1},
                                                 {kAfLutControl, 1},
                                                 {kAfHorizontalClips, 0xFF9C},
                                                 {kAfHorizontalClips + 4, 0xFF9C},
                                                 {kAfHorizontalClips + 8, 0xFF9C},
                                                 {kAfHorizontalClips + 12, 0xFF9C},
                                                 {kAfCameraClip, 0xFF9C},
                                                 {kAfBayerClip, 0xFF9C},
                                                 {kAfHorizontalIir[0], 0x19B}};
constexpr std::int16_t kUnity = 4096;
constexpr std::int16_t kIdentity[9] = {kUnity, 0, 0, 0, kUnity, 0, 0, 0, kUnity};

// Until they are programmed, the gain stages and the matrices change nothing.
void DefaultsLoad(const BlockRegisters& regs) {
  regs.Clear(kFirstPixel, kFrontLast);
  regs.Clear(kBackFirstPixel, kBackLast);
  regs.Clear(kLocalLumaWeights, kLocalHistBlock);
  regs.Set(kDefaults);
  for (const std::uint32_t stage : {kBlackLevel, kAfInverseBlackLevel, kInverseBlackLevel}) {
    for (std::uint32_t channel = 0; channel < 4; ++channel) {
      regs.Set(stage + GocRegisters::kGain + 4 * channel, kUnity);
      regs.Set(stage + GocRegisters::kHighClip + 4 * channel, GocRegisters::kLevel.Max());
    }
  }
  for (const std::uint32_t matrix : {kCcm, kCsc, kCsc2, kLocalCcm}) regs.ArraySet(matrix, kIdentity, 9);
}

sBTRegion OnGrid(sBTRegion region) { return {region.x0 & ~3u, region.y0 & ~3u, region.x1 & ~3u, region.y1 & ~3u}; }

void IntervalSet(const BlockRegisters& regs, std::uint32_t offset, std::uint16_t vertical, std::uint16_t horizontal) {
  constexpr std::uint32_t kMinWidth = 8;
  regs.PairSet(offset, std::max(horizontal & ~3u, kMinWidth), vertical & ~3u, BlockRegisters::kShortXY);
}

void FiltersSelect(const BlockRegisters& regs, std::uint32_t offset, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                   std::uint8_t d) {
  regs.Set(offset, BlockRegisters::kHalf,
           FieldBits(12, 15).Of(a) | FieldBits(8, 11).Of(b) | FieldBits(4, 7).Of(c) | FieldBits(0, 3).Of(d));
}

void ScaleOffsetSet(const BlockRegisters& regs, const Histogram& histogram, std::uint32_t channel, std::uint32_t scale,
                    std::uint16_t offset) {
  regs.Set(histogram.offsets + 4 * channel, offset);
  regs.Set(histogram.scales + 4 * channel, scale);
}

void ScaleOffsetGet(const BlockRegisters& regs, const Histogram& histogram, std::uint32_t channel, std::uint32_t* scale,
                    std::uint16_t* offset) {
  *offset = regs.Get(histogram.offsets + 4 * channel, BlockRegisters::kHalf);
  *scale = regs.Get(histogram.scales + 4 * channel, kWideValue);
}

void ConversionStart(const BlockRegisters& regs, std::uint32_t control, std::uint32_t range, std::uint8_t flag,
                     const std::uint16_t limits[2]) {
  regs.Set(control, kBypass, 0);
  regs.Set(control, kCscFlag, flag != 0);
  regs.PairSet(range, limits[0], limits[1], kHalves);
}

void ConversionGet(const BlockRegisters& regs, std::uint32_t control, std::uint32_t range, std::uint8_t& flag,
                   std::uint16_t limits[2]) {
  flag = regs.Get(control, kCscFlag);
  limits[0] = regs.Get(range, kHalves.x);
  limits[1] = regs.Get(range, kHalves.y);
}

std::uint32_t AfTileOutputs(eAFTileOutSelMode mode) {
  static constexpr std::uint32_t kMasks[] = {0x1F'FFFF, 0xC'5F30, 0x8'5300};
  return mode < std::size(kMasks) ? kMasks[mode] : 0;
}

}  // namespace

CISPFEStatsDrvTq11::CISPFEStatsDrvTq11(const char* name, CObject* parent, CIspHWRegConfigTq11* image,
                                       std::uint32_t base)
    : CISPFEStatsDrv(name, parent), regs_(image, base) {
  pdp_ = new CISPPDPDrvTq11("PDP", this, image, base + kPhasePixels);
  blc_ = new CISPGOCDrvTq11("BLC", this, image->RegisterWindow(base + kBlackLevel));
  lsc_ = new CISPLSCDrvTq11("LSC", this, image->RegisterWindow(base + kShading));
  iblc_ = new CISPGOCDrvTq11("IBLC", this, image->RegisterWindow(base + kInverseBlackLevel));
  afIblc_ = new CISPGOCDrvTq11("AFIBLC", this, image->RegisterWindow(base + kAfInverseBlackLevel));
  Reset();
}

int CISPFEStatsDrvTq11::Reset() {
  DefaultsLoad(regs_);
  lsc_->Enable(false);
  LumaRowSumEnable(true);
  HistogramEnable(true);
  Histogram1Enable(true);
  ColorHistogramEnable(true);
  return 0;
}

int CISPFEStatsDrvTq11::Standby(bool) { return 0; }
void CISPFEStatsDrvTq11::DMAInfo() {}
void CISPFEStatsDrvTq11::HostMetaDataDMAConfigInfoSet(std::uint64_t, const HostMetaData&) {}
void CISPFEStatsDrvTq11::RegisterBankSelect(eRegisterBankSelection) {}

void CISPFEStatsDrvTq11::Config(std::uint16_t, std::uint16_t, eFEFirstPixelType first, std::uint16_t frameWidth,
                                std::uint16_t frameHeight) {
  for (const std::uint32_t offset : {kFirstPixel, kBackFirstPixel}) regs_.Set(offset, FieldBits(0, 1), first);
  regs_.PairSet(kFrameSize, frameWidth, frameHeight, kFrame);
}

void CISPFEStatsDrvTq11::StatBESrcFrameSizeSet(std::uint16_t width, std::uint16_t height) {
  regs_.PairSet(kBackFrameSize, width, height, kFrame);
}

// Tables

std::uint32_t CISPFEStatsDrvTq11::TableId(Table table) const {
  constexpr std::uint32_t kTablesPerUnit = 12;
  return regs_.Base() == kBases[0] ? table : table + kTablesPerUnit;
}

int CISPFEStatsDrvTq11::TableAccess(Table table, std::uint32_t* data, std::uint32_t count, bool write) {
  CIspHWRegConfig* image = write ? &regs_.Image() : readImage_;
  return image ? image->AccessTable(TableId(table), data, count, 0, 0, write) : kFailed;
}

int CISPFEStatsDrvTq11::AFLutMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) {
  return TableAccess(kAfTable, data, count, write);
}
int CISPFEStatsDrvTq11::ColorHistMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) {
  return TableAccess(kColorHistTable, data, count, write);
}
int CISPFEStatsDrvTq11::ComponentHistMemAccess(std::uint32_t* data, std::uint32_t, std::uint32_t count, bool write) {
  return TableAccess(kComponentHistTable, data, count, write);
}

int CISPFEStatsDrvTq11::SLinMemAccess(eFEStatsChannel channel, std::uint32_t* data, std::uint32_t, std::uint32_t count,
                                      bool) {
  const std::uint32_t component = channel < FE_STATS_ALL_CHANNELS ? channel + 1 : 0;
  return regs_.Image().AccessTable(TableId(kLinearisationTable), data, count, 0, component, true);
}

void CISPFEStatsDrvTq11::SetCSCGamma(const std::uint16_t* table, std::uint16_t count) {
  regs_.Set(kGammaControl, kBypass, 0);
  regs_.Image().AccessTable(TableId(kGammaTable), const_cast<std::uint16_t*>(table), count, 0, 0, true);
}

// The raw stages

void CISPFEStatsDrvTq11::SlinEnable(bool on) { regs_.Set(kLinearisationControl, kBypass, !on); }
void CISPFEStatsDrvTq11::DPREnable(bool on) { regs_.Set(kDefectControl, kBypass, !on); }
void CISPFEStatsDrvTq11::DecimationClipPreserveSet(bool on) { regs_.Set(kDecimationControl, kPreserveClipping, on); }

void CISPFEStatsDrvTq11::DecimationConfig(std::uint8_t horizontal, std::uint8_t vertical) {
  regs_.Set(kDecimationControl, kBypass, !horizontal && !vertical);
  regs_.Set(kDecimationControl, kDecimateX, horizontal != 0);
  regs_.Set(kDecimationControl, kDecimateY, vertical != 0);
}

void CISPFEStatsDrvTq11::DecimationGet(std::uint8_t* horizontal, std::uint8_t* vertical) {
  *horizontal = regs_.Get(kDecimationControl, kDecimateX);
  *vertical = regs_.Get(kDecimationControl, kDecimateY);
}

void CISPFEStatsDrvTq11::SDECRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.PairSet(kDecimationRegion, x0, y0, BlockRegisters::kShortXY);
  regs_.PairSet(kDecimationRegion + 4, x1, y1);
}

// Colour spaces

void CISPFEStatsDrvTq11::CCMCoefficientsSet(const std::int16_t matrix[9]) { regs_.ArraySet(kCcm, matrix, 9); }
void CISPFEStatsDrvTq11::CCMCoefficientsGet(std::int16_t matrix[9]) { regs_.ArrayGet(kCcm, matrix, 9); }
void CISPFEStatsDrvTq11::csc2CoefficientsSet(const std::int16_t matrix[9]) { regs_.ArraySet(kCsc2, matrix, 9); }
void CISPFEStatsDrvTq11::csc2CoefficientsGet(std::int16_t matrix[9]) { regs_.ArrayGet(kCsc2, matrix, 9); }

void CISPFEStatsDrvTq11::CCMOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  regs_.ArraySet(kCcmBefore, before, 3);
  regs_.ArraySet(kCcmAfter, after, 3);
}

void CISPFEStatsDrvTq11::CCMOffsetGet(std::int32_t before[3], std::int32_t after[3]) {
  regs_.ArrayGet(kCcmBefore, before, 3);
  regs_.ArrayGet(kCcmAfter, after, 3);
}

void CISPFEStatsDrvTq11::CSC2OffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  regs_.ArraySet(kCsc2Before, before, 3);
  regs_.ArraySet(kCsc2After, after, 3);
}

void CISPFEStatsDrvTq11::CSC2OffsetGet(std::int32_t before[3], std::int32_t after[3]) {
  regs_.ArrayGet(kCsc2Before, before, 3);
  regs_.ArrayGet(kCsc2After, after, 3);
}

void CISPFEStatsDrvTq11::CSCSet(const sFEStatCSCConfig* config) {
  ConversionStart(regs_, kCscControl, kCscRange, config->enable, config->range);
  CCMCoefficientsSet(config->coefficients[0]);
  regs_.ArraySet(kCsc, config->coefficients[1], 9);
  regs_.ArraySet(kCscLimits, config->coefficients[2], 9);
}

void CISPFEStatsDrvTq11::CSCGet(sFEStatCSCConfig* config) {
  ConversionGet(regs_, kCscControl, kCscRange, config->enable, config->range);
  CCMCoefficientsGet(config->coefficients[0]);
  regs_.ArrayGet(kCsc, config->coefficients[1], 9);
  regs_.ArrayGet(kCscLimits, config->coefficients[2], 9);
}

void CISPFEStatsDrvTq11::CSC2Set(const sFEStatCSC2Config* config) {
  ConversionStart(regs_, kCsc2Control, kCsc2Range, config->enable, config->range);
  csc2CoefficientsSet(config->coefficients);
  regs_.ArraySet(kCsc2After, config->offsets, 9);
}

void CISPFEStatsDrvTq11::CSC2Get(sFEStatCSC2Config* config) {
  ConversionGet(regs_, kCsc2Control, kCsc2Range, config->enable, config->range);
  csc2CoefficientsGet(config->coefficients);
  regs_.ArrayGet(kCsc2After, config->offsets, 9);
}

// Pixel filters, exposure windows and tiles

void CISPFEStatsDrvTq11::PixelFilterConfig(std::uint32_t filter, eFEStatsColor color, eFEStatsPFCondSel condition,
                                           bool flag) {
  regs_.BitsSet(kFilterControl + 4 * filter, {0, 1}, {(condition & 1) != 0, flag});
  regs_.Set(kFilterControl + 4 * filter, kInputSelect, color);
}

void CISPFEStatsDrvTq11::PixelFilterWinConfig(std::uint32_t filter, std::uint32_t c1Min, std::uint32_t c1Max,
                                              std::uint32_t c2Min, std::uint32_t c2Max, std::int32_t c1Delta,
                                              std::int32_t c2Delta, std::int32_t offset, std::int32_t distanceMax) {
  regs_.PairSet(kFilterC1Range + 4 * filter, c1Min, c1Max, kHalves);
  regs_.PairSet(kFilterC2Range + 4 * filter, c2Min, c2Max, kHalves);
  regs_.Set(kFilterC1Delta + 4 * filter, kWideValue, c1Delta);
  regs_.Set(kFilterC2Delta + 4 * filter, kWideValue, c2Delta);
  regs_.Set(kFilterOffset + 4 * filter, offset);
  regs_.Set(kFilterDistance + 4 * filter, distanceMax);
}

void CISPFEStatsDrvTq11::PixelFilterLumaMinMaxConfig(std::uint32_t filter, std::uint16_t min, std::uint16_t max) {
  regs_.PairSet(kFilterLumaRange + 4 * filter, min, max, kHalves);
}
void CISPFEStatsDrvTq11::AWBAECongfig(std::uint32_t window, bool on) {
  regs_.Set(kAeWindows.Control(window), kWindowOn, on);
}
void CISPFEStatsDrvTq11::AWBAEWindowCongfig(std::uint32_t window, std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                                            std::uint16_t y1) {
  regs_.RegionSet(kAeWindows.Start(window), OnGrid({x0, y0, x1, y1}), BlockRegisters::kXY, kAeWindows.EndDistance());
}
void CISPFEStatsDrvTq11::AWBAEPixelFilterSel(std::uint32_t window, std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                             std::uint8_t d) {
  FiltersSelect(regs_, kAeWindows.Control(window), a, b, c, d);
}

void CISPFEStatsDrvTq11::AWBAEStatsDBOffsetSet(const std::int32_t offsets[6][3]) {
  for (std::uint32_t row = 0; row < 6; ++row) regs_.ArraySet(kDbOffsets + 4 * 3 * row, offsets[row], 3);
}

void CISPFEStatsDrvTq11::AWBAEStatsDBOffsetGet(std::int32_t offsets[6][3]) {
  for (std::uint32_t row = 0; row < 6; ++row) regs_.ArrayGet(kDbOffsets + 4 * 3 * row, offsets[row], 3);
}

void CISPFEStatsDrvTq11::AWBAEStatsDBGainSet(const std::int32_t gains[6][3]) {
  for (std::uint32_t row = 0; row < 6; ++row) regs_.ArraySet(kDbGains + 4 * 3 * row, gains[row], 3);
}

void CISPFEStatsDrvTq11::AWBAEStatsDBGainGet(std::int32_t gains[6][3]) {
  for (std::uint32_t row = 0; row < 6; ++row) regs_.ArrayGet(kDbGains + 4 * 3 * row, gains[row], 3);
}

void CISPFEStatsDrvTq11::TileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kTileRegion, OnGrid({x0, y0, x1, y1}));
}
void CISPFEStatsDrvTq11::TileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) {
  IntervalSet(regs_, kTileInterval, vertical, horizontal);
}
void CISPFEStatsDrvTq11::TilePixelFilterSel(std::uint8_t a, std::uint8_t b, std::uint8_t c, std::uint8_t d) {
  FiltersSelect(regs_, kTileFilters, a, b, c, d);
}

void CISPFEStatsDrvTq11::AFTileRegisonSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kAfTileRegion, OnGrid({x0, y0, x1, y1}));
}
void CISPFEStatsDrvTq11::AFTileIntervalSet(std::uint16_t vertical, std::uint16_t horizontal) {
  IntervalSet(regs_, kAfTileInterval, vertical, horizontal);
}
void CISPFEStatsDrvTq11::AFTileOutSelectSet(eAFTileOutSelMode mode) { regs_.Set(kAfTileOutputs, AfTileOutputs(mode)); }
void CISPFEStatsDrvTq11::AFTileIntegralModeSet(eAFTileOutSelMode mode, bool on) {
  regs_.Set(kAfTileIntegrals, on ? AfTileOutputs(mode) : 0);
}

// Histograms and sums

void CISPFEStatsDrvTq11::HistogramEnable(bool on) { regs_.Set(kHist0.control, kEnable, on); }
void CISPFEStatsDrvTq11::HistogramConfig(eFEStatsColor color) { regs_.Set(kHist0.control, kInputSelect, color); }
void CISPFEStatsDrvTq11::HistogramConfigGet(eFEStatsColor* color) {
  *color = eFEStatsColor{regs_.Get(kHist0.control, kInputSelect)};
}
void CISPFEStatsDrvTq11::HistogramScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) {
  ScaleOffsetSet(regs_, kHist0, channel, scale, offset);
}
void CISPFEStatsDrvTq11::HistogramScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) {
  ScaleOffsetGet(regs_, kHist0, channel, scale, offset);
}
void CISPFEStatsDrvTq11::HistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kHist0.region, OnGrid({x0, y0, x1, y1}));
}

void CISPFEStatsDrvTq11::Histogram0BConfig(eFEStatsColor color) { regs_.Set(kHist0B.control, kInputSelect, color); }
void CISPFEStatsDrvTq11::Histogram0BConfigGet(eFEStatsColor* color) {
  *color = eFEStatsColor{regs_.Get(kHist0B.control, kInputSelect)};
}
void CISPFEStatsDrvTq11::Histogram0BScaleOffsetSet(std::uint32_t channel, std::uint32_t scale, std::uint16_t offset) {
  ScaleOffsetSet(regs_, kHist0B, channel, scale, offset);
}
void CISPFEStatsDrvTq11::Histogram0BScaleOffsetGet(std::uint32_t channel, std::uint32_t* scale, std::uint16_t* offset) {
  ScaleOffsetGet(regs_, kHist0B, channel, scale, offset);
}
void CISPFEStatsDrvTq11::Histogram0BRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kHist0B.region, OnGrid({x0, y0, x1, y1}));
}

// This generation has no histogram 1.
void CISPFEStatsDrvTq11::Histogram1Enable(bool) {}
void CISPFEStatsDrvTq11::Histogram1ScaleOffsetSet(std::uint32_t, std::uint32_t, std::uint16_t) {}
void CISPFEStatsDrvTq11::Histogram1ScaleOffsetGet(std::uint32_t, std::uint32_t* scale, std::uint16_t* offset) {
  *scale = *offset = 0;
}
void CISPFEStatsDrvTq11::Histogram1RegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {}

void CISPFEStatsDrvTq11::ColorHistogramEnable(bool on) { regs_.Set(kColorHistControl, kEnable, on); }
void CISPFEStatsDrvTq11::ColorHistogramRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1,
                                                 std::uint16_t y1) {
  regs_.RegionSet(kColorHistRegion, OnGrid({x0, y0, x1, y1}));
}
void CISPFEStatsDrvTq11::ColorHistograLumaThresholdSet(std::int32_t index, std::uint16_t threshold) {
  regs_.Set(kColorHistThresholds + 4 * index, threshold);
}

void CISPFEStatsDrvTq11::ColorHistogramConfig(eFEStatsColor color) {
  constexpr std::uint32_t kSecondConversion = 4;
  regs_.Set(kColorHistControl, FieldBit(8), color == kSecondConversion);
}

void CISPFEStatsDrvTq11::ColorHistograZoomPanControl(std::uint16_t zoomX, std::uint16_t panX, std::uint16_t zoomY,
                                                     std::uint16_t panY) {
  const std::uint16_t values[] = {zoomX, panX, zoomY, panY};
  regs_.ArraySet(kColorHistZoomX, values, std::size(values));
}

void CISPFEStatsDrvTq11::SetColorHistConfig(const sFEStatColorHistConfig* config) {
  regs_.ArraySet(kColorHistThresholds, config->lumaThreshold, std::size(config->lumaThreshold));
  regs_.ArraySet(kColorHistBins, config->binSelect, std::size(config->binSelect), kBinSelect);
  regs_.Set(kColorHistZoomX, config->horizontalZoom);
  regs_.Set(kColorHistZoomY, config->verticalZoom);
  regs_.Set(kColorHistPanX, kWideValue.Of(config->horizontalPan));
  regs_.Set(kColorHistPanY, kWideValue.Of(config->verticalPan));
}

void CISPFEStatsDrvTq11::GetColorHistConfig(sFEStatColorHistConfig* config) {
  regs_.ArrayGet(kColorHistThresholds, config->lumaThreshold, std::size(config->lumaThreshold));
  regs_.ArrayGet(kColorHistBins, config->binSelect, std::size(config->binSelect), kBinSelect);
  config->horizontalZoom = regs_.Get(kColorHistZoomX);
  config->verticalZoom = regs_.Get(kColorHistZoomY);
  config->horizontalPan = regs_.Get(kColorHistPanX, kWideValue);
  config->verticalPan = regs_.Get(kColorHistPanY, kWideValue);
}

void CISPFEStatsDrvTq11::LumaRowSumEnable(bool on) { regs_.Set(kLumaSumControl, kRowSums, on); }
void CISPFEStatsDrvTq11::LumaColSumEnable(bool on) { regs_.Set(kLumaSumControl, kColumnSums, on); }
void CISPFEStatsDrvTq11::LumaRowSumRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kLumaSumRegion, OnGrid({x0, y0, x1, y1}));
}

// Thumbnails and local histograms

void CISPFEStatsDrvTq11::ThumbnailRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kThumbnailRegion, {x0, y0, x1, y1});
}
void CISPFEStatsDrvTq11::ThumbnailEnable(std::uint16_t index, bool on) {
  regs_.Set(kThumbnailControl + 4 * index, kEnable, on);
}
void CISPFEStatsDrvTq11::ThumbnailDownsampleFactorSet(std::uint16_t factorX, std::uint16_t factorY) {
  regs_.DownsampleSet(kThumbnailDownsample, factorX, factorY, 34);
}

void CISPFEStatsDrvTq11::ThumbnailConfig(std::uint16_t index, eFEStatsThumbnailGenSel generator,
                                         eFEStatsThumbnailInputSel input) {
  regs_.Set(kThumbnailControl + 4 * index, kThumbnailGenerator, generator);
  regs_.Set(kThumbnailControl + 4 * index, kInputSelect, input);
}

void CISPFEStatsDrvTq11::LocalHistRegionSet(std::uint16_t x0, std::uint16_t y0, std::uint16_t x1, std::uint16_t y1) {
  regs_.RegionSet(kLocalHistRegion, {x0, y0, x1, y1});
}
void CISPFEStatsDrvTq11::LocalHistogramEnable(bool on) { regs_.Set(kLocalHistControl, kEnable, on); }
void CISPFEStatsDrvTq11::LocalHistogramConfig(eFEStatsLocalHistInputSel input) {
  regs_.Set(kLocalHistControl, kInputSelect, input);
}
void CISPFEStatsDrvTq11::LocalHistogramBlockSizeSet(std::uint16_t width, std::uint16_t height) {
  regs_.PairSet(kLocalHistBlock, width, height);
}
void CISPFEStatsDrvTq11::LocalStatCCMSet(const std::int32_t matrix[9]) {
  regs_.ArraySet(kLocalCcm, matrix, 9, kWideValue);
}

void CISPFEStatsDrvTq11::LocalStatOffsetSet(const std::int32_t before[3], const std::int32_t after[3]) {
  regs_.ArraySet(kLocalBefore, before, 3, kWideValue);
  regs_.ArraySet(kLocalAfter, after, 3, kWideValue);
}

void CISPFEStatsDrvTq11::LTMCoeffAvgYSet(std::int16_t red, std::int16_t green, std::int16_t blue) {
  const std::int16_t weights[] = {red, green, blue};
  regs_.ArraySet(kLocalLumaWeights, weights, std::size(weights));
}
