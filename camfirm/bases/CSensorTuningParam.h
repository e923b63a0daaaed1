#pragma once

#include <cstdint>

#include "camfirm/bases/ExposureParams.h"
#include "camfirm/ffw64_rtxc/ffw/CObject.h"

struct sFocusPeakTrackingSpeedTable;
struct sToneCurveLuxAdapationTable;
struct sToneCurveLuxAdapationTableBias;

struct sAWBTuningCurve {
  std::uint32_t points = 0;
  std::uint32_t x[8] = {};
  std::uint32_t y[8] = {};
};

struct sAWBTuningParams {
  std::uint16_t desaturationThreshold[3] = {};
  std::uint16_t mixThreshold[2] = {};
  bool faces = false;
  bool spatialMatrix = false;
  bool flicker = false;
  bool unlockWhitePoint = false;
  sAWBTuningCurve lowLightBlending;
  sAWBTuningCurve matrixStrength;
  bool desaturateSkin = false;
  std::uint16_t skinStrength = 0;
};

struct sIspConfigurationParam {
  std::uint32_t preScaleX = 0;  // shifts of the statistics
  std::uint32_t preScaleY = 0;
  std::uint32_t flowType = 1;
};

// The image-quality tuning of one sensor model. Whoever asks treats a missing table as "leave it".
class CSensorTuningParam : public CObject {
 public:
  using CObject::CObject;
  static CSensorTuningParam* Create(const char* name, CObject* parent);

  virtual int MaxGainCap(std::uint32_t configuration, std::uint32_t* gain);
  virtual const sLuxCalcParams* LuxCalcParams();
  virtual const sAntiFlickerTuningParamters* FlickerParameters();
  virtual const void* LSCModulationTable();
  virtual const void* LSCLuxModulationTable();
  virtual const sToneCurveLuxAdapationTable* ToneCurveLuxAdapationTable();  // one for each of the tone curve's five
  virtual const sToneCurveLuxAdapationTableBias* ToneCurveLuxAdaptationTableBias();
  virtual int ExposureLimit(std::uint32_t* minRatio, std::uint32_t* maxRatio);  // of the HDR exposures; not 0: no limit
  virtual const sAWBTuningParams* AWBParameters();
  virtual const sFocusPeakTrackingSpeedTable* PeakTrackingSpeedTable();
  virtual const sIspConfigurationParam& IspConfigurationParamGet(std::uint32_t configuration);
  virtual std::uint32_t IDGet();
  virtual bool NoiseModelNonMonotonicGet() { return false; }
};
