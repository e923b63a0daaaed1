// Modes, clocks, streaming and exposure.
#include "camfirm/drivers/SENSOR/VD56Gx/CImageSensorVD56Gx.h"

#include <algorithm>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace VD56Gx;

CImageSensorVD56Gx::CImageSensorVD56Gx(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, const Chip& chip)
    : CImageSensorFamily(name, parent, bus, deviceData, false, chip.model), chip_(chip) {
  totalH_ = static_cast<std::uint16_t>(chip.model.modes[0].lineLength);
  totalV_ = chip.model.modes[0].frameLength;
  numTestPatterns_ = static_cast<std::uint32_t>(chip.patternCodes.size());
  logsWrites_ = false;
}

void CImageSensorVD56Gx::InfoGet(sCImageSensorInfo* info) const {
  CImageSensorFamily::InfoGet(info);
  info->busSpeed = I2CSpeedGet();
  info->maxFrameTime = 200'000;
  info->sensorType = SENSOR_TYPE_IR;
}

void CImageSensorVD56Gx::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  *hasFocus = false;
  *hasStrobe = *hasOis = true;
  *type = SENSOR_TYPE_IR;
}

void CImageSensorVD56Gx::SensorConfigUpdate(RegisterList list) {
  ListSend(list);
  KS_delay(0, ListTicks(list.size(), 25'000));
}

int CImageSensorVD56Gx::ConfigSet(std::uint64_t config) {
  UpdateTimeStamp("ConfigSet start");
  if (!ModeTake(config)) return 1;
  if (bus_->IsDummy())
    booted_ = true;
  else if (!BootSequence(config == kSecureMode ? kBootWhole : kBootWithoutKeys) || !booted_)
    return 1;
  InitSettingsSet(Mode().regListIndex);
  RegOneWordUpdate(chip_.registers.frameLength, static_cast<std::uint16_t>(totalV_));
  OutputSizeSet(Mode().outputWidth, Mode().outputHeight);
  UpdateTimeStamp("ConfigSet end");
  return 0;
}

void CImageSensorVD56Gx::ImageDataRegionGet(std::uint64_t config, sBTRect* region) const {
  CImageSensor::ImageDataRegionGet(config, region);
  if (config != kSecureMode) return;
  region->y = 2;
  region->height -= 3;
}

void CImageSensorVD56Gx::UpdateClockConfig() {
  const LinkRate& rate = kLinkRates[mipiFreqIndex_];
  SensorConfigUpdate(RegisterListBuilder<4>()
                         .Value(kLinkPll, 1, rate.multiplier)
                         .Value(kLinkPll + 1, 2, rate.fraction)
                         .Value(kLinkPll + 3, 1, 1)
                         .Done());
}

void CImageSensorVD56Gx::ApplyMiscSettings(std::uint32_t variant) {
  constexpr std::uint8_t kByVariant[] = {10, 8, 10};
  if (variant < std::size(kByVariant)) OneByteUpdateQueue(kModeSetting, kByVariant[variant]);
  MiscellaneousQueue();
}

void CImageSensorVD56Gx::MiscellaneousQueue() {
  OneByteUpdateQueue(kMiscellaneous, miscellaneous_ | (syncMode_ == SENSOR_SYNC_SLAVE));
}

int CImageSensorVD56Gx::MipiFreqConfigSet(std::uint64_t index) {
  if (CImageSensor::MipiFreqConfigSet(index) != 0) return 1;
  if (streaming_) UpdateClockConfig();
  return 0;
}

std::uint64_t CImageSensorVD56Gx::MipiFreqGet(std::uint64_t index) const {
  return index < mipiFreqCount_ ? kLinkRates[index].Hz() : 0;
}

int CImageSensorVD56Gx::ChargePumpFreqConfigSet(std::uint64_t index) {
  if (index >= chip_.chargePumpRates.size()) return 1;
  chargePumpFreqIndex_ = static_cast<std::uint16_t>(index);
  if (!streaming_) return 0;
  OneWordUpdateQueue(kChargePump, chip_.chargePumpRates[index].divider * 0x0101);
  return bus_->TriggerNow();
}

std::uint64_t CImageSensorVD56Gx::ChargePumpFreqGet(std::uint64_t index) const {
  return index < chip_.chargePumpRates.size() ? chip_.chargePumpRates[index].hz : 0;
}

void CImageSensorVD56Gx::PendingExposureApply() {
  if (pendingExposureTime_) ExposureTimeUpdate(std::exchange(pendingExposureTime_, 0));
}

int CImageSensorVD56Gx::StreamingStart() {
  if (!MayStream()) return 1;
  PendingExposureApply();
  if (exposureLines_) RegOneWordUpdate(chip_.registers.exposure, exposureLines_);
  const int result = RegOneByteUpdate(chip_.registers.streamSetting, streamSetting_);
  if (syncMode_ == SENSOR_SYNC_SLAVE || syncMode_ == SENSOR_SYNC_EXTERNAL) return result;
  streaming_ = true;
  return StreamCommandWrite();
}

// The sensor counts as streaming from the start, or the first exposure would be kept back.
int CImageSensorVD56Gx::StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) {
  if (!MayStream()) return 1;
  PendingExposureApply();
  streaming_ = true;
  ExposureWithTotalVUpdate(totalV, exposure);
  AnalogGainUpdate(static_cast<std::uint16_t>(gain));
  RegOneByteUpdate(chip_.registers.streamSetting, streamSetting_);
  return StreamCommandWrite();
}

int CImageSensorVD56Gx::StreamCommandWrite() {
  if (configIndex_ == kSecureMode && secureStreaming_) return SecureStreamingStart();
  StartLog(false);
  return RegOneByteUpdate(chip_.registers.streamCommand, kStart);
}

int CImageSensorVD56Gx::StreamingStop() {
  Standby(true);
  streaming_ = false;
  exposureLines_ = 0;
  syncMode_ = SENSOR_SYNC_OFF;
  return 0;
}

std::uint32_t CImageSensorVD56Gx::ValidateConfig() {
  const std::uint32_t frameLength = RegisterRead(chip_.registers.frameLength, 2);
  const std::uint32_t exposure = RegisterRead(chip_.registers.exposure, 2);
  if (frameLength != totalV_) {
    CLogger::Print("%s ValidateConfig - Failed frame rate validation! (Expected:%x Actual:%x)\n", chip_.name, totalV_,
                   frameLength);
    return 1;
  }
  if (exposure == exposureLines_) return 0;
  CLogger::Print("%s ValidateConfig - Failed exposure validation! (Expected:%x Actual:%x)\n", chip_.name,
                 exposureLines_, exposure);
  return 2;
}

bool CImageSensorVD56Gx::TemperatureFetch(std::uint32_t timeoutTicks, std::uint16_t* reading) {
  constexpr std::uint8_t kMeasureOnce = 2;
  if (!streaming_) RegOneByteUpdate(chip_.registers.temperatureRequest, kMeasureOnce);
  const std::uint16_t reg = chip_.registers.temperature;
  const std::uint8_t number[] = {static_cast<std::uint8_t>(reg >> 8), static_cast<std::uint8_t>(reg)};
  std::uint8_t read[2];
  if (bus_->Read(deviceAddress_, number, sizeof number, read, sizeof read, timeoutTicks) != BUS_OK) return false;
  *reading = static_cast<std::uint16_t>(read[0] << 8 | read[1]);
  return true;
}

std::uint16_t CImageSensorVD56Gx::LinesOf(std::uint32_t exposure, std::uint32_t frameLines) const {
  const std::uint64_t limit = frameLines - std::min<std::uint32_t>(frameLines, chip_.exposureMargin);
  const std::uint64_t nearest = Quotient(std::uint64_t{exposure} + totalH_ / 2, totalH_);
  return Saturate<std::uint16_t>(std::max<std::uint64_t>(std::min(nearest, limit), 1));
}

std::uint32_t CImageSensorVD56Gx::SensorShutterValueQuery(std::uint32_t exposure) const {
  return (std::max<std::uint32_t>(LinesOf(exposure, totalV_), 2) & ~1u) * totalH_;
}

std::uint32_t CImageSensorVD56Gx::MinEITGet(std::uint32_t config) const {
  return ConfigGet(config)->pixelClock / 5000;  // 200 µs
}

std::uint32_t CImageSensorVD56Gx::LatchPointLineCountGet(eImageSensorUpdateType kind) const {
  return kind >= I2C_UPDATE_EXPOSURE && kind <= I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH ? 9 : 0;
}

int CImageSensorVD56Gx::ExposureTimeUpdate(std::uint32_t microseconds) {
  if (configIndex_ >= 0) return CImageSensor::ExposureTimeUpdate(microseconds);
  pendingExposureTime_ = microseconds;
  return 0;
}

int CImageSensorVD56Gx::ExposureUpdate(std::uint32_t exposure) {
  exposureLines_ = LinesOf(exposure, totalV_);
  if (!streaming_) return 0;
  OneWordUpdateQueue(chip_.registers.exposure, exposureLines_);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorVD56Gx::FrameLengthUpdate(eDeviceI2CUpdateType kind, std::uint32_t totalV) {
  const char* const kLogSource = model_.logSource;
  OneWordUpdateQueue(chip_.registers.frameLength, static_cast<std::uint16_t>(totalV));
  const int result = FrameLengthTrigger(kind, totalV);
  if (result != BUS_OK && LogsErrors()) FFW_ERROR("Frame VSize update FAILED.\n");
  return result;
}

int CImageSensorVD56Gx::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) {
  exposureLines_ = LinesOf(exposure, totalV);
  if (streaming_) OneWordUpdateQueue(chip_.registers.exposure, exposureLines_);
  return FrameLengthUpdate(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV);
}

int CImageSensorVD56Gx::TotalVSizeSet(std::uint32_t totalV) {
  return totalV == totalV_ ? 0 : FrameLengthUpdate(I2C_UPDATE_FRAME_LENGTH, totalV);
}

std::uint16_t CImageSensorVD56Gx::FrameRateSet(std::uint16_t rate) {
  rate = FrameRateClamp(rate);
  if (configIndex_ < 0) return rate;
  totalV_ = FrameLengthAt(rate);
  OneWordUpdateQueue(chip_.registers.frameLength, static_cast<std::uint16_t>(totalV_));
  return rate;
}

// The gain is 32 / (32 - code).
std::uint32_t CImageSensorVD56Gx::SensorAnalogGainQuery(std::uint16_t& gain) const {
  return static_cast<std::uint32_t>(32 * (1 - double{kUnity} / std::max(gain, kUnity)));
}

int CImageSensorVD56Gx::AnalogGainUpdate(std::uint16_t gain) {
  OneByteUpdateQueue(chip_.registers.analogGain, static_cast<std::uint8_t>(SensorAnalogGainQuery(gain)));
  return TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN);
}

int CImageSensorVD56Gx::DigitalGainUpdate(std::uint16_t gain) {
  OneWordUpdateQueue(chip_.registers.digitalGain, gain);
  return TriggerInBlanking(I2C_UPDATE_DIGITAL_GAIN);
}
