// How the IMX343 reads its module's memory, and what it tells about the module.

#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/NVMParser/NVMParserWemsa/CNVMParserWemsaV1.h"
#include "camfirm/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camfirm/drivers/SENSOR/Legacy/LegacyModule.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

constexpr std::uint16_t kFocusId = 0x5843;

}  // namespace

// The header is read without error correction, and tells whether the rest may have it.
int CImageSensorIMX343::NVMDataLoadFromSensor(std::uint32_t offset, std::uint32_t length) {
  if (!NvmNeedsReading()) return 0;
  RegOneByteUpdate(kNvmCorrection, kCorrectionOff);
  NvmPageLoad(bus_, deviceAddress_, 0);
  const auto header = RegistersAs<std::array<std::uint8_t, 4>>(kNvmData);
  const bool isFirst = IDGet() == 0x343;
  const bool uncorrected =
      CorrectionIsSwitchedOff(isFirst ? 0x343 : 0x353, isFirst ? 1 : 2) || (header[0] == 0xFE && header[1] == 0);
  const NvmCorrection correction = uncorrected ? kCorrectionOff : kCorrectionOn;
  CLogger::Print("NVM Header %02x %02x %02x %02x eccReg = 0x%02x\n", header[0], header[1], header[2], header[3],
                 correction);
  RegOneByteUpdate(kNvmCorrection, correction);
  NvmRead(offset, length);
  return 0;
}

int CImageSensorIMX343::NVMReadByteFromSensor(std::uint32_t offset, std::uint8_t* out) {
  if (simulate_) return 1;
  NvmPageLoad(bus_, deviceAddress_, static_cast<std::uint8_t>(offset / kNvmPageBytes));
  *out = RegistersAs<std::array<std::uint8_t, 4>>(kNvmData + offset % kNvmPageBytes)[0];
  return 0;
}

int CImageSensorIMX343::ModuleInfoGet() {
  RevisionRead();
  NVMDataLoadFromSensor(0, kNvmBytes);
  GetRegisterValues(registerValues_);
  mipiFreqCount_ = static_cast<std::uint16_t>(linkRates_.size());
  pixFreqCount_ = IsFirstRevision() ? 1 : 2;
  if (Nvm::HasHeader(Image())) {
    SectionParserCreate();
    if (sectionParser_) sectionParser_->Info();
    LayoutParserCreate<CNVMParserV7>();
  } else if (CNVMParserWemsaV1::Recognises(Image())) {
    LayoutParserCreate<CNVMParserWemsaV1>();
  }
  ModuleInfoDecode();
  FocusPixelsDecode(newLayout_);
  LoadDefectTable(0, 0, {8, 12});
  driveLevel_ = DriveLevelOfCamera(0);
  return 0;
}

void CImageSensorIMX343::SectionParserCreate() {
  char name[kNameBytes];
  sectionParser_.reset(CNVMParserDualCamera::IsSupported(NameAppend(name, "NVMV2"), this, {data_, dataSize_}, IDGet()));
}

void CImageSensorIMX343::ModuleInfoDecode() {
  newLayout_ = Nvm::HasHeader(Image());
  newLayout_ ? ModuleInfoGet_New() : ModuleInfoGet_Old();
}

int CImageSensorIMX343::ModuleInfoGet_New() {
  constexpr std::size_t kPlant = 36, kSerial = 39;
  sCImageSensorModuleInfo& info = moduleInfo_;
  if (BuildInfo()) BuildInfo()->UpdateModuleBuildInfo(&info);
  Legacy::PartsMark(kFocusId, &info);
  info.identity[0] = Image()[kPlant];
  Image().From(kSerial).CopyTo(info.identity + 1, sizeof info.identity - 1);
  if (sectionParser_)
    sectionParser_->GetAPSCalData(&aps_, APS_CAL_AUTOMATIC);
  else if (layoutParser_)
    layoutParser_->GetAPSCalData(&aps_);

  std::uint16_t infinity = 0, macro = 0;
  ParserAsk([&](const auto& parser) {
    sModuleColorRatios& color = info.colorCal[info.colorCalMode];
    parser.GetOISCalData(&ois_);
    parser.GetABSColorCal(&color.bgA, &color.bgD50, &color.rgA, &color.rgD50);
    parser.GetDualColorReCalData(&info.dualColor);
    return parser.GetAFLimits(&infinity, &macro);
  });
  Legacy::FocusLimitsSet(infinity, macro, &info);
  return SerialNumberAndDateTake();
}

int CImageSensorIMX343::ModuleInfoGet_Old() {
  const Legacy::Fields image = Image();
  const std::size_t limits = Legacy::FocusLimitsOffset(image);
  ModuleInfoGetQFX();
  Legacy::ModuleInfoDecode(image, kFocusId, &moduleInfo_);
  Legacy::FocusLimitsSet(image.Word(limits) + chip_.legacyDacOffset, image.Word(limits + 2) + chip_.legacyDacOffset,
                         &moduleInfo_);
  return SerialNumberAndDateTake();
}

int CImageSensorIMX343::SerialNumberAndDateTake() {
  const int result = getSensorSerialNumString();
  moduleInfo_.cameraBuild = ConfigurationCode();
  ManufacturingDateSet(&moduleInfo_);
  return result;
}

void CImageSensorIMX343::FocusPixelsDecode(bool fromParser) {
  constexpr std::size_t kGainMap = 1984, kCrosstalk = 2304;
  if (!fromParser) return focusPixels_.Decode(Image().From(kGainMap), Image().From(kCrosstalk));
  ParserAsk([this](const auto& parser) {
    focusPixels_.Decode(parser.GetFocusPixelGainMap(), parser.GetFocusPixelXtalk());
    return 0;
  });
}

void CImageSensorIMX343::LoadDefectTable(std::size_t directoryBase, std::size_t hermitBase, PixelPosition origin) {
  constexpr std::size_t kDirectory = 0x0B00, kHermitLists[] = {0x0A85, 0x0A9C};
  defects_.Begin(origin);
  defects_.DirectoryAdd(Image().From(directoryBase + kDirectory));
  for (const std::size_t list : kHermitLists)
    defects_.HermitsAdd(Image()[hermitBase + list], Image().From(hermitBase + list + 1));
}

std::uint8_t CImageSensorIMX343::Build(BuildByte which) const {
  // By BuildByte: the offset in the fixed layout, and in that of sections.
  static constexpr std::uint8_t kOffsets[][2] = {{0, 2}, {1, 34}, {2, 35}, {4, 37}, {5, 38}, {7, 51}, {9, 53}};
  return Image()[kOffsets[which][newLayout_]];
}

const Nvm::BuildInfo* CImageSensorIMX343::BuildInfo() const {
  if (sectionParser_) return sectionParser_.get();
  return layoutParser_.get();
}

void CImageSensorIMX343::GetBasicModuleInfo(bool* hasFocus, bool* hasStrobe, eSensorType* type, bool* hasOis) const {
  *hasFocus = *hasStrobe = *hasOis = true;
  *type = SENSOR_TYPE_COLOR;
}

int CImageSensorIMX343::getSensorSerialNumString() {
  if (!newLayout_) return SerialNumber::Of(Image().From(Legacy::kSerial)).TextMake(moduleInfo_.moduleSerialNumString);
  return BuildInfo() ? SerialNumber::Of(*BuildInfo()).TextMake(moduleInfo_.moduleSerialNumString) : 1;
}

std::uint32_t CImageSensorIMX343::GetProjectID() const {
  return newLayout_ && BuildInfo() ? BuildInfo()->GetBuildInfoCameraProject() : Build(kProject);
}

std::uint32_t CImageSensorIMX343::GetProjectVer() const {
  return newLayout_ && BuildInfo() ? BuildInfo()->GetBuildInfoProjectVersion() : Build(kVersion);
}

void CImageSensorIMX343::PerModuleLSCInfoGet(std::uint8_t* columns, std::uint8_t* rows, std::uint16_t* bytes) const {
  Grid().InfoGet(columns, rows, bytes);
}

void CImageSensorIMX343::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  Grid().PositionsGet(xPositions, yPositions);
  if (!newLayout_)
    *valid = Legacy::ShadingTableGet(Image().From(Legacy::kShading), Grid().Bytes(), false, table);
  else if (sectionParser_)
    *valid = Grid().TableGet(*sectionParser_, table);
  else
    *valid = layoutParser_ && &Grid() == &kGrid15x11 && layoutParser_->GetLSC(table);  // its only grid
}

int CImageSensorIMX343::PDAFInfoGet(std::uint32_t config, PDAF::Sensor* description) const {
  *description = focusPixels_.Describe(GeometryOf(config), IsPhotoConfiguration(config));
  return description->photoConfig;
}

int CImageSensorIMX343::FPDCGet(sCIspCmdChSensorFPDCGet* record) {
  if (!record || !layoutParser_) return 1;
  layoutParser_->GetFPDCCoeffs(&record->revision, &record->coefficients, &record->crcValid);
  return 0;
}

int CImageSensorIMX343::ApsCalDataGet(sApsCalData* data) {
  if (RecordCopy(data, &aps_) == 0) return 0;
  CLogger::Log("ApsCalDataGet() failed %s !!!!\n", Name());
  return 1;
}

int CImageSensorIMX343::UpdateApsCalData(eLensApsCalibrationSource source) {
  return sectionParser_ ? sectionParser_->GetAPSCalData(&aps_, source) : 1;
}

int CImageSensorIMX343::DistCalDataGet(sDistortionCalData* data) {
  return ParserAsk([data](const auto& parser) { return parser.GetDistortionCalData(data); });
}

int CImageSensorIMX343::ExtBaseCalDataGet(sExtBaseCalData* data) {
  return ParserAsk([data](const auto& parser) { return parser.GetExtBaseCalData(data); });
}

void CImageSensorIMX343::DebugCommand(int command) {
  if (command != kPrintFocusLimits) return;
  std::uint16_t infinity = 0, macro = 0;
  ParserAsk([&](const auto& parser) { return parser.GetAFLimits(&infinity, &macro); });
  FocusCalibrationPrint(GetProjectID(), infinity, macro);
}
