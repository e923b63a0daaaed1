// What the IMX405 reads from its module's memory by a fixed map.

#include "camfirm/drivers/SENSOR/IMX405/CImageSensorIMX405.h"
#include "camfirm/drivers/SENSOR/IMX405/ModuleMap.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/drivers/SENSOR/ShadingGrid.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;
using namespace IMX405;

namespace {

constexpr std::uint8_t kSmallGridVersion = 2, kLargeGridVersion = 3;

bool IsBuild(const BuildInfoBlock& info, std::uint8_t build, std::initializer_list<std::uint32_t> configs) {
  return info.project == 0x22 && info.version == 0x01 && info.build == build && IsOneOf(info.config, configs);
}

bool IsProgrammed(Bytes shading) { return shading.As<ShadingHead>().Flags() == 3; }

sModuleColorRatios ColorRatiosOf(Bytes image) {
  const bool overridden = image[ColorBlock::kOverrideSelector] & 0x0F;
  const auto block = image.As<ColorBlock>(overridden ? ColorBlock::kOverrideOffset : ColorBlock::kOffset);
  const auto ratio = [](std::uint16_t stored) { return static_cast<std::uint16_t>((stored & 0x0FFF) << 3); };
  return {ratio(block.rgA), ratio(block.bgA), ratio(block.rgD50), ratio(block.bgD50)};
}

}  // namespace

// One early build of modules has no correction data.
NvmCorrection CImageSensorIMX405::NvmHeaderExamine(Bytes header) const {
  const auto info = header.As<BuildInfoBlock>(BuildInfoBlock::kOffset);
  if (info.revision != 3)
    CLogger::Print("This NVM version is not handled yet!!! buildInfoRev: 0x%02X\n", info.revision);
  const NvmCorrection correction = IsBuild(info, 0x51, {0x03, 0x13}) ? kCorrectionOff : kCorrectionOn;
  NvmHeaderPrint(header);
  CLogger::Print(
      "NVM Header ID %04x  CAMERA_PROJECT: %02x  PROJECT_VERSION: %02x  CAMERA_BUILD: %02x  CONFIG_NUMBER: %02x   "
      "eccReg = 0x%02x\n",
      IDGet(), info.project, info.version, info.build, info.config, correction);
  return correction;
}

int CImageSensorIMX405::ModuleInfoGet() {
  RevisionRead();
  NVMDataLoadFromSensor(0, kNvmBytes);
  mipiFreqCount_ = Revision() == 1 ? 1 : 5;
  pixFreqCount_ = 1;
  ShadingLocate();
  BuildInfoDecode();
  FocusInfoDecode();
  focusPixels_.Decode(Image().From(kFocusPixelGains), Image().From(kFocusPixelCrosstalk));
  LoadDefectTable();
  driveLevel_ = DefaultDriveLevel();
  ModuleInfoSyscfgGet();
  GetAPSCalData(&aps_);
  return 0;
}

void CImageSensorIMX405::BuildInfoDecode() {
  constexpr std::uint16_t kFocusId = 87;
  const auto info = Image().As<BuildInfoBlock>(BuildInfoBlock::kOffset);
  moduleInfo_.cameraProject = info.project;
  moduleInfo_.cameraBuild = static_cast<std::uint16_t>(info.build << 8 | info.config);
  moduleInfo_.integratorPlantCode = info.plant >> 3;
  moduleInfo_.actuator = {.present = 1, .id = static_cast<std::uint16_t>(info.actuator >> 5)};
  moduleInfo_.lens.id = info.lens >> 5;
  moduleInfo_.ircf.id = info.ircf >> 5;
  moduleInfo_.driver = info.driver;
  moduleInfo_.focus = {.present = 1, .id = kFocusId};
  moduleInfo_.identity[0] = info.plant;
  Bytes::Of(info.serial).CopyTo(moduleInfo_.identity + 1, sizeof moduleInfo_.identity - 1);
  ModuleInfoComplete(ColorRatiosOf(Image()));
}

void CImageSensorIMX405::FocusInfoDecode() {
  constexpr const char* kOperation = "ModuleInfoGet";
  constexpr std::uint16_t kLargestCode = 1023;
  const auto focus = Image().As<FocusBlock>(FocusBlock::kOffset);
  const auto actuator = Image().As<ActuatorBlock>(ActuatorBlock::kOffset);
  const float up = actuator.positionOfCurrent.sensitivity, down = actuator.downPositionOfCurrent.sensitivity;
  sCImageSensorModuleInfo& info = moduleInfo_;
  info.afInfinityLimit = focus.infinityLimit;
  info.afMacroLimit = focus.macroLimit != 0 ? +focus.macroLimit : kLargestCode;
  info.afThirdLimit = 0;
  info.afInfinityPeak = focus.infinityPeak;
  info.afMacroPeak = focus.macroPeak;
  info.vcmSensitivity = (up + down) / 2;
  info.infinityChartDistance = focus.chartDistance[0];
  info.macroChartDistance = focus.chartDistance[1];
  info.vcmStartStepDAC = focus.startStep;
  info.vcmResonance = focus.resonance;
  info.vcmStartStepValid = info.vcmResonanceValid = true;
  CLogger::Print("%s: VCM inf up %u macro down %u\n", kOperation, info.afInfinityLimit, info.afMacroLimit);
  CLogger::Print("%s: VCM inf up peak %u macro down peak %u\n", kOperation, info.afInfinityPeak, info.afMacroPeak);
  CLogger::Print("%s: VCM sensitivity posture up %f down %f average %f um/mA\n", kOperation, up, down,
                 info.vcmSensitivity);
  CLogger::Print("%s: SFR chart distance INF %f, MACRO %f\n", kOperation, info.infinityChartDistance,
                 info.macroChartDistance);
  CLogger::Print("VCMResonantFreqInHz = %f \n", info.vcmResonance);
}

int CImageSensorIMX405::getSensorSerialNumString() {
  const Bytes stored = Image().From(BuildInfoBlock::kOffset + offsetof(BuildInfoBlock, serial));
  return SerialNumber::Of(stored).TextMake(moduleInfo_.moduleSerialNumString);
}

// A module may have a table of either size. One build has a small one in the place of the large one.
void CImageSensorIMX405::ShadingLocate() {
  const auto version = [this](std::size_t offset) { return Image().As<ShadingHead>(offset).Revision(); };
  const bool displaced = IsBuild(Image().As<BuildInfoBlock>(BuildInfoBlock::kOffset), 0x52, {0x11, 0x12});
  const bool hasSmall = IsProgrammed(Image().From(kSmallShading)), hasLarge = IsProgrammed(Image().From(kLargeShading));
  shadingOffset_ = displaced || hasLarge ? kLargeShading : kSmallShading;
  CLogger::Print(hasLarge && !displaced ? "LSC grid 17 x 13 base = 0x%04x\n" : "LSC grid 15 x 11 base = 0x%04x\n",
                 shadingOffset_);

  if (shadingGridSwitch_ && version(shadingOffset_) == kLargeGridVersion && hasSmall) {
    shadingOffset_ = kSmallShading;
    CLogger::Print("LSC grid switched to 15 x 11 base = 0x%04x version = %d\n", shadingOffset_,
                   version(shadingOffset_));
  } else if (shadingGridSwitch_ && version(shadingOffset_) == kSmallGridVersion && hasLarge) {
    shadingOffset_ = kLargeShading;
    CLogger::Print("LSC switched to grid 17 x 13 base = 0x%04x version = %d\n", shadingOffset_,
                   version(shadingOffset_));
  }
  moduleInfo_.lscVersion = version(shadingOffset_);
  CLogger::Print("lscVersion = %d\n", moduleInfo_.lscVersion);
}

const ShadingGrid& CImageSensorIMX405::Grid() const {
  return moduleInfo_.lscVersion < kLargeGridVersion ? kGrid15x11 : kGrid17x13;
}

// The checksum of a small table covers eight more bytes.
void CImageSensorIMX405::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  const Bytes section = Image().From(shadingOffset_);
  const auto head = section.As<ShadingHead>();
  section.From(sizeof head).CopyTo(table, Grid().Bytes());
  Grid().PositionsGet(xPositions, yPositions);
  *valid = false;
  if (IsProgrammed(section)) {
    const std::uint8_t crc = ShadingCrc(section, Grid().Bytes() + (&Grid() == &kGrid15x11 ? 8 : 0));
    *valid = crc == head.crc;
    CLogger::Print("lsNvmBase %08x CRC = %08x, expected %08x\n", shadingOffset_, crc, head.crc);
    CLogger::Print("info = %02x version %d\n", head.tag, moduleInfo_.lscVersion);
  }
  if (moduleInfo_.lscVersion == kSmallGridVersion) Grid().CornersStretch(table);
}

// A large shading table reaches over the place of these lists.
void CImageSensorIMX405::HermitDefectsAdd() {
  const Bytes shading = Image().From(kLargeShading);
  if (IsProgrammed(shading) && shading.As<ShadingHead>().Revision() >= kLargeGridVersion) return;
  for (const Offset list : {kD50Hermits, kDarkHermits}) defects_.HermitsAdd(Image()[list], Image().From(list + 1));
}

int CImageSensorIMX405::PDAFInfoGet(std::uint32_t config, PDAF::Sensor* description) const {
  *description = focusPixels_.Describe(GeometryOf(config), IsPhotoConfiguration(config));
  return description->photoConfig;
}

void CImageSensorIMX405::DebugCommand(int command) {
  if (command == kPrintFocusLimits) LegacyFocusLimitsPrint();
}
