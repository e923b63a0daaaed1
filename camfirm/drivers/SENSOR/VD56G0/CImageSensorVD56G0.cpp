#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0.h"

#include "camfirm/common/misc/Boards.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/SensorProbe.h"
#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0A0.h"
#include "camfirm/drivers/SENSOR/VD56G0/CImageSensorVD56G0B0.h"
#include "camfirm/drivers/SENSOR/VD56G2/CImageSensorVD56G2.h"
#include "camfirm/drivers/SENSOR/VD56Gx/MakerData.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace VD56Gx;
using SensorFamily::PowerStep;

namespace {

constexpr char kLogSource[] = "drivers/SENSOR/VD56G0/CImageSensorVD56G0";

constexpr auto kModes = CImageSensorVD56Gx::ModesMake(162'000'000, 1368, 1972, 1678, 463);
constexpr PowerStep kPowerOn[] = {{8}, {3}, {2}, {0}, {9, 1}, {PowerStep::kOnlyWait, 2}};
constexpr PowerStep kPowerOff[] = {{9}, {2}, {0}, {3}, {8}};
constexpr PowerStep kSlowPowerOff[] = {{9, 0, 2}, {2, 0, 2}, {0, 0, 2}, {3}, {8}};
constexpr CImageSensorVD56Gx::Chip::ChargePumpRate kChargePumpRates[] = {
    {12, 54'000'000}, {11, 58'909'090}, {12, 54'000'000}};
constexpr std::uint8_t kPatternCodes[] = {0x02, 0x03, 0x10, 0x11, 0x12, 0x13, 0x14, 0x01};

constexpr CImageSensorVD56Gx::Chip kChip = {
    .model = {.id = kId,
              .address = kBusAddress,
              .logSource = kLogSource,
              .modes = kModes,
              .nvmBytes = kNvmBytes,
              .powerOn = kPowerOn,
              .powerOff = kPowerOff,
              .info = {.sensorKind = 8, .firstPixel = 0, .widthRegister = 0xFFFF, .modeRegister = 0x02CC}},
    .name = "VD56G0",
    .registers = {.state = 0x00AC,
                  .streamCommand = 0x0102,
                  .streamSetting = 0x0122,
                  .temperatureRequest = 0x0101,
                  .temperature = 0x00B0,
                  .frameCounter = 0x00C1,
                  .nvmStatus = 0x00B2,
                  .nvmWindow = 0x0310,
                  .exposure = 0x0146,
                  .frameLength = 0x015E,
                  .analogGain = 0x014A,
                  .digitalGain = 0x014B},
    .bootCommand = kBootCommandG0,
    .sectionCommands = {kCertificateDone, kPatchDone, kPostPatchDone},
    .exposureMargin = 200,
    .chargePumpRates = kChargePumpRates,
    .patternCodes = kPatternCodes,
};

CImageSensor* RevisionCreate(const std::uint8_t (&id)[4], const char* name, CObject* parent, CSMBusController* bus,
                             const sSensorModuleDeviceData* data) {
  enum : int { kPlain = 0x5060, kQuetra = 0x5061, kSorvida = 0x5062 };
  const int device = id[0] << 8 | id[1], major = id[2], minor = id[3];
  const auto version = static_cast<std::uint16_t>(major << 8 | minor);
  const bool later = minor > 0x0F;

  if (device < kPlain || device > kSorvida) {
    CLogger::Log("VD56G0: UNRECOGNIZED DID %04x\n", device);
  } else if (major == 0x0A) {
    return later ? new CImageSensorVD56G0A4(name, parent, bus, data)
                 : new CImageSensorVD56G0A0(name, parent, bus, data);
  } else if (major != 0x0B) {
    CLogger::Log("VD56G0: UNRECOGNIZED SENSOR VERSION! %02x%02x\n", major, minor);
  } else if (device == kSorvida) {
    if (!later) return new CImageSensorVD56G2MI(name, parent, bus, data, version);
    CLogger::Log("VD56G0: UNRECOGNIZED SORVIDA VERSION! %04x", version);
  } else if (device == kQuetra) {
    if (minor >> 4 == 0xA) return new CImageSensorVD56G0BA(name, parent, bus, data, version);
    CLogger::Log("VD56G0: UNRECOGNIZED QUETRA VERSION! %04x\n", version);
  } else {
    return later ? new CImageSensorVD56G0B2(name, parent, bus, data, version)
                 : new CImageSensorVD56G0B0(name, parent, bus, data, version);
  }
  return nullptr;
}

}  // namespace

CImageSensor* CImageSensorVD56G0::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  constexpr std::uint32_t kWakeUpNanoseconds = 1'300'000;
  const CSensorProbe probe(kChip.model, bus, channel);
  if (!SensorFamily::ModuleAllows(kChip.model, deviceData)) return nullptr;
  ISP_delay(0, ListTicks(0, 0, kWakeUpNanoseconds));
  std::uint8_t id[4];
  if (!probe.IdentityRead(kIdentification, id)) return nullptr;
  return probe.Finish(RevisionCreate(id, name, parent, bus, deviceData));
}

CImageSensorVD56G0::CImageSensorVD56G0(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData)
    : CImageSensorVD56Gx(name, parent, bus, deviceData, kChip) {
  mipiFreqCount_ = std::size(kLinkRates);
  chargePumpFreqCount_ = std::size(kChargePumpRates);
  streamSetting_ = 3;
}

int CImageSensorVD56G0::Reset() {
  hostKeyGiven_ = streaming_ = booted_ = false;
  configIndex_ = -1;
  return 0;
}

void CImageSensorVD56G0::PowerOff() {
  SensorFamily::PowerSequenceRun(ThisBoard().hasSlowSensorRails ? kSlowPowerOff : kPowerOff, powerRails_, false);
}

int CImageSensorVD56G0::Boot() {
  booted_ = false;
  return BootSequence(kBootPartially | kBootWithoutKeys);
}

int CImageSensorVD56G0::Standby(bool on) {
  if (!streaming_) return 1;
  if (!on) return configIndex_ < 0 ? 1 : StreamCommandWrite();
  CLogger::Log("VD56G0 streaming off @%llu\n", IspTimeCodeMicroseconds());
  return RegOneByteUpdate(chip_.registers.streamCommand, kStop);
}

void CImageSensorVD56G0::StartLog(bool secure) const {
  CLogger::Log("VD56G0 %c streaming on @%llu\n", secure ? 'S' : 'N', IspTimeCodeMicroseconds());
}

// The reading has ten bits with a sign, in half degrees.
float CImageSensorVD56G0::SensorTemperatureReadGet() {
  constexpr std::uint16_t kSign = 0x0200, kAboveSign = 0xFC00;
  if (std::uint16_t reading; TemperatureFetch(5, &reading))
    temperatureReading_ = 0.5f * static_cast<std::int16_t>(reading & kSign ? reading | kAboveSign : reading);
  return temperatureReading_;
}

int CImageSensorVD56G0::TestPatternSet(std::uint32_t pattern, bool enable) {
  constexpr std::uint16_t kPatternOn = 0x0100, kPatternCompanion = 0x013A;
  constexpr std::uint32_t kHasCompanion = 0xB200'0000;
  if (enable && pattern >= std::size(kPatternCodes)) return 1;
  if (enable) OneWordUpdateQueue(kTestPattern, kPatternOn | kPatternCodes[pattern]);
  if (!enable && streaming_) OneByteUpdateQueue(kTestPattern, 0);
  if ((enable || streaming_) && (chipStatus_ & kHasCompanion) == kHasCompanion)
    OneByteUpdateQueue(kPatternCompanion, enable);
  return bus_->TriggerNow();
}

void CImageSensorVD56G0::BackdoorCommand() {
  if (LogsErrors()) FFW_ERROR("%s %d backdoor fn deprecated!\n", Name(), 2);
}

std::uint64_t CImageSensorVD56G0::SpecialFn(std::uint64_t code, std::uint64_t subCode, std::uint64_t argument,
                                            std::uint64_t) {
  constexpr std::uint64_t kDumpStatus = 0xEAA0A;
  if (code == kDumpStatus) StatusRegistersDump();
  return CImageSensorVD56Gx::SpecialFn(code, subCode, argument, 0);
}
