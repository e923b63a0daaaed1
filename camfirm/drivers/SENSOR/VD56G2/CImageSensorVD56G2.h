#pragma once

#include "camfirm/drivers/SENSOR/VD56Gx/CImageSensorVD56Gx.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

// A variant of the VD56G0 with its own registers and timing. It never counts as provisioned, and reads the module's
// memory anew each time. The VD56G0's probe finds it.
class CImageSensorVD56G2 : public CImageSensorVD56Gx {
 public:
  int Reset() override;
  int Standby(bool) override;  // always stops
  int StreamingStop() override;
  int Boot() override { return BootSequence(kBootPartially); }
  int SecureBootSeqSet(const void* sequence, std::uint32_t size) override { return UploadTake(sequence, size); }
  int TestPatternSet(std::uint32_t pattern, bool enable) override;  // 1 for an unknown one
  float SensorTemperatureReadGet() override;                        // The last reading stays if the bus fails.

 protected:
  CImageSensorVD56G2(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData);

  virtual std::uint32_t QueryBootStatus(std::uint32_t step) = 0;

  CPooledLock bootLock_;

 private:
  void StartLog(bool secure) const override;
  void BackdoorCommand() override { StatusRegistersDump(); }
};

// This revision does not report the steps of its boot, so each is given a fixed time.
class CImageSensorVD56G2MI : public CImageSensorVD56G2 {
 public:
  CImageSensorVD56G2MI(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* deviceData, std::uint16_t version);

  int BootSequence(std::uint32_t flags) override;
  int InitSettingsSet(std::uint32_t variant) override;

 private:
  std::uint32_t QueryBootStatus(std::uint32_t) override { return 0; }
  void BootSeqLoad() override;
  bool BootUnderLock(std::uint32_t flags);
  void BootListSend(RegisterList list, std::uint32_t milliseconds);
};
