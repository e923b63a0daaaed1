#include "camfirm/bases/CSensorTuningParam.h"

namespace {

constexpr std::uint32_t kGain1x = 4096;
constexpr sIspConfigurationParam kDefaultConfiguration;

}  // namespace

CSensorTuningParam* CSensorTuningParam::Create(const char* name, CObject* parent) {
  return new CSensorTuningParam(name, parent);
}

int CSensorTuningParam::MaxGainCap(std::uint32_t, std::uint32_t* gain) {
  *gain = kGain1x;
  return 0;
}

const sLuxCalcParams* CSensorTuningParam::LuxCalcParams() { return nullptr; }

const sAntiFlickerTuningParamters* CSensorTuningParam::FlickerParameters() { return nullptr; }

const void* CSensorTuningParam::LSCModulationTable() { return nullptr; }

const void* CSensorTuningParam::LSCLuxModulationTable() { return nullptr; }

const sToneCurveLuxAdapationTable* CSensorTuningParam::ToneCurveLuxAdapationTable() { return nullptr; }

const sToneCurveLuxAdapationTableBias* CSensorTuningParam::ToneCurveLuxAdaptationTableBias() { return nullptr; }

int CSensorTuningParam::ExposureLimit(std::uint32_t*, std::uint32_t*) { return -1; }

const sAWBTuningParams* CSensorTuningParam::AWBParameters() { return nullptr; }

const sFocusPeakTrackingSpeedTable* CSensorTuningParam::PeakTrackingSpeedTable() { return nullptr; }

const sIspConfigurationParam& CSensorTuningParam::IspConfigurationParamGet(std::uint32_t) {
  return kDefaultConfiguration;
}

std::uint32_t CSensorTuningParam::IDGet() { return 0; }
