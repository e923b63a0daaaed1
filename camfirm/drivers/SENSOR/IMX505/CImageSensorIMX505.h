#pragma once

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV2/CNVMParserDualCamera.h"
#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"
#include "camfirm/drivers/SENSOR/LastCreated.h"

// The IMX505, which uses the middle of its array and leaves its module's memory to the section parser.
class CImageSensorIMX505 : public CImageSensorIMXx05, public LastCreated<CImageSensorIMX505> {
 public:
  // Returns a new driver, or null if the sensor or its memory does not answer.
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX505(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  int InitSettingsSet(std::uint32_t regListIndex) override;
  int StreamingStart() override;
  int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) override;
  int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain,
                     std::uint32_t secondExposure) override;
  int ModuleInfoGet() override;
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;
  int getSensorSerialNumString() override;
  std::uint32_t GetProjectID() const override;  // These two extend the sign of a byte.
  std::uint32_t GetProjectVer() const override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;
  int DistCalDataGet(sDistortionCalData* data) override { return parser_ ? parser_->GetDistortionCalData(data) : 1; }
  int ExtBaseCalDataGet(sExtBaseCalData* data) override { return parser_ ? parser_->GetExtBaseCalData(data) : 1; }
  float GetFixedPinHoleFocalLength(bool& valid) const override;

 private:
  SensorFamily::NvmCorrection NvmHeaderExamine(Nvm::Bytes header) const override;
  void ParserCreate();
  void ModuleInfoGet_New();
  const SensorFamily::ShadingGrid& Grid() const override;
  void HermitDefectsAdd() override;
  void DebugCommand(int command) override;

  std::unique_ptr<CNVMParserDualCamera> parser_;
};
