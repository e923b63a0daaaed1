#include "camfirm/filters/AlgoControl/CAlgoControlFEStat.h"

#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

CAlgoControlFEStat::CAlgoControlFEStat(const char* name, CObject* parent, int priority, std::uint64_t channelCount,
                                       std::uint64_t channel)
    : CFEStatTq6(name, parent, priority, channelCount, channel, /*inputs=*/1, CFESTAT_OUTPUTS, CFESTAT_POOLS) {}

void CAlgoControlFEStat::InitHandle(CAlgoControl* primary, CAlgoControl* secondary, CFEStat* statFilter,
                                    std::uint32_t channel, std::uint32_t statsIndex) {
  primaryAlgoControl_ = primary;
  secondaryAlgoControl_ = secondary;
  statFilter_ = statFilter;
  boundChannel_ = channel;
  statsIndex_ = statsIndex;
}

int CAlgoControlFEStat::ToAlgoControl(auto operation, const auto&... arguments) {
  int result = 0;
  for (CAlgoControl* target : {primaryAlgoControl_, secondaryAlgoControl_})
    if (target) result |= (target->*operation)(boundChannel_, statsIndex_, arguments...);
  return result;
}

int CAlgoControlFEStat::ToAll(auto operation, auto filterOperation, const auto&... arguments) {
  const int result = ToAlgoControl(operation, arguments...);
  return result | (statFilter_ ? (statFilter_->*filterOperation)(arguments...) : 0);
}

int CAlgoControlFEStat::Query(auto operation, auto filterOperation, const auto&... arguments) {
  if (statFilter_) return (statFilter_->*filterOperation)(arguments...);
  return primaryAlgoControl_ ? (primaryAlgoControl_->*operation)(boundChannel_, statsIndex_, arguments...) : kFailed;
}

int CAlgoControlFEStat::ModeSet(eStreamingMode mode, bool now) {
  return statFilter_ ? statFilter_->ModeSet(mode, now) : 0;
}

int CAlgoControlFEStat::ModeGet(eStreamingMode* mode) { return statFilter_ ? statFilter_->ModeGet(mode) : 0; }

int CAlgoControlFEStat::AEPixelThresholdSet(std::uint32_t low, std::uint32_t high, bool now) {
  return ToAll(&CAlgoControl::AEPixelThresholdSet, &CFEStat::AEPixelThresholdSet, low, high, now);
}

int CAlgoControlFEStat::AEWindowSet(int index, const sBTRect* window, bool now) {
  return ToAll(&CAlgoControl::AEWindowSet, &CFEStat::AEWindowSet, index, window, now);
}

int CAlgoControlFEStat::AEWindowGet(int index, sBTRect* window) {
  return Query(&CAlgoControl::AEWindowGet, &CFEStat::AEWindowGet, index, window);
}

int CAlgoControlFEStat::AEWindowEnable(int index, bool enable, bool now) {
  return ToAll(&CAlgoControl::AEWindowEnable, &CFEStat::AEWindowEnable, index, enable, now);
}

int CAlgoControlFEStat::AFPixelThresholdSet(std::uint32_t low, std::uint32_t high, bool now) {
  return ToAll(&CAlgoControl::AFPixelThresholdSet, &CFEStat::AFPixelThresholdSet, low, high, now);
}

int CAlgoControlFEStat::AFWindowSet(int index, const sBTRect* window, bool now) {
  return ToAll(&CAlgoControl::AFWindowSet, &CFEStat::AFWindowSet, index, window, now);
}

int CAlgoControlFEStat::AFWindowGet(int index, sBTRect* window) {
  return Query(&CAlgoControl::AFWindowGet, &CFEStat::AFWindowGet, index, window);
}

int CAlgoControlFEStat::AFWindowEnable(int index, bool enable, bool now) {
  return ToAll(&CAlgoControl::AFWindowEnable, &CFEStat::AFWindowEnable, index, enable, now);
}

int CAlgoControlFEStat::AFWindowsSet(const sCFEStatAFWindowsSet* windows, bool now) {
  return ToAll(&CAlgoControl::AFWindowsSet, &CFEStat::AFWindowsSet, windows, now);
}

int CAlgoControlFEStat::AWBWindowSet(int index, const sBTRect* window, bool now) {
  return ToAll(&CAlgoControl::AWBWindowSet, &CFEStat::AWBWindowSet, index, window, now);
}

int CAlgoControlFEStat::AWBWindowGet(int index, sBTRect* window) {
  return Query(&CAlgoControl::AWBWindowGet, &CFEStat::AWBWindowGet, index, window);
}

int CAlgoControlFEStat::AWBWindowEnable(int index, bool enable, bool now) {
  return ToAll(&CAlgoControl::AWBWindowEnable, &CFEStat::AWBWindowEnable, index, enable, now);
}

int CAlgoControlFEStat::DPRConfig(eFEStatsChannel channel, std::uint8_t threshold, std::uint16_t value, bool now) {
  return ToAll(&CAlgoControl::StatDPRConfig, &CFEStat::DPRConfig, channel, threshold, value, now);
}

int CAlgoControlFEStat::ComponentRegionSet(eCFEStatComponent component, const sBTRect* region, bool now) {
  return ToAll(&CAlgoControl::StatComponentRegionSet, &CFEStat::ComponentRegionSet, component, region, now);
}

int CAlgoControlFEStat::ComponentRegionGet(eCFEStatComponent component, sBTRect* region) {
  return Query(&CAlgoControl::StatComponentRegionGet, &CFEStat::ComponentRegionGet, component, region);
}

int CAlgoControlFEStat::ComponentEnable(eCFEStatComponent component, bool enable, bool now) {
  return ToAll(&CAlgoControl::StatComponentEnable, &CFEStat::ComponentEnable, component, enable, now);
}

int CAlgoControlFEStat::AWBAEPixelFilterSel(std::uint32_t window, const sCFEStatPixelFilterSelect* select, bool now) {
  return ToAll(&CAlgoControl::AWBAEPixelFilterSel, &CFEStat::AWBAEPixelFilterSel, window, select, now);
}

int CAlgoControlFEStat::TilePixelFilterSel(const sCFEStatPixelFilterSelect* select, bool now) {
  return ToAll(&CAlgoControl::StatTilePixelFilterSel, &CFEStat::TilePixelFilterSel, select, now);
}

int CAlgoControlFEStat::TileIntervalSet(std::uint16_t width, std::uint16_t height, bool now) {
  return ToAll(&CAlgoControl::StatTileIntervalSet, &CFEStat::TileIntervalSet, width, height, now);
}

int CAlgoControlFEStat::ConfigGet(sCFEStatConfig* config) {
  return Query(&CAlgoControl::StatConfigGet, &CFEStat::ConfigGet, config);
}

int CAlgoControlFEStat::LSCConfig(const sCLSCConfig* config, bool now) {
  return ToAll(&CAlgoControl::StatLSCConfig, &CFEStat::LSCConfig, config, now);
}

int CAlgoControlFEStat::PixelFilterConfig(const sCFEStatPixelFilterConfig* config) {
  return ToAll(&CAlgoControl::PixelFilterConfig, &CFEStat::PixelFilterConfig, config);
}

int CAlgoControlFEStat::BLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t black,
                                  std::uint32_t secondBlack, std::uint32_t lowClip, std::uint32_t highClip,
                                  std::uint32_t white, std::uint32_t bitDepth) {
  return ToAll(&CAlgoControl::StatBLCConfig, &CFEStat::BLCConfig, channel, gain, black, secondBlack, lowClip, highClip,
               white, bitDepth);
}

int CAlgoControlFEStat::IBLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t offset,
                                   std::uint32_t secondOffset, std::uint32_t lowClip, std::uint32_t highClip) {
  return ToAll(&CAlgoControl::StatIBLCConfig, &CFEStat::IBLCConfig, channel, gain, offset, secondOffset, lowClip,
               highClip);
}

int CAlgoControlFEStat::AFIBLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t offset,
                                     std::uint32_t secondOffset, std::uint32_t lowClip, std::uint32_t highClip) {
  return ToAll(&CAlgoControl::StatAFIBLCConfig, &CFEStat::AFIBLCConfig, channel, gain, offset, secondOffset, lowClip,
               highClip);
}

int CAlgoControlFEStat::CSCConfigSet(const sFEStatCSCConfig* config) {
  return ToAll(&CAlgoControl::StatCSCConfigSet, &CFEStat::CSCConfigSet, config);
}

int CAlgoControlFEStat::CSCConfigGet(sFEStatCSCConfig* config) {
  return Query(&CAlgoControl::StatCSCConfigGet, &CFEStat::CSCConfigGet, config);
}

int CAlgoControlFEStat::CSC2ConfigSet(const sFEStatCSC2Config* config) {
  return ToAll(&CAlgoControl::StatCSC2ConfigSet, &CFEStat::CSC2ConfigSet, config);
}

int CAlgoControlFEStat::CSC2ConfigGet(sFEStatCSC2Config* config) {
  return Query(&CAlgoControl::StatCSC2ConfigGet, &CFEStat::CSC2ConfigGet, config);
}

int CAlgoControlFEStat::ColorHistConfigSet(const sFEStatColorHistConfig* config) {
  return ToAll(&CAlgoControl::StatColorHistConfigSet, &CFEStat::ColorHistConfigSet, config);
}

int CAlgoControlFEStat::ColorHistConfigGet(sFEStatColorHistConfig* config) {
  return Query(&CAlgoControl::StatColorHistConfigGet, &CFEStat::ColorHistConfigGet, config);
}

int CAlgoControlFEStat::CSCGammaSet(const std::uint16_t* table, std::uint16_t count) {
  return ToAll(&CAlgoControl::StatCSCGammaSet, &CFEStat::CSCGammaSet, table, count);
}

int CAlgoControlFEStat::Hist0ConfigSet(const sCFEStatHist0Config* config) {
  return ToAll(&CAlgoControl::StatHist0ConfigSet, &CFEStat::Hist0ConfigSet, config);
}

int CAlgoControlFEStat::Hist0ConfigGet(sCFEStatHist0Config* config) {
  return Query(&CAlgoControl::StatHist0ConfigGet, &CFEStat::Hist0ConfigGet, config);
}

int CAlgoControlFEStat::Hist1ConfigSet(const sCFEStatHist1Config* config) {
  return ToAll(&CAlgoControl::StatHist1ConfigSet, &CFEStat::Hist1ConfigSet, config);
}

int CAlgoControlFEStat::Hist1ConfigGet(sCFEStatHist1Config* config) {
  return Query(&CAlgoControl::StatHist1ConfigGet, &CFEStat::Hist1ConfigGet, config);
}

int CAlgoControlFEStat::StatPixelOutputConfig(eFEStatsPixelOutputDest destination, eFEStatsPixelOutputSrc source) {
  return ToAll(&CAlgoControl::StatPixelOutputConfig, &CFEStat::StatPixelOutputConfig, destination, source);
}

int CAlgoControlFEStat::InputSizeConfig(std::uint32_t width, std::uint32_t height) {
  return ToAll(&CAlgoControl::StatInputSizeConfig, &CFEStat::InputSizeConfig, width, height);
}

int CAlgoControlFEStat::ColorHistCapture(std::uint32_t* histogram) {
  return ToAll(&CAlgoControl::StatColorHistCapture, &CFEStat::ColorHistCapture, histogram);
}

int CAlgoControlFEStat::AF4FDWindowSet(std::uint16_t index, std::uint16_t value, bool now) {
  return ToAll(&CAlgoControl::AF4FDWindowSet, &CFEStat::AF4FDWindowSet, index, value, now);
}

int CAlgoControlFEStat::AF4FDEnableSet(bool enable, bool now) {
  return ToAll(&CAlgoControl::AF4FDEnableSet, &CFEStat::AF4FDEnableSet, enable, now);
}

int CAlgoControlFEStat::AFFloatingWindowSet(std::uint16_t windowMask, bool now) {
  return ToAll(&CAlgoControl::AFFloatingWindowSet, &CFEStat::AFFloatingWindowSet, windowMask, now);
}

int CAlgoControlFEStat::CropScaleWindowSet(std::uint16_t width, std::uint16_t height, const sBTRect* window, bool now) {
  return ToAll(&CAlgoControl::StatCropScaleWindowSet, &CFEStat::CropScaleWindowSet, width, height, window, now);
}

int CAlgoControlFEStat::AF2DFilterCoefSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                          const std::int16_t* coefficients) {
  return ToAll(&CAlgoControl::AF2DFilterCoefSet, &CFEStat::AF2DFilterCoefSet, space, filter, coefficients);
}

int CAlgoControlFEStat::AF2DFilterCoefGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter,
                                          std::int16_t* coefficients) {
  return Query(&CAlgoControl::AF2DFilterCoefGet, &CFEStat::AF2DFilterCoefGet, space, filter, coefficients);
}

int CAlgoControlFEStat::StatInDMAGo(bool now) { return statFilter_ ? statFilter_->StatInDMAGo(now) : 0; }

int CAlgoControlFEStat::AFHorzFiltCoefSet(const std::int16_t* coefficients) {
  return ToAll(&CAlgoControl::AFHorzFiltCoefSet, &CFEStat::AFHorzFiltCoefSet, coefficients);
}

int CAlgoControlFEStat::AFHorzFiltEnableSet(bool filter0, bool filter1, bool filter2, bool filter3) {
  return ToAll(&CAlgoControl::AFHorzFiltEnableSet, &CFEStat::AFHorzFiltEnableSet, filter0, filter1, filter2, filter3);
}

int CAlgoControlFEStat::AFHorzFiltSumModeSet(std::uint16_t window, bool filter0, bool filter1, bool filter2,
                                             bool filter3) {
  return ToAll(&CAlgoControl::AFHorzFiltSumModeSet, &CFEStat::AFHorzFiltSumModeSet, window, filter0, filter1, filter2,
               filter3);
}

int CAlgoControlFEStat::AFHorzFiltThdSet(std::uint16_t filter0, std::uint16_t filter1, std::uint16_t filter2,
                                         std::uint16_t filter3) {
  return ToAll(&CAlgoControl::AFHorzFiltThdSet, &CFEStat::AFHorzFiltThdSet, filter0, filter1, filter2, filter3);
}

int CAlgoControlFEStat::ThumbnailConfigSet(const sCFEStatThumbnailConfig* config, bool now) {
  return ToAll(&CAlgoControl::StatThumbnailConfigSet, &CFEStat::ThumbnailConfigSet, config, now);
}

int CAlgoControlFEStat::ThumbnailDownsampleSet(std::uint16_t stepX, std::uint16_t stepY, bool now) {
  return ToAll(&CAlgoControl::StatThumbnailDownsampleSet, &CFEStat::ThumbnailDownsampleSet, stepX, stepY, now);
}

int CAlgoControlFEStat::LocalhistConfigSet(const sCFEStatLocalhistConfig* config, bool now) {
  return ToAll(&CAlgoControl::StatLocalhistConfigSet, &CFEStat::LocalhistConfigSet, config, now);
}

int CAlgoControlFEStat::AFWindow4BracketCaptureSet(int index, const sBTRect* window, bool now) {
  return ToAll(&CAlgoControl::AFWindow4BracketCaptureSet, &CFEStat::AFWindow4BracketCaptureSet, index, window, now);
}

int CAlgoControlFEStat::AFWindow4BracketCaptureConfigured(bool now) {
  return ToAll(&CAlgoControl::AFWindow4BracketCaptureConfigured, &CFEStat::AFWindow4BracketCaptureConfigured, now);
}

int CAlgoControlFEStat::FPNSConfigSet(const sCFEStatFPNSConfig* config, bool now) {
  return ToAll(&CAlgoControl::FPNSConfigSet, &CFEStat::FPNSConfigSet, config, now);
}

int CAlgoControlFEStat::FPNSSizeSet(const sBTRect* region, const sCFEStatFPNSSize* size, bool now) {
  return ToAll(&CAlgoControl::FPNSSizeSet, &CFEStat::FPNSSizeSet, region, size, now);
}

int CAlgoControlFEStat::RegisterBankOpModeSet(eBankOpMode mode) {
  return statFilter_ ? statFilter_->RegisterBankOpModeSet(mode) : 0;
}

int CAlgoControlFEStat::LocalHistMetaDataEnable(bool enable) {
  return ToAll(&CAlgoControl::StatLocalHistMetaDataEnable, &CFEStat::LocalHistMetaDataEnable, enable);
}

int CAlgoControlFEStat::SlinMemSet(const std::uint32_t* table, std::uint16_t count, std::uint16_t start) {
  return ToAll(&CAlgoControl::StatSlinMemSet, &CFEStat::SlinMemSet, table, count, start);
}

int CAlgoControlFEStat::OutputStatsConfig(const sCFEStatsOutConfig* config, bool now) {
  return ToAll(&CAlgoControl::OutputStatsConfig, &CFEStat::OutputStatsConfig, config, now);
}

int CAlgoControlFEStat::DecimationConfig(std::uint8_t shiftX, std::uint8_t shiftY) {
  return ToAll(&CAlgoControl::StatDecimationConfig, &CFEStat::DecimationConfig, shiftX, shiftY);
}

int CAlgoControlFEStat::DecimationClipPreserveSet(bool enable) {
  return ToAll(&CAlgoControl::StatDecimationClipPreserveSet, &CFEStat::DecimationClipPreserveSet, enable);
}

int CAlgoControlFEStat::AFBayerYSumModeSet(std::uint16_t windowMask, std::uint8_t mode, std::uint8_t value) {
  return ToAll(&CAlgoControl::AFBayerYSumModeSet, &CFEStat::AFBayerYSumModeSet, windowMask, mode, value);
}

int CAlgoControlFEStat::AFSumEnableSet(bool enable) {
  return ToAll(&CAlgoControl::AFSumEnableSet, &CFEStat::AFSumEnableSet, enable);
}

int CAlgoControlFEStat::AFSum2EnableSet(bool enable) {
  return ToAll(&CAlgoControl::AFSum2EnableSet, &CFEStat::AFSum2EnableSet, enable);
}

int CAlgoControlFEStat::AFCountValidPixEnableSet(bool enable) {
  return ToAll(&CAlgoControl::AFCountValidPixEnableSet, &CFEStat::AFCountValidPixEnableSet, enable);
}

int CAlgoControlFEStat::AFCamYSumModeSet(std::uint16_t windowMask, std::uint8_t mode, std::uint8_t value) {
  return ToAll(&CAlgoControl::AFCamYSumModeSet, &CFEStat::AFCamYSumModeSet, windowMask, mode, value);
}

int CAlgoControlFEStat::AFCamYOutputFunctionSet(std::uint8_t function0, std::uint8_t function1, std::uint8_t function2,
                                                std::uint8_t function3) {
  return ToAll(&CAlgoControl::AFCamYOutputFunctionSet, &CFEStat::AFCamYOutputFunctionSet, function0, function1,
               function2, function3);
}

int CAlgoControlFEStat::AFBayerYOutputFunctionSet(std::uint8_t function0, std::uint8_t function1,
                                                  std::uint8_t function2, std::uint8_t function3,
                                                  std::uint8_t function4, std::uint8_t function5) {
  return ToAll(&CAlgoControl::AFBayerYOutputFunctionSet, &CFEStat::AFBayerYOutputFunctionSet, function0, function1,
               function2, function3, function4, function5);
}

int CAlgoControlFEStat::PDPInfoSet(const PDAF::Sensor& sensor) {
  return ToAll(&CAlgoControl::StatPDPInfoSet, &CFEStat::PDPInfoSet, sensor);
}

int CAlgoControlFEStat::StatZoomUpdate(std::uint16_t width, std::uint16_t height, const sBTRect* cropScale,
                                       std::uint16_t tileWidth, std::uint16_t tileHeight, const sBTRect* tiles,
                                       const sBTRect* afTiles, const sBTRect* histogram, const sBTRect* thumbnail,
                                       std::uint16_t thumbnailStepX, std::uint16_t thumbnailStepY) {
  return ToAll(&CAlgoControl::StatZoomUpdate, &CFEStat::StatZoomUpdate, width, height, cropScale, tileWidth, tileHeight,
               tiles, afTiles, histogram, thumbnail, thumbnailStepX, thumbnailStepY);
}

int CAlgoControlFEStat::RawAvgModeEnable(bool enable) {
  return ToAll(&CAlgoControl::RawAvgModeEnable, &CFEStat::RawAvgModeEnable, enable);
}

int CAlgoControlFEStat::AF4FDSourceSet(bool enable, std::uint64_t sourceChannel, bool now) {
  return ToAll(&CAlgoControl::AF4FDSourceSet, &CFEStat::AF4FDSourceSet, enable, sourceChannel, now);
}

int CAlgoControlFEStat::AF4FDSourceGet(std::uint64_t* sourceChannel, bool now) {
  return ToAll(&CAlgoControl::AF4FDSourceGet, &CFEStat::AF4FDSourceGet, sourceChannel, now);
}

int CAlgoControlFEStat::PreScaleSet(std::uint32_t scaleX, std::uint32_t scaleY, std::uint16_t maxWidth,
                                    std::uint16_t maxHeight) {
  return statFilter_ ? statFilter_->PreScaleSet(scaleX, scaleY, maxWidth, maxHeight) : 0;
}

int CAlgoControlFEStat::TileSetup(std::uint16_t tileWidth, std::uint16_t tileHeight, const sBTRect* region, bool now) {
  const int result = ToAlgoControl(&CAlgoControl::StatTileSetup, tileWidth, tileHeight, region);
  return result | (statFilter_ ? statFilter_->TileSetup(tileWidth, tileHeight, region, now) : 0);
}

int CAlgoControlFEStat::AFTileSetup(const sBTRect* region, bool now) {
  const int result = ToAlgoControl(&CAlgoControl::StatAFTileSetup, region);
  return result | (statFilter_ ? statFilter_->AFTileSetup(region, now) : 0);
}
