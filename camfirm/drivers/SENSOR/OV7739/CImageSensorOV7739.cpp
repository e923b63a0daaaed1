#include "camfirm/drivers/SENSOR/OV7739/CImageSensorOV7739.h"

#include <algorithm>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/OV7739/Lists.h"
#include "camfirm/drivers/SENSOR/SensorProbe.h"
#include "camfirm/ffw64_rtxc/ffw/rtxc/CEnvironment.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace OV773x;

namespace {

enum Register : std::uint16_t {
  kBlockReset = 0x3000,
  kSystemControl = 0x3008,
  kChipId = 0x300A,
  kGroupHold = 0x3212,
  kExposure = 0x3500,
  kAnalogGain = 0x350B,
  kExposureLimit = 0x350C,
  kFirstColumn = 0x3800,
  kFirstRow = 0x3802,
  kWindowWidth = 0x3804,
  kWindowHeight = 0x3806,
  kOutputWidth = 0x3808,
  kOutputHeight = 0x380A,
  kLineLength = 0x380C,
  kFrameLength = 0x380E,
  kNvmWindow = 0x3D00,
  kNvmLoad = 0x3D10,
  kFormatSelect = 0x501F,
  kTestPattern = 0x503D,
};
enum SystemControl : std::uint8_t { kRun = 0x02, kSleep = 0x42, kReset = 0x82 };
enum Field : std::size_t { kYear = 5, kWeek = 6, kParts = 10, kColor = 11, kFilter = 13, kOtherColor = 14 };

constexpr int kSettleTicks = 25;
constexpr std::uint32_t kNvmBytes = 16;
constexpr std::uint8_t kHasOtherColor = 0x80;

constexpr sCImageSensorConfig VideoMode(std::uint16_t id, std::uint32_t lineLength, std::uint32_t frameLength) {
  return {.sensorId = id,
          .outputWidth = 656,
          .outputHeight = 488,
          .maxFrameRate = 7669,
          .minFrameRate = 512,
          .lineLength = lineLength,
          .frameLength = frameLength,
          .pixelClock = 12'825'000,
          .blackLevel = 16,
          .ifParamA = 4,
          .linkWord = 0x12};
}
constexpr sCImageSensorConfig kModes7739[] = {{.sensorId = 0x7739,
                                               .outputWidth = 640,
                                               .outputHeight = 480,
                                               .maxFrameRate = 512,
                                               .minFrameRate = 256,
                                               .lineLength = 2046,
                                               .frameLength = 2969,
                                               .pixelClock = 12'149'148,
                                               .regListIndex = 1,
                                               .blackLevel = 16,
                                               .ifParamA = 4,
                                               .cropX = 8,
                                               .cropY = 8,
                                               .linkWord = 0x13},
                                              VideoMode(0x7739, 788, 543)};
constexpr sCImageSensorConfig kModes7736[] = {VideoMode(0x7736, 806, 531)};

constexpr SensorFamily::Model ModelOf(std::span<const sCImageSensorConfig> modes) {
  return {.id = modes[0].sensorId,
          .address = 0x3C,
          .logSource = "drivers/SENSOR/OV7739/CImageSensorOV7739",
          .modes = modes,
          .nvmBytes = kNvmBytes,
          .probePower = SensorFamily::ProbePower::kNone,
          .info = {.busSpeed = 400'000, .sensorKind = 1, .firstPixel = 2, .widthRegister = kWindowWidth}};
}
constexpr SensorFamily::Model kModel7739 = ModelOf(kModes7739), kModel7736 = ModelOf(kModes7736);

std::uint32_t Platform() { return CEnvironment::instance->PlatformIdGet(); }

int ChipIdRead(const CSensorProbe& probe) {
  std::uint8_t id[2];
  return probe.IdentityRead(kChipId, id) ? id[0] << 8 | id[1] : 0;
}

}  // namespace

CImageSensor* CImageSensorOV7739::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  const CSensorProbe probe(kModel7739, bus, channel);
  if (!SensorFamily::ModuleAllows(kModel7739, deviceData) || ChipIdRead(probe) != kModel7739.id) return nullptr;
  return probe.Finish(new CImageSensorOV7739(name, parent, bus, deviceData));
}

CImageSensorOV7739::CImageSensorOV7739(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData)
    : CImageSensorOV7739(name, parent, bus, deviceData, kModel7739) {}

CImageSensorOV7739::CImageSensorOV7739(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, const SensorFamily::Model& model)
    : CImageSensorFamily(name, parent, bus, deviceData, false, model) {
  totalH_ = 840;
  totalV_ = 3936;
  integrationMargin_ = 4;
  numTestPatterns_ = 1;
  logsWrites_ = false;
  CImageSensorOV7739::ModuleInfoGet();
}

void CImageSensorOV7739::InfoGet(sCImageSensorInfo* info) const {
  CImageSensorFamily::InfoGet(info);
  info->maxAnalogGain = 16 * kUnity;
  info->maxFrameTime = 200'000;
}

int CImageSensorOV7739::Reset() {
  RegOneByteUpdate(kSystemControl, kReset);
  return 0;
}

void CImageSensorOV7739::OutputEnable() {
  RegistersUpdate({{0x3017, 0x00}, {0x3018, 0x00}, {0x300E, 0x04}, {0x302E, 0x00}, {0x4805, 0x10}});
  RegistersUpdate({{kSystemControl, kRun}, {kBlockReset, 0x20}});
}

// The memory is latched first, so that it can be read while the sensor sleeps.
void CImageSensorOV7739::OutputDisable() {
  RegistersUpdate({{kNvmLoad, 0}, {kNvmLoad, 1}});
  RegistersUpdate({{0x3017, 0x9F}, {0x3018, 0xF0}, {0x300E, 0x14}, {0x302E, 0x08}, {0x4805, 0xD0}});
  RegOneByteUpdate(kSystemControl, kSleep);
}

int CImageSensorOV7739::Standby(bool on) {
  if (!on) return StreamingStart();
  OutputDisable();
  nvmLatched_ = true;
  return 0;
}

int CImageSensorOV7739::StreamingStart() {
  RegistersUpdate({{kBlockReset, 0x23}, {kSystemControl, kRun}});
  OutputEnable();
  return 0;
}

int CImageSensorOV7739::InitSettingsSet(std::uint32_t list) {
  const RegisterList lists[] = {Platform() == 8 ? RegisterList(kList7739Platform8) : kList7739, kSlowList7739,
                                kSlowShortList7739};
  Reset();
  KS_delay(0, kSettleTicks);
  if (list < std::size(lists)) ListSend(lists[list]);
  return 0;
}

int CImageSensorOV7739::ConfigSet(std::uint64_t config) {
  if (!ModeTake(config)) return 1;
  InitSettingsSet(Mode().regListIndex);
  OutputSizeSet(Mode().outputWidth, Mode().outputHeight);
  return 0;
}

int CImageSensorOV7739::OutputSizeSet(std::uint16_t width, std::uint16_t height) {
  RegOneWordUpdate(kWindowWidth, width);
  RegOneWordUpdate(kOutputWidth, width);
  RegOneWordUpdate(kWindowHeight, height);
  return RegOneWordUpdate(kOutputHeight, height);
}

int CImageSensorOV7739::StartPositionSet(std::uint16_t x, std::uint16_t y) {
  RegOneWordUpdate(kFirstColumn, x);
  return RegOneWordUpdate(kFirstRow, y);
}

std::uint16_t CImageSensorOV7739::FrameRateSet(std::uint16_t rate) {
  rate = FrameRateClamp(rate);
  if (configIndex_ < 0) return rate;
  totalV_ = FrameLengthAt(rate);
  RegOneWordUpdate(kLineLength, totalH_);
  for (const Register reg : {kFrameLength, kExposureLimit}) RegOneWordUpdate(reg, static_cast<std::uint16_t>(totalV_));
  return rate;
}

int CImageSensorOV7739::TotalVSizeSet(std::uint32_t totalV) {
  OneWordUpdateQueue(kFrameLength, static_cast<std::uint16_t>(totalV));
  return FrameLengthTrigger(I2C_UPDATE_FRAME_LENGTH, totalV);
}

// The register counts sixteenths of a line in twenty bits.
void CImageSensorOV7739::ExposureQueue(std::uint32_t exposure, std::uint32_t frameLines) {
  const std::uint32_t value = std::min(16 * IntegrationLines(exposure, frameLines, 1), 0xF'FFFFu);
  OneByteUpdateQueue(kExposure, static_cast<std::uint8_t>(value >> 16));
  OneWordUpdateQueue(kExposure + 1, static_cast<std::uint16_t>(value));
}

int CImageSensorOV7739::ExposureUpdate(std::uint32_t exposure) {
  ExposureQueue(exposure, totalV_);
  return TriggerInBlanking(I2C_UPDATE_EXPOSURE);
}

int CImageSensorOV7739::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t exposure) {
  ExposureQueue(exposure, totalV);
  OneWordUpdateQueue(kFrameLength, static_cast<std::uint16_t>(totalV));
  return FrameLengthTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV);
}

std::uint32_t CImageSensorOV7739::SensorAnalogGainQuery(std::uint16_t& gain) const {
  return GainStepFind(kGains, gain);
}

int CImageSensorOV7739::GainUpdate(std::uint16_t gain, eDeviceI2CUpdateType kind) {
  OneByteUpdateQueue(kAnalogGain, static_cast<std::uint8_t>(SensorAnalogGainQuery(gain)));
  return TriggerInBlanking(kind);
}

std::uint32_t CImageSensorOV7739::LatchPointLineCountGet(eImageSensorUpdateType kind) const {
  return kind >= I2C_UPDATE_EXPOSURE && kind <= I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH ? 9 : 0;
}

int CImageSensorOV7739::TestPatternSet(std::uint32_t, bool enable) {
  OneByteUpdateQueue(kTestPattern, enable ? 0x80 : 0);
  return bus_->TriggerNow();
}

int CImageSensorOV7739::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  if (IsExternalNVMDataLoaded(offset, length)) return 0;
  if (!nvmLatched_) {
    for (std::uint32_t i = 0; i < kNvmBytes; ++i) RegOneByteUpdate(kNvmWindow + i, 0);
    RegistersUpdate({{kNvmLoad, 0}, {kNvmLoad, 1}});
  }
  KS_delay(0, kSettleTicks);
  for (std::uint32_t at = offset; at < dataSize_ && at - offset < length; ++at)
    RegistersRead(kNvmWindow + at, data_ + at, 1);
  return 0;
}

int CImageSensorOV7739::ModuleInfoGet() {
  NVMDataLoadFromSensor(0, kNvmBytes);
  const Nvm::Bytes image = Image();
  image.CopyTo(moduleInfo_.identity + 3, 5);
  moduleInfo_.moduleYear = image[kYear] >> 1 & 15;
  moduleInfo_.moduleWorkWeek = (image[kYear] & 1) << 5 | image[kWeek] >> 3;
  moduleInfo_.moduleDayofWeek = image[kWeek] & 7;
  moduleInfo_.integratorPlantCode = image[kParts] & 3;
  moduleInfo_.lens = {1, static_cast<std::uint16_t>(image[kParts] >> 2 & 3)};
  moduleInfo_.ircf = {1, static_cast<std::uint16_t>(image[kFilter] & 15)};
  ColorPointTake(Platform() == 8 && (image[kFilter] & kHasOtherColor));
  return 0;
}

// The module was measured under one illuminant only.
void CImageSensorOV7739::ColorPointTake(bool alternative) {
  const Nvm::Bytes point = Image().From(alternative ? kOtherColor : kColor);
  const std::uint16_t red = point[0] * 128, blue = point[1] * 128;
  moduleInfo_.colorCal[0] = {red, blue, red, blue};
}

CImageSensor* CImageSensorOV7736::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  if (!SensorFamily::ModuleAllows(kModel7736, deviceData)) return nullptr;
  const CSensorProbe probe(kModel7736, bus, channel);
  const int id = ChipIdRead(probe);
  if (id == kModel7739.id) {
    bus->Write(kModel7736.address, kSystemControl, std::uint8_t{kReset}, kBusDefaultTimeout);
    KS_delay(0, kSettleTicks);
    std::uint8_t format = 0;
    if (!probe.IdentityRead(kFormatSelect, {&format, 1}) || format != 1) return nullptr;
  } else if (id != kModel7736.id) {
    return nullptr;
  }
  return probe.Finish(new CImageSensorOV7736(name, parent, bus, deviceData));
}

CImageSensorOV7736::CImageSensorOV7736(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData)
    : CImageSensorOV7739(name, parent, bus, deviceData, kModel7736) {
  if (Image()[Platform() == 7 ? kParts : kFilter] & kHasOtherColor) ColorPointTake(true);
}

int CImageSensorOV7736::Standby(bool on) {
  if (!on) return StreamingStart();
  OutputDisable();
  return 0;
}

int CImageSensorOV7736::StreamingStart() {
  RegistersUpdate({{kGroupHold, 0x00}, {0x302D, 0x50}, {0x483B, 0x33}, {kGroupHold, 0x10}, {kGroupHold, 0xA0}});
  OutputEnable();
  return 0;
}

int CImageSensorOV7736::InitSettingsSet(std::uint32_t list) {
  Reset();
  KS_delay(0, kSettleTicks);
  if (list != 0) return 0;
  for (const sSensorRegister& entry : Platform() == 7 ? RegisterList(kList7736Platform7) : kList7736)
    RegistersUpdate({entry});
  return 0;
}
