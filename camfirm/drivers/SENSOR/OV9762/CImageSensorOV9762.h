#pragma once

#include "camfirm/drivers/SENSOR/SensorFamily.h"

// An auxiliary sensor of 1280 x 960 pixels. Its clocks depend on the board. The module's memory is read and decoded
// when the driver is made.
class CImageSensorOV9762 : public CImageSensorFamily {
 public:
  struct Board;

  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);
  CImageSensorOV9762(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData);
  ~CImageSensorOV9762() override { CImageSensorOV9762::Standby(true); }

  int Reset() override;
  int Standby(bool on) override;
  using CImageSensor::StreamingStart;
  int StreamingStart() override;
  int StreamingStop() override;
  int TestPatternSet(std::uint32_t pattern, bool enable) override;
  float SensorTemperatureReadGet() override;  // The last reading stays if the bus fails.

  void InfoGet(sCImageSensorInfo* info) const override;
  void GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const override;
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  int ModuleInfoGet() override;
  int getSensorSerialNumString() override;
  void StaticDefectTableGet(std::uint32_t config, sCImageSensorStaticDefecTableInfo* info, std::uint32_t* count,
                            sCIspStaticDPCData* entries) const override;
  void PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;

  int InitSettingsSet(std::uint32_t list) override;
  void ConfigUpdate(std::uint64_t config) override { ModeTake(config); }
  int ConfigSet(std::uint64_t config) override;
  int OutputSizeSet(std::uint16_t width, std::uint16_t height) override;
  int StartPositionSet(std::uint16_t x, std::uint16_t y) override;
  int SetBinningMode(eImageSensorBinningType mode) override;
  int InverseBinningGainFactorSet(std::uint16_t factor) override;
  void BinningModeSupportGet(std::uint32_t config, std::uint32_t* modes) const override;
  std::uint32_t ConfigBinningModeGet(std::uint32_t config) const override;
  std::uint32_t ContextSwitchConfigGet(std::uint32_t config) const override;
  int ContextSwitch(std::uint32_t config) override;
  void ContextSwitchStreamingSuspend() override;
  void ContextSwitchStreamingResume() override;

  int MipiFreqConfigSet(std::uint64_t index) override;
  std::uint64_t MipiFreqGet(std::uint64_t index) const override;
  std::uint64_t PixFreqGet(std::uint64_t) const override;

  std::uint16_t FrameRateSet(std::uint16_t rate) override;
  int TotalVSizeSet(std::uint32_t totalV) override;
  int ExposureUpdate(std::uint32_t exposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) override;  // only while streaming
  int AnalogGainUpdate(std::uint16_t gain) override;
  int DigitalGainUpdate(std::uint16_t) override { return 0; }
  std::uint32_t SensorAnalogGainQuery(std::uint16_t& gain) const override;
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType kind) const override;

 private:
  static constexpr std::uint16_t kNoGain = 0xFFFF;

  std::span<const sCImageSensorConfig> Modes() const override;
  int LinkRateWrite();
  void ExposureQueue(std::uint32_t exposure, std::uint32_t frameLines, std::uint32_t mostLines);
  void ColorPointsTake();
  void LoadDefectTable(Nvm::Bytes sectionA, Nvm::Bytes sectionB);

  const Board& board_;
  const bool hasLed_;
  std::uint16_t lastGain_ = 0;
  bool secondContext_ = false;
};
