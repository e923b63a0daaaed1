#include "camfirm/drivers/SENSOR/IMX414/CImageSensorIMX414.h"

#include <algorithm>
#include <utility>

#include "camfirm/common/framework/TracePoint.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/GPIO/CGPIODriverISP.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX414/CImageSensorIMX414ES2.h"
#include "camfirm/drivers/SENSOR/IMX414/Lists.h"
#include "camfirm/drivers/SENSOR/ModuleSerial.h"
#include "camfirm/drivers/SENSOR/SensorProbe.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CResourceLock.h"
#include "camfirm/protocol/CameraChannels.h"
#include "hardware/Hw.h"

using namespace IMX414;
using SensorFamily::PowerStep;

namespace {

constexpr char kLogSource[] = "drivers/SENSOR/IMX414/CImageSensorIMX414";

constexpr PowerStep kPowerOn[] = {{3}, {2}, {0}, {1}, {8}, {9, 2}, {PowerStep::kOnlyWait, 5}};
constexpr PowerStep kPowerOff[] = {{9, 0, 2}, {8, 0, 2}, {1}, {0}, {2}, {3}, {PowerStep::kOnlyWait, 2}};

constexpr CImageSensorIMXx14::Chip kChip = {
    .model = {.id = kId,
              .address = kBusAddress,
              .logSource = kLogSource,
              .modes = kModeTable,
              .nvmBytes = kImageBytes,
              .powerOn = kPowerOn,
              .powerOff = kPowerOff,
              .info = {.busSpeed = 400'000, .firstPixel = 1, .modeRegister = kModeSelect}},
    .windows = kWindows,
    .linkRates = IMX414_LPDP_Freq_10,
    .chargePumpRates = IMX414_ChargePump_Freq,
    .publicKey = kIMX414PublicKey,
    .pixelRate = kPixelClock,
    .frameLengthMask = kLongFrameMask,
    .linkControl = 0,
    .laneMask = 0x0F,
    .progressBytes = 4,
    .nvmSetup = 0x29,
    .nvmPolls = 20,
    .linkDownTicks = 0,
    .nvmPollTicks = 0,
    .patternFirstColumn = 80,
};

// Moves the three outermost nodes of each corner twice as far from their inner neighbour.
void CornersSteepen(std::uint8_t* plane) {
  constexpr int kLastColumn = kShadingColumns - 1, kLastRow = kShadingRows - 1;
  const auto node = [plane](int row, int column) -> std::uint8_t& { return plane[row * kShadingColumns + column]; };
  for (const auto& [row, innerRow] : {std::pair{0, 1}, {kLastRow, kLastRow - 1}}) {
    for (const auto& [column, innerColumn] : {std::pair{0, 1}, {kLastColumn, kLastColumn - 1}}) {
      for (std::uint8_t* outer : {&node(row, column), &node(row, innerColumn), &node(innerRow, column)})
        *outer = static_cast<std::uint8_t>(2 * *outer - node(innerRow, innerColumn));
    }
  }
}

}  // namespace

CImageSensor* CImageSensorIMX414::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  const CSensorProbe probe(kChip.model, bus, channel);
  if (!SensorFamily::ModuleAllows(kChip.model, deviceData)) {
    CLogger::Print("IMX414: Invalid Sensor ID: 0x%x\n", deviceData->sensorId);
    return nullptr;
  }
  std::uint8_t id[8];
  if (!probe.IdentityRead(kChipId, id) || (id[0] << 8 | id[1]) != kId) return nullptr;
  if (!NVMDataAccessible(kBusAddress, bus, kLogSource)) return nullptr;
  const bool secondRevision = id[kFuseReference1 - kChipId] == 1;
  return probe.Finish(secondRevision ? new CImageSensorIMX414ES2(name, parent, bus, deviceData, false)
                                     : new CImageSensorIMX414(name, parent, bus, deviceData, false));
}

CImageSensorIMX414::CImageSensorIMX414(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool simulate)
    : CImageSensorIMXx14(name, parent, bus, deviceData, simulate, kChip), modeTable_(kModeTable) {
  totalH_ = 3392;
  totalV_ = 2324;
  integrationMargin_ = 16;
  chargePumpFreqCount_ = std::size(IMX414_ChargePump_Freq);
  chargePumpFreqIndex_ = 2;
  timerClock_ = SensorFamily::TimerClock(kLinkWord);
  logsWrites_ = false;
}

// The module's defects are counted from the corner of the image area.
SensorFamily::ModeGeometry CImageSensorIMX414::GeometryOf(std::uint32_t config) const {
  SensorFamily::ModeGeometry geometry = CImageSensorIMXx14::GeometryOf(config);
  geometry.windowStart.column -= kWindows[0].xStart;
  geometry.windowStart.row -= kWindows[0].yStart;
  return geometry;
}

// Only the shutdown line is pulsed; the rails stay on.
void CImageSensorIMX414::HWReset() {
  constexpr std::uint32_t kShutDown = 0, kReleased = 0x41;
  constexpr int kPulseTicks = 2, kStartTicks = 60;
  CLogger::Print("IMX414: HWReset: %llu\n", IspTimeCodeMicroseconds());
  const std::uint64_t line = CGPIODriverISP::kBlock + CSystemConfigurator::GetDeviceSensorResetMap(kFrontChannel);
  HwWrite32(line, kShutDown);
  KS_delay(0, kPulseTicks);
  HwWrite32(line, kReleased);
  KS_delay(0, kStartTicks);
}

void CImageSensorIMX414::sendInit(RegisterList patch) {
  constexpr int kPatchStartTicks = 25;
  for (const sSensorRegister& entry : patch) {
    RegistersUpdate({entry});
    bus_->TriggerNow();
  }
  KS_delay(0, kPatchStartTicks);
  streaming_ = false;
}

int CImageSensorIMX414::Reset() {
  CLogger::Print("IMX414 ES1: %s\n", "Reset");
  HWReset();
  sendInit(IMX414_PatchBuff);
  return 0;
}

void CImageSensorIMX414::BootListSend(RegisterList list) {
  ListSend(list);
  ISP_delay(0, ListTicks(list.size(), 25'000));
}

int CImageSensorIMX414::BootSequence(std::uint32_t flags) {
  constexpr int kClockSettleMs = 20;
  const unsigned long long start = IspTimeCodeMicroseconds();
  if (bus_->IsDummy()) return 1;
  bool booted = false;
  {
    const CResourceLock lock(bootLock_);
    if (upload_) {
      TracePoint(KTRACE_EVENT_FELDRAX_BOOTSEQ_START);
      booted = BootListsRun(flags, kClockSettleMs, 0);
      TracePoint(KTRACE_EVENT_FELDRAX_BOOTSEQ_DONE);
    } else {
      booted = MayBoot() && BootWithoutUpload();
    }
  }
  const unsigned long long state = GetSensorState();
  CLogger::Print("IMX414 bootseq syscfg %016llx tm %llu\n", state, IspTimeCodeMicroseconds() - start);
  return BootResult(booted);
}

bool CImageSensorIMX414::BootWithoutUpload() {
  constexpr std::uint64_t kOperating = std::uint64_t{1} << 49;
  const unsigned long long state = GetSensorState();
  if (state & kOperating) {
    CLogger::Print("IMX414 %s: sensor already boot up.  %016llx\n", "BootSequence", state);
    return true;
  }
  CLogger::Print("IMX414 Reset %016llx\n", state);
  return Reset() == 0;
}

int CImageSensorIMX414::InitSettingsSet(std::uint32_t regListIndex) {
  Reset();
  CLogger::Print("XZQ ES1 Sensor C%04X Config FW Ver: %x.%x.%x, Cfg#: %d\n", ConfigurationNumber(), 0, 1, 4,
                 regListIndex);
  if (regListIndex < kModes) ModeListSend(regListIndex, kListsOf<FirstRevisionListMake>[regListIndex]);
  return LinkSettingsWrite();
}

void CImageSensorIMX414::ModeListSend(std::uint32_t index, RegisterList list) {
  ListSend(list);
  sifrOn_ = kSettings[index].sifr;
}

void CImageSensorIMX414::StreamingStarted() {
  if (pendingTestPattern_ != kNoPattern) TestPatternSet(std::exchange(pendingTestPattern_, kNoPattern), true);
}

int CImageSensorIMX414::FullLinkTraining() {
  LinkTrain({IMX414_Link_Training_3});
  return 0;
}

// A running link gets its control register even if the rate is refused.
int CImageSensorIMX414::MipiFreqConfigSet(std::uint64_t index) {
  const int result = CImageSensorIMXx14::MipiFreqConfigSet(index);
  return result == 1 && streaming_ ? LinkControlTrigger() : result;
}

int CImageSensorIMX414::ChargePumpFreqConfigSet(std::uint64_t index) {
  if (index >= chip_.chargePumpRates.size()) return 1;
  chargePumpFreqIndex_ = static_cast<std::uint16_t>(index);
  return streaming_ ? ChargePumpDividerWrite() : 0;
}

int CImageSensorIMX414::ChargePumpDividerWrite() {
  const auto divider = static_cast<std::uint8_t>(chip_.chargePumpRates[chargePumpFreqIndex_].divider);
  for (const std::uint16_t reg : kChargePumpDividers) OneByteUpdateQueue(reg, divider);
  return bus_->TriggerNow();
}

int CImageSensorIMX414::ExposureWithTotalVUpdate(std::uint32_t totalV, std::uint32_t secondTotalV,
                                                 std::uint32_t exposure, std::uint32_t secondExposure) {
  IntegrationQueue(kIntegration, exposure, totalV);
  if (secondExposure != 0) {
    IntegrationQueue(kSifrIntegration, secondExposure, totalV);
    TripleBytesUpdateQueue(kSifrFrameLength, secondTotalV & (kLinesMask | 1));
  }
  TripleBytesUpdateQueue(kFrameLength, FrameSizeQuery(totalV, false));
  return TimingTrigger(I2C_UPDATE_EXPOSURE_AND_FRAME_LENGTH, totalV,
                       secondTotalV ? std::optional(secondTotalV) : std::nullopt);
}

int CImageSensorIMX414::LinkPatternWrite(TestPattern pattern) {
  if (pattern == kLinkPRBS7) {
    ListSend(kPRBS7);
    return 0;
  }
  RegOneWordUpdate(0xA594, 1);
  return RegOneWordUpdate(0xB1B8, 1);
}

void CImageSensorIMX414::NvmHeaderNote(const std::uint8_t (&header)[4]) const {
  CLogger::Print("NVM Header %02x %02x %02x %02x eccReg = 0x%02x\n", header[0], header[1], header[2], header[3],
                 chip_.nvmSetup);
}

void CImageSensorIMX414::NVMSetMap() {
  const Nvm::Bytes head = Image().From(0x200);
  if (head[0] != 0xF2 && head[0] != 0xF3) {
    CLogger::Print("IMX414 NVM: 0x%02x, 0x%02x, 0x%02x, 0x%02x, 0x%02x\n", head[0], head[1], head[2], head[3], head[4]);
    return;
  }
  nvmMap_ = {.module = 0x203,
             .moduleType = 0x201,
             .option = 0x202,
             .configuration = 0x204,
             .actuator = 0x209,
             .lens = 0x20A,
             .filter = 0x206,
             .serial = 0x213,
             .colorRatios = 0x246,
             .recalibrated = 0x247,
             .recalibratedRatios = 0x250,
             .shading = 0x260,
             .shadingCheck = 0x4F7};
}

bool CImageSensorIMX414::HasActuator() const { return Image()[nvmMap_.moduleType] == 0x12; }

int CImageSensorIMX414::ModuleInfoGet() {
  constexpr std::uint8_t kLastEarlyShadingFlags = 0x17;
  constexpr std::uint16_t kFocusDriver = 0x57AF;
  NVMDataLoadFromSensor(0, dataSize_);
  NVMSetMap();
  ModuleFieldsTake();
  if (HasActuator()) {
    moduleInfo_.actuator = {1, static_cast<std::uint16_t>(Image()[nvmMap_.actuator] >> 5)};
    moduleInfo_.focus = {1, kFocusDriver};
  }
  getSensorSerialNumString();
  SensorFamily::ManufacturingDateSet(&moduleInfo_);
  LoadDefectTable();
  DriveLevelTake(channel_);
  ProcessTake();
  if (Image()[nvmMap_.shading] <= kLastEarlyShadingFlags) modeTable_ = kEarlyModeTable;
  return 0;
}

int CImageSensorIMX414::getSensorSerialNumString() {
  auto& text = moduleInfo_.moduleSerialNumString;
  const int result = SensorFamily::SerialNumber::Of(Image().From(nvmMap_.serial)).TextMake(text);
  if (std::ranges::count(text, '?') != 0) CLogger::Print("IMX414:%s: invalid digit\n", "getSensorSerialNumString");
  return result;
}

void CImageSensorIMX414::LoadDefectTable() {
  constexpr std::size_t kDirectory = 0xE00, kLateDefects = 0x7E0;
  defects_.Begin({});
  DefectDirectoryAdd(Image().From(kDirectory));
  SingleDefectsAdd(Image()[kLateDefects], Image().From(kLateDefects + 1));
}

// The section has its flags, two more bytes and the gains. With the check byte they add up to zero.
void CImageSensorIMX414::PerModuleLSCGet(std::uint8_t* valid, std::uint8_t* table, float* xPositions,
                                         float* yPositions) {
  constexpr std::size_t kHeaderBytes = 3, kPlaneBytes = kShadingColumns * kShadingRows;
  const Nvm::Bytes section = Image().From(nvmMap_.shading);
  ShadingGet(nvmMap_.shading + kHeaderBytes, table, xPositions, yPositions);
  std::uint8_t sum = Image()[nvmMap_.shadingCheck];
  for (std::size_t i = 0; i < kHeaderBytes + kShadingBytes; ++i) sum += section[i];
  *valid = (section[0] & kShadingPresent) == kShadingPresent && sum == 0;
  if (section[0] >> 2 != 1 || !HasActuator()) return;
  for (std::size_t plane = 0; plane < kShadingBytes; plane += kPlaneBytes) CornersSteepen(table + plane);
}
