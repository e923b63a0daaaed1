#pragma once

#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0.h"

// The A revisions are recognised, but cannot boot, and so never stream on a real bus.
class CImageSensorVD56G0A0 : public CImageSensorVD56G0 {
 public:
  CImageSensorVD56G0A0(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* deviceData);

  std::uint16_t Preboot() override { return 0xA000; }
  int BootSequence(std::uint32_t) override { return 0; }
  int InitSettingsSet(std::uint32_t variant) override;
  int EmbeddedDataSet(eImageSensorEmbeddedDataType, const void*, std::uint32_t) override { return 1; }
  std::uint32_t MinEITGet(std::uint32_t config) const override;
  using CImageSensorVD56G0::AnalogGainUpdate;
  int AnalogGainUpdate(std::uint16_t gain) override;
  int TestPatternSet(std::uint32_t pattern, bool enable) override;  // There is only one.
  float SensorTemperatureReadGet() override;

 protected:
  void SendSlowly(std::initializer_list<RegisterList> lists);

 private:
  void PostStream() override;
  std::uint32_t I2CSpeedGet() const override { return 400'000; }
};

class CImageSensorVD56G0A4 : public CImageSensorVD56G0A0 {
 public:
  using CImageSensorVD56G0A0::CImageSensorVD56G0A0;

  std::uint16_t Preboot() override { return 0xA400; }
  int InitSettingsSet(std::uint32_t variant) override;
};
