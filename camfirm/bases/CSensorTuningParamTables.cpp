// The tables of a sensor without tuning of its own.
#include "camfirm/bases/CSensorTuningParam.h"

// No block of this chip generation reads these.
const void* CSensorTuningParam::SNFSettings() { return nullptr; }
const void* CSensorTuningParam::SNFRadialGains() { return nullptr; }
const void* CSensorTuningParam::DPCTq6Settings() { return nullptr; }
const void* CSensorTuningParam::DemosaicParam() { return nullptr; }
const void* CSensorTuningParam::YSharpeningParam() { return nullptr; }
const void* CSensorTuningParam::CSParam() { return nullptr; }
const void* CSensorTuningParam::CNRParam() { return nullptr; }
const void* CSensorTuningParam::TNRCoreParam(std::uint32_t, bool) { return nullptr; }

const sCTFTuning* CSensorTuningParam::CTFTuningParamGet() {
  static constexpr sCTFTuning kDefault;
  return &kDefault;
}

// UNBUILT: the default tables below. Each comes with the algorithm that reads it, which defines its layout.
const sLuxCalcParams* CSensorTuningParam::LuxCalcParams() { return nullptr; }
const sAWBTuningParams* CSensorTuningParam::AWBParameters() { return nullptr; }
const double* CSensorTuningParam::LSCPolynomialCoeffGet(std::uint16_t) { return nullptr; }
const sHRDSetting* CSensorTuningParam::HRDSetting(bool) { return nullptr; }
const sBCFPurpleFringeCoeff* CSensorTuningParam::BCFPurpleFringeCoeffGet() { return nullptr; }
const void* CSensorTuningParam::DPCTq7Settings() { return nullptr; }
const void* CSensorTuningParam::DPCLux2KnobTable(bool) { return nullptr; }
const void* CSensorTuningParam::DPCKnob2SettingsTable(bool) { return nullptr; }
const sRNFSettings* CSensorTuningParam::RNFSettings() { return nullptr; }
const sRVFSetting* CSensorTuningParam::RVFSetting() { return nullptr; }
const sFSCLSetting* CSensorTuningParam::FSCLSetting(std::uint32_t, std::uint16_t) { return nullptr; }
const sLATable* CSensorTuningParam::LuxAdaptationTable(std::uint32_t) { return nullptr; }
const sFocusPeakTrackingSpeedTable* CSensorTuningParam::PeakTrackingSpeedTable() { return nullptr; }
