#pragma once

#include "camfirm/drivers/SENSOR/VD56Gx/CImageSensorVD56Gx.h"

// The infrared sensor of the face module. Each revision of the chip has a subclass.
class CImageSensorVD56G0 : public CImageSensorVD56Gx {
 public:
  // Returns the driver of the revision that answers, which may also be a VD56G2.
  static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                  const sSensorModuleDeviceData* deviceData, std::uint8_t moduleConfig,
                                  std::uint64_t channel);

  std::uint64_t SpecialFn(std::uint64_t code, std::uint64_t subCode, std::uint64_t argument, std::uint64_t) override;
  int Reset() override;
  int Standby(bool on) override;  // 1 unless streaming, which it stays
  void PowerOff() override;
  bool IsBootRequired() const override { return true; }
  bool IsBooted() const { return booted_; }
  int Boot() override;
  int TestPatternSet(std::uint32_t pattern, bool enable) override;  // 1 for an unknown one
  float SensorTemperatureReadGet() override;                        // The last reading stays if the bus fails.

 protected:
  static constexpr std::uint16_t kTestPattern = 0x012E;

  CImageSensorVD56G0(const char* name, CObject* parent, CSMBusController* bus,
                     const sSensorModuleDeviceData* deviceData);

 private:
  bool MayStream() const override { return booted_ && configIndex_ >= 0; }
  void StartLog(bool secure) const override;
  void NvmLoaded(bool whole) override { nvmCached_ = whole; }
  void BackdoorCommand() override;
};
