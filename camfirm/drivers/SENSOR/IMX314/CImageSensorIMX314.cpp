#include "camfirm/drivers/SENSOR/IMX314/CImageSensorIMX314.h"

#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/SENSOR/IMX314/RegisterLists.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

using Driver = CImageSensorIMX314;

enum OwnRegister : std::uint16_t {
  kSyncRole = 0x012C,
  kTemperature = 0x0141,
  kIntegration = 0x015E,
  kFrameLength = 0x0166,
  kStartColumn = 0x016C,
  kStartRow = 0x0170,
  kOutputWidth = 0x0174,
  kOutputHeight = 0x0176,
  kSecondIdentity = 0xD400,
  kPatternBypass = 0xD589,
};
constexpr std::uint16_t kChargePumps[] = {0x4531, 0x452D};

constexpr std::uint16_t kId = 0x314;

// Number, width, height, crop x and y.
constexpr std::array kModes = {
    Driver::ModeRecord(kId, 0, 3856, 2340, 0, 0),  Driver::ModeRecord(kId, 1, 3120, 2336, 368, 2),
    Driver::ModeRecord(kId, 2, 3840, 2160, 8, 44), Driver::ModeRecord(kId, 3, 3088, 2320, 384, 10),
    Driver::ModeRecord(kId, 4, 3856, 1170, 8, 44),
};
constexpr auto kFirstRevisionModes = [] {
  auto modes = kModes;
  modes[4] = Driver::ModeRecord(kId, 4, 3088, 1170, 384, 10);
  ColumnSet(modes, &sCImageSensorConfig::minFrameRate, {297, 297, 289});
  ColumnSet(modes, &sCImageSensorConfig::lineLength, {4608, 4608, 4736});
  ColumnSet(modes, &sCImageSensorConfig::frameLength, {2532, 2532, 2532});
  return modes;
}();

constexpr ReadOutWindow kWindows[] = {{0, 3855, 0, 2339},
                                      {368, 3855, 0, 2339, 0, 2},
                                      {8, 3855, 88, 2255},
                                      {384, 3855, 0, 2331, 0, 10},
                                      {0, 3855, 0, 2339}};
constexpr ReadOutWindow kFirstRevisionWindows[] = {{0, 3855, 0, 2339}, {368, 3855, 0, 2339}, {8, 3855, 88, 2255},
                                                   {0, 3855, 0, 2339}, {368, 3855, 0, 2339}, {0, 3855, 84, 2257},
                                                   {0, 3855, 0, 2339}};

constexpr Model kModel = {.id = kId,
                          .address = 0x10,
                          .logSource = "drivers/SENSOR/IMX314/CImageSensorIMX314",
                          .modes = kModes,
                          .nvmBytes = Driver::kNvmBytes,
                          .probePower = ProbePower::kNone,
                          .paging = NvmPaging::kSelectOnly,
                          .info = Driver::kInfo};

constexpr struct ChargePump {
  std::uint8_t divider;
  std::uint32_t hertz;
} kChargePumpRates[] = {{5, 24'979'591}, {6, 21'857'142}};

constexpr std::uint16_t kSolidColor = 1;
constexpr std::uint16_t kPatternCodes[] = {2, kSolidColor, kSolidColor, kSolidColor, kSolidColor, 4, 9};

struct LinkRate {
  std::uint8_t divider;
  std::uint16_t multiplier;
};
constexpr std::uint16_t kMultipliers[] = {1555, 1546, 1552, 1584, 1585, 1586, 1588, 1590, 1591,
                                          1592, 1593, 1543, 1582, 1570, 1569, 1532, 1545};

// Only ten-bit pixels have a choice.
std::optional<LinkRate> LinkRateOf(eFEPixelFormat format, std::uint64_t index) {
  if (format == FE_RAW10) return LinkRate{12, kMultipliers[index < std::size(kMultipliers) ? index : 0]};
  if (format == FE_RAW12 || format == FE_RAW14) return LinkRate{11, 1464};
  return std::nullopt;
}

}  // namespace

void CImageSensorIMX314::Unlock(CSMBusController* bus) {
  for (const std::uint8_t key : {0x05, 0x0C}) bus->Write(kModel.address, 0x30EB, key, kBusDefaultTimeout);
  bus->Write(kModel.address, 0x300A, std::uint16_t{0xFFFF}, kBusDefaultTimeout);
}

std::optional<std::uint16_t> CImageSensorIMX314::SecondIdentityRead(CSMBusController* bus) {
  Unlock(bus);
  Nvm::BeU16 identity = {};
  if (bus->ReadRegisters(kModel.address, kSecondIdentity, identity.bytes, sizeof identity) != BUS_OK)
    return std::nullopt;
  return identity;
}

CImageSensor* CImageSensorIMX314::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  return Probe<Driver>(kModel, bus, name, parent, deviceData, channel, [bus](std::uint16_t identity) {
    if (identity != kIdentity314) return false;
    ISP_delay(0, 4);
    return SecondIdentityRead(bus).value_or(kIdentity354) != kIdentity354;
  });
}

CImageSensor* CImageSensorIMX314::IsFakeAttached(CSMBusController*, const char* name, CObject* parent,
                                                 const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                                 std::uint64_t sensorId) {
  if (!FakeIsWanted(kModel, deviceData, sensorId)) return nullptr;
  return new Driver(name, parent, CSystemConfigurator::instance->DummyInstanceGet(), deviceData, true);
}

CImageSensorIMX314::CImageSensorIMX314(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMX314(name, parent, bus, deviceData, fake, kModel) {}

CImageSensorIMX314::CImageSensorIMX314(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake, const Model& model)
    : CImageSensorMipi(name, parent, bus, deviceData, fake, model) {
  configIndex_ = 0;
  totalH_ = 4216;
  totalV_ = 1320;
  integrationMargin_ = 8;
  mipiFreqCount_ = std::size(kMultipliers);
  chargePumpFreqCount_ = std::size(kChargePumpRates);
  inputClock_ = 12'000'000;
  numTestPatterns_ = std::size(kPatternCodes);
}

// The IMX354 has no first revision.
std::span<const sCImageSensorConfig> CImageSensorIMX314::Modes() const {
  return IsFirstRevision() && IDGet() == kId ? kFirstRevisionModes : model_.modes;
}

std::span<const ReadOutWindow> CImageSensorIMX314::Windows() const {
  return IsFirstRevision() ? std::span<const ReadOutWindow>(kFirstRevisionWindows) : kWindows;
}

int CImageSensorIMX314::StreamingStart() {
  gainCodes_[0] = kNoGainCode;
  MultiDeviceSyncConfig();
  return CImageSensorMipi::StreamingStart();
}

void CImageSensorIMX314::MultiDeviceSyncConfig() {
  if (syncMode_ == SENSOR_SYNC_SLAVE)
    RegistersQueue({{kSyncRole, 3}, {0x40D5, 0}});
  else if (syncMode_ == SENSOR_SYNC_MASTER)
    RegistersQueue({{kSyncRole, 2}, {0x40D5, 1}, {0x40D6, 0x0E}});
  else
    RegistersQueue({{kSyncRole, 0}, {0x40D5, 0}, {0x40D6, 0x0F}});
  bus_->TriggerNow();
}

void CImageSensorIMX314::ConfigUpdate(std::uint64_t config) {
  if (ModeTake(config)) inputClock_ = timerClock_;
}

void CImageSensorIMX314::ResetAndUnlock() {
  RegOneByteUpdate(kSoftwareReset, 1);
  ISP_delay(0, 10);
  Unlock(bus_);
}

// The binned mode starts from the later revision's base list on both revisions.
int CImageSensorIMX314::InitSettingsSet(std::uint32_t regListIndex) {
  using List = std::span<const sSensorRegister>;
  constexpr std::uint8_t kRetunedVersion = 0x0A;
  const bool first = IsFirstRevision();
  ResetAndUnlock();
  RegisterSetPrint(first ? "QXZ ES1 Sensor" : "QXZ ES2 Sensor", moduleInfo_.cameraBuild, kStandInVersion, regListIndex);
  ListSend(first ? List(IMX314::kFirstRevisionCommon) : IMX314::kCommon);
  if (regListIndex < kModes.size()) {
    ListSend(first && !kModes[regListIndex].binV ? List(IMX314::kFirstRevisionBase) : IMX314::kBase);
    ListSend(IMX314::kModeLists[regListIndex]);
  }
  if (!first) {
    ChargePumpProgram();
    if (Image()[map_.version] == kRetunedVersion) RegistersUpdate({{0x4D10, 8}, {0x4E8D, 8}});
  }
  LinkRateProgram();
  return 0;
}

int CImageSensorIMX314::OutputSizeSet(std::uint16_t width, std::uint16_t height) {
  RegOneWordUpdate(kOutputWidth, width);
  return RegOneWordUpdate(kOutputHeight, height);
}

int CImageSensorIMX314::StartPositionSet(std::uint16_t x, std::uint16_t y) {
  RegOneWordUpdate(kStartColumn, x);
  return RegOneWordUpdate(kStartRow, y);
}

const sCImageSensorConfig* CImageSensorIMX314::ContextSensorConfigGet(std::uint32_t config,
                                                                      eContextSwitchConfiguration context) const {
  const std::uint32_t partner = ContextSwitchConfigGet(config);
  return ConfigGet(context == CONTEXT_FULL_RES && partner != kNoConfig ? partner : config);
}

std::uint32_t CImageSensorIMX314::IsContextSwitchRequired(eContextSwitchConfiguration current,
                                                          eContextSwitchConfiguration requested,
                                                          eContextSwitchConfiguration* used) {
  const bool required = (current == CONTEXT_NORMAL && requested == CONTEXT_FULL_RES) ||
                        (current == CONTEXT_FULL_RES && requested == CONTEXT_NORMAL);
  *used = required ? requested : current;
  return required ? configIndex_ : kNoConfig;
}

// A partner with another pixel format runs at that format's first link rate.
int CImageSensorIMX314::ContextSwitch(std::uint32_t config) {
  const std::uint32_t partner = ContextSwitchConfigGet(config);
  if (partner == kNoConfig) return 0;
  ConfigUpdate(partner);
  switched_ = !switched_;
  if (switched_ && ConfigGet(config)->pixelFormat != Mode().pixelFormat) {
    savedLinkRate_ = std::exchange(mipiFreqIndex_, 0);
    LinkRateProgram();
  } else if (!switched_ && savedLinkRate_) {
    mipiFreqIndex_ = *std::exchange(savedLinkRate_, std::nullopt);
    LinkRateProgram();
  }
  RegOneByteUpdate(kContext, switched_);
  streaming_ = true;
  return 0;
}

void CImageSensorIMX314::LinkRateProgram() {
  const auto rate = LinkRateOf(Mode().pixelFormat, mipiFreqIndex_);
  if (!rate) return;
  RegOneByteUpdate(kLinkDivider, rate->divider);
  RegOneWordUpdate(kLinkMultiplier, rate->multiplier);
}

int CImageSensorIMX314::MipiFreqConfigSet(std::uint64_t index) {
  if (index >= mipiFreqCount_) return 1;
  if (switched_) {
    savedLinkRate_ = static_cast<std::uint16_t>(index);
    return 0;
  }
  const auto rate = LinkRateOf(Mode().pixelFormat, index);
  if (streaming_ && index != mipiFreqIndex_ && rate) {
    OneByteUpdateQueue(kLinkDivider, rate->divider);
    OneWordUpdateQueue(kLinkMultiplier, rate->multiplier);
    OneByteUpdateQueue(kLinkRateUpdate, 1);
    if (const int result = bus_->TriggerNow()) return result;
  }
  return CImageSensor::MipiFreqConfigSet(index);
}

std::uint64_t CImageSensorIMX314::MipiFreqGet(std::uint64_t index) const {
  const auto rate = LinkRateOf(Mode().pixelFormat, index);
  return rate ? std::uint64_t{inputClock_} * rate->multiplier / rate->divider : 0;
}

void CImageSensorIMX314::ChargePumpProgram() {
  for (const std::uint16_t pump : kChargePumps) RegOneByteUpdate(pump, kChargePumpRates[chargePumpFreqIndex_].divider);
}

int CImageSensorIMX314::ChargePumpFreqConfigSet(std::uint64_t index) {
  if (index >= std::size(kChargePumpRates)) return 1;
  CImageSensor::ChargePumpFreqConfigSet(index);
  if (!streaming_) return 0;
  for (const int pump : {1, 0}) OneByteUpdateQueue(kChargePumps[pump], kChargePumpRates[index].divider);
  return bus_->TriggerNow();
}

std::uint64_t CImageSensorIMX314::ChargePumpFreqGet(std::uint64_t index) const {
  return index < std::size(kChargePumpRates) ? kChargePumpRates[index].hertz : 0;
}

int CImageSensorIMX314::ExposureUpdate(std::uint32_t exposure) {
  OneWordUpdateQueue(kIntegration, Saturate<std::uint16_t>(IntegrationLines(exposure, totalV_, 1)));
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorIMX314::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) {
  const auto lines = Saturate<std::uint16_t>(totalV);
  OneWordUpdateQueue(kFrameLength, lines);
  OneWordUpdateQueue(kIntegration, static_cast<std::uint16_t>(IntegrationLines(exposure, lines, 1)));
  return FrameLengthTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, lines);
}

int CImageSensorIMX314::TotalVSizeSet(std::uint32_t totalV) {
  const auto lines = Saturate<std::uint16_t>(totalV);
  OneWordUpdateQueue(kFrameLength, lines);
  return FrameLengthTrigger(I2C_UPDATE_FRAME_LENGTH, lines);
}

std::uint16_t CImageSensorIMX314::FrameRateSet(std::uint16_t rate) {
  rate = FrameRateClamp(rate);
  totalV_ = FrameLengthAt(rate);
  RegOneWordUpdate(kFrameLength, Saturate<std::uint16_t>(totalV_));
  return rate;
}

int CImageSensorIMX314::AnalogGainUpdate(std::uint16_t gain) {
  const auto code = static_cast<std::uint8_t>(SensorAnalogGainQuery(gain));
  if (code == gainCodes_[0]) return 0;
  OneByteUpdateQueue(kAnalogGain, code);
  if (const int result = TriggerInBlanking(I2C_UPDATE_ANALOG_GAIN)) return result;
  gainCodes_[0] = code;
  return 0;
}

int CImageSensorIMX314::TestPatternSet(std::uint32_t pattern, bool enable) {
  const bool on = enable && pattern < std::size(kPatternCodes);
  if (on) {
    RegOneWordUpdate(kTestWidth, kModes[0].outputWidth);
    RegOneWordUpdate(kTestHeight, Mode().outputHeight);
  }
  if (!on || IsFirstRevision()) {
    Unlock(bus_);
    RegOneByteUpdate(kPatternBypass, on ? 0x19 : 0x1F);
  }
  if (on && kPatternCodes[pattern] == kSolidColor) TestColorSet(pattern);
  RegOneWordUpdate(kTestPattern, on ? kPatternCodes[pattern] : 0);
  return 0;
}

float CImageSensorIMX314::SensorTemperatureReadGet() {
  constexpr std::uint8_t kAddress[] = {kTemperature >> 8, kTemperature & 0xFF};
  constexpr std::uint32_t kTimeout = 2;
  if (!streaming_) return temperature_;
  if (std::uint8_t reading = 0; bus_->Read(deviceAddress_, kAddress, sizeof kAddress, &reading, 1, kTimeout) == BUS_OK)
    temperatureReading_ = temperature_ = static_cast<std::int16_t>(reading * 105 / 254 - 9);
  RegOneByteUpdate(kThermometer, 1);
  return temperature_;
}

int CImageSensorIMX314::BlackLevelClampEnable(bool on) {
  RegistersQueue({{0xD584, 0x1F}, {0x617E, on}});
  return bus_->TriggerNow();
}

void CImageSensorIMX314::ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) {
  CImageSensor::ReadBlackLevel(image, second, wantTotal, wantColors, wantSecond);
  BlackLevelsRead(0x041A, image, wantTotal, wantColors);
  BlackLevelsRead(0x0442, second, wantSecond, wantSecond);
}

// The colours follow the total in every second word, those of each row the other way round.
void CImageSensorIMX314::BlackLevelsRead(std::uint16_t totalRegister, int* values, bool wantTotal, bool wantColors) {
  constexpr int kColors = 4, kTotal = 4, kColorsOffset = 8;
  if (wantTotal) values[kTotal] = RegistersAs<Nvm::BeS16>(totalRegister);
  if (!wantColors) return;
  const auto words = RegistersAs<std::array<Nvm::BeS16, 2 * kColors - 1>>(totalRegister + kColorsOffset);
  for (int i = 0; i < kColors; ++i) values[i] = words[2 * (i ^ 1)];
}
