#pragma once

#include "camfirm/filters/FESTAT/CFEStatTq6.h"

class CAlgoControl;

// Takes a channel's statistics settings on behalf of whoever drives the block: algorithm control, the statistics
// filter, or both. It has no task, and owns none of the objects that it forwards to.
class CAlgoControlFEStat : public CFEStatTq6 {
 public:
  CAlgoControlFEStat(const char* name, CObject* parent, int priority, std::uint64_t channelCount,
                     std::uint64_t channel);

  // Any of the three may be null. It may be called again at any time.
  void InitHandle(CAlgoControl* primary, CAlgoControl* secondary, CFEStat* statFilter, std::uint32_t channel,
                  std::uint32_t statsIndex);

  // A setting goes to every bound object, and their results are combined. A query goes to the statistics filter, or
  // else to the primary instance, and fails if neither is bound. The mode, the input DMA, the register banks and the
  // pre-scaler concern the statistics filter alone.
  int ModeSet(eStreamingMode mode, bool now) override;
  int ModeGet(eStreamingMode* mode) override;
  int AEPixelThresholdSet(std::uint32_t low, std::uint32_t high, bool now) override;
  int AEWindowSet(int index, const sBTRect* window, bool now) override;
  int AEWindowGet(int index, sBTRect* window) override;
  int AEWindowEnable(int index, bool enable, bool now) override;
  int AFPixelThresholdSet(std::uint32_t low, std::uint32_t high, bool now) override;
  int AFWindowSet(int index, const sBTRect* window, bool now) override;
  int AFWindowGet(int index, sBTRect* window) override;
  int AFWindowEnable(int index, bool enable, bool now) override;
  int AFWindowsSet(const sCFEStatAFWindowsSet* windows, bool now) override;
  int AWBWindowSet(int index, const sBTRect* window, bool now) override;
  int AWBWindowGet(int index, sBTRect* window) override;
  int AWBWindowEnable(int index, bool enable, bool now) override;
  int DPRConfig(eFEStatsChannel channel, std::uint8_t threshold, std::uint16_t value, bool now) override;
  int ComponentRegionSet(eCFEStatComponent component, const sBTRect* region, bool now) override;
  int ComponentRegionGet(eCFEStatComponent component, sBTRect* region) override;
  int ComponentEnable(eCFEStatComponent component, bool enable, bool now) override;
  int AWBAEPixelFilterSel(std::uint32_t window, const sCFEStatPixelFilterSelect* select, bool now) override;
  int TilePixelFilterSel(const sCFEStatPixelFilterSelect* select, bool now) override;
  int TileIntervalSet(std::uint16_t width, std::uint16_t height, bool now) override;
  int ConfigGet(sCFEStatConfig* config) override;
  int LSCConfig(const sCLSCConfig* config, bool now) override;
  int PixelFilterConfig(const sCFEStatPixelFilterConfig* config) override;
  int BLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t black, std::uint32_t secondBlack,
                std::uint32_t lowClip, std::uint32_t highClip, std::uint32_t white, std::uint32_t bitDepth) override;
  int IBLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t offset, std::uint32_t secondOffset,
                 std::uint32_t lowClip, std::uint32_t highClip) override;
  int AFIBLCConfig(eColorChannel channel, std::uint16_t gain, std::uint32_t offset, std::uint32_t secondOffset,
                   std::uint32_t lowClip, std::uint32_t highClip) override;
  int CSCConfigSet(const sFEStatCSCConfig* config) override;
  int CSCConfigGet(sFEStatCSCConfig* config) override;
  int CSC2ConfigSet(const sFEStatCSC2Config* config) override;
  int CSC2ConfigGet(sFEStatCSC2Config* config) override;
  int ColorHistConfigSet(const sFEStatColorHistConfig* config) override;
  int ColorHistConfigGet(sFEStatColorHistConfig* config) override;
  int CSCGammaSet(const std::uint16_t* table, std::uint16_t count) override;
  int Hist0ConfigSet(const sCFEStatHist0Config* config) override;
  int Hist0ConfigGet(sCFEStatHist0Config* config) override;
  int Hist1ConfigSet(const sCFEStatHist1Config* config) override;
  int Hist1ConfigGet(sCFEStatHist1Config* config) override;
  int StatPixelOutputConfig(eFEStatsPixelOutputDest destination, eFEStatsPixelOutputSrc source) override;
  int InputSizeConfig(std::uint32_t width, std::uint32_t height) override;
  int ColorHistCapture(std::uint32_t* histogram) override;
  int AF4FDWindowSet(std::uint16_t index, std::uint16_t value, bool now) override;
  int AF4FDEnableSet(bool enable, bool now) override;
  int AFFloatingWindowSet(std::uint16_t windowMask, bool now) override;
  int CropScaleWindowSet(std::uint16_t width, std::uint16_t height, const sBTRect* window, bool now) override;
  int AF2DFilterCoefSet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, const std::int16_t* coefficients) override;
  int AF2DFilterCoefGet(eFEAF2DFitlerColorSpace space, std::uint16_t filter, std::int16_t* coefficients) override;
  int StatInDMAGo(bool now) override;
  int AFHorzFiltCoefSet(const std::int16_t* coefficients) override;
  int AFHorzFiltEnableSet(bool filter0, bool filter1, bool filter2, bool filter3) override;
  int AFHorzFiltSumModeSet(std::uint16_t window, bool filter0, bool filter1, bool filter2, bool filter3) override;
  int AFHorzFiltThdSet(std::uint16_t filter0, std::uint16_t filter1, std::uint16_t filter2,
                       std::uint16_t filter3) override;
  int ThumbnailConfigSet(const sCFEStatThumbnailConfig* config, bool now) override;
  int ThumbnailDownsampleSet(std::uint16_t stepX, std::uint16_t stepY, bool now) override;
  int LocalhistConfigSet(const sCFEStatLocalhistConfig* config, bool now) override;
  int AFWindow4BracketCaptureSet(int index, const sBTRect* window, bool now) override;
  int AFWindow4BracketCaptureConfigured(bool now) override;
  int FPNSConfigSet(const sCFEStatFPNSConfig* config, bool now) override;
  int FPNSSizeSet(const sBTRect* region, const sCFEStatFPNSSize* size, bool now) override;
  int RegisterBankOpModeSet(eBankOpMode mode) override;
  int LocalHistMetaDataEnable(bool enable) override;
  int SlinMemSet(const std::uint32_t* table, std::uint16_t count, std::uint16_t start) override;
  int OutputStatsConfig(const sCFEStatsOutConfig* config, bool now) override;
  int DecimationConfig(std::uint8_t shiftX, std::uint8_t shiftY) override;
  int DecimationClipPreserveSet(bool enable) override;
  int AFBayerYSumModeSet(std::uint16_t windowMask, std::uint8_t mode, std::uint8_t value) override;
  int AFSumEnableSet(bool enable) override;
  int AFSum2EnableSet(bool enable) override;
  int AFCountValidPixEnableSet(bool enable) override;
  int AFCamYSumModeSet(std::uint16_t windowMask, std::uint8_t mode, std::uint8_t value) override;
  int AFCamYOutputFunctionSet(std::uint8_t function0, std::uint8_t function1, std::uint8_t function2,
                              std::uint8_t function3) override;
  int AFBayerYOutputFunctionSet(std::uint8_t function0, std::uint8_t function1, std::uint8_t function2,
                                std::uint8_t function3, std::uint8_t function4, std::uint8_t function5) override;
  int PDPInfoSet(const PDAF::Sensor& sensor) override;
  int StatZoomUpdate(std::uint16_t width, std::uint16_t height, const sBTRect* cropScale, std::uint16_t tileWidth,
                     std::uint16_t tileHeight, const sBTRect* tiles, const sBTRect* afTiles, const sBTRect* histogram,
                     const sBTRect* thumbnail, std::uint16_t thumbnailStepX, std::uint16_t thumbnailStepY) override;
  int RawAvgModeEnable(bool enable) override;
  int AF4FDSourceSet(bool enable, std::uint64_t sourceChannel, bool now) override;
  int AF4FDSourceGet(std::uint64_t* sourceChannel, bool now) override;
  int PreScaleSet(std::uint32_t scaleX, std::uint32_t scaleY, std::uint16_t maxWidth, std::uint16_t maxHeight) override;
  int TileSetup(std::uint16_t tileWidth, std::uint16_t tileHeight, const sBTRect* region, bool now) override;
  int AFTileSetup(const sBTRect* region, bool now) override;

 private:
  int ToAlgoControl(auto operation, const auto&... arguments);
  int ToAll(auto operation, auto filterOperation, const auto&... arguments);
  int Query(auto operation, auto filterOperation, const auto&... arguments);

  CAlgoControl* primaryAlgoControl_ = nullptr;
  CAlgoControl* secondaryAlgoControl_ = nullptr;
  CFEStat* statFilter_ = nullptr;
  std::uint32_t boundChannel_ = 0;
  std::uint8_t statsIndex_ = 0;
};
