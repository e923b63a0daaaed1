#pragma once

#include "camfirm/drivers/SENSOR/IMX353/CImageSensorIMX353.h"

// The IMX356, the successor of the IMX353, with a second image in modes 7 and 9. Early chips answer with the IMX353's
// identity and are known only by their module's memory, so this driver must be tried before that one.
class CImageSensorIMX356 : public CImageSensorIMX353 {
 public:
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  CImageSensorIMX356(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, bool fake);

  int ModuleInfoGet() override;
  int InitSettingsSet(std::uint32_t regListIndex) override;
  void ReadOutSizeSet(bool window, std::uint16_t xStart, std::uint16_t xEnd, std::uint16_t yStart, std::uint16_t yEnd,
                      bool exact) override;
  std::uint32_t coarseIntLinesMinGet(std::uint32_t config) const override {
    return config == 5 || config == 7 ? 16 : 8;
  }
  std::uint32_t OffsetForSifrRDHeightGet() const override { return configIndex_ == 7 ? 241 : 57; }
  float SensorTemperatureReadGet() override;

 private:
  Integration IntegrationOf(std::uint32_t config) const override;
  void OutputConfigure() override;
  void GetRegisterValues(RegisterValues* out) const override { CImageSensorIMX343::GetRegisterValues(out); }
  void FabListSend(std::uint32_t regListIndex);
  void InputClockFreqSet();
};
