#include "camfirm/drivers/SENSOR/IMX514/CImageSensorIMX514.h"

#include <algorithm>
#include <cstdlib>

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/common/misc/SysUtil.h"
#include "camfirm/common/misc/TextUtil.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX514/Lists.h"
#include "camfirm/drivers/SENSOR/IMXx14/MakerData.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/drivers/SENSOR/SensorProbe.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/protocol/CameraChannels.h"

using namespace IMX514;
using SensorFamily::PowerStep;

namespace {

constexpr char kLogSource[] = "drivers/SENSOR/IMX514/CImageSensorIMX514";

constexpr std::uint16_t kId = 0x514;
constexpr std::uint32_t kPixelClock = 1'020'000'000, kLinkWord = 0x0100'041E;
constexpr std::uint16_t kChargePumpDividers[] = {0x0328, 0x032C}, kLanePolarity = 0x05D4, kSyncOutput = 0x0658;

constexpr PowerStep kPowerOn[] = {{3}, {2}, {0}, {PowerStep::kOnlyWait, 2}, {9}, {8}, {PowerStep::kOnlyWait, 6}};
constexpr PowerStep kPowerOff[] = {{9, 0, 2}, {8}, {0}, {2}, {3}, {PowerStep::kOnlyWait, 1}};

constinit sCImageSensorConfig configs[CImageSensorIMX514::kModes];  // ParseSensorConfig fills them.

constexpr CImageSensorIMXx14::Chip kChip = {
    .model = {.id = kId,
              .address = kBusAddress,
              .logSource = kLogSource,
              .modes = configs,
              .nvmBytes = kImageBytes,
              .powerOn = kPowerOn,
              .powerOff = kPowerOff,
              .info = {.busSpeed = 400'000, .firstPixel = 2, .modeRegister = kModeSelect}},
    .windows = kWindows,
    .linkRates = IMX514_LPDP_Freq_10,
    .chargePumpRates = IMX514_ChargePump_Freq,
    .publicKey = kIMX514PublicKey,
    .pixelRate = kPixelClock / 4,
    .frameLengthMask = kLinesMask,
    .linkControl = 1,
    .laneMask = 0xFF,
    .progressBytes = 8,
    .nvmSetup = 0x21,
    .nvmPolls = 100,
    .linkDownTicks = 200,
    .nvmPollTicks = 2,
    .patternFirstColumn = 0,
};

// The number that a list writes to `bytes` registers from `first` on; 0 if it has none.
std::uint32_t ValueIn(RegisterList list, std::uint16_t first, std::size_t bytes) {
  auto entry = std::ranges::find(list, first, &sSensorRegister::address);
  std::uint32_t value = 0;
  for (; bytes > 0 && entry != list.end(); --bytes, ++entry) value = value << 8 | entry->value;
  return value;
}

// The directory of the module's memory, with the offsets of its sections.
struct Directory {
  static constexpr std::size_t kOffset = 0x300;

  Nvm::U8 ecc, type, revision, crc;
  Nvm::U16 global, build, color, recalibration, shading;
};

}  // namespace

CImageSensor* CImageSensorIMX514::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  const CSensorProbe probe(kChip.model, bus, channel);
  if (!SensorFamily::ModuleAllows(kChip.model, deviceData)) {
    CLogger::Print("IMX514: Invalid Sensor ID: 0x%x\n", deviceData->sensorId);
    return nullptr;
  }
  CLogger::Print("IMX514 Sensor Query!SMB: %s %p\n", bus->Name(), static_cast<void*>(bus));
  std::uint8_t id[8];
  if (!probe.IdentityRead(kChipId, id)) return nullptr;
  CLogger::Print("IMX514 IDs: %02x %02x %02x %02x\n", id[0], id[1], id[2], id[7]);
  if ((id[0] << 8 | id[1]) != kId || !NVMDataAccessible(kBusAddress, bus, kLogSource)) return nullptr;
  return probe.Finish(new CImageSensorIMX514(name, parent, bus, deviceData, channel, false));
}

CImageSensorIMX514::CImageSensorIMX514(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, std::uint64_t channel, bool simulate)
    : CImageSensorIMXx14(name, parent, bus, deviceData, simulate, kChip) {
  channel_ = channel;
  totalH_ = 4032;
  totalV_ = 3024;
  integrationMargin_ = 32;
  CImageSensorIMX514::InitConfigList(lists_, kModes);
  ParseSensorConfig(lists_, kModes);
  timerClock_ = SensorFamily::TimerClock(kLinkWord);

  const Fuses fuses = FusesRead("IMX514", "IMX514ES1");
  const auto [frev0, frev1] = fuses.reference;
  moduleXqt_ = frev1 == 0 && (frev0 == 0x00 || frev0 == 0x09);
  if (!moduleXqt_ && (frev1 != 0 || frev0 != 0xC9) && LogsErrors())
    FFW_ERROR("IMX514ES1: ERROR fref %02x%02x XQT\n", frev0, frev1);
  LoadPatchPointers();
  ProvisioningFind("IMX514");
  CLogger::Print("IMX514: fref %02x%02x %s fuse %02x %s\n", frev0, frev1, ModuleName(), fuses.type, ProvisioningName());

  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(channel);
  fastLinkTraining_ = wiring && wiring->AUX == sConnectivity::kAuxFastTraining;
  linkSetUpList_ = fastLinkTraining_ ? RegisterList(kFastLinkSetUp) : kFullLinkSetUp;
}

void CImageSensorIMX514::InitConfigList(sIMX514ConfigSettingList* lists, std::size_t count) const {
  std::copy_n(kModeLists, std::min(count, kModes), lists);
}

void CImageSensorIMX514::ParseSensorConfig(const sIMX514ConfigSettingList* lists, std::size_t count) {
  constexpr std::uint64_t kClocksPerRate = std::uint64_t{kPixelClock} * kUnity;
  CLogger::Print("%s %lu\n", "ParseSensorConfig", count);
  for (std::uint32_t index = 0; index < std::min(count, kModes); ++index) {
    const RegisterList list = lists[index];
    const auto word = [list](Register reg) { return static_cast<std::uint16_t>(ValueIn(list, reg, 2)); };
    const std::uint32_t frameLength = ValueIn(list, kFrameLength, 3);
    const std::uint64_t lineLength = word(kLineLength);
    sifrMode_[index] = ValueIn(list, kSifrEnable, 1) == kSifrOn;
    configs[index] = {.sensorId = kId,
                      .outputWidth = word(kOutputWidth),
                      .outputHeight = static_cast<std::uint16_t>(word(kOutputHeight) << sifrMode_[index]),
                      .binH = static_cast<std::uint8_t>(ValueIn(list, kBinningH, 1)),
                      .binV = static_cast<std::uint8_t>(ValueIn(list, kBinningV, 1)),
                      .maxFrameRate = static_cast<std::uint16_t>(Quotient(kClocksPerRate, lineLength * frameLength)),
                      .minFrameRate = static_cast<std::uint16_t>(QuotientUp(kClocksPerRate, lineLength * kLinesMask)),
                      .lineLength = word(kLineLength),
                      .frameLength = frameLength,
                      .pixelClock = kPixelClock,
                      .regListIndex = index,
                      .blackLevel = 16,
                      .ifParamA = 5,
                      .ifParamB = 1,
                      .cropX = word(kFirstColumn),
                      .cropY = word(kFirstRow),
                      .linkWord = kLinkWord};
  }
}

void CImageSensorIMX514::HWReset() {
  constexpr int kOffTicks = 8, kStartTicks = 60;
  PowerOff();
  KS_delay(0, kOffTicks);
  PowerOn();
  KS_delay(0, kStartTicks);
}

int CImageSensorIMX514::Reset() {
  HWReset();
  streaming_ = false;
  return 0;
}

void CImageSensorIMX514::LoadPatchPointers() {
  bootLists_ = {.clock = kClockList, .certificate = moduleXqt_ ? kIMX514CertificateXqt : kIMX514CertificateZjx};
}

void CImageSensorIMX514::BootListSend(RegisterList list) {
  ListSend(list);
  KS_delay(0, ListTicks(list.size(), 10'000, 500'000));
}

int CImageSensorIMX514::BootSequence(std::uint32_t flags) {
  constexpr int kClockSettleMs = 2, kUnprovisionedTicks = 20;
  const unsigned long long start = IspTimeCodeMicroseconds();
  if (bus_->IsDummy()) return 1;
  bool booted = false;
  {
    const CResourceLock lock(bootLock_);
    if (MayBoot()) {
      TracePoint(KTRACE_EVENT_FELDRAX_BOOTSEQ_START);
      booted = BootListsRun(flags, kClockSettleMs, kUnprovisionedTicks);
    }
    TracePoint(KTRACE_EVENT_FELDRAX_BOOTSEQ_DONE);
  }
  const unsigned long long state = GetSensorState();
  CLogger::Print("IMX514 bootseq syscfg %016llx %llu ~ %llu\n", state, start, IspTimeCodeMicroseconds() - start);
  return BootResult(booted);
}

int CImageSensorIMX514::InitSettingsSet(std::uint32_t regListIndex) {
  if (regListIndex >= kModes) return 1;
  BootSequence(kBootPlain);
  CLogger::Print("XJR ES1 Sensor C%04x Config FW Ver: %x.%x.%x, Cfg#: %d - %s\n", ConfigurationNumber(), 4, 0, 0,
                 regListIndex, ModuleName());
  ListSend(lists_[regListIndex]);
  const ChargePumpRate& pump = chip_.chargePumpRates[chargePumpFreqIndex_];
  for (const std::uint16_t reg : kChargePumpDividers) RegOneWordUpdate(reg, static_cast<std::uint16_t>(pump.divider));
  CLogger::Log("CImageSensorIMX514::%s CP div set to %d, freq set to %d\n", "InitSettingsSet", pump.divider, pump.hz);
  return LinkSettingsWrite();
}

void CImageSensorIMX514::MasterSyncFinish() {
  if (moduleOption_) RegOneByteUpdate(kSyncOutput, 2);
}

int CImageSensorIMX514::FullLinkTraining() {
  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(kFrontChannel);
  if (wiring && wiring->dphyDataPolarity) {
    CLogger::Print("IMX514 %s: Lane Polarity swapped %x\n", "FullLinkTraining", wiring->dphyDataPolarity);
    RegOneByteUpdate(kLanePolarity, static_cast<std::uint8_t>(wiring->dphyDataPolarity));
  }
  LinkTrain({kTrainingSettings, kTrainingRequest});
  MasterSyncFinish();
  return 0;
}

void CImageSensorIMX514::NvmPrepare() {
  HWReset();
  BootSequence(kBootPlain);
}

void CImageSensorIMX514::NVMSetMap() {
  const auto directory = Image().As<Directory>(Directory::kOffset);
  if (directory.revision != 0) {
    CLogger::Print("IMX514 NVM0: ecc 0x%02x, type 0x%02x, rev 0x%02x, crc 0x%02x, global 0x%02x\n", +directory.ecc,
                   +directory.type, +directory.revision, +directory.crc, +directory.global);
    return;
  }
  const std::size_t build = directory.build, color = directory.color;
  const std::size_t recalibration = directory.recalibration, shading = directory.shading;
  nvmMap_ = {.module = build + 5,
             .moduleType = build + 1,
             .option = build + 4,
             .configuration = build + 6,
             .actuator = build + 23,
             .lens = build + 25,
             .filter = build + 21,
             .serial = build + 8,
             .colorRatios = color + 2,
             .recalibrated = recalibration,
             .recalibratedRatios = recalibration + 2,
             .shading = shading,
             .shadingCheck = shading + 1};
}

int CImageSensorIMX514::ModuleInfoGet() {
  NVMDataLoadFromSensor(0, dataSize_);
  NVMSetMap();
  ModuleFieldsTake();
  moduleOption_ = Image()[nvmMap_.option];
  std::uint8_t serial[kSerialBytes];
  Image().From(nvmMap_.serial).CopyTo(serial, sizeof serial);
  Base34SNString(serial, moduleInfo_.moduleSerialNumString, sizeof moduleInfo_.moduleSerialNumString);
  SensorFamily::ManufacturingDateSet(&moduleInfo_);
  LoadDefectTable();
  DriveLevelTake(kFrontChannel);
  ProcessTake();
  return 0;
}

void CImageSensorIMX514::LoadDefectTable() {
  constexpr std::size_t kDirectory = 0xF00;
  defects_.Begin({});
  DefectDirectoryAdd(Image().From(kDirectory));
}

// The image is the array turned by 180 degrees. Its last row and column are not corrected.
void CImageSensorIMX514::DefectAdd(SensorFamily::PixelPosition pixel) {
  if (pixel.column > 0 && pixel.row > 0) defects_.Add({kWhole.xEnd - pixel.column, kWhole.yEnd - pixel.row});
}

// The section has its flags, a CRC of all that follows, two more bytes, and the gains.
void CImageSensorIMX514::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  constexpr std::size_t kCheckedOffset = 2, kGainsOffset = 4;
  constexpr std::uint8_t kPolynomial = 0xEA;
  ShadingGet(nvmMap_.shading + kGainsOffset, table, xPositions, yPositions);
  const Nvm::Bytes checked =
      Image().From(nvmMap_.shading + kCheckedOffset).First(kGainsOffset - kCheckedOffset + kShadingBytes);
  *valid = (Image()[nvmMap_.shading] & kShadingPresent) == kShadingPresent &&
           ComputeCRC8(checked.Data(), checked.Size(), kPolynomial) == Image()[nvmMap_.shadingCheck];
}

std::uint32_t CImageSensorIMX514::FineIntegrationGet(std::uint32_t config) const {
  if (config >= kModes) return 0;
  return configs[config].binH ? 3176 : 3052;
}

std::uint32_t CImageSensorIMX514::MaxIntegrationTimeGet(std::uint32_t config) const {
  const sCImageSensorConfig& mode = *ConfigGet(config);
  return static_cast<std::uint32_t>(Quotient(std::uint64_t{mode.lineLength} * kLinesMask * 1'000'000, mode.pixelClock));
}

int CImageSensorIMX514::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t secondTotalV,
                                                 std::uint32_t exposure, std::uint32_t secondExposure) {
  const std::uint32_t fine = FineIntegrationGet(configIndex_);
  IntegrationQueue(kIntegration, exposure - std::min(exposure, fine), totalV);
  if (secondTotalV != 0 && secondExposure != 0) {
    IntegrationQueue(kSifrIntegration, secondExposure - std::min(secondExposure, fine), totalV);
    TripleBytesUpdateQueue(kSifrFrameLength, secondTotalV & kLinesMask);
  }
  TripleBytesUpdateQueue(kFrameLength, FrameSizeQuery(totalV, false));
  return TimingTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV,
                       secondTotalV ? std::optional(secondTotalV) : std::nullopt);
}

// The sensor reads whole groups of eight rows.
void CImageSensorIMX514::ReadOutSizeSet(bool window, std::uint16_t, std::uint16_t, std::uint16_t yStart,
                                        std::uint16_t yEnd, bool exact) {
  constexpr std::uint16_t kInGroup = 7;
  const sCImageSensorConfig& mode = Mode();
  const bool binned = mode.binH == 1 || mode.binV == 1;
  if (window) {
    const std::uint16_t start = yStart & ~kInGroup, end = yEnd | kInGroup;
    const int height = exact ? yEnd - yStart + 1 : end - start - 2 * kWindows[configIndex_].digitalCropY + 1;
    if (!binned) RowsProgram(start, end, static_cast<std::uint16_t>(height));
    return;
  }
  const auto rows = static_cast<std::uint16_t>(mode.outputHeight << (mode.binV == 1) >> IsSifrOnGet(configIndex_));
  const std::uint16_t start = mode.cropY & ~kInGroup;
  OneWordUpdateQueue(kRowOffset, static_cast<std::uint16_t>((mode.cropY - start) >> binned));
  RowsProgram(start, static_cast<std::uint16_t>((rows + mode.cropY - 1) | kInGroup), binned ? mode.outputHeight : rows);
}

void CImageSensorIMX514::RowsProgram(std::uint16_t start, std::uint16_t end, std::uint16_t height) {
  if (start == yWindowStart_ && end == yWindowEnd_) return;
  const std::uint32_t rows = std::uint32_t{start} << 16 | end;
  OneWordUpdateQueue(kOutputHeight, height);
  bus_->EnqueueQuickWrite(deviceAddress_, kFirstRow, 2, rows, sizeof rows, kBusDefaultTimeout);
  const int result = TriggerInBlanking();
  for (int i = 0; i < 4; ++i) EventLog(EVT_I2C_WRITE, kFirstRow + i, rows >> 8 * (3 - i) & 0xFF);
  if (result != BUS_OK) return;
  yWindowStart_ = start;
  yWindowEnd_ = end;
}

void CImageSensorIMX514::ImplausibleLevelsDrop(const char* kind, int* values) const {
  constexpr int kLimit = 64;
  for (int i = 0; i < kBlackLevels; ++i) {
    if (std::abs(values[i]) <= kLimit) continue;
    if (LogsWarnings()) FFW_WARNING("BlkAvg %s data dropped (color=%d read=%d)\n", kind, i, values[i]);
    values[i] = 0;
  }
}

void CImageSensorIMX514::ReadBlackLevel(int* image, int* second, bool wantTotal, bool wantColors, bool wantSecond) {
  CImageSensorIMXx14::ReadBlackLevel(image, second, wantTotal, wantColors, wantSecond);
  ImplausibleLevelsDrop("EV0", image);
}

void CImageSensorIMX514::ReadEVMBlackLevel(int* values, bool wantTotal, bool wantColors) {
  constexpr std::uint16_t kTotal = 0x0402, kColors = 0x040C;
  BlackLevelAveragesRead(kTotal, kColors, values, wantTotal, wantColors);
  ImplausibleLevelsDrop("EVM", values);
}

int CImageSensorIMX514::TestPatternSet(std::uint32_t pattern, bool enable) {
  CLogger::Print("IMX514: TestPatternSet idx %d - %d\n", pattern, enable);
  return PatternWrite(pattern, enable);
}

int CImageSensorIMX514::LinkPatternWrite(TestPattern pattern) {
  constexpr int kRestartTicks = 2;
  const bool random = pattern == kLinkPRBS7;
  lpdpControl_ = 0;
  if (streaming_) {
    CLogger::Print("%s selected. disable alpm, restart link training...\n", random ? "PRBS7" : "D102");
    ListSend(random ? RegisterList(kRestartForPRBS7) : kRestartForD10_2);
    KS_delay(0, kRestartTicks);
  }
  if (random) {
    ListSend(kPRBS7);
    return 0;
  }
  RegOneWordUpdate(0x05D2, 1);
  return RegOneWordUpdate(0x05DA, 1);
}

std::uint64_t CImageSensorIMX514::SpecialFn(std::uint64_t command, std::uint64_t, std::uint64_t, std::uint64_t) {
  constexpr std::uint64_t kPrintModes = 0xBEEF;
  if (command == kPrintModes) ModesPrint();
  return CImageSensorIMXx14::SpecialFn(command, 0, 0, 0);
}

void CImageSensorIMX514::ModesPrint() const {
  CLogger::Print("IMX514 Config Table: num %lu\n\n", kModes);
  for (const sCImageSensorConfig& mode : configs) {
    CLogger::Print("index: %u\n", mode.regListIndex);
    CLogger::Print("   ID: %x\n", mode.sensorId);
    CLogger::Print("width: %d\n", mode.outputWidth);
    CLogger::Print("height: %d\n", mode.outputHeight);
    CLogger::Print(" SIFR: %x\n", sifrMode_[mode.regListIndex]);
    CLogger::Print(" binW: %x\n", mode.binH);
    CLogger::Print(" binH: %x\n", mode.binV);
    CLogger::Print(" gain: 0x%x\n", mode.unityGain);
    CLogger::Print("max fps: %f\n", mode.maxFrameRate / double{kUnity});
    CLogger::Print("min fps: %f\n", mode.minFrameRate / double{kUnity});
    CLogger::Print("line length: %d\n", mode.lineLength);
    CLogger::Print("frame length: %d\n", mode.frameLength);
    CLogger::Print("pix clk: %u\n", mode.pixelClock);
    CLogger::Print("black lvl: 0x%x\n", mode.blackLevel);
    CLogger::Print("settle time: 0x%x\n", mode.ifParamA);
    CLogger::Print("lanes: %d\n", mode.ifParamB);
    CLogger::Print("X offset: 0x%x\n", mode.cropX);
    CLogger::Print("Y offset: 0x%x\n", mode.cropY);
    CLogger::Print("clk divisor: 0x%x\n", mode.linkWord);
    CLogger::Print("RAW format: %d\n\n", static_cast<int>(mode.pixelFormat));
  }
}
