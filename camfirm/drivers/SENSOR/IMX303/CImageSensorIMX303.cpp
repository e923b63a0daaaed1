/*
 * Drives one image sensor over its control bus: it probes for the chip, resets it, trains its LPDP
 * link, starts and stops the stream and changes the link's rate. Numbers that differ between chip
 * revisions come from one constant table. A new rate passes through MipiFreqConfigSet, which on
 * the first revision recomputes the link parameters and, while streaming, arms a two-frame
 * countdown. SensorAgileMipiTrigger then runs that countdown and queues the registers. These steps
 * share streaming_, linkParameters_ and rateChangeFrames_, so streaming_ must be right before a
 * rate is changed.
 */
#include "camfirm/drivers/SENSOR/IMX303/CImageSensorIMX303.h"

#include <cmath>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMX303/ModeTables.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

constexpr CImageSensorLpdp::Link kLink = {.auxWindow = 0xB180, .auxPolls = 1001, .auxPollWaits = false};
constexpr std::uint16_t IMX303_ALPDP_Freq[] = {25750, 25790, 26165, 26350, 26575, 26960, 26830, 25825};

// Data() picks first when Revision() is 1 and later otherwise. The arrays and mode sets are
// indexed by mode, so their order must follow the configuration tables. The pair counts belong to
// the register lists and must change together with them.
constexpr CImageSensorIMX303::Chip kChip = {.model = {.id = 0x303,
                                                      .address = 0x10,
                                                      .logSource = "drivers/SENSOR/IMX303/CImageSensorIMX303",
                                                      .modes = IMX303::IMX303_Configs,
                                                      .nvmBytes = CImageSensorIMX303::kNvmBytes,
                                                      .probePower = ProbePower::kNone,
                                                      .paging = NvmPaging::kStopAtBadPage,
                                                      .info = {.modeRegister = 0x0138}},
                                            .first = {.modes = IMX303::IMX303_ES1_Configs,
                                                      .windows = IMX303::IMX303_ES1_Readout,
                                                      .commonPairs = 282,
                                                      .trailingPairs = 78,
                                                      .modePairs = {87, 87, 87, 87, 87, 87, 87, 87},
                                                      .settling = {0x18, 0x18, 0x18, 0x2C, 0x10, 0x18, 0x18, 0x18},
                                                      .staysAwake = {},
                                                      .sifrModes = {4}},
                                            .later = {.modes = IMX303::IMX303_Configs,
                                                      .windows = IMX303::IMX303_Readout,
                                                      .commonPairs = 299,
                                                      .trailingPairs = 0,
                                                      .modePairs = {77, 78, 78, 82, 78, 82, 78, 78},
                                                      .settling = {0x18, 0x18, 0x18, 0x2E, 0x18, 0x18, 0x18, 0x18},
                                                      .staysAwake = {3, 6},
                                                      .sifrModes = {4, 7}},
                                            .focusId = 0x5842,
                                            .changingSteps = 0x0212};

constexpr std::uint16_t kPhyStop = 0xD540;
// LinkParametersQueue splits these words into two registers. All of them share the high byte 0x02,
// and only the low byte tells the cases apart.
constexpr std::uint16_t kStepsAtRest = 0x0200, kStepsOverriding = 0x0202, kStepsRunning = 0x0210;
constexpr std::int16_t kMultiStreamMode = 4;

}  // namespace

CImageSensor* CImageSensorIMX303::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                             const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                             std::uint64_t channel) {
  return Probe<CImageSensorIMX303>(kChip.model, bus, name, parent, deviceData, channel,
                                   [](std::uint16_t identity) { return identity == kChip.model.id; });
}

CImageSensor* CImageSensorIMX303::IsFakeAttached(CSMBusController*, const char* name, CObject* parent,
                                                 const sSensorModuleDeviceData* deviceData, std::uint8_t,
                                                 std::uint64_t sensorId) {
  // The caller's bus is ignored and the dummy one is used instead. ModuleInfoGet runs only once
  // the object is complete, because it is virtual.
  if (!FakeIsWanted(kChip.model, deviceData, sensorId)) return nullptr;
  auto* driver =
      new CImageSensorIMX303(name, parent, CSystemConfigurator::instance->DummyInstanceGet(), deviceData, true);
  if (driver) driver->ModuleInfoGet();
  return driver;
}

CImageSensorIMX303::CImageSensorIMX303(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake)
    : CImageSensorIMX303(name, parent, bus, deviceData, fake, kChip) {}

// The chip data is kept by reference, not copied, so a derived class must pass an object that
// outlives the driver, such as a constant with static storage.
CImageSensorIMX303::CImageSensorIMX303(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake, const Chip& chip)
    : CImageSensorLpdp(name, parent, bus, deviceData, fake, chip.model, kLink), chip_(chip) {
  totalH_ = 4096;
  totalV_ = 3072;
  integrationMargin_ = 14;
  hdrRatioRequested_ = hdrRatioApplied_ = 8 * kUnity;
  syncParameter_ = 40;
  thumbnailDecimation_[0] = 16;
  thumbnailDecimation_[1] = 12;
  linkRates_ = IMX303_ALPDP_Freq;
  linkUpdate_ = linkSleeps_ = 1;
  maxDriveLevel_ = 400;
  rowMarker_ = DefectList::kWithoutMarker;
}

int CImageSensorIMX303::Reset() {
  // The link goes down before the chip is reset. The reset bit is raised and then dropped, with a
  // pause after each write, and the maker's registers are opened last so that the pulse cannot
  // undo it.
  RegistersUpdate({{kLinkStart, 0}, {kLinkEnable, 0}});
  for (const std::uint8_t reset : {1, 0}) {
    RegOneByteUpdate(kSoftwareReset, reset);
    KS_delay(0, 2);
  }
  MakerRegistersOpen();
  return 0;
}

int CImageSensorIMX303::Standby(bool) {
  // FullLinkTraining undoes these three writes in its own order: it clears kPhyStop first, then
  // enables and starts the link.
  RegistersUpdate({{kPhyStop, 1}, {kLinkStart, 0}, {kLinkEnable, 0}});
  return 0;
}

int CImageSensorIMX303::StreamingStart() {
  gainCodes_[0] = kNoGainCode;
  // A slave returns success here without touching kModeSelect or streaming_. The overload with
  // exposure and gain has no such test.
  if (syncMode_ == SENSOR_SYNC_SLAVE) return 0;
  RegOneByteUpdate(kModeSelect, 1);
  streaming_ = true;
  return 0;
}

int CImageSensorIMX303::StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) {
  // Frame length, exposure and gain are written before kModeSelect, so that the first frame
  // already uses them. The stored gain code is dropped just before the gain update.
  ExposureWithTotalVUpdate(totalV, exposure);
  gainCodes_[0] = kNoGainCode;
  AnalogGainUpdate(static_cast<std::uint16_t>(gain));
  RegOneByteUpdate(kModeSelect, 1);
  streaming_ = true;
  return 0;
}

int CImageSensorIMX303::StreamingStop() {
  // The qualified name bypasses virtual dispatch, so an override of Standby in a derived class is
  // not used. streaming_ stays true until the frame in flight is over.
  CImageSensorIMX303::Standby(true);
  FrameInFlightWait();
  streaming_ = false;
  return 0;
}

int CImageSensorIMX303::LPDPAuxWrite(std::uint32_t address, std::span<const std::uint8_t> data) {
  const char* const kLogSource = model_.logSource;
  if (RegisterRead(kLink.auxWindow + Aux::kReady, 1) == 0) {
    if (LogsErrors()) FFW_ERROR("LPDP:AUX channel is not ready for aux write! \n");
    return kFailed;
  }
  constexpr std::uint16_t kData = kLink.auxWindow + Aux::kData;
  constexpr std::uint8_t kDataAddress[] = {kData >> 8, kData & 0xFF};
  // The length field holds the size less one, so a single byte is coded as 0. The command is first
  // written without kStart, then the data is loaded, and only the second write of the command,
  // with kStart, sends it all.
  const auto command = static_cast<std::uint8_t>(Aux::kWrite | ((data.size() - 1) & Aux::kLengthMask));
  AuxAddressSet(address);
  RegOneByteUpdate(kLink.auxWindow + Aux::kCommand, command);
  if (data.size() <= Aux::kLengthMask)
    bus_->Write(deviceAddress_, kDataAddress, sizeof kDataAddress, data.data(), data.size(), kBusDefaultTimeout);
  RegOneByteUpdate(kLink.auxWindow + Aux::kCommand, command | Aux::kStart);
  const bool answered = AuxAnswerWait();

  const auto status = RegistersAs<std::array<std::uint8_t, 3>>(kLink.auxWindow + Aux::kStatus);
  if (answered && status[0] == Aux::kAcknowledged) return 0;
  CLogger::Print(
      "CImageSensorIMX303::LPDPAuxWrite: AUX read starting at dpcd address 0x%05x failed,  status (0x6184-0x6186) --- "
      "0x%02x, 0x%02x, 0x%02x.\n",
      address, status[0], status[1], status[2]);
  return kFailed;
}

// The two images travel as two streams, which share the link's 63 time slots.
void CImageSensorIMX303::PayloadsAllocate() {
  enum Receiver : std::uint32_t { kMultiStream = 0x111, kPayloadAllocate = 0x1C0, kPayloadTable = 0x2C0 };
  // Payload 1 takes slots 1 to 58 and payload 2 slots 59 to 63, and 58 + 5 makes 63. The table is
  // read back from the first slot of each, at 0x2C1 and 0x2FB.
  static constexpr std::uint8_t kPayloads[][3] = {{1, 1, 58}, {2, 59, 5}};  // number, first slot, slots
  static constexpr std::uint8_t kOn[] = {1};
  RegOneByteUpdate(0xB000, 1);
  AuxAnswerWait();
  for (const auto& payload : kPayloads) {
    std::uint8_t slots[4];
    LPDPAuxWrite(kPayloadAllocate, payload);
    LPDPAuxWrite(kPayloadTable, kOn);
    LPDPAuxRead(kPayloadTable + payload[1], sizeof slots, slots);
  }
  LPDPAuxWrite(kMultiStream, kOn);
  RegistersUpdate({{kSecondImage, 1}, {0x0540, 1}, {0x0580, 2}, {0x0598, 3}});
  if (IsFirstRevision()) RegOneByteUpdate(0x05AF, 11);
}

int CImageSensorIMX303::FullLinkTraining() {
  // The payloads are set up over the auxiliary channel before the main link is enabled below. The
  // lane setting for this mode differs from that of the others only in its top bit.
  if (configIndex_ == kMultiStreamMode) PayloadsAllocate();
  RegOneByteUpdate(kLinkLanes, configIndex_ == kMultiStreamMode ? 0x02 : 0x82);
  RegistersUpdate({{kPhyStop, 0}, {0x051D, 0}, {0x052C, 0x11}, {0x0524, 1}, {kLinkEnable, 1}, {kLinkStart, 1}});
  KS_delay(0, 2);
  LinkTrainingWait({.lanes = kBothLanes, .attempts = 101, .expectedCount = 2});
  return 0;
}

// The drive level is part of a patch to the transmitter's program.
void CImageSensorIMX303::UpdateLpdpOutPatch() {
  static constexpr sSensorRegister kOpen[] = {{0x30EB, 0x05}, {0x30EB, 0x0C}, {0x300A, 0xFF},
                                              {0x300B, 0xFF}, {0x30EB, 0x05}, {0x30EB, 0x09}};
  static constexpr sSensorRegister kPatch[] = {{0xC000, 0x00}, {0xC243, 0x05}, {0xC243, 0x0C},
                                               {0xC201, 0x00}, {0xC202, 0x1C}, {0xC203, 0x1D},
                                               {0xC204, 0x1C}, {0xC205, 0x10}, {0xC206, 0x50}};
  static constexpr sSensorRegister kClose[] = {{0xC243, 0x05}, {0xC243, 0x09}, {0xC000, 0x01}};
  constexpr std::uint16_t kUpdateReady = 0xAA33, kSwing = 0xC207;
  ListSend(kOpen);
  // The register is read at most 100 times, with a pause after each failed read. Success on the
  // last read leaves pollsLeft at 1, so 0 means a timeout, which is logged, and the patch is sent
  // all the same.
  int pollsLeft = 100;
  for (; pollsLeft > 0 && RegisterRead(kUpdateReady, 1) == 0; --pollsLeft) KS_delay(0, 10);
  if (pollsLeft == 0) CLogger::Print("TIMEOUT in FW Update ready!\n");
  ListSend(kPatch);
  const bool valid = IsDriveLevel(driveLevel_);
  if (!valid) CLogger::Print("LPDP output swing voltage override voltage not valid: %d mV\n", driveLevel_);
  // The code counts steps of 25 mV above 200 mV and sits in the upper four bits: 400 mV gives 8
  // and so 0x80, 275 mV gives 3 and so 0x30. An invalid level is sent as 0.
  RegOneByteUpdate(kSwing, static_cast<std::uint8_t>(valid ? (driveLevel_ - 200) / 25 << 4 : 0));
  ListSend(kClose);
}

// The builds of the module wire their lanes differently.
std::uint32_t CImageSensorIMX303::GetLPDPChannelAssignment(std::uint32_t lane) const {
  const std::uint8_t wiring = Image()[5];
  const bool evenWiring = wiring == 2 || wiring == 4 || wiring == 6 || wiring == 8 || wiring == 0x90;
  // Where only the second lane is wired, lane 0 gets kNoChannel. The last case tests lane == 0
  // itself; for lane 1 of such a module the flag is false, but the next line still assigns it.
  // Project version 10 also leaves out lane 0.
  const bool onlySecondLane = GetProjectVer() == 12 || (evenWiring && Build() == 0x50) ||
                              (wiring == 0 && lane == 0 && Build() == 0 && Revision() <= 1);
  const bool assigned = onlySecondLane ? lane == 1 : GetProjectVer() != 10 || lane != 0;
  return assigned ? 2 : kNoChannel;
}

int CImageSensorIMX303::MipiFreqConfigSet(std::uint64_t value) {
  if (value < mipiFreqCount_) {
    // Asking for the index in use is a repeat only if no override is active. Otherwise the call
    // must go on, to drop the override and return to the table.
    if (value == mipiFreqIndex_ && linkRateOverride_ == 0) return 0;
    mipiFreqIndex_ = static_cast<std::uint16_t>(value);
    linkRateOverride_ = 0;
    IsFirstRevision() ? RateChangeBegin(chip_.changingSteps) : LinkRateQueue(LinkRate());
    return 0;
  }
  // Values from the table's size up to kMaxRefusedRate are neither an index nor a usable rate, and
  // give 1.
  if (value <= kMaxRefusedRate) return 1;
  CLogger::Print("%s: DEBUG Override: frequency (Hz): %lld\n", __func__, static_cast<long long>(value * kRateUnitHz));
  if (!IsFirstRevision()) return streaming_ ? RunningRateOverride(value) : 0;
  linkRateOverride_ = static_cast<std::uint32_t>(value);
  RateChangeBegin(kStepsOverriding);
  return 0;
}

void CImageSensorIMX303::RateChangeBegin(std::uint16_t steps) {
  // While streaming, the change is spread over the next two calls of SensorAgileMipiTrigger. At
  // rest no countdown is started, and the steps passed in give way to kStepsAtRest.
  if (streaming_) rateChangeFrames_ = 2;
  LinkParametersRenew(streaming_ ? steps : kStepsAtRest);
}

// The link needs at most 100 µs to settle at a rate. The sensor takes that time as an even number of lines.
void CImageSensorIMX303::LinkParametersRenew(std::uint16_t steps) {
  // A rate of 25750 is 5.15 Gbit/s. That gives about 62 + 62 = 124 µs, which is cut to 100.
  const float gigabits = 2.0f * LinkRate() / 10000;
  const int microseconds = std::min(Saturate<int>(Quotient(32000.0f, gigabits) / 100 + 62), 100);
  const float lineTime = static_cast<float>(Mode().lineLength) * 1e6f / static_cast<float>(Mode().pixelClock);
  // The whole structure is replaced, so the wake and sleep times, not named here, return to their
  // defaults. Halving, rounding up and doubling keeps the line count even and never too short: 100
  // µs at 7 µs a line is 14.3 lines, which becomes 16.
  linkParameters_ = {
      .steps = steps,
      .settling = Saturate<std::uint8_t>(2 * std::ceil(static_cast<float>(microseconds) / lineTime * 0.5f))};
  linkUpdate_ = 1;
}

void CImageSensorIMX303::SensorAgileMipiTrigger() {
  if (rateChangeFrames_ == 0) return;
  // With the count at 2, the first call queues the new rate along with the parameters made when
  // the change began. The second reaches 0 and swaps them for the running ones. Later calls return
  // at once.
  const bool lastStep = --rateChangeFrames_ == 0;
  if (!lastStep) OneWordUpdateQueue(kLinkRate, LinkRate());
  RateChangeContinue(lastStep);
  bus_->TriggerNow();
}

void CImageSensorIMX303::RateChangeContinue(bool lastStep) {
  if (lastStep) LinkParametersRenew(kStepsRunning);
  if (IsFirstRevision()) LinkParametersQueue();
}

void CImageSensorIMX303::LinkParametersQueue() {
  const LinkParameters& link = linkParameters_;
  // Steps of 0x0212 go out as 0x12 here and 0x02 in the next register. The update flag is listed
  // last, after the values it applies to.
  OneByteUpdateQueue(kLinkRateStepUp, link.steps & 0xFF);
  OneByteUpdateQueue(0x0567, static_cast<std::uint8_t>(link.steps >> 8));
  OneByteUpdateQueue(0x0564, link.wakeTime);
  OneWordUpdateQueue(0x0554, link.sleepTimes[0]);
  OneWordUpdateQueue(0x0556, link.sleepTimes[1]);
  RegistersQueue({{0x055C, link.settling}, {kLinkRateChange, linkSleeps_}, {kLinkRateUpdate, linkUpdate_}});
}

float CImageSensorIMX303::SensorTemperatureReadGet() {
  return TemperatureRead({.reading = 0x0129, .restart = 0x0128, .bytes = 1, .fullScale = 254, .atZero = -9});
}
