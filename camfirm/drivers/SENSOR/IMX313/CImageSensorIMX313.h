#pragma once

#include "camfirm/drivers/SENSOR/IMX303/CImageSensorIMX303.h"

// The IMX313, the IMX303's partner in a tele camera. Its module also holds how the two cameras stand to each other.
class CImageSensorIMX313 : public CImageSensorIMX303 {
 public:
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX313(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  std::uint32_t GetLPDPChannelAssignment(std::uint32_t lane) const override;
  int ExtBaseCalDataGet(sExtBaseCalData* data) override { return RecordCopy(data, &extrinsic_); }

 private:
  std::uint16_t DefaultDriveLevel() const override { return 400; }
  int RunningRateOverride(std::uint64_t rate) override;  // takes any
  void RateChangeContinue(bool lastStep) override;
  void ModuleInfoGetQZT() override;
  void NVExtBaseCalDataLoadFromNVM();
  void FocusLimitsDecode() override;
  bool ShadingSumCoversHead() const override { return false; }
  void DebugCommand(int command) override;
  void ShowExtBaseData() const;

  sExtBaseCalData extrinsic_ = {};
};
