#pragma once

#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0.h"
#include "camfirm/ffw64_rtxc/ffw/CPooledObjects.h"

namespace PDAF::ISP {
struct PDP;
}

// The B revisions report each step of their boot, so that one boot can finish what another has begun.
class CImageSensorVD56G0B0 : public CImageSensorVD56G0 {
 public:
  CImageSensorVD56G0B0(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* deviceData, std::uint16_t version);
  ~CImageSensorVD56G0B0() override;

  int BootSequence(std::uint32_t flags) override;
  int SecureBootSeqSet(const void* sequence, std::uint32_t size) override { return UploadTake(sequence, size); }
  int InitSettingsSet(std::uint32_t variant) override;
  int ModuleInfoGet() override;
  const void* PDPPresetGet(std::uint32_t) override { return preset_; }  // null for the B0 itself

 protected:
  virtual std::uint32_t QueryBootStatus(std::uint32_t step);
  void BootSeqLoad() override;
  virtual int PublicKeyExchange(std::uint32_t flags);  // 0 for success
  int HostKeySend(const std::uint8_t (&key)[kKeyBytes], std::uint32_t polls);
  void SettingsSend(RegisterList list, std::uint32_t variant);
  void PresetAllocate();

 private:
  bool BootUnderLock(std::uint32_t flags);
  bool ImagesLoad(std::uint8_t state);
  bool BootLeave();
  bool BootListSend(RegisterList list, std::uint16_t reg, std::uint8_t expected, std::uint8_t mask,
                    std::uint32_t polls);

  const std::uint16_t version_;
  CPooledLock bootLock_;
  std::uint32_t bootCount_ = 0;
  PDAF::ISP::PDP* preset_ = nullptr;  // for the processing of the module's phase pixels
};

class CImageSensorVD56G0B2 : public CImageSensorVD56G0B0 {
 public:
  CImageSensorVD56G0B2(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* deviceData, std::uint16_t version);

  int InitSettingsSet(std::uint32_t variant) override;

 private:
  void BootSeqLoad() override;
};

// This revision never takes the default for a host's key.
class CImageSensorVD56G0BA : public CImageSensorVD56G0B0 {
 public:
  CImageSensorVD56G0BA(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* deviceData, std::uint16_t version);

  int InitSettingsSet(std::uint32_t variant) override;

 private:
  void BootSeqLoad() override;
  int PublicKeyExchange(std::uint32_t flags) override;
};
