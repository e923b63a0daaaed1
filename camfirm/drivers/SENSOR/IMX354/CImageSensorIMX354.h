#pragma once

#include "camfirm/drivers/SENSOR/IMX314/CImageSensorIMX314.h"

// The IMX354, the IMX314's successor, with a power sequence of its own and a strobe output.
class CImageSensorIMX354 : public CImageSensorIMX314 {
 public:
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX354(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  int ConfigSet(std::uint64_t config) override;
  int InitSettingsSet(std::uint32_t regListIndex) override;
  int FlashOutRequest(bool on) override;
  int FlashOutTrigger() override;
  void StrobeOutputSelect(std::uint32_t output) override;
  void OpticalCenterGet(std::int16_t* x, std::int16_t* y) const override;  // in the current mode

 private:
  void RevisionFind() override;
};
