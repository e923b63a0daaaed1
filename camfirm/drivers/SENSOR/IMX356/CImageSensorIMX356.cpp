#include "camfirm/drivers/SENSOR/IMX356/CImageSensorIMX356.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/SENSOR/IMX343/ModeTables.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

using Record = sCImageSensorConfig;

constexpr std::uint16_t kId = 0x356, kEarlyIdentity = 0x353;

constexpr auto kModes = [] {
  auto modes = IMX343::WithTenthMode(IMX343::kModes, kId);
  ColumnSet(modes, &Record::minFrameRate, {190, 190, 190, 354, 303, 314, 190, 314, 354, 190});
  ColumnSet(modes, &Record::frameLength, {3236, 3236, 3236, 1508, 2576, 2676, 6472, 5352, 5956, 6472});
  ColumnSet(modes, &Record::cropY, {0, 0, 324, 324, 324, 324, 0, 320});
  modes[7].outputHeight = 4768;
  return modes;
}();
constexpr auto kModes198 = [] {
  auto modes = kModes;
  ColumnSet(modes, &Record::minFrameRate, {188, 188, 188, 350, 299, 310, 188, 310, 350, 188});
  ColumnSet(modes, &Record::frameLength, {3198, 3198, 3198, 1488, 2544, 2644, 6396, 5288, 5956, 6396});
  ColumnFill(modes, &Record::pixelClock, IMX343::kPixelClock198);
  return modes;
}();
constexpr auto kWindows = [] {
  auto windows = std::to_array(IMX343::kWindows);
  windows[7].digitalCropY = 0;
  return windows;
}();
constexpr std::uint32_t kRowAlignments[] = {4, 4, 4, 16, 16, 16, 16, 16, 4, 16};
constexpr std::uint32_t kFineIntegration[] = {724, 724, 724, 366, 0, 0, 724, 0, 366, 724};

constexpr CImageSensorIMX343::Chip kChip = {
    .model = CImageSensorIMX353::ModelOf(kId, "drivers/SENSOR/IMX356/CImageSensorIMX356", kModes),
    .modes198 = kModes198,
    .firstRevisionModes = kModes198,  // serves only until the revision is read
    .windows = kWindows,
    .fineIntegration = kFineIntegration,
    .sifrModes = {7, 9},
    .focusPixels = PDAF::ZVJ_IMX353_2x1HHC};

constexpr CImageSensorIMX343::RegisterLists sSensorRegCfgZVJPN_Ptrs = {
    .modes = 10, .modePairs = 281, .commonPairs = 409};
constexpr std::size_t kSupplyRejectionPairs = 17;
constexpr std::uint32_t ZVJPN_VERSION = 0x04'02'06, ZVJPO_VERSION = 0x04'02'06, ZVJPY_VERSION = 0x04'02'06;
constexpr std::uint32_t kVersion198 = 0x04'02'07;

// By fab code.
constexpr struct ModuleKind {
  const char *name, *name198;
  std::uint32_t version;
} kKinds[] = {{"ZVJPN Sensor", "ZVJPN 198 Sensor", ZVJPN_VERSION},
              {},
              {"ZVJPO Sensor", "ZVJPO 198 Sensor", ZVJPO_VERSION},
              {"ZVJPY Sensor", "ZVJPY 198 Sensor", ZVJPY_VERSION}};

}  // namespace

CImageSensor* CImageSensorIMX356::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  constexpr std::uint32_t kSensorByte = 52;
  bool early = false;
  auto* driver =
      Probe<CImageSensorIMX356>(kChip.model, bus, name, parent, deviceData, channel, [&](std::uint16_t identity) {
        early = identity == kEarlyIdentity;
        return (early || identity == kId) && NVMDataAccessible(kChip.model, bus);
      });
  if (!driver) return nullptr;
  std::uint8_t sensor = 0;
  driver->NVMReadByteFromSensor(kSensorByte, &sensor);
  if (!early) return driver;
  const int revision = sensor >> 2 & 7;
  CLogger::Print("IMX356: CAMPROJ : 0x%x sensor rev 0x%x\n", sensor, revision);
  if (revision == 3 || revision == 4) return driver;
  delete driver;
  return nullptr;
}

CImageSensorIMX356::CImageSensorIMX356(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMX353(name, parent, bus, deviceData, fake, kChip) {
  newLayout_ = true;
}

int CImageSensorIMX356::ModuleInfoGet() {
  RevisionRead();
  if (IsFirstRevision()) moduleInfo_.sensorVersion = (moduleInfo_.sensorVersion & 0xFF00) | 2;
  CLogger::Print("356: IMX%x %s sensorFabID: 0x%x  Line: %d\n", IDGet(), __func__, FabCode(), __LINE__);
  NVMDataLoadFromSensor(0, kNvmBytes);
  SectionParserCreate();
  LayoutParserCreate<CNVMParserV6>();
  GetRegisterValues(registerValues_);
  pixFreqCount_ = 2;
  mipiFreqCount_ = static_cast<std::uint16_t>(linkRates_.size());
  ModuleInfoDecode();
  LoadDefectTable(0, 36, {8, 12});
  driveLevel_ = DriveLevelOfCamera(1);
  FocusPixelsDecode(true);
  ProcessSet(5);
  return 0;
}

CImageSensorIMX343::Integration CImageSensorIMX356::IntegrationOf(std::uint32_t config) const {
  if (ConfigGet(config)->binH && ConfigGet(config)->binV) return {20, kBinnedIntegrationMask};
  return config == 7 ? Integration{32, kBinnedIntegrationMask} : Integration{14, kIntegrationMask};
}

void CImageSensorIMX356::OutputConfigure() {
  CImageSensorIMX353::OutputConfigure();
  ReadOutSizeSet(false, 0, 0, 0, 0, false);
}

int CImageSensorIMX356::InitSettingsSet(std::uint32_t regListIndex) {
  Reset();
  MakerListSend(sSensorRegCfgZVJPN_Ptrs.commonPairs);
  ModeListSend(sSensorRegCfgZVJPN_Ptrs, regListIndex);
  FabListSend(regListIndex);
  InputClockFreqSet();
  linkParameters_ = {.steps = 0x0202};
  InitSettingsFinish(regListIndex);
  return 0;
}

void CImageSensorIMX356::FabListSend(std::uint32_t regListIndex) {
  constexpr std::size_t kSecondGenerationCode = 50;
  const ModuleKind& kind = kKinds[FabCode()];
  if (!kind.name) {
    CLogger::Log(Uses198() ? "%s ERROR: 198 Unknown Sensor FAB ID: 0x%x \n" : "%s ERROR: Unknown Sensor FAB ID: 0x%x n",
                 Name(), FabCode());
    return;
  }
  const std::uint16_t code =
      Image()[Nvm::kHeaderGeneration] == 2 ? +Image().As<Nvm::BeU16>(kSecondGenerationCode) : ConfigurationCode();
  RegisterSetPrint(Uses198() ? kind.name198 : kind.name, code, Uses198() ? kVersion198 : kind.version, regListIndex);
  MakerListSend(kSupplyRejectionPairs);
}

void CImageSensorIMX356::InputClockFreqSet() {
  CLogger::Log("%s IMX356: running at 12mHz\n", __func__);
  RegOneWordUpdate(kInputClock, 12 * kUnity);
  RegOneByteUpdate(kClockDivider, 1);
}

// The sensor reads whole groups of rows, and its digital crop drops those before the mode's first.
void CImageSensorIMX356::ReadOutSizeSet(bool window, std::uint16_t, std::uint16_t, std::uint16_t yStart,
                                        std::uint16_t yEnd, bool exact) {
  const sCImageSensorConfig& mode = Mode();
  if (window && (mode.binH || mode.binV)) return;
  const std::uint32_t alignment = kRowAlignments[configIndex_], first = window ? yStart : mode.cropY;
  std::uint32_t height = window ? yEnd - yStart + 1 : mode.outputHeight >> IsSifrOnGet(configIndex_);
  const Rows rows = {RoundDown(first, alignment), RoundUp(first + (height << mode.binV), alignment) - 1};
  if (!window) {
    OneWordUpdateQueue(kDigitalCropY, static_cast<std::uint16_t>((first - rows.start) >> mode.binV));
    readOutHeight_ = rows.end - rows.start + 1;
  } else if (!exact) {
    height = rows.end - rows.start + 1 - 2 * kWindows[configIndex_].digitalCropY;
  }
  if (!RowsProgram(rows, height, !window)) return;
  ComputeQuietTime(readOutHeight_, exact);
  TriggerInBlanking();
}

float CImageSensorIMX356::SensorTemperatureReadGet() {
  return TemperatureReadWithLink({.reading = 0x0129, .restart = 0x0128, .bytes = 1, .fullScale = 254, .atZero = -10});
}
