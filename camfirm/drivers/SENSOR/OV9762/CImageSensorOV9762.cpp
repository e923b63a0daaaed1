#include "camfirm/drivers/SENSOR/OV9762/CImageSensorOV9762.h"

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/OV9762/Lists.h"
#include "camfirm/drivers/SENSOR/SensorProbe.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace OV9762;
using SensorFamily::PowerStep;

struct CImageSensorOV9762::Board {
  std::span<const sCImageSensorConfig> modes;
  std::span<const LinkRate> linkRates;
  std::uint8_t pixelClockMultiplier;
  std::uint32_t reportedPixelClock;  // Hz
};

namespace {

enum Register : std::uint16_t {
  kModeSelect = 0x0100,
  kSoftwareReset = 0x0103,
  kFrameLength = 0x0340,
  kFirstColumn = 0x0344,
  kFirstRow = 0x0346,
  kOutputWidth = 0x034C,
  kOutputHeight = 0x034E,
  kLinkPower = 0x3014,
  kPixelClockMultiplier = 0x3091,
  kLinkMultiplier = 0x30B3,
  kLinkDivider = 0x30B4,
  kGroupHold = 0x3208,
  kExposure = 0x3500,
  kAnalogGain = 0x350B,
  kBinning = 0x3660,
  kNvmWindow = 0x3D00,
  kNvmLoad = 0x3D81,
  kNvmBank = 0x3D84,
  kBlackLevelTrigger = 0x4003,
  kBlackLevelTarget = 0x4006,
  kThermometerControl = 0x4D07,
  kTemperature = 0x4D0B,
  kTestPattern = 0x5A80,
};

constexpr std::uint16_t kId = 0x9762, kLineClocks = 1864;
constexpr std::uint32_t kFullMode = 0, kBinnedMode = 5, kPlatformWithLed = 132;
constexpr std::uint32_t kClockA = 59'693'878, kClockB = 60'000'000, kClockC = 65'816'327;

constexpr auto ModesMake(std::uint16_t minFrameRate, std::uint32_t frameLength, std::uint32_t pixelClock,
                         std::uint32_t linkWord) {
  constexpr std::uint16_t kWindows[][4] = {{1280, 960, 48, 0},   {1376, 776, 0, 92}, {640, 360, 0, 0},
                                           {640, 360, 368, 300}, {1376, 960, 0, 0},  {640, 480, 48, 0}};
  std::array<sCImageSensorConfig, std::size(kWindows)> modes;
  for (std::uint32_t i = 0; const auto& [width, height, x, y] : kWindows) {
    modes[i] = {.sensorId = kId,
                .outputWidth = width,
                .outputHeight = height,
                .maxFrameRate = 7672,
                .minFrameRate = minFrameRate,
                .lineLength = kLineClocks,
                .frameLength = frameLength,
                .pixelClock = pixelClock,
                .regListIndex = i,
                .blackLevel = 16,
                .ifParamA = 15,
                .cropX = x,
                .cropY = y,
                .linkWord = linkWord};
    ++i;
  }
  modes[kBinnedMode].binH = modes[kBinnedMode].binV = 1;
  modes[kBinnedMode].unityGain = 128;
  return modes;
}
constexpr auto kModesA = ModesMake(256, 1068, kClockA, 0x071C), kModesB = ModesMake(256, 1074, kClockB, 0x051A),
               kModesC = ModesMake(276, 1178, kClockC, 0x071C);

const CImageSensorOV9762::Board& BoardOf(std::uint32_t platform) {
  static constexpr struct {
    std::uint32_t first, last;
    CImageSensorOV9762::Board board;
  } kBoards[] = {
      {17, 17, {kModesA, OV9762_MIPI_Freq_Fenzu, 0x27, kClockA}},
      {35, 36, {kModesB, OV9762_MIPI_Freq_YalmoS, 0x27, kClockC}},
      {44, 45, {kModesB, OV9762_MIPI_Freq_YalmoS, 0x27, kClockB}},
      {132, 132, {kModesB, OV9762_MIPI_Freq_Gablo, 0x27, kClockA}},
      {0, UINT32_MAX, {kModesC, OV9762_MIPI_Freq_Yalmo, 0x2B, kClockC}},
  };
  return std::ranges::find_if(kBoards, [=](auto& row) { return row.first <= platform && platform <= row.last; })->board;
}

constexpr PowerStep kPowerOn[] = {{0}, {1, 2}, {PowerStep::kOnlyWait, 6}};
constexpr PowerStep kPowerOff[] = {{1, 0, 2}, {0}, {PowerStep::kOnlyWait, 2}};

constexpr SensorFamily::Model kModel = {
    .id = kId,
    .address = 0x36,
    .logSource = "drivers/SENSOR/OV9762/CImageSensorOV9762",
    .modes = kModesB,
    .nvmBytes = 1024,
    .powerOn = kPowerOn,
    .powerOff = kPowerOff,
    .info = {.busSpeed = 400'000, .sensorKind = 6, .firstPixel = 2, .widthRegister = kOutputWidth}};

}  // namespace

CImageSensor* CImageSensorOV9762::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  const CSensorProbe probe(kModel, bus, channel);
  std::uint8_t id[2];
  if (!probe.IdentityRead(SensorFamily::kIdentity, id)) return nullptr;
  if ((id[0] << 8 | id[1]) == kId) return probe.Finish(new CImageSensorOV9762(name, parent, bus, deviceData));
  probe.PowerOff();
  return nullptr;
}

CImageSensorOV9762::CImageSensorOV9762(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData)
    : CImageSensorFamily(name, parent, bus, deviceData, false, kModel),
      board_(BoardOf(CEnvironment::instance->PlatformIdGet())),
      hasLed_(CEnvironment::instance->PlatformIdGet() == kPlatformWithLed) {
  totalH_ = kLineClocks;
  totalV_ = kModesB[0].frameLength;
  integrationMargin_ = 14;
  numTestPatterns_ = 6;
  mipiFreqCount_ = static_cast<std::uint16_t>(board_.linkRates.size());
  pixFreqCount_ = 1;
  logsWrites_ = false;
  if (deviceData) CLogger::Print("loading customDeviceData\n");
  CImageSensorOV9762::ModuleInfoGet();
}

std::span<const sCImageSensorConfig> CImageSensorOV9762::Modes() const { return board_.modes; }

void CImageSensorOV9762::InfoGet(sCImageSensorInfo* info) const {
  CImageSensorFamily::InfoGet(info);
  info->maxAnalogGain = std::end(kGains)[-1].gain;
  info->maxFrameTime = 200'000;
}

void CImageSensorOV9762::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  CImageSensor::GetBasicModuleInfo(hasFocus, hasStrobe, type, hasOis);
  *hasStrobe = hasLed_;
}

int CImageSensorOV9762::Reset() {
  RegOneByteUpdate(kSoftwareReset, 1);
  return 0;
}

int CImageSensorOV9762::Standby(bool on) {
  if (on)
    RegistersUpdate({{kModeSelect, 0}, {kLinkPower, 0x0D}});
  else
    RegistersUpdate({{kLinkPower, 0x05}, {kModeSelect, 1}});
  streaming_ = false;
  return 0;
}

int CImageSensorOV9762::StreamingStart() {
  KS_delay(0, 6);
  RegOneByteUpdate(kModeSelect, 1);
  streaming_ = true;
  return 0;
}

int CImageSensorOV9762::StreamingStop() {
  streaming_ = false;
  return RegOneByteUpdate(kModeSelect, 0);
}

int CImageSensorOV9762::InitSettingsSet(std::uint32_t list) {
  constexpr std::size_t kIsTrimmed = 1017, kBlackTarget = 1018;  // in the module's memory
  static constexpr RegisterList kLists[] = {kModeList0, kModeList1, kModeList2, kModeList3, kModeList4, kModeList5};
  Reset();
  KS_delay(0, 25);
  streaming_ = false;
  lastGain_ = kNoGain;
  ListSend(kCommonList);
  ListSend(list < std::size(kLists) ? kLists[list] : kCommonList);
  if (Image()[kIsTrimmed])
    RegOneByteUpdate(kThermometerControl, 4);
  else
    ListSend(kThermometerTrim);
  RegOneByteUpdate(kBlackLevelTarget, Image()[kBlackTarget] ? Image()[kBlackTarget] : 0x40);
  ListSend(RegisterListBuilder<4>()
               .Value(kFrameLength, 2, board_.modes[0].frameLength)
               .Add({{kLinkMultiplier, 0x99}, {kPixelClockMultiplier, board_.pixelClockMultiplier}})
               .Done());
  return LinkRateWrite();
}

int CImageSensorOV9762::ConfigSet(std::uint64_t config) {
  if (!ModeTake(config)) return 1;
  InitSettingsSet(Mode().regListIndex);
  OutputSizeSet(Mode().outputWidth, Mode().outputHeight);
  return 0;
}

int CImageSensorOV9762::OutputSizeSet(std::uint16_t width, std::uint16_t height) {
  RegOneWordUpdate(kOutputWidth, width);
  return RegOneWordUpdate(kOutputHeight, height);
}

int CImageSensorOV9762::StartPositionSet(std::uint16_t x, std::uint16_t y) {
  RegOneWordUpdate(kFirstColumn, x);
  return RegOneWordUpdate(kFirstRow, y);
}

int CImageSensorOV9762::SetBinningMode(eImageSensorBinningType mode) {
  if (BinningTypeCheck(mode) != 0) return 1;
  OneByteUpdateQueue(kBinning, mode == 1 ? 0x84 : 0x80);
  return bus_->TriggerNow();
}

int CImageSensorOV9762::InverseBinningGainFactorSet(std::uint16_t factor) {
  constexpr std::uint16_t kHalf = kUnity / 2;
  if (factor == kUnity) inverseBinningGainFactor_ = kUnity;
  if (factor == kHalf) inverseBinningGainFactor_ = 2 * kUnity;
  binningGainMode_ = factor == kHalf ? 2 : 1;
  return SetBinningMode(static_cast<eImageSensorBinningType>(binningGainMode_));
}

void CImageSensorOV9762::BinningModeSupportGet(std::uint32_t config, std::uint32_t* modes) const {
  *modes = ConfigBinningModeGet(config) ? 3 : 0;
}

std::uint32_t CImageSensorOV9762::ConfigBinningModeGet(std::uint32_t config) const {
  return CImageSensor::ConfigBinningModeGet(config) ? 2 : 0;
}

std::uint32_t CImageSensorOV9762::ContextSwitchConfigGet(std::uint32_t config) const {
  return config == kFullMode ? kBinnedMode : config == kBinnedMode ? kFullMode : kNoConfig;
}

int CImageSensorOV9762::ContextSwitch(std::uint32_t config) { return ModeTake(ContextSwitchConfigGet(config)) ? 0 : 1; }

void CImageSensorOV9762::ContextSwitchStreamingSuspend() {
  constexpr std::uint8_t kLaunchGroup = 0xE0;
  secondContext_ = !secondContext_;
  RegOneByteUpdate(kGroupHold, kLaunchGroup | secondContext_);
}

void CImageSensorOV9762::ContextSwitchStreamingResume() { RegOneByteUpdate(kModeSelect, 1); }

int CImageSensorOV9762::LinkRateWrite() {
  const LinkRate& rate = board_.linkRates[mipiFreqIndex_];
  RegOneByteUpdate(kLinkMultiplier, rate.multiplier);
  return RegOneByteUpdate(kLinkDivider, rate.divider);
}

// A running sensor takes both values as one group, between two frames.
int CImageSensorOV9762::MipiFreqConfigSet(std::uint64_t index) {
  const bool changes = streaming_ && index != mipiFreqIndex_;
  if (CImageSensor::MipiFreqConfigSet(index) != 0) return 1;
  if (!changes) return 0;
  RegistersUpdate({{0x4807, 0x03}, {0x301C, 0xF0}, {kGroupHold, 0x00}});
  LinkRateWrite();
  RegistersUpdate({{kGroupHold, 0x10}, {kGroupHold, 0xA0}});
  return bus_->TriggerNow();
}

std::uint64_t CImageSensorOV9762::MipiFreqGet(std::uint64_t index) const {
  return index < mipiFreqCount_ ? board_.linkRates[index].hz : 0;
}

std::uint64_t CImageSensorOV9762::PixFreqGet(std::uint64_t) const { return board_.reportedPixelClock; }

std::uint16_t CImageSensorOV9762::FrameRateSet(std::uint16_t rate) {
  rate = FrameRateClamp(rate);
  if (configIndex_ < 0) return rate;
  totalV_ = FrameLengthAt(rate);
  RegOneWordUpdate(kFrameLength, static_cast<std::uint16_t>(totalV_));
  return rate;
}

int CImageSensorOV9762::TotalVSizeSet(std::uint32_t totalV) {
  OneWordUpdateQueue(kFrameLength, totalV & 0xFFFE);
  return FrameLengthTrigger(I2C_UPDATE_FRAME_LENGTH, totalV & 0xFFFE);
}

// The register counts sixteenths of a line.
void CImageSensorOV9762::ExposureQueue(std::uint32_t exposure, std::uint32_t frameLines, std::uint32_t mostLines) {
  TripleBytesUpdateQueue(kExposure, 16 * std::min(IntegrationLines(exposure, frameLines, 1), mostLines));
}

int CImageSensorOV9762::ExposureUpdate(std::uint32_t exposure) {
  ExposureQueue(exposure, totalV_, 16'383);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorOV9762::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) {
  if (!streaming_) return 0;
  OneWordUpdateQueue(kFrameLength, totalV & 0xFFFE);
  ExposureQueue(exposure, totalV, 16'382);
  return FrameLengthTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV & 0xFFFE);
}

std::uint32_t CImageSensorOV9762::SensorAnalogGainQuery(std::uint16_t& gain) const {
  return GainStepFind(kGains, gain);
}

// A new gain needs a new black level.
int CImageSensorOV9762::AnalogGainUpdate(std::uint16_t gain) {
  if (gain == lastGain_ && gain != kNoGain) return 0;
  OneByteUpdateQueue(kAnalogGain, static_cast<std::uint8_t>(SensorAnalogGainQuery(gain)));
  if (const int result = TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN)) return result;
  RegistersQueue({{kBlackLevelTrigger, 0x82}, {kBlackLevelTrigger, 0x02}});
  lastGain_ = gain;
  return TriggerInBlanking();
}

std::uint32_t CImageSensorOV9762::LatchPointLineCountGet(eImageSensorUpdateType kind) const {
  constexpr std::uint32_t kByKind[] = {0, 11, 11, 19, 11};
  return kind < std::size(kByKind) ? kByKind[kind] : 0;
}

int CImageSensorOV9762::TestPatternSet(std::uint32_t pattern, bool enable) {
  constexpr std::uint8_t kCodes[] = {0x80, 0x84, 0x88, 0x8C, 0x82, 0x92};
  OneByteUpdateQueue(kTestPattern, enable && pattern < std::size(kCodes) ? kCodes[pattern] : 0);
  return bus_->TriggerNow();
}

float CImageSensorOV9762::SensorTemperatureReadGet() {
  if (!streaming_) return temperature_;
  if (std::uint8_t reading; RegistersRead(kTemperature, &reading, 1) == BUS_OK) {
    temperature_ = std::max<std::int16_t>(static_cast<std::int8_t>(reading), 0);
    temperatureReading_ = temperature_;
  }
  RegOneByteUpdate(kTemperature, 0x80);
  return temperature_;
}

// The memory answers only while the sensor streams.
int CImageSensorOV9762::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  constexpr std::uint32_t kBankBytes = 16, kBankSelect = 0xC0;
  if (IsExternalNVMDataLoaded(offset, length)) return 0;
  const bool stood = RegisterRead(kModeSelect, 1) == 0;
  if (stood) {
    RegOneByteUpdate(kModeSelect, 1);
    KS_delay(0, 4);
  }
  int result = 0;
  for (std::uint32_t at = offset; at < dataSize_ && at - offset < length; ++at) {
    if (at == offset || at % kBankBytes == 0)
      RegistersUpdate({{kNvmBank, static_cast<std::uint8_t>(kBankSelect | at / kBankBytes)}, {kNvmLoad, 1}});
    result = RegistersRead(kNvmWindow + at % kBankBytes, data_ + at, 1);
  }
  return stood ? RegOneByteUpdate(kModeSelect, 0) : result;
}
