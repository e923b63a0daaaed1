#pragma once

#include "camfirm/drivers/SENSOR/IMX353/CImageSensorIMX353.h"

// The IMX353 on the one board that connects only one of its lanes. Its lines take four times as long.
class CImageSensorIMX353T : public CImageSensorIMX353 {
 public:
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX353T(const char* name, CObject* parent, CSMBusController* bus,
                      const sSensorModuleDeviceData* deviceData, bool fake);

  int InitSettingsSet(std::uint32_t regListIndex) override;
};
