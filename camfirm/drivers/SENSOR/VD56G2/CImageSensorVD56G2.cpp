#include "camfirm/drivers/SENSOR/VD56G2/CImageSensorVD56G2.h"

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/VD56Gx/MakerData.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"

using namespace VD56Gx;
using SensorFamily::PowerStep;

namespace {

constexpr auto kModes = CImageSensorVD56Gx::ModesMake(168'000'000, 1228, 2280, 1953, 535);
constexpr PowerStep kPowerOn[] = {{8}, {3}, {2}, {0}, {9, 1, 1}};
constexpr PowerStep kPowerOff[] = {{9}, {2}, {0}, {3}, {8}};
constexpr CImageSensorVD56Gx::Chip::ChargePumpRate kChargePumpRates[] = {{12, 54'000'000}};
constexpr std::array<std::uint8_t, 3> kSectionCommands = {0x02, 0x04, 0x40};
constexpr std::uint8_t kPatternCodes[] = {0x02, 0x04, 0x06, 0x32, 0x34, 0x36, 0x38};

constexpr CImageSensorVD56Gx::Chip kChip = {
    .model = {.id = kId,
              .address = kBusAddress,
              .logSource = "drivers/SENSOR/VD56G2/CImageSensorVD56G2",
              .modes = kModes,
              .nvmBytes = kNvmBytes,
              .powerOn = kPowerOn,
              .powerOff = kPowerOff,
              .info = {.sensorKind = 7, .firstPixel = 0, .widthRegister = 0xFFFF, .modeRegister = 0x02CC}},
    .name = "VD56G2",
    .registers = {.state = 0x0035,
                  .streamCommand = 0x0202,
                  .streamSetting = 0x0302,
                  .temperatureRequest = 0x0201,
                  .temperature = 0x005A,
                  .frameCounter = 0x0180,
                  .nvmStatus = 0x003B,
                  .nvmWindow = 0x0400,
                  .exposure = 0x03C2,
                  .frameLength = 0x03C0,
                  .analogGain = 0x03C6,
                  .digitalGain = 0x03C7},
    .bootCommand = kBootCommandG2,
    .sectionCommands = kSectionCommands,
    .exposureMargin = 1397,
    .chargePumpRates = kChargePumpRates,
    .patternCodes = kPatternCodes,
};

constexpr sSensorRegister kClockList[] = {{kBootCommandG2, kClocksDone}};
constexpr sSensorRegister kPostPatchList[] = {{kBootCommandG2, kSectionCommands[2]}};
constexpr sSensorRegister kReadyList[] = {{kBootCommandG2, kLeaveBoot}};
constexpr sSensorRegister kPlainOutput = {0x0307, 0x0A};  // for all modes but the secure one

constexpr auto kSettings = [] {
  const auto& registers = kChip.registers;
  RegisterListBuilder<40> list;
  list.Value(0x0300, 2, 1228).Run(0x0302, {0x00, 0x00, 0x0E, 0x00, 0x71, 0x2A, 0x00, 0x82, 0x00, 0xE3});
  list.Add({{0x0320, 0x40}}).Zeros(0x0337, 2).Zeros(0x033B, 2).Run(0x0350, {0x00, 0x07});
  list.Value(registers.frameLength, 2, 2280).Value(registers.exposure, 2, 451).Zeros(0x03C4, 1);
  list.Zeros(registers.analogGain, 1).Zeros(0x03C9, 2).Value(0x03CB, 2, 1104).Zeros(0x03CD, 2).Value(0x03CF, 2, 1312);
  list.Run(0x0244, {0x92, 0x00, 0x00}).Add({{0x3CF4, 0x33}, {0x3CF8, 0x00}, {0x3CFC, 0x09}, {0x3D00, 0x39}});
  return list.Done();
}();

}  // namespace

CImageSensorVD56G2::CImageSensorVD56G2(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData)
    : CImageSensorVD56Gx(name, parent, bus, deviceData, kChip) {}

int CImageSensorVD56G2::Reset() {
  streaming_ = false;
  return 0;
}

int CImageSensorVD56G2::Standby(bool) {
  streaming_ = false;
  return RegOneByteUpdate(chip_.registers.streamCommand, kStop);
}

int CImageSensorVD56G2::StreamingStop() {
  configIndex_ = -1;
  return CImageSensorVD56Gx::StreamingStop();
}

void CImageSensorVD56G2::StartLog(bool secure) const {
  if (secure) CLogger::Print("VD56G2 S streaming\n");
}

float CImageSensorVD56G2::SensorTemperatureReadGet() {
  if (std::uint16_t reading; TemperatureFetch(2, &reading))
    temperatureReading_ = 0.25f * static_cast<std::int16_t>(reading);
  return temperatureReading_;
}

// A pattern can only be switched on while the sensor stands.
int CImageSensorVD56G2::TestPatternSet(std::uint32_t pattern, bool enable) {
  constexpr std::uint16_t kTestPattern = 0x0347;
  if (!enable) return streaming_ ? RegOneByteUpdate(kTestPattern, 0) : 0;
  if (pattern >= std::size(kPatternCodes)) return 1;
  if (streaming_) RegOneByteUpdate(chip_.registers.streamCommand, kStop);
  const int result = RegOneByteUpdate(kTestPattern, kPatternCodes[pattern] | 1);
  return streaming_ ? RegOneByteUpdate(chip_.registers.streamCommand, kStart) : result;
}

CImageSensorVD56G2MI::CImageSensorVD56G2MI(const char* name, CObject* parent, CSMBusController* bus,
                                           const sSensorModuleDeviceData* deviceData, std::uint16_t version)
    : CImageSensorVD56G2(name, parent, bus, deviceData) {
  CLogger::Print("Sorvida %04x\n", version);
}

void CImageSensorVD56G2MI::BootSeqLoad() {
  if (bootLists_.certificate.empty()) bootLists_ = {kClockList, kImagesG2.certificate, kImagesG2.patch, kPostPatchList};
}

int CImageSensorVD56G2MI::BootSequence(std::uint32_t flags) {
  TracePoint(KTRACE_EVENT_IC_Vexhelboot);
  if (bus_->IsDummy()) return 1;
  booted_ = BootUnderLock(flags);
  if (!booted_ && !(flags & kBootForReading)) StatusRegistersDump();
  return booted_;
}

void CImageSensorVD56G2MI::BootListSend(RegisterList list, std::uint32_t milliseconds) {
  if (list.empty()) return;
  SensorConfigUpdate(list);
  ISP_delay(0, milliseconds);
}

bool CImageSensorVD56G2MI::BootUnderLock(std::uint32_t flags) {
  const CResourceLock lock(bootLock_);
  if (!BootListsChoose()) return false;
  sensorKeyValid_ = secureStreaming_ = false;
  BootListSend(bootLists_.clock, 20);
  BootListSend(bootLists_.certificate, 40);
  BootListSend(bootLists_.patch, 20);
  BootListSend(bootLists_.postPatch, 40);
  if (flags & kBootPartially) return true;
  BootListSend(kReadyList, 20);
  TracePoint(KTRACE_EVENT_IC_VexhelBootDone);
  CLogger::Log("VD56G2 successfully boot up. %x\n", flags);
  return true;
}

int CImageSensorVD56G2MI::InitSettingsSet(std::uint32_t variant) {
  SensorConfigUpdate(kSettings);
  if (variant != kSecureMode) SensorConfigUpdate(kPlainOutput);
  return 0;
}
