#include "camfirm/filters/FESTAT/CFEStat.h"

// UNBUILT: the command and input queues.
CFEStat::CFEStat(const char* name, CObject* parent, int priority, std::uint64_t queueDepth, std::uint64_t channel,
                 std::uint64_t inputs, std::uint64_t outputs, std::uint64_t pools)
    : CFilter(name, parent, priority, inputs, outputs, pools), channel_(channel), queueDepth_(queueDepth) {}

// UNBUILT: every operation below sends its command to the filter's task.
int CFEStat::Reset(bool) { return 0; }
int CFEStat::ModeSet(eStreamingMode, bool) { return 0; }
int CFEStat::ModeGet(eStreamingMode*) { return 0; }
int CFEStat::AEPixelThresholdSet(std::uint32_t, std::uint32_t, bool) { return 0; }
int CFEStat::AEWindowSet(int, const sBTRect*, bool) { return 0; }
int CFEStat::AEWindowGet(int, sBTRect*) { return 0; }
int CFEStat::AEWindowEnable(int, bool, bool) { return 0; }
int CFEStat::AFPixelThresholdSet(std::uint32_t, std::uint32_t, bool) { return 0; }
int CFEStat::AFWindowSet(int, const sBTRect*, bool) { return 0; }
int CFEStat::AFWindowGet(int, sBTRect*) { return 0; }
int CFEStat::AFWindowEnable(int, bool, bool) { return 0; }
int CFEStat::AFWindowsSet(const sCFEStatAFWindowsSet*, bool) { return 0; }
int CFEStat::AWBWindowSet(int, const sBTRect*, bool) { return 0; }
int CFEStat::AWBWindowGet(int, sBTRect*) { return 0; }
int CFEStat::AWBWindowEnable(int, bool, bool) { return 0; }
int CFEStat::DPRConfig(eFEStatsChannel, std::uint8_t, std::uint16_t, bool) { return 0; }
int CFEStat::ComponentRegionSet(eCFEStatComponent, const sBTRect*, bool) { return 0; }
int CFEStat::ComponentRegionGet(eCFEStatComponent, sBTRect*) { return 0; }
int CFEStat::ComponentEnable(eCFEStatComponent, bool, bool) { return 0; }
int CFEStat::AWBAEPixelFilterSel(std::uint32_t, const sCFEStatPixelFilterSelect*, bool) { return 0; }
int CFEStat::TilePixelFilterSel(const sCFEStatPixelFilterSelect*, bool) { return 0; }
int CFEStat::TileIntervalSet(std::uint16_t, std::uint16_t, bool) { return 0; }
int CFEStat::ConfigGet(sCFEStatConfig* config) {
  config->size = kFEStatsTileOffset;
  config->alignment = kFEStatsAlignment;
  return 0;
}
int CFEStat::LSCConfig(const sCLSCConfig*, bool) { return 0; }
int CFEStat::PixelFilterConfig(const sCFEStatPixelFilterConfig*) { return 0; }
int CFEStat::BLCConfig(eColorChannel, std::uint16_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                       std::uint32_t, std::uint32_t) {
  return 0;
}
int CFEStat::IBLCConfig(eColorChannel, std::uint16_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {
  return 0;
}
int CFEStat::AFIBLCConfig(eColorChannel, std::uint16_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {
  return 0;
}
int CFEStat::CSCConfigSet(const sFEStatCSCConfig*) { return 0; }
int CFEStat::CSCConfigGet(sFEStatCSCConfig*) { return 0; }
int CFEStat::CSC2ConfigSet(const sFEStatCSC2Config*) { return 0; }
int CFEStat::CSC2ConfigGet(sFEStatCSC2Config*) { return 0; }
int CFEStat::ColorHistConfigSet(const sFEStatColorHistConfig*) { return 0; }
int CFEStat::ColorHistConfigGet(sFEStatColorHistConfig*) { return 0; }
int CFEStat::CSCGammaSet(const std::uint16_t*, std::uint16_t) { return 0; }
int CFEStat::Hist0ConfigSet(const sCFEStatHist0Config*) { return 0; }
int CFEStat::Hist0ConfigGet(sCFEStatHist0Config*) { return 0; }
int CFEStat::Hist1ConfigSet(const sCFEStatHist1Config*) { return 0; }
int CFEStat::Hist1ConfigGet(sCFEStatHist1Config*) { return 0; }
int CFEStat::StatPixelOutputConfig(eFEStatsPixelOutputDest, eFEStatsPixelOutputSrc) { return 0; }
int CFEStat::InputSizeConfig(std::uint32_t, std::uint32_t) { return 0; }
int CFEStat::ColorHistCapture(std::uint32_t*) { return 0; }
int CFEStat::AF4FDWindowSet(std::uint16_t, std::uint16_t, bool) { return 0; }
int CFEStat::AF4FDEnableSet(bool, bool) { return 0; }
int CFEStat::AFFloatingWindowSet(std::uint16_t, bool) { return 0; }
int CFEStat::CropScaleWindowSet(std::uint16_t, std::uint16_t, const sBTRect*, bool) { return 0; }
int CFEStat::AF2DFilterCoefSet(eFEAF2DFitlerColorSpace, std::uint16_t, const std::int16_t*) { return 0; }
int CFEStat::AF2DFilterCoefGet(eFEAF2DFitlerColorSpace, std::uint16_t, std::int16_t*) { return 0; }
int CFEStat::StatInDMAGo(bool) { return 0; }
int CFEStat::AFHorzFiltCoefSet(const std::int16_t*) { return 0; }
int CFEStat::AFHorzFiltEnableSet(bool, bool, bool, bool) { return 0; }
int CFEStat::AFHorzFiltSumModeSet(std::uint16_t, bool, bool, bool, bool) { return 0; }
int CFEStat::AFHorzFiltThdSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) { return 0; }
int CFEStat::ThumbnailConfigSet(const sCFEStatThumbnailConfig*, bool) { return 0; }
int CFEStat::ThumbnailDownsampleSet(std::uint16_t, std::uint16_t, bool) { return 0; }
int CFEStat::LocalhistConfigSet(const sCFEStatLocalhistConfig*, bool) { return 0; }
int CFEStat::AFWindow4BracketCaptureSet(int, const sBTRect*, bool) { return 0; }
int CFEStat::AFWindow4BracketCaptureConfigured(bool) { return 0; }
int CFEStat::FPNSConfigSet(const sCFEStatFPNSConfig*, bool) { return 0; }
int CFEStat::FPNSSizeSet(const sBTRect*, const sCFEStatFPNSSize*, bool) { return 0; }
int CFEStat::RegisterBankOpModeSet(eBankOpMode) { return 0; }
int CFEStat::LocalHistMetaDataEnable(bool) { return 0; }
int CFEStat::SlinMemSet(const std::uint32_t*, std::uint16_t, std::uint16_t) { return 0; }
int CFEStat::OutputStatsConfig(const sCFEStatsOutConfig*, bool) { return 0; }
int CFEStat::DecimationConfig(std::uint8_t, std::uint8_t) { return 0; }
int CFEStat::DecimationClipPreserveSet(bool) { return 0; }
int CFEStat::AFBayerYSumModeSet(std::uint16_t, std::uint8_t, std::uint8_t) { return 0; }
int CFEStat::AFSumEnableSet(bool) { return 0; }
int CFEStat::AFSum2EnableSet(bool) { return 0; }
int CFEStat::AFCountValidPixEnableSet(bool) { return 0; }
int CFEStat::AFCamYSumModeSet(std::uint16_t, std::uint8_t, std::uint8_t) { return 0; }
int CFEStat::AFCamYOutputFunctionSet(std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t) { return 0; }
int CFEStat::AFBayerYOutputFunctionSet(std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t,
                                       std::uint8_t) {
  return 0;
}
int CFEStat::PDPInfoSet(const PDAF::Sensor&) { return 0; }
int CFEStat::StatZoomUpdate(std::uint16_t, std::uint16_t, const sBTRect*, std::uint16_t, std::uint16_t, const sBTRect*,
                            const sBTRect*, const sBTRect*, const sBTRect*, std::uint16_t, std::uint16_t) {
  return 0;
}
int CFEStat::RawAvgModeEnable(bool) { return 0; }
int CFEStat::AF4FDSourceSet(bool, std::uint64_t, bool) { return 0; }
int CFEStat::AF4FDSourceGet(std::uint64_t*, bool) { return 0; }
int CFEStat::PreScaleSet(std::uint32_t, std::uint32_t, std::uint16_t, std::uint16_t) { return 0; }
int CFEStat::TileSetup(std::uint16_t, std::uint16_t, const sBTRect*, bool) { return 0; }
int CFEStat::AFTileSetup(const sBTRect*, bool) { return 0; }
