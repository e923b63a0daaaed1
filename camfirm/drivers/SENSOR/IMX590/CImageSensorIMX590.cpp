// Detection, power, modes, the link and streaming.
#include "camfirm/drivers/SENSOR/IMX590/CImageSensorIMX590.h"

#include <algorithm>
#include <utility>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX590/IMX590RegSetting.h"
#include "camfirm/drivers/SENSOR/SensorProbe.h"
#include "camfirm/drivers/TIMER/CISPTimer.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/CSignalPool.h"
#include "camfirm/ffw64_rtxc/ffw/CTaskPool.h"
#include "hardware/Hw.h"

using namespace IMX590;
using SensorFamily::PowerStep;

namespace {

constexpr std::uint16_t kId = 0x590;
constexpr std::uint32_t kSlowClock = 7'663'872;
// Time codes run at 6 per microsecond, so the limit of 600,000 codes is 100 ms.
constexpr std::uint64_t kTimeCodesPerMicrosecond = 6, kPollLimit = 100'000 * kTimeCodesPerMicrosecond;
constexpr std::uint64_t kSyncStackBytes = 4096;

constexpr auto kModes = [] {
  std::array<sCImageSensorConfig, 15> modes;
  for (std::uint32_t i = 0; i < modes.size(); ++i) {
    // Only modes 0 and 2 run at the single clock. Elsewhere clock and line length double together,
    // so a line takes 306.4 µs in every mode.
    const std::uint32_t speed = i == 0 || i == 2 ? 1 : 2;
    modes[i] = {.sensorId = kId,
                .outputWidth = 256,
                .outputHeight = 256,
                .binH = 1,
                .binV = 1,
                .maxFrameRate = 120 * 256,
                .minFrameRate = 120 * 256,
                .lineLength = 2348 * speed,
                .frameLength = 3264 * speed,
                .pixelClock = kSlowClock * speed,
                .regListIndex = i,
                .blackLevel = 16,
                .ifParamA = 2,
                .linkWord = 18,
                .pixelFormat = FE_RAW8};
  }
  modes[12].outputWidth = 512;
  modes[13].outputWidth = 1728;
  modes[13].outputHeight = 76;
  // Mode 13 borrows the register list of mode 12, which is why InitSettingsSet has no case for 13.
  modes[13].regListIndex = 12;
  return modes;
}();

// These modes get their banks from the capture filter, which also starts their first frame.
constexpr SensorFamily::ModeSet kSequencedModes = {4, 5, 12, 13}, kLargeModes = {12, 13};
constexpr std::uint32_t kSideDataBytes = 63'088, kLargeSideDataBytes = 126'208;
constexpr std::uint8_t kSideDataRows[][3] = {{0, 8, 1}, {1, 9, 1}, {2, 10, 1}, {3, 11, 1}};

constexpr PowerStep kPowerOn[] = {
    {7, 0, 10}, {0, 0, 2}, {1, 0, 2}, {4, 0, 2}, {2, 0, 2}, {6, 0, 21}, {8, 0, 2}, {9}, {PowerStep::kOnlyWait, 6}};
constexpr PowerStep kPowerOff[] = {{6}, {9}, {1}, {2, 0, 15}, {4}, {0}, {8}, {7}, {PowerStep::kOnlyWait, 1}};

constexpr SensorFamily::Model kModel = {.id = kId,
                                        .address = 0x10,
                                        .logSource = kLogSource,
                                        .modes = kModes,
                                        .nvmBytes = 2048,
                                        .powerOn = kPowerOn,
                                        .powerOff = kPowerOff};

}  // namespace

// Gives a driver only if the module's data allow this model and the chip answers with its id.
// Otherwise the result is null and the caller can try another model.
CImageSensor* CImageSensorIMX590::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  constexpr std::uint32_t kWakeUpNanoseconds = 1'300'000;
  if (!SensorFamily::ModuleAllows(kModel, deviceData)) return nullptr;
  const CSensorProbe probe(kModel, bus, channel);
  // The chip needs this time before it can answer the first read.
  ISP_delay(0, ListTicks(0, 0, kWakeUpNanoseconds));
  std::uint8_t read[2];
  if (!probe.IdentityRead(SensorFamily::kIdentity, read)) return nullptr;
  // The id arrives with its high byte first: 0x05 and 0x90 make 0x590.
  const int id = read[0] << 8 | read[1];
  if (id == kId) return probe.Finish(new CImageSensorIMX590(name, parent, bus, deviceData));
  CLogger::Log("IMX590: UNRECOGNIZED DID %04x\n", id);
  return nullptr;
}

CImageSensorIMX590::CImageSensorIMX590(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData)
    : CTOFSensor(name, parent, 0, bus, kModel.address, deviceData, false) {
  static constexpr const char* kRevisionNames[] = {"ES1", "ES2", "ES2.1"};
  // Provisional numbers, so that the line time is defined until ConfigSet brings those of a mode.
  TimingTake(640, 480, kSlowClock);
  configCount_ = kModes.size();
  configIndex_ = 0;
  data_ = static_cast<std::uint8_t*>(_ffwCalloc(kModel.nvmBytes, 1));
  // Without memory the size becomes 0, which also makes the copy below one of no bytes.
  dataSize_ = data_ ? kModel.nvmBytes : 0;
  // The shorter of the two lengths limits the copy, so a longer image is cut to the buffer.
  if (deviceData) std::copy_n(deviceData->Data(), std::min(dataSize_, +deviceData->length), data_);
  syncMode_ = SENSOR_SYNC_EXTERNAL;
  BankSequenceForget();
  // Reads registers over the bus, so it relies on the base class having taken the bus already.
  InitCache();
  streamInfo_ = {
      {{}, {.enabled = true, .size = kSideDataBytes, .table = kSideDataRows[0], .tableCount = 4}, {.kind = 15}, {}}};
  // Starts as zero, so a failed read leaves a multiplier of 0. InitSettingsSet takes that as
  // nothing to write.
  std::uint8_t multiplier[2] = {};
  ReadBytes(kPllMultiplier, multiplier);
  pllMultiplier_ = static_cast<std::uint16_t>(multiplier[0] << 8 | multiplier[1]);

  CSignalPool::instance->Acquire();
  // The task gets this object before the constructor has finished, but it does nothing except wait
  // until the first signal arrives.
  syncTask_ = CTaskPool::instance->Spawn(Name(), KS_inqpriority(0) + 1, kSyncStackBytes, FSyncTask, this, true);

  // The codes 1 to 3 map to the revisions 0 to 2, so code 2 is ES2. With another code revision_
  // keeps its initial value and the log says so.
  const unsigned code = ReadOneByte(kRevision) & 7;
  const bool known = code >= 1 && code <= std::size(kRevisionNames);
  if (known)
    revision_ = static_cast<Revision>(code - 1);
  else
    CLogger::Log("IMX590: Unrecognized chip revision: %u\n", code);
  CLogger::Print("IMX590: %s %s %d %d %f %lld\n", known ? kRevisionNames[revision_] : "--", Name(), totalH_, totalV_,
                 lineTime_, static_cast<long long>(mainClock_));
}

// The task may own the bus, so it is ended only once it has said that it does not.
CImageSensorIMX590::~CImageSensorIMX590() {
  // Stops the timer first, so that its interrupt no longer signals the task that is about to end.
  if (syncTimer_) StreamingStop();
  if (syncTask_) {
    // Must be set before the signal, or the task would take its waking for a frame start and never
    // answer.
    leaving_ = true;
    KS_signal(syncDue_);
    // After the answer the task goes back to its wait, where it holds nothing. A frame start that
    // is still polling sees leaving_ and ends early.
    KS_wait(syncTaskIdle_);
    CTaskPool::instance->Terminate(syncTask_);
  }
  CSignalPool::instance->Return();
}

std::uint32_t CImageSensorIMX590::IDGet() const { return kId; }

int CImageSensorIMX590::ReadBytes(std::uint16_t reg, std::span<std::uint8_t> out) {
  return bus_->ReadRegisters(deviceAddress_, reg, out.data(), out.size());
}

// A failed read looks like a register that holds 0. Code that has to tell them apart uses
// ReadBytes.
std::uint8_t CImageSensorIMX590::ReadOneByte(std::uint16_t reg) {
  std::uint8_t value = 0;
  return ReadBytes(reg, {&value, 1}) == BUS_OK ? value : 0;
}

// The register number goes out with its high byte first. The result is that of the write, not of
// the trigger that follows.
int CImageSensorIMX590::WriteBytes(std::uint16_t reg, Bytes bytes) {
  const std::uint8_t number[] = {static_cast<std::uint8_t>(reg >> 8), static_cast<std::uint8_t>(reg)};
  const int result = bus_->Write(deviceAddress_, number, sizeof number, bytes.data(), bytes.size(), kBusDefaultTimeout);
  bus_->Trigger(true, I2C_UPDATE_UNTIMED, 0);
  return result;
}

// Each width picks another overload of the bus. Anything but 1 or 2 is sent as 32 bits, so callers
// must pass 1, 2 or 4.
int CImageSensorIMX590::WriteValue(std::uint16_t reg, std::uint32_t value, std::size_t bytes) {
  if (bytes == 1) return bus_->Write(deviceAddress_, reg, static_cast<std::uint8_t>(value), kBusDefaultTimeout);
  if (bytes == 2) return bus_->Write(deviceAddress_, reg, static_cast<std::uint16_t>(value), kBusDefaultTimeout);
  return bus_->Write(deviceAddress_, reg, value, kBusDefaultTimeout);
}

void CImageSensorIMX590::Send(std::initializer_list<RegisterList> lists) {
  for (const RegisterList list : lists) sendSensorConfig(list.size(), list.data());
}

// Returns 0 once the state is reached, 1 after 100 ms and the bus error if a read fails. With
// several bits, set waits for any one of them, and clear waits until all are 0.
int CImageSensorIMX590::BitsWait(std::uint16_t reg, std::uint8_t bits, bool set) {
  for (const std::uint64_t start = IspTimeCodeGet(); IspTimeCodeGet() - start < kPollLimit;) {
    std::uint8_t value = 0;
    if (const int result = ReadBytes(reg, {&value, 1})) return result;
    // A dummy bus has no sensor that could change the bit, so the first read is enough there.
    if (((value & bits) != 0) == set || bus_->IsDummy()) return 0;
  }
  return 1;
}

// Inverted shadows make the next setting of each kind differ from them.
void CImageSensorIMX590::PowerOn() {
  SensorFamily::PowerSequenceRun(kPowerOn, powerRails_, true);
  for (std::byte& byte : std::as_writable_bytes(std::span(&shadows_, 1))) byte = ~byte;
  BankSequenceForget();
  std::ranges::fill(bankConfigured_, false);
}

void CImageSensorIMX590::PowerOff() { SensorFamily::PowerSequenceRun(kPowerOff, powerRails_, false); }

// The order is mirrored: standby comes before the analog part goes off, and the analog part gets a
// moment to settle before standby ends.
int CImageSensorIMX590::Standby(bool on) {
  if (on) WriteValue(kStandby, 1);
  WriteValue(kAnalogOn, !on);
  if (on) return 0;
  ISP_delay(0, 1);
  WriteValue(kStandby, 0);
  return 0;
}

void CImageSensorIMX590::InfoGet(sCImageSensorInfo* info) const {
  constexpr std::uint32_t kTypeTimeOfFlight = 2;
  *info = {.busAddress = deviceAddress_,
           .busSpeed = 400'000,
           .sensorKind = 8,
           .firstPixel = 2,
           .maxAnalogGain = 8 * kUnity,
           .module = moduleInfo_,
           .widthRegister = 0xFFFF,
           .sensorType = kTypeTimeOfFlight};
}

// An unknown number gives mode 0 and not null, whereas ConfigSet refuses it.
const sCImageSensorConfig* CImageSensorIMX590::ConfigGet(std::uint64_t config) const {
  return &kModes[config < kModes.size() ? config : 0];
}

void CImageSensorIMX590::TimingTake(std::uint32_t lineLength, std::uint32_t frameLength, std::uint32_t pixelClock) {
  totalH_ = static_cast<std::uint16_t>(lineLength);
  totalV_ = frameLength;
  mainClock_ = pixelClock;
  // In microseconds: 2348 clocks at 7,663,872 Hz take 306.4.
  lineTime_ = static_cast<float>(lineLength) * 1e6f / static_cast<float>(pixelClock);
}

int CImageSensorIMX590::ConfigSet(std::uint64_t config) {
  if (config >= kModes.size()) return 1;
  const sCImageSensorConfig& mode = kModes[config];
  // Must come before the settings: it marks all banks as not configured, and only then does
  // DefaultBanksLoad send the default ones.
  InitCache();
  // Takes the index of the register list and not the number of the mode. For mode 13 they differ.
  InitSettingsSet(mode.regListIndex);
  configIndex_ = static_cast<std::int16_t>(config);
  TimingTake(mode.lineLength, mode.frameLength, mode.pixelClock);
  sSensorStream* streams = streamInfo_.streams;
  streams[1].size = kLargeModes.Has(config) ? kLargeSideDataBytes : kSideDataBytes;
  CLogger::Print("CImageSensorIMX590::ConfigSet %ld %d %d %d\n", config, streams[0].enabled, streams[1].enabled,
                 streams[2].enabled);
  return 0;
}

// Both limits are 120 * 256 in every mode, so each request ends up as 30720. Nothing is written to
// the sensor.
std::uint16_t CImageSensorIMX590::FrameRateSet(std::uint16_t rate) {
  return Clamp(rate, kModes[configIndex_].minFrameRate, kModes[configIndex_].maxFrameRate);
}

void CImageSensorIMX590::LinkSetUp() {
  // Works on a copy, because the values for fast training replace two entries by position. Whoever
  // reorders kLinkSetUp has to adjust the indices 1 and 2.
  auto list = std::to_array(kLinkSetUp);
  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(channel_);
  if (wiring && wiring->AUX == sConnectivity::kAuxFastTraining) {
    list[1].value = 0x01;
    list[2].value = 0x3C;
  }
  Send({list});
  ISP_delay(0, 2);
}

void CImageSensorIMX590::DefaultBanksLoad() {
  // Default banks are sent only while no bank has been accepted, so they can't overwrite one that
  // the host has set.
  if (std::ranges::count(bankConfigured_, true) == 0) Send({kBanksWithoutSpots});
}

// Each case sends its start list first, then brings up the link and loads the banks last. Setting
// 2 ends with the common lists, while 0 and 1 add one of their own.
int CImageSensorIMX590::InitSettingsSet(std::uint32_t setting) {
  switch (setting) {
    case 0:
    case 1:
    case 2:
      Send({kStartES1, kFourBanksRest});
      LinkSetUp();
      Send({kFourBanks});
      if (setting == 0) Send({kSetting0End});
      if (setting == 1) Send({kSetting1End});
      break;
    case 3:
      Send({kStartES1, kOneBankRest});
      LinkSetUp();
      Send({kOneBank});
      break;
    case 4:
    case 5:
    case 12:
      if (IsES2()) {
        Send({kMakerAccessES2, kPatchES2});
        // Writes back the multiplier that the constructor read or a caller has set since, unless
        // it is 0. It has its place between the patch and the start list.
        TofPllVtMpySet(pllMultiplier_, pllMultiplier_ != 0);
        Send({kStartES2});
      } else {
        Send({kStartES1, kSequencedRest});
      }
      LinkSetUp();
      DefaultBanksLoad();
      break;
    case 7:
      // Earlier revisions have no list for this setting, so it does nothing there and still
      // reports success.
      if (!IsES2()) break;
      Send({kMakerAccessES2, kStartES2});
      LinkSetUp();
      DefaultBanksLoad();
      SelfTestBitsSend();
      break;
    default:
      // Modes 6, 8 to 11 and 14 end up here with their own number.
      SelfTestRun(setting);
  }
  return 0;
}

// The value is remembered even if it is not written.
void CImageSensorIMX590::TofPllVtMpySet(std::uint16_t multiplier, bool write) {
  pllMultiplier_ = multiplier;
  if (write) WriteValue(kPllMultiplier, multiplier, 2);
}

int CImageSensorIMX590::FullLinkTraining() {
  constexpr std::uint16_t kTrainingFlag = 0x01F6;
  const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(channel_);
  // The polarity has to be right before either kind of training starts, so it is written ahead of
  // the choice between them.
  if (wiring && wiring->dphyDataPolarity) {
    CLogger::Log("%s: Swap Pol: 0x%x\n", "FullLinkTraining", wiring->dphyDataPolarity);
    WriteValue(kLanePolarity, wiring->dphyDataPolarity);
  }
  // Only the fast way can report a failure. The full training below logs a bad state and returns
  // 0.
  if (wiring && wiring->AUX == sConnectivity::kAuxFastTraining) return ManualFastLinkTraining(wiring->link);
  // The first revision needs a list of its own ahead of the training in setting 5.
  if (kModes[configIndex_].regListIndex == 5 && !IsES2()) {
    Send({kTrainingES1});
    WriteValue(kTrainingFlag, 0);
  }
  Send({kFullTraining});
  bus_->Trigger(true, I2C_UPDATE_UNTIMED, 0);
  ISP_delay(0, 8);

  std::uint8_t link[4] = {};
  ReadBytes(kLinkState, link);
  const std::uint8_t stream = ReadOneByte(kStreamStatus);
  // An 'E' in the first byte or anything but 0 in the other three counts as an error.
  if ((link[0] == 'E' || link[1] || link[2] || link[3]) && LogsErrors())
    CLogger::Error("ERR: ", kLogSource, 2913, "%s 0x02C4: %02x %02x %02x %02x, 0x110: %02x\n", "FullLinkTraining",
                   link[0], link[1], link[2], link[3], stream);
  return 0;
}

// Without an auxiliary channel the lanes' status is read from the ISP's own receiver. A time-out is only logged.
void CImageSensorIMX590::TrainingPhaseRun(int linkIndex, std::uint8_t pattern, std::uint32_t wanted, const char* name) {
  constexpr std::uint64_t kLaneStatus = 0x2'2BC2'0808, kLinkStride = 0x4'0000;
  constexpr int kReads = 4;
  WriteValue(kTrainingPattern, pattern);
  ReadOneByte(kTrainingPattern);
  std::uint32_t status = 0;
  // Up to four reads with a pause between them, so a link that is ready at once costs no delay.
  for (int read = 0; read < kReads; ++read) {
    if (read > 0) KS_delay(0, 1);
    // Each link has its own block of registers: link 1 is read at 0x2'2BC6'0808.
    status = HwRead32(kLaneStatus + kLinkStride * linkIndex);
    // All wanted bits must be set at once. Clock recovery asks for bit 0 and symbol lock for bits
    // 0 to 2.
    if ((status & wanted) == wanted) return;
  }
  CLogger::Log("%s timeout(%d) LANE0_1_STATUS: 0x%x\n", name, 0, status);
}

int CImageSensorIMX590::ManualFastLinkTraining(int linkIndex) {
  Send({kFastTraining});
  bus_->Trigger(true, I2C_UPDATE_UNTIMED, 0);
  if (driveLevel_ >= 200 && driveLevel_ <= 450) {
    // Steps of 25 mV above 100 mV: 200 gives 4 and 450 gives 14. Values between steps are rounded
    // down, so 210 also gives 4. A level out of range is logged and the training goes on without
    // it.
    const unsigned code = (driveLevel_ - 100) / 25;
    WriteValue(kDriveLevel, code);
    WriteValue(kDriveLevel + 1, code);
    CLogger::Print("HsOutputVoltage (indv) IMX%x: %d mV: reg: 0x%02x\n", IDGet(), driveLevel_, code);
  } else {
    CLogger::Print("HsOutputVoltage Illegal voltage IMX%x:sensorHsOutputVoltage: %d mV\n", IDGet(), driveLevel_);
  }
  KS_delay(0, 1);
  // The phases must run in this order, as symbols can be locked only on a recovered clock. Pattern
  // 0 then ends the training.
  TrainingPhaseRun(linkIndex, 3, 0x1, "Clk Recovery");
  TrainingPhaseRun(linkIndex, 2, 0x7, "Symbol lock");
  WriteValue(kTrainingPattern, 0);
  ReadOneByte(kTrainingPattern);

  // A time-out above does not decide the result. The sensor's own error byte and the state below
  // do.
  if (const std::uint8_t error = ReadOneByte(kLinkState + 3)) {
    if (LogsErrors())
      CLogger::Error("ERR: ", kLogSource, 2812, "IMX590 LPDP Man fast link training has failed: 0x%02x\n", error);
    return 1;
  }
  const std::uint8_t state = ReadOneByte(kLinkState);
  // These three letters are the states that count as success, and any other fails the training.
  if (state != 'D' && state != 'L' && state != 'M') {
    if (LogsErrors())
      CLogger::Error("ERR: ", kLogSource, 2805, "IMX590 LPDP fast link training has failed: 0x%02x\n", state);
    return 1;
  }
  if (state == 'D') CLogger::Print("Manual DPCD RW State\n");
  if (state == 'L') CLogger::Print("Link Training State\n");
  CLogger::Print("IMX590 Fast Link Training Passed: 0x%x\n", state);
  return 0;
}

// Every mode up to SENSOR_SYNC_MASTER turns into external sync, and the ones above it are kept as
// they are.
void CImageSensorIMX590::SetSyncMode(eImageSensorMultiSync mode) {
  syncMode_ = mode <= SENSOR_SYNC_MASTER ? SENSOR_SYNC_EXTERNAL : mode;
}

int CImageSensorIMX590::StreamingStart() {
  constexpr std::uint16_t kSyncInput = 0x0076;
  // The reference spots come next, so starting is refused as long as the module's image is absent.
  if (!moduleImage_) {
    if (LogsErrors()) CLogger::Error("ERR: ", kLogSource, 747, "IMX590 StreamStart: NVM not initualized!\n");
    return 1;
  }
  ReferenceSpotsWrite();
  const bool external = syncMode_ == SENSOR_SYNC_SLAVE || syncMode_ == SENSOR_SYNC_EXTERNAL;
  CLogger::Log("%s StartStreaming sync %s\n", Name(), external ? "Ext" : "I2C");
  WriteValue(kStandby, 0);
  WriteValue(kStandby, 0);
  ISP_delay(0, 1);
  if (!external && IsES2()) WriteValue(kSyncInput, 0);
  WriteValue(kSoftwareSync, !external);
  // With software sync the first frame is started here, except in the sequenced modes. With
  // external sync a 0 is written in all modes.
  if (external || !kSequencedModes.Has(configIndex_)) WriteValue(kFrameStart, !external);
  // Comes last, since FrameStartAtDeadline runs only while this is set.
  streaming_ = true;
  return 0;
}

int CImageSensorIMX590::StreamingStop() {
  // Cleared first, so that a task which is polling for a frame start gives up before the link goes
  // down.
  streaming_ = false;
  for (const auto& [reg, value] : {std::pair{kStandby, 1}, {kLinkEnable, 0}, {kLinkPower, 0}}) WriteValue(reg, value);
  if (!syncTimer_) return 0;
  syncTimer_->Stop();
  // The pointer is emptied along with the return, so a second stop does not return the timer twice
  // and the next request fetches a new one.
  CSystemConfigurator::instance->ISPTimerReturn(std::exchange(syncTimer_, nullptr));
  return 0;
}

void CImageSensorIMX590::TofPauseStreaming(bool pause) {
  constexpr int kFrameEndTicks = 10;
  if (!IsES2()) {
    WriteValue(kSoftwareSync, pause);
  } else if (pause) {
    WriteValue(kStandby, 1);
    WriteValue(kSoftwareSync, 0);
    WriteValue(kAnalogOn, 0);
  } else {
    WriteValue(kAnalogOn, 1);
    WriteValue(kSoftwareSync, 1);
    WriteValue(kStandby, 0);
    KS_delay(0, 1);
    // In software mode no frame begins by itself after the pause, so one is started by hand.
    if (syncMode_ == SENSOR_SYNC_SOFTWARE) TriggerManualSync();
  }
  // Gives a frame that is still running the time to end before the caller goes on.
  if (pause) KS_delay(0, kFrameEndTicks);
}

int CImageSensorIMX590::TriggerManualSync() {
  bus_->EnqueueQuickWrite(deviceAddress_, kFrameStart, 2, 1, 1, kBusDefaultTimeout);
  return bus_->TriggerNow();
}

// The timer wakes the task early, by as long as this request took to get here. The task waits out the rest.
int CImageSensorIMX590::TriggerManualSync(std::uint64_t timeCode) {
  syncRequestTime_ = timeCode;
  const bool repeats = IsES2() && shadows_.global.repetitions != 0;
  // A start makes sense only in the expected state: running if the sensor repeats frames by
  // itself, and idle otherwise. In the other case the request is dropped and still counts as
  // success.
  if (ReadOneByte(kFrameRunning) != repeats) return 0;

  // Twice the delay so far: 600 time codes are 100 µs, which gives 200,000 ns. One half makes up
  // for the time already lost and the other half is the margin by which the task wakes early.
  const std::uint64_t lead = 2 * ((IspTimeCodeGet() - timeCode) * 1000 / kTimeCodesPerMicrosecond);  // ns
  // If the delay has used up too much of the period, or no timer is free, the task is woken at
  // once and waits the whole time itself.
  const bool hasTime = lead <= syncPeriod_ / 2;
  if (hasTime && !syncTimer_) syncTimer_ = CSystemConfigurator::instance->ISPTimerGet();
  if (hasTime && syncTimer_) {
    syncTimer_->Start(static_cast<std::uint32_t>(syncPeriod_ - lead), 1, FSyncTimerISRCallBack, this,
                      CISPTimer::TRIGGER_SOFTWARE, CISPTimer::SOURCE_SENSOR3, CISPTimer::EDGE_RISING);
  } else {
    KS_signal(syncDue_);
  }
  return 0;
}

// Only signals, so that all use of the bus stays in the task.
void CImageSensorIMX590::FSyncTimerISRCallBack(std::uint64_t, void* driver) {
  KS_ISRsignal(static_cast<CImageSensorIMX590*>(driver)->syncDue_);
}

void CImageSensorIMX590::FSyncTask() {
  auto& driver = *static_cast<CImageSensorIMX590*>(KS_inqtask_arg(0));
  // Never leaves the loop by itself. The destructor ends the task after the answer on
  // syncTaskIdle_.
  for (;;) {
    KS_wait(driver.syncDue_);
    if (driver.leaving_)
      KS_signal(driver.syncTaskIdle_);
    else
      driver.FrameStartAtDeadline();
  }
}

// A sleep would be too coarse. The start is repeated until the sensor acknowledges it.
void CImageSensorIMX590::FrameStartAtDeadline() {
  // The period is in nanoseconds and is multiplied before the division to keep precision:
  // 33,333,333 ns become 199,999 time codes.
  const std::uint64_t deadline = syncRequestTime_ + kTimeCodesPerMicrosecond * syncPeriod_ / 1000;
  for (std::uint64_t now = IspTimeCodeGet(); streaming_ && !leaving_; now = IspTimeCodeGet()) {
    if (now < deadline) continue;
    TriggerManualSync();
    // Ends on the first sign of a running frame, or 100 ms after the deadline if the sensor never
    // answers.
    if (ReadOneByte(kFrameRunning) != 0 || now - deadline >= kPollLimit) return;
  }
}

int CImageSensorIMX590::RawTemperatureRead(bool request, std::uint8_t* raw) {
  // A request starts a new measurement, which needs a moment before it can be read. While
  // streaming, the caller reads without one.
  if (request) {
    WriteValue(kTemperatureRequest, 1);
    ISP_delay(0, 1);
  }
  // Goes through a local value, so that the caller's stays untouched if the read fails.
  std::uint8_t read;
  if (const int result = ReadBytes(kTemperature, {&read, 1})) return result;
  *raw = read;
  return 0;
}

float CImageSensorIMX590::SensorTemperatureReadGet() {
  constexpr float kLowest = -15, kStep = 5;  // °C
  // Entry i is the reading at -15 + 5 * i °C, so the table ends at 90 °C. It must stay sorted for
  // the search below.
  static constexpr std::uint8_t kReadings[] = {0,   12,  24,  37,  48,  61,  72,  85,  98,  109, 122,
                                               134, 146, 158, 171, 182, 195, 206, 219, 231, 243, 255};
  std::uint8_t raw = 0;
  // A failed read gives the last good temperature.
  if (RawTemperatureRead(!streaming_, &raw) != 0) return temperatureReading_;
  // The search starts at the second entry, so above[-1] exists even for a reading of 0. It always
  // finds something, as no byte exceeds the last entry, 255.
  const std::uint8_t* above = std::lower_bound(kReadings + 1, std::end(kReadings), raw);
  // Interpolates between two entries. A reading of 30 lies 7/13 of a step below entry 3, which
  // gives about -2.7 °C.
  const float below = static_cast<float>(*above - raw) / static_cast<float>(above[0] - above[-1]);
  temperatureReading_ = (static_cast<float>(above - kReadings) - below) * kStep + kLowest;
  return temperatureReading_;
}

int CImageSensorIMX590::TestPatternSet(std::uint32_t pattern, bool enable) {
  constexpr std::uint32_t kLinkPRBS7 = 7;
  static constexpr sSensorRegister kSleepOff[] = {{0x0250, 0}, {0x0225, 0}};
  static constexpr sSensorRegister kPattern[] = {{0xA594, 1}, {0xA509, 1}, {0xA51C, 1}, {0xA543, 6}, {0xA544, 1}};
  CLogger::Print("IMX590: TestPatternSet idx %d - %d\n", pattern, enable);
  if (enable && pattern != kLinkPRBS7) CLogger::Print("ERR: Unsupported TestPattern\n");
  // Only PRBS7 on the link leads to writes. Other requests return 0 without touching the sensor.
  if (!enable || pattern != kLinkPRBS7) return 0;
  // The link's sleep is switched off first and given a moment to end before the pattern starts.
  Send({kSleepOff});
  ISP_delay(0, 1);
  Send({kPattern});
  return 0;
}
