#pragma once

#include "camfirm/drivers/SENSOR/IMX343/CImageSensorIMX343.h"

// The IMX403, with an array of 4224 x 3176 pixels and a second image in modes 1 and 7. Its fastest mode has link rates
// of its own.
class CImageSensorIMX403 : public CImageSensorIMX343 {
 public:
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX403(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  int FullLinkTraining() override;
  // An index into the table of rates, 0xFFFF to keep the link awake, or a rate in units of 200 kHz.
  int MipiFreqConfigSet(std::uint64_t value) override;
  std::uint64_t LpdpFreqGet(std::uint64_t index) const override;
  int CurrAgileFreqArraySet(std::uint32_t index, const std::uint32_t* array, std::uint32_t count) override;

  using CImageSensorIMX343::StreamingStart;
  int StreamingStart() override;
  int StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) override;
  int StreamingStop() override;

  void ConfigUpdate(std::uint64_t config) override;
  int InitSettingsSet(std::uint32_t regListIndex) override;
  void ReadOutSizeSet(bool window, std::uint16_t xStart, std::uint16_t xEnd, std::uint16_t yStart, std::uint16_t yEnd,
                      bool exact) override;
  std::uint32_t FrameSizeQuery(std::uint32_t lines, bool roundUp) const override;
  std::uint32_t coarseIntLinesMinGet(std::uint32_t) const override { return 16; }
  std::uint32_t GetMinVSizeForBracketing() const override;
  std::uint32_t OffsetForSifrRDHeightGet() const override { return 185; }
  std::uint32_t ComputeQuietTime(std::uint32_t rows, bool exact) override;
  void UpdateQuietTime() override;  // computes and sends them if the window or the second image has changed

  int FlashOutPulseConfig(float delayMicroseconds, float widthMicroseconds) override {
    return CImageSensorLpdp::FlashOutPulseConfig(delayMicroseconds, widthMicroseconds);
  }
  int BlackLevelClampEnable(bool) override { return 0; }
  float SensorTemperatureReadGet() override;
  void ThumbnailSet(std::uint64_t decimationX, std::uint64_t decimationY) override;
  void ThumbnailGet(std::uint32_t config, std::uint32_t* decimationX, std::uint32_t* decimationY, std::uint64_t* width,
                    std::uint64_t* height) const override {
    CImageSensorLpdp::ThumbnailGet(config, decimationX, decimationY, width, height);
  }

  int ModuleInfoGet() override;
  void PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions, float* yPositions) override;
  int FPDCGet(sCIspCmdChSensorFPDCGet* record) override;
  int ExtBaseCalDataSet(sExtBaseCalData*) override { return 0; }

 private:
  Integration IntegrationOf(std::uint32_t config) const override;
  void OutputConfigure() override;
  void MultiDeviceSyncConfig() override;
  std::uint32_t ListModeOf(std::uint32_t regListIndex) const override { return regListIndex == 7 ? 1 : regListIndex; }
  void SetHSOutputReg(int millivolts) override;
  std::uint16_t StreamingRegister() const override { return SensorFamily::kModeSelect; }
  const SensorFamily::ShadingGrid& Grid() const override;

  std::uint8_t shadingVersion_ = 0;
  std::uint32_t windowHeight_ = 0;
  std::uint32_t quietLines_[8] = {};  // four for each image
};
