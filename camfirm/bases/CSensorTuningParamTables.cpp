// The tables of a sensor without tuning of its own. No module has been measured yet, so they are neutral, or equal to
// what the algorithms start with.
#include <algorithm>

#include "camfirm/bases/CSensorTuningParam.h"
#include "camfirm/bases/DefectRecords.h"
#include "camfirm/bases/FocusParams.h"
#include "camfirm/bases/RawTuningRecords.h"

// No block of this chip generation reads these.
const void* CSensorTuningParam::SNFSettings() { return nullptr; }
const void* CSensorTuningParam::SNFRadialGains() { return nullptr; }
const void* CSensorTuningParam::DPCTq6Settings() { return nullptr; }
const void* CSensorTuningParam::DPCTq7Settings() { return nullptr; }
const void* CSensorTuningParam::DemosaicParam() { return nullptr; }
const void* CSensorTuningParam::YSharpeningParam() { return nullptr; }
const void* CSensorTuningParam::CSParam() { return nullptr; }
const void* CSensorTuningParam::CNRParam() { return nullptr; }
const void* CSensorTuningParam::TNRCoreParam(std::uint32_t, bool) { return nullptr; }

const sLuxCalcParams* CSensorTuningParam::LuxCalcParams() {
  static constexpr sLuxCalcParams kDefault;
  return &kDefault;
}

const sAWBTuningParams* CSensorTuningParam::AWBParameters() {
  static constexpr sAWBTuningParams kDefault;
  return &kDefault;
}

const sFocusPeakTrackingSpeedTable* CSensorTuningParam::PeakTrackingSpeedTable() {
  static constexpr sFocusPeakTrackingSpeedTable kDefault;
  return &kDefault;
}

const sCTFTuning* CSensorTuningParam::CTFTuningParamGet() {
  static constexpr sCTFTuning kDefault;
  return &kDefault;
}

// The gain over the distance from the optical centre. The module's own calibration needs no correction.
const double* CSensorTuningParam::LSCPolynomialCoeffGet(std::uint16_t) {
  static constexpr double kFlat[7] = {1};
  return kFlat;
}

// Binning moves the centres of the four colour samples a quarter of a pixel towards each other. The kernels move them
// back.
const sHRDSetting* CSensorTuningParam::HRDSetting(bool binned) {
  static constexpr sHRDSetting kFull = {};
  static constexpr sHRDSetting kBinned = {.enable = 0, .useTableKernels = 1, .values = {}};
  return binned ? &kBinned : &kFull;
}

const sBCFPurpleFringeCoeff* CSensorTuningParam::BCFPurpleFringeCoeffGet() {
  static constexpr sBCFPurpleFringeCoeff kNone = {};
  return &kNone;
}

const sRVFSetting* CSensorTuningParam::RVFSetting() {
  static constexpr sRVFSetting kOff = {};
  return &kOff;
}

const sRNFSettings* CSensorTuningParam::RNFSettings() {
  static constexpr sRNFSettings kOnePixel = {1 << 16};
  return &kOnePixel;
}

const sFSCLSetting* CSensorTuningParam::FSCLSetting(std::uint32_t, std::uint16_t) {
  static constexpr sFSCLSetting kDefault = [] {
    constexpr std::uint16_t kUnityGain = 512;
    sFSCLSetting setting;
    std::ranges::fill(setting.highFrequency, kUnityGain);
    return setting;
  }();
  return &kDefault;
}

// Noise is filtered more in the dark. Light levels are in lux, or 16 times the base-2 logarithm of lux.
const sLATable* CSensorTuningParam::LuxAdaptationTable(std::uint32_t luxScale) {
  static constexpr sLATable kLinear = {3, 0, {5, 50, 400}, {192, 160, 128}};
  static constexpr sLATable kLogarithmic = {3, 0, {37, 90, 138}, {192, 160, 128}};
  return luxScale != 0 ? &kLogarithmic : &kLinear;
}

// Defects stand out in the dark. A still is corrected less, to keep its finest detail.
const sDPCLux2KnobTable* CSensorTuningParam::DPCLux2KnobTable(bool still) {
  static constexpr sDPCLux2KnobTable kVideo = {3, {5, 50, 400}, {192, 160, 128}};
  static constexpr sDPCLux2KnobTable kStill = {3, {5, 50, 400}, {160, 144, 128}};
  return still ? &kStill : &kVideo;
}

const sDPCKnob2SettingsTable* CSensorTuningParam::DPCKnob2SettingsTable(bool) {
  static constexpr sDPCKnob2SettingsTable kNone;
  return &kNone;
}
