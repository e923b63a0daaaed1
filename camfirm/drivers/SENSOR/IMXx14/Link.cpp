// The serial link: its rate, its drive level, its training and its auxiliary channel.
#include "camfirm/common/misc/CSystemConfigurator.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMXx14/CImageSensorIMXx14.h"
#include "camfirm/drivers/SENSOR/IMXx14/Registers.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace IMXx14;

namespace {

// Chooses the serial link's rate and drive level, trains the link and reads the receiver's
// registers over the auxiliary channel. MipiFreqConfigSet keeps its choice in mipiFreqIndex_,
// lpdpOverride_ and lpdpControl_; it reaches the sensor at once while streaming, and otherwise
// through LinkSettingsWrite. LinkTrain sends the lists, sets the drive level and starts the link,
// and ReceiverLockWait then polls the lanes through LPDPAuxRead. Training returns no result: a
// failure shows in the log and the status dump.
constexpr std::uint64_t kRateUnitHz = 200'000;
constexpr int kPolls = 1002;

}  // namespace

std::uint64_t CImageSensorIMXx14::ChargePumpFreqGet(std::uint64_t index) const {
  return index < chip_.chargePumpRates.size() ? chip_.chargePumpRates[index].hz : 0;
}

std::uint64_t CImageSensorIMXx14::MipiFreqGet(std::uint64_t index) const {
  // The table counts for RAW10 modes alone. Anything else gets the override's rate, which is 0
  // when there is none.
  const bool inTable = Mode().pixelFormat == FE_RAW10 && index < mipiFreqCount_;
  // The result is half of what LpdpFreqGet gives for the same rate: an entry of 5000 stands for 1
  // GHz there and gives 500 MHz here.
  return static_cast<std::uint32_t>((inTable ? chip_.linkRates[index] : lpdpOverride_) * kRateUnitHz / 2);
}

std::uint64_t CImageSensorIMXx14::LpdpFreqGet(std::uint64_t index) const {
  const char* const kLogSource = model_.logSource;
  if (index < mipiFreqCount_) return chip_.linkRates[index] * kRateUnitHz;
  if (LogsErrors()) FFW_ERROR("%s: Invalid out of bound index %zi\n", "LpdpFreqGet", index);
  return lpdpOverride_ * kRateUnitHz;
}

int CImageSensorIMXx14::MipiFreqConfigSet(std::uint64_t index) {
  constexpr std::uint64_t kNoRate = 0xFFFF, kMaxRefused = 4096;
  if (index < mipiFreqCount_) {
    lpdpControl_ = chip_.linkControl;
    // This has to come before the two assignments below, since it compares with the old choice.
    // Ending an override queues the rate even if the index is the same.
    if (index != mipiFreqIndex_ || lpdpOverride_ != 0) LinkRateQueue(chip_.linkRates[index]);
    mipiFreqIndex_ = static_cast<std::uint16_t>(index);
    lpdpOverride_ = 0;
  } else if ((index & kNoRate) == kNoRate) {
    // This case is tested before the override, or 0xFFFF would be taken as a rate. A control value
    // of 0 also tells LinkSettingsWrite to leave the rate register alone.
    lpdpOverride_ = lpdpControl_ = 0;
  } else if (index <= kMaxRefused) {
    // Indices between the end of the table and 4096 are refused and change nothing.
    return 1;
  } else {
    CLogger::Print("%s: DEBUG Override: frequency (Hz): %lld\n", "MipiFreqConfigSet",
                   static_cast<long long>(index * kRateUnitHz));
    lpdpControl_ = chip_.linkControl;
    // The index is the rate itself: 5000 means 5000 times 200 kHz, which is 1 GHz.
    lpdpOverride_ = static_cast<std::uint32_t>(index);
    LinkRateQueue(lpdpOverride_);
  }
  return streaming_ ? LinkControlTrigger() : 0;
}

void CImageSensorIMXx14::LinkRateQueue(std::uint32_t rate) {
  // Without a stream nothing is queued; the rate is kept in the fields and LinkSettingsWrite
  // writes it later.
  if (!streaming_) return;
  OneWordUpdateQueue(kLinkRate, static_cast<std::uint16_t>(rate));
  OneWordUpdateQueue(kLinkRateUpdate, 0x0101);
}

int CImageSensorIMXx14::LinkControlTrigger() {
  OneByteUpdateQueue(kLinkRateControl, lpdpControl_);
  // The trigger also sends the rate that LinkRateQueue may have queued just before.
  return bus_->TriggerNow();
}

int CImageSensorIMXx14::LinkSettingsWrite() {
  SetHSOutputReg(driveLevel_);
  // kUnset means that no rate has been selected yet, so the chip's own control value is used with
  // the table entry at mipiFreqIndex_.
  const int result = RegOneByteUpdate(kLinkRateControl, lpdpControl_ == kUnset ? chip_.linkControl : lpdpControl_);
  if (lpdpControl_ == 0) return result;
  return RegOneWordUpdate(kLinkRate,
                          static_cast<std::uint16_t>(lpdpOverride_ ? lpdpOverride_ : chip_.linkRates[mipiFreqIndex_]));
}

bool CImageSensorIMXx14::SetHSOutputReg(int millivolts) {
  constexpr int kMin = 200, kMax = 450, kAtZero = 100, kStep = 25;  // mV
  if (millivolts < kMin || millivolts > kMax) {
    CLogger::Print("HsOutputVoltage Illegal voltage IMX%x:sensorHsOutputVoltage: %d mV\n", IDGet(), millivolts);
    return false;
  }
  // 200 mV gives code 4 and 450 mV gives 14. Levels between two steps are rounded down: 310 mV
  // gives 8, the code of 300 mV.
  const auto code = static_cast<std::uint8_t>((millivolts - kAtZero) / kStep);
  RegistersUpdate({{kDriveLevel, code}, {kDriveLevel + 1, code}});
  CLogger::Print("HsOutputVoltage (indv) IMX%x: %d mV: reg: 0x%02x%02x\n", IDGet(), millivolts, code, code);
  return true;
}

int CImageSensorIMXx14::SensorHsOutputLevelSet(std::uint16_t millivolts) {
  // A refused level is not stored, so later calls of LinkSettingsWrite and LinkTrain repeat the
  // last accepted one. The caller gets 0 either way.
  if (SetHSOutputReg(millivolts)) driveLevel_ = millivolts;
  return 0;
}

void CImageSensorIMXx14::DriveLevelTake(std::uint64_t channel) {
  // Without an entry for the channel the drive level stays. The range is not checked until
  // SetHSOutputReg uses the level.
  if (const sConnectivity* wiring = CSystemConfigurator::ConnectivitiesGet(channel))
    driveLevel_ = static_cast<std::uint16_t>(wiring->lpdpOutputLevel);
}

void CImageSensorIMXx14::LinkTrain(std::initializer_list<RegisterList> lists) {
  constexpr int kSetUpTicks = 20, kTrainingTicks = 60;
  const char* const kLogSource = model_.logSource;
  const int lanes = Mode().ifParamB;
  // One to three lanes give 0x82 to 0x84, and any other number gives 0x80.
  RegOneByteUpdate(kLaneSetup, static_cast<std::uint8_t>(lanes >= 1 && lanes <= 3 ? 0x81 + lanes : 0x80));
  RegisterRead(kOperationMode, 4);
  for (const RegisterList list : lists) ListSend(list);
  // The level is written after the lists and before the link starts, so training runs with the
  // module's own level.
  SetHSOutputReg(driveLevel_);
  KS_delay(0, kSetUpTicks);
  ListSend(kLinkStartList);
  KS_delay(0, kTrainingTicks);

  RegisterRead(kLinkStatus, 4);
  const std::uint32_t ready = RegisterRead(kAuxReady, 1);
  if (ready == 1) return ReceiverLockWait();
  std::uint8_t mode[4] = {};
  RegistersRead(kOperationMode, mode, sizeof mode);
  if (LogsErrors())
    FFW_ERROR("IMX%x LPDP FL No AuxReady():%d IMX%x_OPERATION_MODE:  0x%02x%02x%02x%02x\n", model_.id, ready, model_.id,
              mode[0], mode[1], mode[2], mode[3]);
  StatusRegistersDump();
}

// A lane is trained when the receiver has recovered its clock, equalised it and locked to its symbols.
void CImageSensorIMXx14::ReceiverLockWait() {
  constexpr std::uint32_t kLaneStatus = 0x202;
  constexpr std::uint8_t kBothTrained = 0x77;
  const char* const kLogSource = model_.logSource;
  std::uint8_t status[6] = {};
  for (int poll = 0; poll < kPolls; ++poll) {
    // A failed read leaves status as it was and uses up one poll, so a short disturbance does not
    // end the wait.
    if (LPDPAuxRead(kLaneStatus, sizeof status, status) != 0)
      CLogger::Print("Failed in reading rx dpcd at addr (0x%05x)\n ", kLaneStatus);
    // Each lane has three bits in its half of the byte. The XOR leaves those still missing, and
    // the mask drops lanes not in use: with mask 0x07, status 0x07 gives 0 and is trained, while
    // 0x03 leaves 0x04.
    if (((status[0] ^ kBothTrained) & chip_.laneMask) == 0) {
      CLogger::Print("LPDP full link training done. %02x\n", status[0]);
      return;
    }
  }
  if (LogsErrors()) FFW_ERROR("LPDP full link training had failed: 0x%02x\n", status[0]);
  StatusRegistersDump();
}

// The length must be 1 to 15. A longer read returns 0 without filling out, and on failure out is
// not touched either.
int CImageSensorIMXx14::LPDPAuxRead(std::uint32_t address, std::uint8_t length, std::uint8_t* out) {
  constexpr std::uint8_t kReadCommand = 0x80, kAcknowledged = 1, kMaxLength = 15;
  const char* const kLogSource = model_.logSource;
  if (RegisterRead(kAuxReady, 1) == 0) {
    if (LogsErrors()) FFW_ERROR("LPDP:AUX channel is not ready for aux read! \n");
    return kFailed;
  }
  // The address has 20 bits and goes out from the top: 0x00202 becomes 00, 02, 02.
  RegOneByteUpdate(kAuxAddress, address >> 16 & 0x0F);
  RegOneByteUpdate(kAuxAddress + 1, address >> 8 & 0xFF);
  RegOneByteUpdate(kAuxAddress + 2, address & 0xFF);
  // The low four bits hold the length less one, so six bytes give 0x85.
  RegOneByteUpdate(kAuxCommand, kReadCommand | ((length - 1) & 0x0F));
  int polls = 1;
  while (RegisterRead(kAuxReady, 1) == 0 && polls < kPolls) ++polls;
  // Running out of polls is logged but does not end the read; the status read next decides.
  if (polls == kPolls && LogsErrors()) FFW_ERROR("LPDP:AUX ready status stuck! \n");

  std::uint8_t status[3] = {};
  RegistersRead(kAuxStatus, status, sizeof status);
  if (status[0] != kAcknowledged) {
    CLogger::Print("::LPDPAuxRead2: 0x%05x failed,  status (0x6184-0x6186) --- 0x%02x, 0x%02x, 0x%02x.\n", address,
                   status[0], status[1], status[2]);
    return kFailed;
  }
  if (length <= kMaxLength) RegistersRead(kAuxData, out, length);
  return 0;
}
