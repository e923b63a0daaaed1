#include "camfirm/drivers/SENSOR/IMX403/CImageSensorIMX403.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/NVMParser/NVMParserDualCameraV1/LaterLayouts.h"
#include "camfirm/drivers/NVMParser/NVMParserWemsa/CNVMParserWemsaV1.h"
#include "camfirm/drivers/SENSOR/IMX343/ModeTables.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "hardware/Hw.h"

using namespace SensorFamily;

namespace {

using Lists = CImageSensorIMX343::RegisterLists;

constexpr std::uint16_t kId = 0x403;
constexpr std::uint32_t kFastestMode = 4, kCroppedMode = 8;

// Number, width, height, binned, highest and lowest frame rate, line length, frame length, crop x and y.
constexpr auto kModes = [] {
  using IMX343::Mode;
  IMX343::Table<9> modes = {
      Mode(0, 4224, 3176, false, 15357, 256, 2532, 6716, 0, 0),
      Mode(1, 4224, 6336, false, 7672, 256, 2532, 13428, 0, 4),
      Mode(2, 4224, 2376, false, 15357, 256, 2532, 6716, 0, 400),
      Mode(3, 4224, 3176, false, 7677, 512, 5936, 5728, 0, 0),
      Mode(4, 2112, 1188, true, 61437, 256, 2476, 1716, 0, 400),
      Mode(5, 4224, 2376, false, 30717, 256, 2532, 3358, 0, 400),
      Mode(6, 2112, 1588, true, 15357, 256, 2476, 6868, 0, 0),
      Mode(7, 4224, 6048, false, 7672, 256, 2532, 13428, 0, 76),
      Mode(8, 4032, 3024, false, 15357, 256, 2532, 6716, 96, 80),
  };
  ColumnFill(modes, &sCImageSensorConfig::sensorId, kId);
  ColumnFill(modes, &sCImageSensorConfig::pixelClock, 1'020'000'000);
  ColumnFill(modes, &sCImageSensorConfig::ifParamB, 1);  // two lanes
  return modes;
}();
constexpr ReadOutWindow kWindows[] = {
    {0, 4223, 0, 3175}, {0, 4223, 0, 3175, 0, 4},   {0, 4223, 400, 2775},
    {0, 4223, 0, 3175}, {0, 4223, 400, 2775},       {0, 4223, 400, 2775},
    {0, 4223, 0, 3175}, {0, 4223, 64, 3111, 0, 12}, {0, 4223, 80, 3111, 96, 0},
};
constexpr std::uint32_t kFineIntegration[] = {6496, 6496, 6496, 0, 6456, 6496, 6456, 6456, 6496};

constexpr std::uint16_t kLinkRates[] = {37550, 37820, 38200, 38500, 39130, 39240};
constexpr std::uint16_t kFastestModeLinkRates[] = {20730, 20890, 20180, 20380, 20630, 20920, 19910};

constexpr CImageSensorIMX343::Chip kChip = {.model = {.id = kId,
                                                      .address = 0x10,
                                                      .logSource = "drivers/SENSOR/IMX403/CImageSensorIMX403",
                                                      .modes = kModes,
                                                      .nvmBytes = 6144,
                                                      .powerOn = CImageSensorIMX343::kPowerOn,
                                                      .powerOff = CImageSensorIMX343::kPowerOff,
                                                      .ignoresModuleId = true,
                                                      .leavesOthersPowered = true,
                                                      .info = {.modeRegister = 0x0166}},
                                            .modes198 = kModes,
                                            .firstRevisionModes = kModes,
                                            .windows = kWindows,
                                            .fineIntegration = kFineIntegration,
                                            .sifrModes = {1, 7},
                                            .photoModes = {0, 1, 3, 5, 6, 8},
                                            .focusPixels = PDAF::XKQ_IMX403_1x1HVD};

constexpr std::size_t kFirstRevisionPreListPairs = 466;
constexpr Lists sSensorRegCfgIMX403_Ptrs = {.modes = 9, .modePairs = 49, .commonPairs = 475};
constexpr Lists sSensorRegCfgIMX403_ES2_XQT_Ptrs = {.modes = 9, .modePairs = 44, .commonPairs = 240};
constexpr Lists sSensorRegCfgIMX403_ES2_ZJX_Ptrs = {.modes = 9, .modePairs = 53, .commonPairs = 231};

constexpr std::uint32_t kRowAlignment = 16;

}  // namespace

CImageSensor* CImageSensorIMX403::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  return Probe<CImageSensorIMX403>(kChip.model, bus, name, parent, deviceData, channel);
}

CImageSensorIMX403::CImageSensorIMX403(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMX343(name, parent, bus, deviceData, fake, kChip) {
  totalV_ = 3176;
  linkRates_ = kLinkRates;
  namesItselfInErrors_ = true;
}

int CImageSensorIMX403::FullLinkTraining() {
  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(channel_);
  if (wiring && wiring->dphyDataPolarity != 0) {
    CLogger::Print("%s: Swap Pol: 0x%x,  Line: %d\n", __func__, wiring->dphyDataPolarity, 2225);
    RegOneByteUpdate(kLanePolarity, static_cast<std::uint8_t>(wiring->dphyDataPolarity));
  }
  LanesSet();
  LinkTrain(0x21);
  return 0;
}

void CImageSensorIMX403::SetHSOutputReg(int millivolts) {
  if (const auto code = DriveLevelCode(millivolts)) {
    RegistersUpdate({{kDriveLevel, *code}, {kDriveLevel + 1, *code}});
    CLogger::Print("HsOutputVoltage (indv) IMX%x: %d mV: reg: 0x%02x%02x\n", IDGet(), millivolts, *code, *code);
  }
  RegistersUpdate({{kDriveLevel + 2, 2}, {kDriveLevel + 3, 2}});
}

int CImageSensorIMX403::CurrAgileFreqArraySet(std::uint32_t index, const std::uint32_t* array, std::uint32_t count) {
  const bool changes = index != agileFreqIndex_;
  if (CImageSensor::CurrAgileFreqArraySet(index, array, count) != 0) return 1;
  linkRates_ = index ? std::span<const std::uint16_t>(kFastestModeLinkRates) : kLinkRates;
  mipiFreqCount_ = static_cast<std::uint16_t>(linkRates_.size());
  if (changes) MipiFreqConfigSet(0);
  return 0;
}

int CImageSensorIMX403::MipiFreqConfigSet(std::uint64_t value) {
  const bool unchanged = static_cast<std::uint16_t>(value) == mipiFreqIndex_ && agileFreqIndex_ == agileFreqPrevious_;
  return unchanged ? 0 : LinkRateForce(value, 2);
}

std::uint64_t CImageSensorIMX403::LpdpFreqGet(std::uint64_t index) const {
  return index < linkRates_.size() ? linkRates_[index] * kRateUnitHz : CImageSensorLpdp::LpdpFreqGet(index);
}

int CImageSensorIMX403::StreamingStart() {
  constexpr std::uint64_t kReceiverPowerManagement = 0x2'2BC2'0458;
  CLogger::Print("%s: ALPM 0x22bc20458: 0x%x\n", __func__, HwRead32(kReceiverPowerManagement));
  return CImageSensorIMX343::StreamingStart();
}

int CImageSensorIMX403::StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) {
  CLogger::Print("IMX403: %s: exp: 0x%x\n", __func__, exposure);
  ExposureWithTotalVUpdate(totalV, exposure);
  return StreamingStartWith(gain);
}

int CImageSensorIMX403::StreamingStop() {
  RegistersUpdate({{kModeSelect, 0}, {kLinkStart, 0}, {kLinkEnable, 0}});
  streaming_ = false;
  return 0;
}

void CImageSensorIMX403::MultiDeviceSyncConfig() {
  static constexpr sSensorRegister kMaster[] = {{0x6F26, 0}, {0x6F25, 7}}, kSlave[] = {{0x6F26, 1}},
                                   kAlone[] = {{0x6F26, 1}, {0x6F25, 7}};
  SyncConfigure({kMaster, kSlave, kAlone}, FollowsMaster());
}

void CImageSensorIMX403::ConfigUpdate(std::uint64_t config) {
  CImageSensorIMX343::ConfigUpdate(config);
  if (config >= kModes.size()) return;
  CurrAgileFreqArraySet(config == kFastestMode, nullptr, 0);
  CLogger::Print("%s Sensor Clock: %lld  LINE: %d\n", Name(), static_cast<long long>(timerClock_), __LINE__);
}

CImageSensorIMX343::Integration CImageSensorIMX403::IntegrationOf(std::uint32_t config) const {
  return {14, ConfigGet(config)->binH && ConfigGet(config)->binV ? kLinesMask & ~3u : kLinesMask};
}

// The list of mode 7 is that of mode 1, so the mode's own window is set afterwards.
void CImageSensorIMX403::OutputConfigure() {
  ReadOutSizeSet(false, 0, 0, 0, 0, false);
  CImageSensorIMX343::OutputConfigure();
  SensorHsOutputLevelSet(driveLevel_);
}

int CImageSensorIMX403::InitSettingsSet(std::uint32_t regListIndex) {
  constexpr std::uint32_t kStandInVersion = 0;
  Reset();
  linkParameters_ = {.steps = 0x0202};
  const bool zjx = FabCode() == 3;
  Lists lists = zjx ? sSensorRegCfgIMX403_ES2_ZJX_Ptrs : sSensorRegCfgIMX403_ES2_XQT_Ptrs;
  const char* name = zjx ? "IMX403 ES2 ZJX Sensor" : "IMX403 ES2 XQT Sensor";
  if (IsFirstRevision()) {
    MakerListSend(kFirstRevisionPreListPairs);
    lists = sSensorRegCfgIMX403_Ptrs;
    name = "IMX403 Sensor";
  }
  if (regListIndex == kCroppedMode) lists.modePairs += 2;
  RegisterSetPrint(name, ConfigurationCode(), kStandInVersion, regListIndex);
  MakerListSend(lists.commonPairs);
  ModeListSend(lists, regListIndex);

  CurrAgileFreqArraySet(regListIndex == kFastestMode, nullptr, 0);
  AdcSupplySet(regListIndex == 4 || regListIndex == 6, false);
  LinkPowerProgram(2);
  TimingReadBack();
  SetHSOutputReg(driveLevel_);
  RegOneByteUpdate(0x5204, 0);
  return 0;
}

// The sensor reads from a multiple of 16 rows to the middle of such a group.
void CImageSensorIMX403::ReadOutSizeSet(bool window, std::uint16_t, std::uint16_t, std::uint16_t yStart,
                                        std::uint16_t yEnd, bool exact) {
  const sCImageSensorConfig& mode = Mode();
  if (window && (mode.binH || mode.binV)) return;
  const std::uint32_t first = window ? yStart : mode.cropY;
  std::uint32_t height = window ? yEnd - yStart + 1 : mode.outputHeight >> IsSifrOnGet(configIndex_);
  const Rows rows = {RoundDown(first, kRowAlignment), RoundDown(first + (height << mode.binV) + 7, kRowAlignment) | 7};
  const auto start = static_cast<std::uint16_t>(rows.start), end = static_cast<std::uint16_t>(rows.end);
  if (!window) {
    OneWordUpdateQueue(kReadOutStartRow, start);
    OneWordUpdateQueue(kReadOutEndRow, end);
    OneWordUpdateQueue(kDigitalCropY, static_cast<std::uint16_t>((first - rows.start) >> mode.binV));
    readOutHeight_ = rows.end - rows.start + 1;
    EventLog(EVT_I2C_MISC, kReadOutStartRow, readOutHeight_);
  } else if (!exact) {
    height = rows.end - rows.start + 1 - 2 * kWindows[configIndex_].digitalCropY;
  }
  if (rows == programmedRows_) return;
  OneWordUpdateQueue(kWindowStartRow, start);
  OneWordUpdateQueue(kWindowStartRow + 2, end);
  OneWordUpdateQueue(kOutputHeight, static_cast<std::uint16_t>(height));
  if (TriggerInBlanking() != BUS_OK) return;
  programmedRows_ = rows;
  windowHeight_ = rows.end - rows.start + 1;
  quietTimeStale_ = true;
}

std::uint32_t CImageSensorIMX403::FrameSizeQuery(std::uint32_t lines, bool roundUp) const {
  return roundUp ? RoundUp(lines, 4) : lines & kLinesMask & ~3u;
}

std::uint32_t CImageSensorIMX403::GetMinVSizeForBracketing() const {
  return configIndex_ == 0 ? FrameLengthAt(50 * kUnity) : Mode().frameLength;
}

// Each image has two spans: a fixed one at the start of its read-out, and one around its window, which lies in the
// middle of the rows read. A binned mode reads two rows in a line.
std::uint32_t CImageSensorIMX403::ComputeQuietTime(std::uint32_t rows, bool) {
  if (bus_->IsDummy()) return 0;
  const bool binned = Mode().binV;
  const std::uint32_t unused = readOutHeight_ - std::min(rows, readOutHeight_), before = unused / 2;
  const std::uint32_t fixedEnd = binned ? 184 : 164;
  const std::uint32_t windowStart =
      binned ? (unused < 330 ? 4 : (before + 28) / 2 & ~3u) : (unused < 290 ? 4 : (before & ~3u) + 8);
  const auto endAfter = [](std::uint32_t lines) { return (lines + 211) & ~3u; };
  const std::uint32_t first[] = {8, fixedEnd, windowStart, endAfter((before + rows) >> binned)};
  const std::uint32_t lead = secondTotalV_;
  const std::uint32_t second[] = {lead + 8, lead + fixedEnd, lead + windowStart, lead + endAfter(before + rows)};
  const std::uint32_t none[] = {8, 8, 4, 4};
  std::ranges::copy(first, quietLines_);
  std::ranges::copy(IsSifrOnGet(configIndex_) && sifrSkipRatio_ != 0 ? second : none, quietLines_ + std::size(first));
  quietTimeStale_ = true;
  return 0;
}

void CImageSensorIMX403::UpdateQuietTime() {
  static constexpr std::uint16_t kRegisters[] = {0x03B1, 0x03B5, 0x03C1, 0x03C5, 0x03B9, 0x03BD, 0x03C9, 0x03CD};
  if (!quietTimeStale_) return;
  ComputeQuietTime(windowHeight_, false);
  for (std::size_t i = 0; i < std::size(kRegisters); ++i) TripleBytesUpdateQueue(kRegisters[i], quietLines_[i]);
  quietTimeStale_ = TriggerInBlanking() != BUS_OK;
}

float CImageSensorIMX403::SensorTemperatureReadGet() {
  return TemperatureReadWithLink({.reading = 0x012A, .restart = 0x0129, .bytes = 2, .fullScale = 2047, .atZero = -10});
}

// The sensor is told only while the first thumbnail is on.
void CImageSensorIMX403::ThumbnailSet(std::uint64_t decimationX, std::uint64_t decimationY) {
  if (streamInfo_.streams[1].enabled) return CImageSensorLpdp::ThumbnailSet(decimationX, decimationY);
  ThumbnailSizesSet(decimationX, decimationY);
}

int CImageSensorIMX403::ModuleInfoGet() {
  constexpr std::size_t kColorFilterByte = 0x17E2;
  constexpr std::uint8_t kLastHeaderGeneration = 2;
  RevisionRead();
  agileFreqCount_ = 2;
  NVMDataLoadFromSensor(0, model_.nvmBytes);
  mipiFreqCount_ = static_cast<std::uint16_t>(linkRates_.size());
  if (CNVMParserWemsaV1::Recognises(Image())) {
    LayoutParserCreate<CNVMParserWemsaV1>();
  } else {
    if (Image()[Nvm::kHeaderGeneration] <= kLastHeaderGeneration) SectionParserCreate();
    LayoutParserCreate<CNVMParserV6>();
  }
  ModuleInfoDecode();
  LoadDefectTable(0x500, 0, {8, 28});
  driveLevel_ = BoardDriveLevel();
  FocusPixelsDecode(true);

  moduleInfo_.colorFilterType = ColorFilterTypeOf(Image()[kColorFilterByte]);
  moduleInfo_.process = ProcessOf(moduleInfo_.colorFilterType);
  CLogger::Print("IMX403:colorFilterType = %d process = %d\n", moduleInfo_.colorFilterType, moduleInfo_.process);
  if (sectionParser_) sectionParser_->GetLSCRevision(&shadingVersion_);
  moduleInfo_.lscVersion = shadingVersion_ &= 0x1F;
  CLogger::Print("IMX403:lscVersion = 0x%x\n", moduleInfo_.lscVersion);
  return 0;
}

const ShadingGrid& CImageSensorIMX403::Grid() const {
  return newLayout_ && (!sectionParser_ || shadingVersion_ > 1) ? kGrid17x13 : kGrid15x11;
}

// The fixed layout has no table for this sensor.
void CImageSensorIMX403::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  if (newLayout_) return CImageSensorIMX343::PerModuleLSCGet(valid, table, xPositions, yPositions);
  Grid().PositionsGet(xPositions, yPositions);
  *valid = false;
}

int CImageSensorIMX403::FPDCGet(sCIspCmdChSensorFPDCGet* record) {
  if (!record || !sectionParser_) return 1;
  sectionParser_->GetFPDCCoeffs(&record->revision, &record->coefficients, &record->crcValid);
  return 0;
}
