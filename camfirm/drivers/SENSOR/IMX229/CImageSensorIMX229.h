#pragma once

#include "camfirm/drivers/SENSOR/CImageSensorMipi.h"

// The IMX229, with two banks of registers for exposure, gain and frame length. In its binned modes, 2 and 3, it counts
// two lines as one.
class CImageSensorIMX229 : public CImageSensorMipi {
 public:
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX229(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  void ConfigUpdate(std::uint64_t config) override;
  int InitSettingsSet(std::uint32_t regListIndex) override;  // leaves two writes queued for the next update
  int OutputSizeSet(std::uint16_t width, std::uint16_t height) override;
  int StartPositionSet(std::uint16_t x, std::uint16_t y) override;
  void BinningModeSupportGet(std::uint32_t config, std::uint32_t* modes) const override;
  const sCImageSensorConfig* ContextSensorConfigGet(std::uint32_t config,
                                                    eContextSwitchConfiguration context) const override;
  std::uint32_t IsContextSwitchRequired(eContextSwitchConfiguration current, eContextSwitchConfiguration requested,
                                        eContextSwitchConfiguration* used) override;
  int ContextSwitch(std::uint32_t config) override;  // does nothing for a mode without a partner

  int MipiFreqConfigSet(std::uint64_t index) override;
  std::uint64_t MipiFreqGet(std::uint64_t index) const override;  // 0 on boards whose rate is fixed
  std::uint64_t PixFreqGet(std::uint64_t) const override { return Mode().pixelClock; }

  std::uint32_t MinEITGet(std::uint32_t config) const override;
  std::uint32_t SensorExtraVBGet() const override;
  int ExposureUpdate(std::uint32_t exposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) override;  // only while streaming
  int TotalVSizeSet(std::uint32_t totalV) override;
  std::uint16_t FrameRateSet(std::uint16_t rate) override;
  int AnalogGainUpdate(std::uint16_t gain) override;

  int TestPatternSet(std::uint32_t pattern, bool enable) override;
  int FlashOutRequest(bool on) override;
  int BLCUpdateSuspend() override;
  int BLCUpdateResume() override;
  float SensorTemperatureReadGet() override;

  int ModuleInfoGet() override;
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;
  int getSensorSerialNumString() override;
  void StaticDefectTableGet(std::uint32_t config, sCImageSensorStaticDefecTableInfo* info, std::uint32_t* count,
                            sCIspStaticDPCData* entries) const override;  // none in a binned mode
  void PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;

 private:
  static constexpr UniformGrid kGrid = {11, 9};
  static constexpr std::uint16_t kBankStride = 0x100;

  std::uint16_t Banked(std::uint16_t reg) const override {
    return static_cast<std::uint16_t>(reg + kBankStride * bank_);
  }
  void CompanionStart();
  void UnlockKeySend(std::uint8_t key);
  void IntegrationSet(std::uint32_t exposure, std::uint32_t totalV);
  std::uint16_t FrameLengthCode(std::uint32_t totalV) const { return totalV >> Mode().binV & 0xFFFE; }
  void GainTuningQueue(bool highGain);
  void LoadDefectTable();

  std::uint8_t bank_ = 0;
  std::uint8_t revision_ = 0;  // of the module
  std::uint16_t integrationLines_ = 0;
};
