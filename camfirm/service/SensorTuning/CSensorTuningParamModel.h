#pragma once

#include "camfirm/service/SensorTuning/SensorModelTuning.h"

// Answers the tuning queries from a model's description.
class CSensorTuningParamModel : public CSensorTuningParam {
 public:
  CSensorTuningParamModel(const char* name, CObject* parent, const tuning::Model& model);

  const sLuxCalcParams* LuxCalcParams() override;
  const sAWBTuningParams* AWBParameters() override;
  const sToneCurveLuxAdapationTable* ToneCurveLuxAdapationTable() override;
  const sLSCModulationTable* LSCModulationTable() override;
  const sLSCLuxModulationTable* LSCLuxModulationTable() override;
  const sHRDSetting* HRDSetting(bool binned) override;
  const sBCFPurpleFringeCoeff* BCFPurpleFringeCoeffGet() override;
  const void* DPCTq6Settings() override;
  const void* DPCTq7Settings() override;
  const void* SNFSettings() override;
  const void* CNRParam() override;
  const void* TNRCoreParam(std::uint32_t configuration, bool still) override;
  const void* DemosaicParam() override;
  const sRVFSetting* RVFSetting() override;
  const sFSCLSetting* FSCLSetting(std::uint32_t configuration, std::uint16_t gain) override;
  const sLATable* LuxAdaptationTable(std::uint32_t luxScale) override;
  const sFocusPeakTrackingSpeedTable* PeakTrackingSpeedTable() override;
  sAfStatsConfig* GetAfStatsConfig() override;
  const double* LSCPolynomialCoeffGet(std::uint16_t configuration) override;

  int MaxGainCap(std::uint32_t configuration, std::uint32_t* gain) override;
  int ExposureLimit(std::uint32_t* minRatio, std::uint32_t* maxRatio) override;
  std::uint16_t EVMinusGet(std::uint32_t connectionType) override;

  using CSensorTuningParam::BLCOffsetAdjustmentGet;
  std::int16_t BLCOffsetAdjustmentGet(const sMetaData* frame) override;
  void ZeroBiasGet(std::uint16_t* bias, std::uint32_t* range) override;
  void DynamicBLCSettingGet(std::uint16_t configuration, bool* enable) override;
  std::uint32_t NoiseModelScaleFactorGet(bool first, bool second, std::uint16_t configuration) override;
  void IspNrSharpeningGet(sIspNrSharpeningTuning* knobs, bool still, bool temporalFilter, std::uint32_t binningV,
                          std::uint32_t binningH, float gain) override;
  void SNFKnobAdjust(const sMetaData* frame, bool force, std::uint8_t& knob) override;
  bool EnableStaticCLUT() override;

  const sIspConfigurationParam& IspConfigurationParamGet(std::uint32_t configuration) override;
  void StatDecimationGet(std::uint16_t configuration, std::uint16_t frameRate, std::uint8_t* horizontal,
                         std::uint8_t* vertical, bool force) override;
  bool EnableSBS(std::uint16_t configuration) override { return model_.sbs.Has(configuration); }
  bool EnableFHS(std::uint16_t configuration) override { return model_.fhs.Has(configuration); }
  bool UseAlgoCtrlDecimation(std::uint16_t configuration) override {
    return model_.algoControlDecimation.Has(configuration);
  }

  void CropOptionGet(std::uint16_t configuration, bool* sensorCrop, bool* ispCrop, std::uint16_t* sensorAlignX,
                     std::uint16_t* sensorAlignY, std::uint16_t* ispAlignX, std::uint16_t* ispAlignY) override;
  // The zoom has 1024 as 1.0. The limit is what the sensor may crop at each side, and the padding is the size that the
  // fusion of two cameras needs.
  void SensorCropLimitGet(std::uint16_t configuration, std::uint16_t width, std::uint16_t height, std::uint16_t zoom,
                          std::uint16_t* limitX, std::uint16_t* limitY) override;
  void FusionPaddingRequirementGet(std::uint16_t configuration, std::uint16_t width, std::uint16_t height,
                                   std::uint16_t zoom, std::uint16_t* paddingX, std::uint16_t* paddingY) override;
  void SensorCropUseCaseGet(bool* cropped) override { *cropped = model_.keepsSensorCrop; }

  bool AFFrameSkippingOverrideSupported(std::uint16_t configuration) override {
    return model_.afFrameSkipping.Has(configuration);
  }
  bool MSEstimatorDefaultSlopeGet(float* slope) override;
  bool MSEstimatorDefaultOffsetGet(float* offset) override;
  bool MSEstimatorConfigGet(MasterSlaveAFEstimatorConfigParams* parameters) override;

 private:
  // Returns the platform's table, or else the model's, or else the default.
  template <typename Slot, typename Table>
  Table* Own(Slot slot, Table* byDefault) const;

  const tuning::Model& model_;
};

// The tuning of one model, whose Create stands beside the driver's probe in the discovery tables.
template <const tuning::Model& model>
class CSensorTuningParamOf : public CSensorTuningParamModel {
 public:
  CSensorTuningParamOf(const char* name, CObject* parent) : CSensorTuningParamModel(name, parent, model) {}
  static CSensorTuningParam* Create(const char* name, CObject* parent) {
    return new CSensorTuningParamModel(name, parent, model);
  }
};

// Declares tuning::kIMX229 and CSensorTuningParamIMX229, and so on.
#define SENSOR_MODEL(name)    \
  namespace tuning {          \
  extern const Model k##name; \
  }                           \
  using CSensorTuningParam##name = CSensorTuningParamOf<tuning::k##name>;
#include "camfirm/service/SensorTuning/SensorModels.inc"
#undef SENSOR_MODEL
