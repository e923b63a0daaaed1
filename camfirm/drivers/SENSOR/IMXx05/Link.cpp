// The serial link of the IMX405 and IMX505: training, drive level and rate.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"
#include "camfirm/drivers/SENSOR/IMXx05/Registers.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace IMXx05;

namespace {

constexpr std::uint64_t kRateUnitHz = 200'000;
constexpr std::uint16_t kLinkRates[] = {31050, 30050, 30500, 30800, 31350};
constexpr std::uint16_t kDefault = 0xFFFF;

}  // namespace

int CImageSensorIMXx05::FullLinkTraining() {
  constexpr std::uint32_t kReceiverLaneStatus = 0x00202;
  constexpr std::uint8_t kBothLanesLocked = 0x77, kLinkUp = 0x4D;
  constexpr int kAttempts = 12;
  const char* const kLogSource = model_.logSource;

  RegistersUpdate({{0x0511, 0x82}, {kLinkPhyStop, 0}});
  for (const sSensorRegister& extra : chip_.trainingExtras) RegistersUpdate({extra});
  RegistersUpdate({{0x051D, 0x00}, {0x052C, 0x11}, {0x0524, 0x01}, {kLinkEnable, 1}, {kLinkStart, 1}});
  KS_delay(0, 20);

  std::uint8_t lanes[6] = {};
  for (int attempt = 0; attempt < kAttempts && lanes[0] != kBothLanesLocked; ++attempt) {
    if (LPDPAuxRead(kReceiverLaneStatus, sizeof lanes, lanes) != 0)
      CLogger::Print("Failed in reading rx dpcd at addr (0x%05x)\n ", kReceiverLaneStatus);
  }
  if (lanes[0] != kBothLanesLocked) {
    if (LogsErrors()) FFW_ERROR("LPDP full link training had failed: 0x%02x\n", lanes[0]);
    return 0;
  }
  std::uint8_t status[4] = {};
  RegistersRead(kLinkStatus, status, sizeof status);
  const bool passed = status[0] == kLinkUp && status[2] == 0 && status[3] == 0;
  CLogger::Print(passed ? "LPDP full link training passed!: 0x%02x%02x  0x%02X\n"
                        : "LPDP full link training error: 0x%02x%02x  0x%02X\n",
                 status[2], status[3], status[0]);
  return 0;
}

void CImageSensorIMXx05::SetHSOutputReg(int millivolts) {
  if (!IsDriveLevel(millivolts)) {
    CLogger::Print("HsOutputVoltage Illegal voltage IMX%x:sensorHsOutputVoltage: %d mV\n", IDGet(), millivolts);
    return;
  }
  const auto code = static_cast<std::uint8_t>((millivolts - 100) / 25);
  RegOneByteUpdate(kDriveLevel, code);
  CLogger::Print("HsOutputVoltage (indv) IMX%x: %d mV: reg: 0x%02x\n", IDGet(), millivolts, code);
}

std::uint16_t CImageSensorIMXx05::DefaultDriveLevel() const {
  constexpr std::uint32_t kFormatOffset = 2;
  constexpr std::uint8_t kLowDriveFormat = 12;
  return Image()[kFormatOffset] == kLowDriveFormat ? 275 : BoardDriveLevel();
}

std::uint16_t CImageSensorIMXx05::LinkRate() const {
  return linkRateOverride_ ? static_cast<std::uint16_t>(linkRateOverride_) : kLinkRates[mipiFreqIndex_];
}

std::uint64_t CImageSensorIMXx05::LpdpFreqGet(std::uint64_t index) const {
  return kRateUnitHz * (linkRateOverride_ ? linkRateOverride_ : kLinkRates[index < std::size(kLinkRates) ? index : 0]);
}

int CImageSensorIMXx05::MipiFreqConfigSet(std::uint64_t value) {
  if (value < mipiFreqCount_) {
    linkRateChanges_ = true;
    if (value != mipiFreqIndex_) {
      LinkRateQueue(kLinkRates[value]);
      mipiFreqIndex_ = static_cast<std::uint16_t>(value);
      linkRateOverride_ = 0;
    }
    return LinkRateTrigger();
  }
  if (static_cast<std::uint16_t>(value) != kDefault) return LinkRateOverride(value);
  linkRateChanges_ = false;
  linkRateOverride_ = 0;
  return LinkRateTrigger();
}

// A running link follows a change of at most 5 %.
int CImageSensorIMXx05::LinkRateOverride(std::uint64_t rate) {
  constexpr std::uint64_t kMaxRefused = 4096;
  if (rate <= kMaxRefused) return 1;
  const auto hertz = static_cast<long long>(rate * kRateUnitHz);
  CLogger::Print("%s: DEBUG Override: frequency (Hz): %lld\n", "MipiFreqConfigSet", hertz);
  linkRateChanges_ = true;
  if (streaming_) {
    const std::uint64_t reference = LpdpFreqGet(mipiFreqIndex_) / kRateUnitHz;
    if (AbsoluteDifference(rate, reference) > reference / 20) return 1;
    CLogger::Print(linkRateOverride_ ? "ALPDP updated to %lld, reg= 0x%x\n" : "ALPDP update to %lld, reg= 0x%x\n",
                   hertz, static_cast<std::uint16_t>(rate));
  }
  LinkRateQueue(static_cast<std::uint16_t>(rate));
  linkRateOverride_ = static_cast<std::uint32_t>(rate);
  return LinkRateTrigger();
}

// A sensor that is not streaming gets its rate with the next mode.
void CImageSensorIMXx05::LinkRateQueue(std::uint16_t rate) {
  if (!streaming_) return;
  OneWordUpdateQueue(kLinkRate, rate);
  OneByteUpdateQueue(kLinkRateUpdate, 1);
}

int CImageSensorIMXx05::LinkRateTrigger() {
  if (!streaming_) return 0;
  OneByteUpdateQueue(kLinkRateChange, linkRateChanges_);
  return bus_->TriggerNow();
}
