#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0A0.h"

#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/VD56G0/Lists.h"

using namespace VD56G0;

CImageSensorVD56G0A0::CImageSensorVD56G0A0(const char* name, CObject* parent, CSMBusController* bus,
                                           const sSensorModuleDeviceData* deviceData)
    : CImageSensorVD56G0(name, parent, bus, deviceData) {
  chipStatus_ = CImageSensorVD56G0A0::Preboot();
}

void CImageSensorVD56G0A0::SendSlowly(std::initializer_list<RegisterList> lists) {
  for (const RegisterList list : lists) {
    SensorConfigUpdate(list);
    ISP_delay(0, 20);
  }
}

int CImageSensorVD56G0A0::InitSettingsSet(std::uint32_t variant) {
  SendSlowly({kClockListA, kPatchA0, kPatchEntryA0, kSecondPatchA0});
  SensorConfigUpdate(kAnalogA0);
  ISP_delay(0, 8);
  UpdateClockConfig();
  SensorConfigUpdate(kLineA0);
  if (variant != kSecureMode) SensorConfigUpdate(kPlainOutput);
  SensorConfigUpdate(kSettingsA0);
  ApplyMiscSettings(variant);
  return 0;
}

int CImageSensorVD56G0A4::InitSettingsSet(std::uint32_t variant) {
  SendSlowly({kClockListA, kPatchA4, kAnalogA4, kSettingsA4});
  ApplyMiscSettings(variant);
  return 0;
}

void CImageSensorVD56G0A0::PostStream() { SensorConfigUpdate(kPostStreamA); }

std::uint32_t CImageSensorVD56G0A0::MinEITGet(std::uint32_t config) const {
  return ConfigGet(config)->pixelClock * 3 / 10'000;  // 300 µs
}

int CImageSensorVD56G0A0::AnalogGainUpdate(std::uint16_t gain) {
  constexpr std::uint16_t kGainRange = 0x3514;
  constexpr std::uint32_t kFourfoldCode = 24;
  OneByteUpdateQueue(kGainRange, SensorAnalogGainQuery(gain) < kFourfoldCode ? 0x3C : 0x1C);
  return CImageSensorVD56G0::AnalogGainUpdate(gain);
}

int CImageSensorVD56G0A0::TestPatternSet(std::uint32_t, bool enable) {
  if (enable || streaming_) OneByteUpdateQueue(kTestPattern, enable);
  return bus_->TriggerNow();
}

float CImageSensorVD56G0A0::SensorTemperatureReadGet() {
  if (std::uint16_t reading; TemperatureFetch(kBusDefaultTimeout, &reading)) temperatureReading_ = 0.5f * reading;
  return temperatureReading_;
}
