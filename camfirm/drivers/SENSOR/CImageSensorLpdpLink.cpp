// The serial link: its auxiliary channel, training and rate. And the synchronisation of a pair of sensors.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/CImageSensorLpdp.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/ffw/Result.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

// SyncConfigure sends one of these lists after the registers that every role gets. The slave's
// list writes only 0x4125 and leaves 0x4126 as it was.
constexpr sSensorRegister kMasterPins[] = {{0x4125, 1}, {0x4126, 14}}, kSlavePins[] = {{0x4125, 0}},
                          kAlonePins[] = {{0x4125, 0}, {0x4126, 15}};

}  // namespace

constinit const CImageSensorLpdp::SyncPins CImageSensorLpdp::kUsualSyncPins = {kMasterPins, kSlavePins, kAlonePins};

// The address has 20 bits and goes out highest part first: 0x12345 is written as 0x01, 0x23 and
// 0x45. Higher bits are dropped.
void CImageSensorLpdp::AuxAddressSet(std::uint32_t address) {
  RegOneByteUpdate(link_.auxWindow + Aux::kAddress, address >> 16 & 0x0F);
  RegOneByteUpdate(link_.auxWindow + Aux::kAddress + 1, address >> 8 & 0xFF);
  RegOneByteUpdate(link_.auxWindow + Aux::kAddress + 2, address & 0xFF);
}

// If the link asks for waits, the tick is also spent after the poll that succeeds, so the longest
// wait is auxPolls ticks plus the reads.
bool CImageSensorLpdp::AuxAnswerWait() {
  const char* const kLogSource = model_.logSource;
  bool ready = false;
  for (int poll = 0; poll < link_.auxPolls && !ready; ++poll) {
    ready = RegisterRead(link_.auxWindow + Aux::kReady, 1) != 0;
    if (link_.auxPollWaits) KS_delay(0, 1);
  }
  if (!ready && LogsErrors()) FFW_ERROR("LPDP:AUX ready status stuck! \n");
  return ready;
}

int CImageSensorLpdp::LPDPAuxRead(std::uint32_t address, std::uint8_t length, std::uint8_t* out) {
  const char* const kLogSource = model_.logSource;
  const std::uint16_t window = link_.auxWindow;
  // The same flag shows that the channel is free for a request and, later, that the answer has
  // come. It must be set before the address is touched.
  if (RegisterRead(window + Aux::kReady, 1) == 0) {
    if (LogsErrors()) FFW_ERROR("LPDP:AUX channel is not ready for aux read! \n");
    return kFailed;
  }
  AuxAddressSet(address);
  // The command holds the length less one, so the 6 bytes of lane status are asked for as 5. This
  // write starts the transfer, so the address must be in place by now.
  RegOneByteUpdate(window + Aux::kCommand, Aux::kStart | ((length - 1) & Aux::kLengthMask));
  // The result is not needed: after a timeout the status below still decides whether the read
  // counts.
  AuxAnswerWait();

  std::uint8_t status[3] = {};
  RegistersRead(window + Aux::kStatus, status, sizeof status);
  if (status[0] != Aux::kAcknowledged) {
    CLogger::Print("::LPDPAuxRead2: 0x%05x failed,  status (0x6184-0x6186) --- 0x%02x, 0x%02x, 0x%02x.\n", address,
                   status[0], status[1], status[2]);
    return kFailed;
  }
  if (length <= Aux::kLengthMask) RegistersRead(window + Aux::kData, out, length);
  return 0;
}

// A lane is locked when the receiver has its clock, its equalisation and its symbols.
void CImageSensorLpdp::LinkTrainingWait(const Training& training) {
  constexpr std::uint8_t kLocked = 0x77, kLinkUp = 0x4D;
  const char* const kLogSource = model_.logSource;
  std::uint8_t lanes[6] = {};
  // The XOR leaves a 1 for each bit that differs from the locked state, and the mask drops lanes
  // that are not in use. A status of 0x17 gives 0x60: locked for kFirstLane, but not for
  // kBothLanes.
  const auto locked = [&] { return ((lanes[0] ^ kLocked) & training.lanes) == 0; };
  // The status starts as zeros, which never count as locked, so at least one read is needed. A
  // failed read uses up an attempt and leaves the earlier bytes in place.
  for (int attempt = 0; attempt < training.attempts && !locked(); ++attempt) {
    if (LPDPAuxRead(Aux::kReceiverLaneStatus, sizeof lanes, lanes) != 0)
      CLogger::Print("Failed in reading rx dpcd at addr (0x%05x)\n ", Aux::kReceiverLaneStatus);
  }
  if (!locked()) {
    if (LogsErrors()) FFW_ERROR("LPDP full link training had failed: 0x%02x\n", lanes[0]);
    return;
  }
  std::uint8_t status[4] = {};
  RegistersRead(kLinkStatus, status, sizeof status);
  const bool passed = status[0] == kLinkUp && status[2] == training.expectedCount && status[3] == 0;
  CLogger::Print(passed ? "LPDP full link training passed!: 0x%02x%02x  0x%02X\n"
                        : "LPDP full link training error: 0x%02x%02x  0x%02X\n",
                 status[2], status[3], status[0]);
}

// The rate in units of 200 kHz, as the register takes it: 2.4 GHz is 12000. The qualified call
// passes over a driver's own LpdpFreqGet.
std::uint16_t CImageSensorLpdp::LinkRate() const {
  return static_cast<std::uint16_t>(CImageSensorLpdp::LpdpFreqGet(mipiFreqIndex_) / kRateUnitHz);
}

std::uint64_t CImageSensorLpdp::LpdpFreqGet(std::uint64_t index) const {
  // The override replaces the table for every index. An index past the end takes entry 0, so the
  // table must not be empty.
  return kRateUnitHz * (linkRateOverride_ ? linkRateOverride_ : linkRates_[index < linkRates_.size() ? index : 0]);
}

// A sensor that is not streaming gets its rate with the next mode.
void CImageSensorLpdp::LinkRateQueue(std::uint16_t rate) {
  if (!streaming_) return;
  // Both writes are only queued, the rate ahead of its update flag. Triggering the bus is left to
  // the caller.
  OneWordUpdateQueue(kLinkRate, rate);
  OneByteUpdateQueue(kLinkRateUpdate, 1);
}

int CImageSensorLpdp::RunningLinkRateOverride(std::uint64_t rate) {
  const std::uint64_t reference = LinkRate();
  // LinkRate includes an earlier override, so the 5 % count from the rate now in force, not from
  // the table. From 12000, rates of 11400 to 12600 pass; after 12600, up to 13230 does.
  if (AbsoluteDifference(rate, reference) > reference / 20) {
    CLogger::Print(linkRateOverride_ ? "New ALPDP change > 5%%, aborting change.\n"
                                     : "ALPDP change > 5%%, aborting change.\n");
    return 1;
  }
  CLogger::Print(linkRateOverride_ ? "ALPDP updated to %lld, reg= 0x%x\n" : "ALPDP update to %lld, reg= 0x%x\n",
                 static_cast<long long>(rate * kRateUnitHz), static_cast<std::uint16_t>(rate));
  LinkRateQueue(static_cast<std::uint16_t>(rate));
  linkRateOverride_ = static_cast<std::uint32_t>(rate);
  return 0;
}

// At the lowest frame rates that the host can ask for, a frame takes minutes, and a stop must end.
void CImageSensorLpdp::FrameInFlightWait() {
  constexpr std::uint64_t kLongestMs = 1000;
  // The 64-bit factor keeps the product from overflowing 32 bits. 6000 clocks a row and 3000 rows
  // make 18,000,000 clocks, which at 600 MHz are 30 ms, and the wait is 31 ticks.
  const std::uint64_t clocks = std::uint64_t{totalH_} * (Mode().outputHeight + totalV_);
  KS_delay(0, static_cast<Ticks>(std::min(Quotient(clocks * 1000, mainClock_), kLongestMs) + 1));
}

void CImageSensorLpdp::SyncConfigure(const SyncPins& pins, bool follows) {
  enum Role : std::uint8_t { kAlone = 0, kLeads = 2, kFollows = 3 };
  const bool leads = syncMode_ == SENSOR_SYNC_MASTER;
  // Leading wins over `follows`, which counts only when the mode is not SENSOR_SYNC_MASTER.
  OneByteUpdateQueue(kSyncWord, leads ? kLeads : follows ? kFollows : kAlone);
  OneByteUpdateQueue(kSyncWord + 1, leads);
  TripleBytesUpdateQueue(kSyncDelay, leads ? syncParameter_ : 0);
  for (const sSensorRegister& pin : leads ? pins.master : follows ? pins.slave : pins.alone) RegistersQueue({pin});
  bus_->TriggerNow();
}
