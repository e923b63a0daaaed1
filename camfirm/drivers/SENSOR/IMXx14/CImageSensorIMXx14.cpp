// Modes and streaming.
#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"

#include <algorithm>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMXx14/Registers.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace IMXx14;

namespace {

constexpr std::uint32_t kThumbnailDecimation = 8;
constexpr std::uint32_t kFirstContext = 0, kPartnerContext = 4;

constexpr auto kMasterSyncList = RegisterListBuilder<19>()
                                     .Add({{kSyncRole, 2}, {0x0660, 4}, {0x0658, 0}, {0x0659, 7}})
                                     .Run(0x06C0, {1, 0, 1})
                                     .Run(0x06C5, {0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 5})
                                     .Add({{0x0672, 1}})
                                     .Done();

}  // namespace

CImageSensorIMXx14::CImageSensorIMXx14(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool simulate, const Chip& chip)
    : CImageSensorFamily(name, parent, bus, deviceData, simulate, chip.model),
      chip_(chip),
      bootLists_{.clock = kClockList} {
  configIndex_ = 0;
  numTestPatterns_ = kNoPattern;
  mipiFreqCount_ = static_cast<std::uint16_t>(chip.linkRates.size());
  pixFreqCount_ = 1;
  hdrRatioRequested_ = hdrRatioApplied_ = 4 * kUnity;
  std::ranges::copy(chip.publicKey, hostKey_);
}

void CImageSensorIMXx14::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  CImageSensor::GetBasicModuleInfo(hasFocus, hasStrobe, type, hasOis);
  *hasStrobe = true;
}

void CImageSensorIMXx14::ConfigUpdate(std::uint64_t config) {
  if (ModeTake(config)) SifrSkipRatioSet(IsSifrOnGet(config));
}

int CImageSensorIMXx14::ConfigSet(std::uint64_t config) {
  ConfigUpdate(config);
  if (config >= configCount_) return 1;
  InitSettingsSet(Mode().regListIndex);
  ReadOutSizeSet(false, 0, 0, 0, 0, false);
  OutputSizeSet(Mode().outputWidth, Mode().outputHeight);
  SifrSkipRatioSet(sifrSkipRatio_);
  return 0;
}

void CImageSensorIMXx14::SifrSkipRatioSet(std::uint32_t ratio) {
  sifrSkipRatio_ = ratio;
  sifrOn_ = ratio != 0;
}

void CImageSensorIMXx14::ImageDataRegionGet(std::uint64_t config, sBTRect* region) const {
  CImageSensor::ImageDataRegionGet(config, region);
  if (IsSifrOnGet(config)) region->height /= 2;
}

int CImageSensorIMXx14::OutputSizeSet(std::uint16_t width, std::uint16_t height) {
  RegOneWordUpdate(kOutputWidth, width);
  return RegOneWordUpdate(kOutputHeight, IsSifrOnGet(configIndex_) ? height / 2 : height);
}

int CImageSensorIMXx14::StartPositionSet(std::uint16_t x, std::uint16_t y) {
  RegOneWordUpdate(kFirstColumn, x);
  return RegOneWordUpdate(kFirstRow, y);
}

void CImageSensorIMXx14::ThumbnailGet(std::uint32_t config, std::uint32_t* decimationX, std::uint32_t* decimationY,
                                      std::uint64_t* width, std::uint64_t* height) const {
  if (decimationX) *decimationX = kThumbnailDecimation;
  if (decimationY) *decimationY = kThumbnailDecimation;
  if (!width || !height) return;
  *width = ConfigGet(config)->outputWidth / kThumbnailDecimation;
  *height = ConfigGet(config)->outputHeight / kThumbnailDecimation;
}

std::uint64_t CImageSensorIMXx14::NonImageDataMaxSizeGet(std::uint32_t config) const {
  if (!IsSifrOnGet(config)) return 0;
  std::uint64_t width = 0, height = 0;
  ThumbnailGet(config, nullptr, nullptr, &width, &height);
  return (width & ~1ull) * (height & ~1ull) * sizeof(std::uint16_t);
}

const sCImageSensorConfig* CImageSensorIMXx14::ContextSensorConfigGet(std::uint32_t config,
                                                                      eContextSwitchConfiguration context) const {
  const std::uint32_t partner = ContextSwitchConfigGet(config);
  return ConfigGet(context == kPartnerContext && partner != kNoConfig ? partner : config);
}

std::uint32_t CImageSensorIMXx14::IsContextSwitchRequired(eContextSwitchConfiguration current,
                                                          eContextSwitchConfiguration requested,
                                                          eContextSwitchConfiguration* used) {
  const bool changes = (current == kFirstContext && requested == kPartnerContext) ||
                       (current == kPartnerContext && requested == kFirstContext);
  *used = changes ? requested : current;
  return changes && ContextSwitchConfigGet(configIndex_) != kNoConfig ? configIndex_ : kNoConfig;
}

// A partner with another pixel format runs at the first link rate.
int CImageSensorIMXx14::ContextSwitch(std::uint32_t config) {
  const std::uint32_t partner = ContextSwitchConfigGet(config);
  if (partner == kNoConfig) return 1;
  ConfigUpdate(partner);
  contextActive_ = !contextActive_;
  if (contextActive_) {
    const bool sameFormat = ConfigGet(config)->pixelFormat == ConfigGet(partner)->pixelFormat;
    savedLinkRateIndex_ = sameFormat ? std::nullopt : std::optional(mipiFreqIndex_);
  }
  if (savedLinkRateIndex_) {
    mipiFreqIndex_ = contextActive_ ? 0 : *savedLinkRateIndex_;
    RegOneByteUpdate(kContextClockDivider, 0);
    RegOneWordUpdate(kContextClockMultiplier, 0);
  }
  streaming_ = true;
  return RegOneByteUpdate(kContext, contextActive_);
}

int CImageSensorIMXx14::StreamingStart() {
  constexpr std::uint8_t kAlone = 0, kSlave = 3;
  std::ranges::fill(gainCodes_, kNoGainCode);
  streaming_ = true;
  if (syncMode_ == SENSOR_SYNC_MASTER) {
    ListSend(kMasterSyncList);
    MasterSyncFinish();
  } else {
    OneByteUpdateQueue(kSyncRole, syncMode_ == SENSOR_SYNC_SLAVE ? kSlave : kAlone);
  }
  bus_->TriggerNow();
  RegOneByteUpdate(kModeSelect, 1);
  StreamingStarted();
  RegOneWordUpdate(kThermometerStart, 0x0101);
  return 0;
}

int CImageSensorIMXx14::StreamingStop() {
  RegOneByteUpdate(kModeSelect, 0);
  std::uint8_t operationMode[4];
  const int result = RegistersRead(kOperationMode, operationMode, sizeof operationMode);
  streaming_ = false;
  return result;
}

int CImageSensorIMXx14::Standby(bool on) {
  if (!streaming_) return 1;
  RegOneByteUpdate(kModeSelect, !on);
  return 0;
}

std::uint32_t CImageSensorIMXx14::GetFrameCount() { return RegisterRead(kFrameCounter, 1); }

float CImageSensorIMXx14::SensorTemperatureReadGet() {
  constexpr std::uint32_t kTimeoutTicks = 2;
  constexpr double kRangeDegrees = 105, kFullScale = 2047, kAtZero = -10;
  static constexpr std::uint8_t kNumber[] = {kTemperature >> 8, kTemperature & 0xFF};
  std::uint8_t read[2];
  if (bus_->Read(deviceAddress_, kNumber, sizeof kNumber, read, sizeof read, kTimeoutTicks) == BUS_OK)
    temperatureReading_ = static_cast<float>((read[0] << 8 | read[1]) * kRangeDegrees / kFullScale + kAtZero);
  return temperatureReading_;
}
