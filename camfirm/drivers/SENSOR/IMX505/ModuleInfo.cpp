// The IMX505's module, whose memory consists of sections.

#include "camfirm/drivers/SENSOR/IMX505/CImageSensorIMX505.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/drivers/SENSOR/ShadingGrid.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

NvmCorrection CImageSensorIMX505::NvmHeaderExamine(Nvm::Bytes header) const {
  NvmHeaderPrint(header);
  return header[0] == 0xFE && header[1] == 0x00 ? kCorrectionOff : kCorrectionOn;
}

int CImageSensorIMX505::ModuleInfoGet() {
  KS_delay(0, 40);
  RevisionRead();
  NVMDataLoadFromSensor(0, kNvmBytes);
  pixFreqCount_ = 2;
  mipiFreqCount_ = 5;
  if (!parser_) {
    ParserCreate();
    ModuleInfoGet_New();
  }
  driveLevel_ = BoardDriveLevel();
  std::uint8_t shadingRevision = 0;
  if (parser_) parser_->GetLSCRevision(&shadingRevision);
  moduleInfo_.lscVersion = shadingRevision & 0x1F;
  LoadDefectTable();
  return 0;
}

void CImageSensorIMX505::ParserCreate() {
  constexpr std::uint64_t kSyscfgBootArgument = 0x12;
  char name[kNameBytes];
  parser_.reset(CNVMParserDualCamera::IsSupported(NameAppend(name, "NVMV2"), this, {data_, dataSize_}, IDGet()));
  if (!parser_ || !syscfg_.Load(kSyscfgBootArgument)) return;
  CLogger::Print("Parse syscfg data\n");
  parser_->ParseSyscfgData(syscfg_.Get());
}

void CImageSensorIMX505::ModuleInfoGet_New() {
  constexpr std::size_t kIdentityOffset = 4044;
  sModuleColorRatios color;
  if (parser_) {
    parser_->UpdateModuleBuildInfo(&moduleInfo_);
    parser_->GetAPSCalData(&aps_, APS_CAL_AUTOMATIC);
    parser_->GetABSColorCal(&color.bgA, &color.bgD50, &color.rgA, &color.rgD50);
    parser_->GetDualColorReCalData(&moduleInfo_.dualColor);
    moduleInfo_.cameraProject = parser_->GetBuildInfoCameraProject();
    moduleInfo_.cameraBuild =
        static_cast<std::uint16_t>(parser_->GetBuildInfoCameraBuild() << 8 | parser_->GetBuildInfoConfigNumber());
  }
  Image().From(kIdentityOffset).CopyTo(moduleInfo_.identity, sizeof moduleInfo_.identity);
  ModuleInfoComplete(color);
}

int CImageSensorIMX505::getSensorSerialNumString() {
  return parser_ ? SerialNumber::Of(*parser_).TextMake(moduleInfo_.moduleSerialNumString) : 1;
}

std::uint32_t CImageSensorIMX505::GetProjectID() const {
  return parser_ ? static_cast<std::int8_t>(parser_->GetBuildInfoCameraProject()) : 0;
}

std::uint32_t CImageSensorIMX505::GetProjectVer() const {
  return parser_ ? static_cast<std::int8_t>(parser_->GetBuildInfoProjectVersion()) : 0;
}

const ShadingGrid& CImageSensorIMX505::Grid() const { return kGrid19x15; }

void CImageSensorIMX505::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  Grid().PositionsGet(xPositions, yPositions);
  *valid = parser_ && Grid().TableGet(*parser_, table);
  if (parser_ && parser_->GetLSCSize() == Grid().Bytes()) Grid().CornersExtrapolate(table);
}

void CImageSensorIMX505::HermitDefectsAdd() {
  if (!parser_) return;
  std::uint8_t list[CNVMParserBase::kHermitListBytes] = {};
  parser_->GetD50HermitDefecList(list);
  defects_.HermitsAdd(parser_->GetD50HermitDefectCount(), Nvm::Bytes::Of(list));
  parser_->GetDarkHermitDefecList(list);
  defects_.HermitsAdd(parser_->GetDarkHermitDefectCount(), Nvm::Bytes::Of(list));
}

float CImageSensorIMX505::GetFixedPinHoleFocalLength(bool& valid) const {
  valid = true;
  return aps_.dynamicDistortionFactor_b;
}

void CImageSensorIMX505::DebugCommand(int command) {
  if (command != kPrintFocusLimits) return;
  std::uint16_t infinity = 0, macro = 0;
  if (parser_) parser_->GetAFLimits(&infinity, &macro);
  FocusCalibrationPrint(moduleInfo_.cameraProject, infinity, macro);
}
