// The serial link of the IMX405 and IMX505: training, drive level and rate.

#include <algorithm>

#include "camfirm/common/math/Arithmetic.h"
#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/ffw/CLogger.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

constexpr std::uint16_t kDefault = 0xFFFF;

}  // namespace

int CImageSensorIMXx05::FullLinkTraining() {
  RegistersUpdate({{kLinkLanes, 0x82}, {kLinkPhyStop, 0}});
  for (const sSensorRegister& extra : chip_.trainingExtras) RegistersUpdate({extra});
  RegistersUpdate({{0x051D, 0x00}, {0x052C, 0x11}, {0x0524, 0x01}, {kLinkEnable, 1}, {kLinkStart, 1}});
  KS_delay(0, 20);
  LinkTrainingWait({.lanes = kBothLanes, .attempts = 12});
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

int CImageSensorIMXx05::MipiFreqConfigSet(std::uint64_t value) {
  if (value < mipiFreqCount_) {
    linkRateChanges_ = true;
    if (value != mipiFreqIndex_ || linkRateOverride_ != 0) {
      LinkRateQueue(linkRates_[value]);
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

int CImageSensorIMXx05::LinkRateTrigger() {
  if (!streaming_) return 0;
  OneByteUpdateQueue(kLinkRateChange, linkRateChanges_);
  return bus_->TriggerNow();
}
