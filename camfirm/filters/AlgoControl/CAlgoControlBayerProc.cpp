// Forwards the settings of the raw blocks, from defective pixels and raw noise to lens shading.

#include "camfirm/bases/PDAF/Sensor.h"
#include "camfirm/filters/AlgoControl/AlgoControlProxies.h"
#include "camfirm/filters/AlgoControl/CAlgoControl.h"

int CAlgoControlBayerProc::DPCEnable(std::uint64_t channel, bool enable, bool now) {
  return Both(&CAlgoControl::DPCEnable, channel, enable, now);
}

int CAlgoControlBayerProc::DefectivePixelTableConfig(std::uint64_t channel, const void* table, std::uint32_t size,
                                                     eImageCaptureType type, std::uint32_t configuration) {
  return Both(&CAlgoControl::DefectivePixelTableConfig, channel, table, size, type, configuration);
}

int CAlgoControlBayerProc::BLCConfig(std::uint64_t channel, eColorChannel colour, std::uint16_t gain,
                                     std::uint32_t black, std::uint32_t secondBlack, std::uint32_t clip,
                                     std::uint32_t white, std::uint32_t bits) {
  return Both(&CAlgoControl::BLCConfig, channel, colour, gain, black, secondBlack, clip, white, bits);
}

int CAlgoControlBayerProc::RNFEnable(std::uint64_t channel, bool enable, bool now) {
  return Both(&CAlgoControl::RNFEnable, channel, enable, now);
}

int CAlgoControlBayerProc::RNFOptCenterSet(std::uint64_t channel, std::uint16_t x, std::uint16_t y) {
  return Both(&CAlgoControl::RNFOptCenterSet, channel, x, y);
}

int CAlgoControlBayerProc::RNFRadiusScaleSet(std::uint64_t channel, std::uint16_t scale) {
  return Both(&CAlgoControl::RNFRadiusScaleSet, channel, scale);
}

int CAlgoControlBayerProc::RNFBinningModeSet(std::uint64_t channel, std::uint8_t horizontal, std::uint8_t vertical) {
  return Both(&CAlgoControl::RNFBinningModeSet, channel, horizontal, vertical);
}

int CAlgoControlBayerProc::RNFKnobGainAdaptationEnable(std::uint64_t channel, bool enable) {
  return Both(&CAlgoControl::RNFKnobGainAdaptationEnable, channel, enable);
}

int CAlgoControlBayerProc::RNFKnobGainAdaptationTableSet(std::uint64_t channel, std::uint16_t count,
                                                         const std::uint16_t* gains, const std::uint8_t* knobs) {
  return Both(&CAlgoControl::RNFKnobGainAdaptationTableSet, channel, count, gains, knobs);
}

int CAlgoControlBayerProc::RNFKnobGainAdaptationTableGet(std::uint64_t channel, std::uint16_t* count,
                                                         std::uint16_t* gains, std::uint8_t* knobs) {
  return Primary(&CAlgoControl::RNFKnobGainAdaptationTableGet, channel, count, gains, knobs);
}

int CAlgoControlBayerProc::RNFRadialGainsInit(std::uint64_t channel, const std::uint16_t* gains) {
  return Both(&CAlgoControl::RNFRadialGainsInit, channel, gains);
}

int CAlgoControlBayerProc::RNFKnobSet(std::uint64_t channel, std::uint8_t knob) {
  return Both(&CAlgoControl::RNFKnobSet, channel, knob);
}

int CAlgoControlBayerProc::RNFKnobGet(std::uint64_t channel, std::uint8_t* knob) {
  return Primary(&CAlgoControl::RNFKnobGet, channel, knob);
}

int CAlgoControlBayerProc::FSCLCropSet(std::uint64_t channel, const sBTRect* crop) {
  return Both(&CAlgoControl::FSCLCropSet, channel, crop);
}

int CAlgoControlBayerProc::FSCLOutputSizeSet(std::uint64_t channel, std::uint16_t width, std::uint16_t height) {
  return Both(&CAlgoControl::FSCLOutputSizeSet, channel, width, height);
}

int CAlgoControlBayerProc::PDAFSensorSet(std::uint64_t channel, const PDAF::Sensor& sensor) {
  return Both(&CAlgoControl::PDAFSensorSet, channel, sensor);
}

int CAlgoControlBayerProc::LsParamsFullImageSet(std::uint64_t channel, const sCIspCmdVorteChLSCConfigure* params) {
  return Both(&CAlgoControl::LsParamsFullImageSet, channel, params);
}

int CAlgoControlBayerProc::FlashLsParamsFullImageSet(std::uint64_t channel,
                                                     const sCIspCmdVorteChFlashLSCConfigure* params) {
  return Both(&CAlgoControl::FlashLsParamsFullImageSet, channel, params);
}

int CAlgoControlBayerProc::LSParamsCroppedImageSet(std::uint64_t channel, const sLSParamsCropped* crop) {
  return Both(&CAlgoControl::LSParamsCroppedImageSet, channel, crop);
}

int CAlgoControlBayerProc::LensShadingModeSet(std::uint64_t channel, eLSMode mode) {
  return Both(&CAlgoControl::LensShadingModeSet, channel, mode);
}

int CAlgoControlBayerProc::ALSEnableSet(std::uint64_t channel, bool enable, eCIspALSMethod method) {
  return Both(&CAlgoControl::ALSEnableSet, channel, enable, method);
}

int CAlgoControlBayerProc::ALSCOperationModeSet(std::uint64_t channel, eALSCOpMode mode) {
  return Both(&CAlgoControl::ALSCOperationModeSet, channel, mode);
}

int CAlgoControlBayerProc::ALSPolynomialTableSet(std::uint64_t channel, std::uint8_t table, std::uint8_t count,
                                                 std::uint32_t value, const std::int64_t* coefficients) {
  return Both(&CAlgoControl::ALSPolynomialTableSet, channel, table, count, value, coefficients);
}

int CAlgoControlBayerProc::ALSTestPatternSet(std::uint64_t channel, eALSTestPattern pattern, bool now) {
  return Both(&CAlgoControl::ALSTestPatternSet, channel, pattern, now);
}

int CAlgoControlBayerProc::ALS2ProfileSet(std::uint64_t channel, const sCIspCmdChAls2ProfileSet* profile) {
  return Both(&CAlgoControl::ALS2ProfileSet, channel, profile);
}

int CAlgoControlBayerProc::ALSFastmodeEnable(std::uint64_t channel, bool enable) {
  return Both(&CAlgoControl::ALSFastmodeEnable, channel, enable);
}

int CAlgoControlBayerProc::FlashLSCEnable(std::uint64_t channel, bool enable) {
  return Both(&CAlgoControl::FlashLSCEnable, channel, enable);
}

int CAlgoControlBayerProc::SBSEnable(std::uint64_t channel, bool enable, bool) {
  return Both(&CAlgoControl::SBSEnable, channel, enable);
}
