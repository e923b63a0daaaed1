#include "camfirm/drivers/SENSOR/IMX353/CImageSensorIMX353.h"
#include "camfirm/common/misc/Boards.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/NVMParser/NVMParserWemsa/CNVMParserWemsaV1.h"
#include "camfirm/drivers/SENSOR/IMX343/ModeTables.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"

using namespace SensorFamily;

namespace {

using Lists = CImageSensorIMX343::RegisterLists;

constexpr std::uint16_t kId = 0x353;

constexpr auto kModes = IMX343::WithTenthMode(IMX343::kModes, kId);
constexpr auto kModes198 = [] {
  auto modes = IMX343::WithTenthMode(IMX343::kModes198, kId);
  modes[6].outputHeight = 6048;
  modes[7].outputHeight = 4752;
  return modes;
}();
constexpr auto kFirstRevisionModes = [] {
  auto modes = IMX343::WithTenthMode(IMX343::kFirstRevisionModes, kId);
  modes[8].regListIndex = 3;
  return modes;
}();

constexpr CImageSensorIMX343::Chip kChip = {
    .model = CImageSensorIMX353::ModelOf(kId, "drivers/SENSOR/IMX353/CImageSensorIMX353", kModes),
    .modes198 = kModes198,
    .firstRevisionModes = kFirstRevisionModes,
    .windows = IMX343::kWindows,
    .sifrModes = {9},
    .focusPixels = PDAF::ZVJ_IMX353_2x1HHC};

constexpr Lists sSensorRegCfgZVJPtrs = {.modes = 8, .modePairs = 105, .commonPairs = 549};
constexpr Lists sSensorRegCfgXQTPtrs = {.modes = 9, .modePairs = 105, .commonPairs = 549};
constexpr Lists kLaterLists = {.modes = 10, .modePairs = 289, .commonPairs = 388};  // of every kind and fab

constexpr std::uint32_t ZVJ_VERSION = 0x00'09'09, XQT_VERSION = 0x00'09'09;
constexpr std::uint32_t ZVJ_ES2_VERSION_P3 = 0x03'04'00, ZVJ_ES2_198_VERSION_P3 = 0x03'04'02;
constexpr std::uint32_t XQT_ES2_VERSION = 0x02'07'00, XQT_ES2_198_VERSION = 0x02'07'02;
constexpr std::uint32_t XQT_ES2_VERSION_P3 = 0x03'02'00, XQT_ES2_198_VERSION_P3 = 0x03'02'02;

}  // namespace

CImageSensor* CImageSensorIMX353::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  return Probe<CImageSensorIMX353>(kChip.model, bus, name, parent, deviceData, channel);
}

CImageSensorIMX353::CImageSensorIMX353(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMX353(name, parent, bus, deviceData, fake, kChip) {}

CImageSensorIMX353::CImageSensorIMX353(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake, const Chip& chip)
    : CImageSensorIMX343(name, parent, bus, deviceData, fake, chip) {
  namesItselfInErrors_ = true;
}

int CImageSensorIMX353::ModuleInfoGet() {
  RevisionRead();
  NVMDataLoadFromSensor(0, kNvmBytes);
  if (CNVMParserWemsaV1::Recognises(Image())) {
    LayoutParserCreate<CNVMParserWemsaV1>();
  } else {
    SectionParserCreate();
    LayoutParserCreate<CNVMParserV6>();
  }
  mipiFreqCount_ = static_cast<std::uint16_t>(linkRates_.size());
  pixFreqCount_ = IsFirstRevision() ? 1 : 2;
  ModuleInfoDecode();
  GetRegisterValues(registerValues_);

  using enum Nvm::Project;
  const std::uint32_t project = GetProjectID();
  if (Nvm::IsOneOf(project, {kTele24, kTele26, kTele36})) LoadDefectTable(0, project == kTele36 ? 36 : 0, {8, 12});
  driveLevel_ = DriveLevelOfCamera(1);
  FocusPixelsDecode(sectionParser_ != nullptr);
  if (sectionParser_) ProcessSet(3);
  return 0;
}

void CImageSensorIMX353::ProcessSet(std::uint32_t process) {
  moduleInfo_.colorFilterType = 0;
  moduleInfo_.process = process;
  CLogger::Print("IMX%x:colorFilterType = %d process = %d\n", IDGet(), moduleInfo_.colorFilterType, process);
}

int CImageSensorIMX353::ExtBaseCalDataSet(sExtBaseCalData* data) {
  RecordCopy(&extrinsic_, data);
  return DacFromPFL(0, nullptr);
}

CImageSensorIMX353::ListChoice CImageSensorIMX353::ListsChoose() const {
  constexpr std::uint8_t kLastPatchedBuild = 0x2F;
  if (IsFirstRevision())
    return IsXQT() ? ListChoice{"XQT ES1 Sensor", XQT_VERSION, 0} : ListChoice{"ZVJ ES1 Sensor", ZVJ_VERSION, 0};
  if (!IsXQT()) {
    if (Uses198()) return {IsFabY() ? "ZVJY 198 ES2 Sensor" : "ZVJN 198 ES2 Sensor", ZVJ_ES2_198_VERSION_P3, 16};
    return {IsFabY() ? "ZVJY ES2 Sensor" : "ZVJN ES2 Sensor", ZVJ_ES2_VERSION_P3, 16};
  }
  // One series of modules needs a better rejection of its board's supply noise.
  if (IsFabY() && ThisBoard().hasSupplyNoise && Build(kVersion) == 15 && Image()[61] == 1 && Image()[32] >= 3)
    return {"XQTY ES2 Sensor PSRR PRQ", XQT_ES2_VERSION_P3, 15};
  const char* name = IsFabY() ? "XQTY ES2 Sensor" : "XQTN ES2 Sensor";
  if (Build(kBuild) > kLastPatchedBuild) return {name, Uses198() ? XQT_ES2_198_VERSION : XQT_ES2_VERSION, 0};
  return {name, Uses198() ? XQT_ES2_198_VERSION_P3 : XQT_ES2_VERSION_P3, 15};
}

int CImageSensorIMX353::InitSettingsSet(std::uint32_t regListIndex) {
  Reset();
  const Lists& lists = !IsFirstRevision() ? kLaterLists : IsXQT() ? sSensorRegCfgXQTPtrs : sSensorRegCfgZVJPtrs;
  const ListChoice choice = ListsChoose();
  MakerListSend(lists.commonPairs);
  RegisterSetPrint(choice.name, ConfigurationCode(), choice.version, regListIndex);
  linkParameters_ = {.steps = IsXQT() ? std::uint16_t{0x0210} : std::uint16_t{0x0202}};
  ModeListSend(lists, regListIndex);
  MakerListSend(choice.patchPairs);
  InitSettingsFinish(regListIndex);
  return 0;
}

// The converters of the binned modes need a higher voltage.
void CImageSensorIMX353::InitSettingsFinish(std::uint32_t regListIndex) {
  AdcSupplySet(regListIndex == 3 || regListIndex == 8, true);
  LinkPowerProgram(1);
  readOutStart_ = TimingReadBack();
  programmedRows_.end = readOutStart_ + readOutHeight_ - 1;
  SetHSOutputReg(driveLevel_);
  RegOneByteUpdate(0x5204, 0);
  CLogger::Print("%s:%s DONE: TS: %f\n", Name(), "InitSettingsSet", IspSecondsGet());
}

void CImageSensorIMX353::GetRegisterValues(RegisterValues* out) const {
  RegisterValuesFill(out, 0x08);
  for (std::size_t mode = 0; !IsFirstRevision() && !IsXQT() && mode < Modes().size(); ++mode) {
    CLogger::Print("SENSOR_REV: sensorFabID: 0x%x, num: 0x%x\n", FabCode(), kLaterLists.modePairs);
    if (Uses198() && !IsFabY()) CLogger::Print("%s: ZVJN_198: num: %x\n", __func__, kLaterLists.modePairs);
  }
}

void CImageSensorIMX353::OutputConfigure() {
  CImageSensorIMX343::OutputConfigure();
  SifrSkipRatioSet(sifrSkipRatio_);
}

std::uint64_t CImageSensorIMX353::RateOf(std::uint64_t index, const char* operation) const {
  if (mipiFreqIndex_ >= linkRates_.size()) return linkRateOverride_;
  if (index < linkRates_.size()) return linkRates_[index];
  CLogger::Print("%s: Invalid out of bound index %zi\n", operation, static_cast<std::ptrdiff_t>(index));
  return linkRateOverride_;
}

// The first quiet time starts a little after the last row that is sent. Two rows of a fast mode take one line.
std::uint32_t CImageSensorIMX353::ComputeQuietTime(std::uint32_t, bool) {
  if (bus_->IsDummy()) return 0;
  const std::uint32_t rows = programmedRows_.end - readOutStart_;
  if (configIndex_ <= 2)
    quietLines_[0] = (rows + 73) & ~1u;
  else if (configIndex_ <= 4)
    quietLines_[0] = (rows / 2 + 132) & ~3u;
  else if (configIndex_ == 5)
    quietLines_[0] = (rows + 140) & ~3u;
  else
    quietLines_[0] = (rows + 89) & ~1u;
  quietLines_[1] = kNoQuietTime;
  SecondQuietTimeSet(configIndex_ >= 6 && sifrOn_);
  return 0;
}

void CImageSensorIMX353::UpdateSifrQuietTime() { SecondQuietTimeSet(IsSifrOnGet(configIndex_)); }

void CImageSensorIMX353::SecondQuietTimeSet(bool secondImage) {
  const bool sent = secondImage && sifrSkipRatio_ != 0;
  quietLines_[2] = sent ? (programmedRows_.end - readOutStart_ + secondTotalV_ + 121) & ~1u : kNoQuietTime;
  quietLines_[3] = sent ? (secondTotalV_ - 128) & ~1u : kNoQuietTime;
  quietTimeStale_ = true;
}

void CImageSensorIMX353::UpdateQuietTime() {
  if (!quietTimeStale_) return;
  ComputeQuietTime(readOutHeight_, false);
  for (std::uint16_t i = 0; i < std::size(quietLines_); ++i) TripleBytesUpdateQueue(kQuietTime + 4 * i, quietLines_[i]);
  quietTimeStale_ = TriggerInBlanking() != BUS_OK;
}
