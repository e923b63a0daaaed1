#pragma once

#include "camfirm/drivers/SENSOR/FocusPixels.h"
#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"
#include "camfirm/drivers/SENSOR/LastCreated.h"

// The IMX405, which fills its array and decodes its module's memory by a fixed map.
class CImageSensorIMX405 : public CImageSensorIMXx05, public LastCreated<CImageSensorIMX405> {
 public:
  // Returns a new driver, or null if the sensor or its memory does not answer.
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX405(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  int InitSettingsSet(std::uint32_t regListIndex) override;
  int StreamingStop() override;  // waits for the frame in flight
  int ModuleInfoGet() override;
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;
  int getSensorSerialNumString() override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;
  int PDAFInfoGet(std::uint32_t config, PDAF::Sensor* description) const override;  // returns whether it is for photos
  std::uint64_t FocusPixelMaxCountGet(bool alternative) const override { return focusPixels_.MaxCount(alternative); }

  // Distortion and pose come from the host. Without its block the first gives 1, and the second a record of version 0.
  int ApsCalDataGet(sApsCalData* data) override;
  int DistCalDataGet(sDistortionCalData* data) override;
  int ExtBaseCalDataGet(sExtBaseCalData* data) override { return RecordCopy(data, &extrinsic_); }
  int ExtBaseCalDataSet(sExtBaseCalData* data) override { return RecordCopy(&extrinsic_, data); }

 private:
  void FirstRevisionListsSend(std::uint32_t mode);
  void SecondRevisionListsSend(std::uint32_t mode);
  void InputClock24MHzSet();

  SensorFamily::NvmCorrection NvmHeaderExamine(Nvm::Bytes header) const override;
  void BuildInfoDecode();
  void FocusInfoDecode();
  void ShadingLocate();
  const SensorFamily::ShadingGrid& Grid() const override;
  void HermitDefectsAdd() override;
  void ModuleInfoSyscfgGet();
  void GetAPSCalData(sApsCalData* aps) const;
  void DebugCommand(int command) override;

  std::uint32_t shadingOffset_ = 0;
  SensorFamily::FocusPixels focusPixels_{PDAF::GXD_IMX405_2x1HHC};
  sDistortionCalData distortion_ = {};
  sExtBaseCalData extrinsic_ = {};
};
