#pragma once

#include <cstdint>

#include "camfirm/common/misc/CSystemConfigurator.h"

class CIspHWRegConfigTq11;

// The configurator of generation 11. It adds the serial-link receiver, the timers, the SPMI master with the I2C buses
// behind it, the requests to the performance manager, and the life of the ISP engine.
class CSystemConfiguratorTq11 : public CSystemConfigurator {
 public:
  CSystemConfiguratorTq11(const char* name, CObject* parent, bool restoreTunables);
  CSystemConfiguratorTq11(const char* name, CObject* parent) : CSystemConfigurator(name, parent) {}
  ~CSystemConfiguratorTq11() override;

  int SpmiControllerInit() override;  // 1: the host's description of the SPMI master is missing or unusable
  CSpmiController* SpmiInstanceGet(std::uint64_t bus) override { return bus < kSpmiBuses ? spmi_[bus] : nullptr; }
  int GpioMapAppendSpmiDev(std::uint32_t bus, CSpmiController* controller);
  // Creates the controller of an I2C bus from 4 to 15, which lies behind the bridge that `bridge` drives.
  int SmbBridgeControllerInit(std::uint32_t bus, CGPIODriver* bridge);

  void PMPFrequencyRequest(eISPClock clock) override;
  void PMPFrequencyRequest(std::uint32_t megahertz) override;
  void PMPBandWidthRequest(std::uint32_t read, std::uint32_t write) override;

  void CreateISPEngine(std::uint32_t images) override;
  void DeleteISPEngine() override;
  void SaveHWRegConfigs() override;
  void LoadHWRegConfigs() override;
  void GpioReset() override;

  bool IsHWBlockSupported(std::uint32_t block) const override {
    return block != ISP_HW_BLOCK_FACE_DETECTION || hasFaceDetection_;
  }
  CDebugUtility* GetDebugUtility() const override { return debugUtility_; }
  std::uint16_t MaxRawHeightGet(std::uint64_t) const override { return MaxFESHeightGet(); }

 private:
  void TimersCreate();
  int SpmiControllerCreate(std::uint32_t controlBase, std::uint32_t busBase);

  CIspHWRegConfigTq11* savedBanks_[2] = {};  // STS0 and STS1
  CSpmiController* spmi_[kSpmiBuses] = {};
  CDebugUtility* debugUtility_ = nullptr;
  bool hasFaceDetection_ = true;
};
