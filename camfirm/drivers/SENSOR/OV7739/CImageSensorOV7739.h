#pragma once

#include "camfirm/drivers/SENSOR/SensorFamily.h"

// An auxiliary VGA sensor. It has no rails of its own and never counts as streaming. The module's memory is read and
// decoded when the driver is made.
class CImageSensorOV7739 : public CImageSensorFamily {
 public:
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);
  CImageSensorOV7739(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData);

  int Reset() override;
  int Standby(bool on) override;
  using CImageSensor::StreamingStart;
  int StreamingStart() override;
  int StreamingStop() override { return Standby(true); }
  int TestPatternSet(std::uint32_t pattern, bool enable) override;  // There is only one.

  void InfoGet(sCImageSensorInfo* info) const override;
  int NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) override;
  int ModuleInfoGet() override;

  int InitSettingsSet(std::uint32_t list) override;
  int ConfigSet(std::uint64_t config) override;
  int OutputSizeSet(std::uint16_t width, std::uint16_t height) override;
  int StartPositionSet(std::uint16_t x, std::uint16_t y) override;

  std::uint16_t FrameRateSet(std::uint16_t rate) override;
  int TotalVSizeSet(std::uint32_t totalV) override;
  int ExposureUpdate(std::uint32_t exposure) override;
  int ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) override;
  int AnalogGainUpdate(std::uint16_t gain) override { return GainUpdate(gain, I2C_UPDATE_ANALOG_GAIN); }
  int DigitalGainUpdate(std::uint16_t) override { return 0; }
  std::uint32_t SensorAnalogGainQuery(std::uint16_t& gain) const override;
  std::uint32_t LatchPointLineCountGet(eImageSensorUpdateType kind) const override;

 protected:
  CImageSensorOV7739(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData, const SensorFamily::Model& model);

  void OutputEnable();
  void OutputDisable();
  int GainUpdate(std::uint16_t gain, eDeviceI2CUpdateType kind);
  void ColorPointTake(bool alternative);

 private:
  void ExposureQueue(std::uint32_t exposure, std::uint32_t frameLines);

  bool nvmLatched_ = false;  // The sensor's registers hold its memory.
};

// Its successor. Some chips that call themselves OV7739 are one.
class CImageSensorOV7736 : public CImageSensorOV7739 {
 public:
  // Resets an OV7739 to tell the two apart.
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);
  CImageSensorOV7736(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData);

  int Standby(bool on) override;
  using CImageSensor::StreamingStart;
  int StreamingStart() override;
  int InitSettingsSet(std::uint32_t list) override;
  int AnalogGainUpdate(std::uint16_t gain) override { return GainUpdate(gain, I2C_UPDATE_UNTIMED); }
};
