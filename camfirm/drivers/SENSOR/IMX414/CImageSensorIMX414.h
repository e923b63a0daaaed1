#pragma once

#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"

// A secure front sensor of eight megapixels, in its first revision. That one is never provisioned, and is reset and
// patched for every mode.
class CImageSensorIMX414 : public CImageSensorIMXx14 {
 public:
  // Returns the driver of the revision that answers.
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);
  CImageSensorIMX414(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool simulate);

  int Reset() override;
  bool IsBootRequired() const override { return true; }
  int BootSequence(std::uint32_t flags) override;
  int InitSettingsSet(std::uint32_t regListIndex) override;
  bool IsSifrOnGet(std::uint64_t config) const override { return config == 4 || config == 6; }
  bool OmitsIdleSifr() const override { return true; }
  int FullLinkTraining() override;  // The outcome is only logged.
  int MipiFreqConfigSet(std::uint64_t index) override;
  int ChargePumpFreqConfigSet(std::uint64_t index) override;
  int TestPatternSet(std::uint32_t pattern, bool enable) override { return PatternWrite(pattern, enable); }

  int ModuleInfoGet() override;
  int getSensorSerialNumString() override;  // 0 if its check character is right
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;

  std::uint32_t FineIntegrationGet(std::uint32_t config) const override { return config < configCount_ ? 1384 : 0; }
  using CImageSensorIMXx14::ExposureWithTotalVUpdate;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t secondTotalV, std::uint32_t exposure,
                               std::uint32_t secondExposure) override;

 protected:
  void HWReset();
  void sendInit(RegisterList patch);  // a register at a time; the sensor then starts the patch
  void ModeListSend(std::uint32_t index, RegisterList list);
  int ChargePumpDividerWrite();
  void BootListSend(RegisterList list) override;

  std::uint32_t pendingTestPattern_ = kNoPattern;

 private:
  bool BootWithoutUpload();
  void NVMSetMap();
  void LoadDefectTable();
  bool HasActuator() const;

  std::span<const sCImageSensorConfig> Modes() const override { return modeTable_; }
  SensorFamily::ModeGeometry GeometryOf(std::uint32_t config) const override;
  void NvmPrepare() override { BootSequence(kBootPlain); }
  void NvmHeaderNote(const std::uint8_t (&header)[4]) const override;
  void StreamingStarted() override;
  int LinkPatternWrite(TestPattern pattern) override;

  std::span<const sCImageSensorConfig> modeTable_;
};
