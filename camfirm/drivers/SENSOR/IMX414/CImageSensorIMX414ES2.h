#pragma once

#include "camfirm/drivers/SENSOR/IMX414/CImageSensorIMX414.h"

// The second revision. It may be provisioned; otherwise it boots from settings that depend on its fuses.
class CImageSensorIMX414ES2 : public CImageSensorIMX414 {
 public:
  CImageSensorIMX414ES2(const char* name, CObject* parent, CSMBusController* bus,
                        const sSensorModuleDeviceData* deviceData, bool simulate);

  int Reset() override;  // 1 for an unknown fuse type
  int InitSettingsSet(std::uint32_t regListIndex) override;
  // A pattern of the link is only remembered until the sensor streams.
  int TestPatternSet(std::uint32_t pattern, bool enable) override;

 private:
  std::uint8_t fuseType_ = 0;
};
