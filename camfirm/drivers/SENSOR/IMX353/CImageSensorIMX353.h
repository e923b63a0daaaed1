#pragma once

#include "camfirm/drivers/SENSOR/IMX343/CImageSensorIMX343.h"

// The IMX353, the IMX343's partner in a tele camera. It has a tenth mode with a second image, and two quiet times.
class CImageSensorIMX353 : public CImageSensorIMX343 {
 public:
  static constexpr SensorFamily::Model ModelOf(std::uint16_t id, const char* logSource, ModeTable modes) {
    return {.id = id,
            .address = 0x20,
            .logSource = logSource,
            .modes = modes,
            .nvmBytes = kNvmBytes,
            .powerOn = kPowerOn,
            .powerOff = kPowerOff,
            .probePower = SensorFamily::ProbePower::kNone,
            .info = {.modeRegister = 0x0100, .frameTimeOfMode = true}};
  }

  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX353(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  int InitSettingsSet(std::uint32_t regListIndex) override;
  // An index into the table of rates, 0xFFFF to keep the link awake, or a rate in units of 200 kHz.
  int MipiFreqConfigSet(std::uint64_t value) override { return value == mipiFreqIndex_ ? 0 : LinkRateForce(value, 1); }
  std::uint64_t MipiFreqGet(std::uint64_t index) const override { return RateOf(index, __func__) * kRateUnitHz / 2; }
  std::uint64_t LpdpFreqGet(std::uint64_t index) const override { return RateOf(index, __func__) * kRateUnitHz; }

  std::uint32_t ComputeQuietTime(std::uint32_t rows, bool exact) override;
  void UpdateSifrQuietTime() override;
  void UpdateQuietTime() override;  // sends them if they have changed

  void ThumbnailGet(std::uint32_t config, std::uint32_t* decimationX, std::uint32_t* decimationY, std::uint64_t* width,
                    std::uint64_t* height) const override {
    CImageSensorLpdp::ThumbnailGet(config, decimationX, decimationY, width, height);
  }
  std::uint64_t NonImageDataMaxSizeGet(std::uint32_t config) const override {
    return CImageSensorIMX343::NonImageDataMaxSizeGet(config) / 2;
  }

  int ModuleInfoGet() override;
  int ExtBaseCalDataSet(sExtBaseCalData* data) override;

 protected:
  CImageSensorIMX353(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake, const Chip& chip);

  void OutputConfigure() override;
  std::uint32_t ListModeOf(std::uint32_t regListIndex) const override { return regListIndex; }
  void GetRegisterValues(RegisterValues* out) const override;
  void InitSettingsFinish(std::uint32_t regListIndex);
  void ProcessSet(std::uint32_t process);

 private:
  struct ListChoice {
    const char* name;
    std::uint32_t version;
    std::size_t patchPairs;
  };
  static constexpr std::uint32_t kNoQuietTime = 4;

  bool IsXQT() const { return Build(kProject) == Nvm::kTele26; }
  bool IsFabY() const { return FabCode() == 3; }
  ListChoice ListsChoose() const;
  std::uint64_t RateOf(std::uint64_t index, const char* operation) const;
  void SecondQuietTimeSet(bool secondImage);

  std::uint32_t readOutStart_ = 0;
  std::uint32_t quietLines_[4] = {};  // start and end after the first image, and after the second
};
