#pragma once

#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"

using sIMX514ConfigSettingList = RegisterList;

// A secure front sensor of twelve megapixels. Its mode records are derived from the modes' register lists.
class CImageSensorIMX514 : public CImageSensorIMXx14 {
 public:
  static constexpr std::size_t kModes = 8;

  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);
  CImageSensorIMX514(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, std::uint64_t channel, bool simulate);

  std::uint64_t SpecialFn(std::uint64_t command, std::uint64_t, std::uint64_t, std::uint64_t) override;
  int Reset() override;
  bool IsBootRequired() const override { return provisioned_; }
  int BootSequence(std::uint32_t flags) override;
  int InitSettingsSet(std::uint32_t regListIndex) override;
  int FullLinkTraining() override;  // The outcome is only logged.
  int ChargePumpFreqConfigSet(std::uint64_t index) override { return index == 0 ? 0 : 1; }
  int TestPatternSet(std::uint32_t pattern, bool enable) override;

  int ModuleInfoGet() override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;

  bool IsSifrOnGet(std::uint64_t config) const override { return config < kModes && sifrMode_[config]; }
  bool IsReadOutWindowSupported() const override { return false; }
  // Only the rows can be chosen, and not in a binned mode.
  void ReadOutSizeSet(bool window, std::uint16_t, std::uint16_t, std::uint16_t yStart, std::uint16_t yEnd,
                      bool exact) override;

  std::uint32_t FineIntegrationGet(std::uint32_t config) const override;
  std::uint32_t MaxIntegrationTimeGet(std::uint32_t config) const override;
  using CImageSensorIMXx14::ExposureWithTotalVUpdate;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t secondTotalV, std::uint32_t exposure,
                               std::uint32_t secondExposure) override;
  void ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) override;
  void ReadEVMBlackLevel(int* values, bool wantTotal, bool wantColors) override;

 protected:
  virtual void InitConfigList(sIMX514ConfigSettingList* lists, std::size_t count) const;

 private:
  void ParseSensorConfig(const sIMX514ConfigSettingList* lists, std::size_t count);
  void HWReset();
  void LoadPatchPointers();
  void NVMSetMap();
  void LoadDefectTable();
  void RowsProgram(std::uint16_t start, std::uint16_t end, std::uint16_t height);
  void ImplausibleLevelsDrop(const char* kind, int* values) const;
  void ModesPrint() const;

  void BootListSend(RegisterList list) override;
  void NvmPrepare() override;
  void DefectAdd(SensorFamily::PixelPosition pixel) override;
  void MasterSyncFinish() override;
  int LinkPatternWrite(TestPattern pattern) override;

  sIMX514ConfigSettingList lists_[kModes];
  bool sifrMode_[kModes] = {};
  RegisterList linkSetUpList_;  // for the kind of training that the board asks for
  std::uint8_t moduleOption_ = 0;
  std::uint16_t yWindowStart_ = 0xFFFF, yWindowEnd_ = 0xFFFF;
};
