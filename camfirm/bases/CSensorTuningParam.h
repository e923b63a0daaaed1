#pragma once

#include <cstdint>

#include "camfirm/bases/ExposureParams.h"
#include "camfirm/bases/SensorTuningRecords.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

class CImageSensor;
struct sLSCLuxModulationTable;
struct sLSCModulationTable;
struct MasterSlaveAFEstimatorConfigParams;
struct sBCFPurpleFringeCoeff;
struct sDPCKnob2SettingsTable;
struct sDPCLux2KnobTable;
struct sFSCLSetting;
struct sFocusPeakTrackingSpeedTable;
struct sHRDConfig;
struct sLATable;
struct sToneCurveLuxAdapationTable;
struct sToneCurveLuxAdapationTableBias;
struct sMetaData;
struct sRNFSettings;
struct sRVFConfig;

// The tuning's records for these two blocks are the drivers' configurations.
using sHRDSetting = sHRDConfig;
using sRVFSetting = sRVFConfig;

// The defaults keep their parameters' names, which document the interface.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-parameter"

// The image-quality tuning of one sensor model. This class has the defaults, and each model overrides what differs. A
// configuration is the index of the sensor's mode, and gains are 8.8 fixed point. Any task may ask; a caller treats a
// table that is null as "leave it".
class CSensorTuningParam : public CObject {
 public:
  // Properties that replace the black-level curve: write the count, then x and y of each point in turn, then enable.
  static constexpr std::uint32_t kPropertyBlcEnable = 3072;
  static constexpr std::uint32_t kPropertyBlcCount = 3073;
  static constexpr std::uint32_t kPropertyBlcValue = 3074;

  using CObject::CObject;
  ~CSensorTuningParam() override;
  static CSensorTuningParam* Create(const char* name, CObject* parent);

  virtual std::uint32_t IDGet() { return sensorId_; }
  void SetImageSensorHandle(CImageSensor* sensor) { sensor_ = sensor; }
  virtual int PropertyWrite(std::uint32_t id, std::uint32_t value);
  virtual int PropertyRead(std::uint32_t id, std::uint32_t* value);

  // Exposure.
  virtual int MaxDG(std::uint32_t configuration, std::uint32_t* gain);
  virtual int MaxGainCap(std::uint32_t configuration, std::uint32_t* gain);
  virtual int ExposureLimit(std::uint32_t* minRatio, std::uint32_t* maxRatio);  // of the HDR exposures; not 0: no limit
  virtual std::uint16_t EVMinusGet(std::uint32_t connectionType) { return 256; }
  virtual const sLuxCalcParams* LuxCalcParams();
  virtual const sAntiFlickerTuningParamters* FlickerParameters() { return nullptr; }
  virtual bool IsSlowSyncEnabled(const sMetaData* frame);

  // Colour, tone and shading.
  virtual const sAWBTuningParams* AWBParameters();
  virtual void CCMLuxClipAdjust(const std::uint16_t* clips) {}
  virtual bool EnableStaticCLUT() { return false; }
  virtual const sToneCurveLuxAdapationTable* ToneCurveLuxAdapationTable();  // one for each of the tone curve's five
  virtual const sToneCurveLuxAdapationTableBias* ToneCurveLuxAdaptationTableBias();
  virtual const sLSCModulationTable* LSCModulationTable();
  virtual const sLSCLuxModulationTable* LSCLuxModulationTable();
  virtual const double* LSCPolynomialCoeffGet(std::uint16_t configuration);  // seven
  virtual const sHRDSetting* HRDSetting(bool binned);
  virtual const sBCFPurpleFringeCoeff* BCFPurpleFringeCoeffGet();

  // Black level.
  virtual std::int16_t BLCOffsetAdjustmentGet(const sMetaData* frame) { return 0; }
  // Interpolates the curve at the frame's gain. A curve that was uploaded and enabled takes its place.
  std::int16_t BLCOffsetAdjustmentGet(const sMetaData* frame, const sBLCTuningCurvePoint* curve) const;
  virtual void DynamicBLCSettingGet(std::uint16_t configuration, bool* enable) { *enable = false; }
  virtual void ZeroBiasGet(std::uint16_t* bias, std::uint32_t* range);

  // Defective pixels. DPCSettings chooses mode 1 for a bright scene at low gain, else 2.
  virtual void DPCSettings(std::uint32_t analogGain, std::uint32_t digitalGain, std::uint32_t ispGain,
                           std::uint32_t lux, std::uint32_t exposureMicroseconds, std::uint8_t* mode);
  virtual const void* DPCTq6Settings();
  virtual const void* DPCTq7Settings();
  virtual const sDPCLux2KnobTable* DPCLux2KnobTable(bool still);
  virtual const sDPCKnob2SettingsTable* DPCKnob2SettingsTable(bool still);
  virtual bool IsStaticDPCRequireForGeneralProcessing(std::uint16_t configuration) { return false; }

  // Noise and sharpening.
  virtual const void* SNFSettings();
  virtual const void* SNFRadialGains();
  virtual std::uint8_t SNFDefaultKnobGet() { return 128; }
  virtual void SNFKnobAdjust(const sMetaData* frame, bool still, std::uint8_t& knob) {}
  virtual const sRNFSettings* RNFSettings();
  virtual const sRVFSetting* RVFSetting();
  virtual const sFSCLSetting* FSCLSetting(std::uint32_t configuration, std::uint16_t gain);
  virtual const void* DemosaicParam();
  virtual const void* YSharpeningParam();
  virtual const void* CSParam();
  virtual const void* CNRParam();
  virtual const void* TNRCoreParam(std::uint32_t configuration, bool still);
  virtual const sLATable* LuxAdaptationTable(std::uint32_t luxScale);
  virtual const sCTFTuning* CTFTuningParamGet();
  virtual void CTFScaleFactorGet(bool still, std::uint16_t gain, std::uint8_t* a, std::uint8_t* b, std::uint8_t* c,
                                 std::uint8_t* d);
  // The curve has sCLRProcNFConfig::kCurveEntries.
  virtual void NFSetting(std::uint32_t configuration, std::uint16_t lux, bool enable, bool still, bool bypass,
                         std::uint16_t gain, sCLRProcNFConfig* config, std::uint8_t* unused, std::uint16_t* curve);
  virtual void NFSettingTq10(bool high, sCLRProcNFConfigTq10* config);
  virtual std::uint32_t NoiseModelScaleFactorGet(bool first, bool second, std::uint16_t configuration) {
    return first ? 64 : 256;
  }
  virtual bool NoiseModelNonMonotonicGet() { return false; }
  virtual void IspNrSharpeningGet(sIspNrSharpeningTuning* knobs, bool still, bool temporalFilter, std::uint32_t useCase,
                                  std::uint32_t lux, float gain) {}

  // The path through the ISP.
  virtual const sIspConfigurationParam& IspConfigurationParamGet(std::uint32_t configuration) {
    return ispConfiguration_;
  }
  virtual bool EnableSBS(std::uint16_t configuration) { return false; }
  virtual bool EnableFHS(std::uint16_t configuration) { return false; }
  virtual bool UseAlgoCtrlDecimation(std::uint16_t configuration) { return false; }
  virtual void StatDecimationGet(std::uint16_t configuration, std::uint16_t aux, std::uint8_t* horizontal,
                                 std::uint8_t* vertical, bool force) {
    *horizontal = *vertical = 0;
  }

  // Cropping.
  virtual void CropOptionGet(std::uint16_t configuration, bool* sensorCrop, bool* ispCrop, std::uint16_t* sensorAlignX,
                             std::uint16_t* sensorAlignY, std::uint16_t* ispAlignX, std::uint16_t* ispAlignY);
  virtual void SensorCropLimitGet(std::uint16_t configuration, std::uint16_t width, std::uint16_t height,
                                  std::uint16_t zoom, std::uint16_t* limitX, std::uint16_t* limitY) {
    *limitX = *limitY = 0xFFFF;
  }
  virtual void FusionPaddingRequirementGet(std::uint16_t configuration, std::uint16_t width, std::uint16_t height,
                                           std::uint16_t zoom, std::uint16_t* paddingX, std::uint16_t* paddingY) {
    *paddingX = *paddingY = 0;
  }
  virtual void SensorCropUseCaseGet(bool* cropped) { *cropped = false; }

  // Focus. The weights go into the record that GetAfStatsConfig returns, which other objects may share.
  virtual sAfStatsConfig* GetAfStatsConfig() { return &af_stats_config_default; }
  virtual void SetAfStatsConfigBayer2YCoeff(const std::int16_t* red, const std::int16_t* green,
                                            const std::int16_t* blue);
  virtual const sAfSearchTuning& AfSearchTuning();
  virtual const sFocusPeakTrackingSpeedTable* PeakTrackingSpeedTable();
  virtual bool UseSecondaryStatAF(std::uint16_t configuration) { return false; }
  virtual bool AFFrameSkippingOverrideSupported(std::uint16_t configuration) { return false; }
  // False: the estimator keeps its own values.
  virtual bool MSEstimatorDefaultSlopeGet(float* slope) { return false; }
  virtual bool MSEstimatorDefaultOffsetGet(float* offset) { return false; }
  virtual bool MSEstimatorConfigGet(MasterSlaveAFEstimatorConfigParams* parameters) { return false; }

  static sAfStatsConfig af_stats_config_default;

 protected:
  std::uint32_t sensorId_ = 0;
  sIspConfigurationParam ispConfiguration_;
  CImageSensor* sensor_ = nullptr;

 private:
  // The uploaded black-level curve. It changes only while it is disabled.
  struct BlcOverride {
    std::uint16_t* values = nullptr;  // x and y of each point
    std::uint16_t count = 0;
    std::uint32_t writeIndex = 0;
    std::uint32_t readIndex = 0;
    bool enabled = false;
  };

  void BlcCountSet(std::uint32_t count);

  BlcOverride blc_;
};

#pragma GCC diagnostic pop
