#pragma once

#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"

// The IMX405, which fills its array and decodes its module's memory by a fixed map.
class CImageSensorIMX405 : public CImageSensorIMXx05 {
 public:
  // Returns a new driver, or null if the sensor or its memory does not answer.
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);
  static CImageSensorIMX405* instance;  // the one created last

  CImageSensorIMX405(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);
  ~CImageSensorIMX405() override;

  int InitSettingsSet(std::uint32_t regListIndex) override;
  int StreamingStop() override;  // waits for the frame in flight
  int ModuleInfoGet() override;
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;

 private:
  NvmCorrection NvmHeaderExamine(const NvmHeader& header) const override;
  void FirstRevisionListsSend(std::uint32_t mode);
  void SecondRevisionListsSend(std::uint32_t mode);
  void InputClock24MHzSet();
};
