/*
 * Resets the sensor, starts and stops its stream and link, and handles frame skipping, temperature
 * and the second image's ratio. Each start clears the remembered gain codes before it writes
 * kModeSelect. The plain start also sends the sync word, while the one with arguments updates
 * exposure and gain first and leaves that word alone. Stopping clears kModeSelect before LinkStop
 * takes the link down.
 */
#include "camfirm/drivers/SENSOR/IMXx05/CImageSensorIMXx05.h"

#include <algorithm>

#include "camfirm/drivers/I2C/CSMBusController.h"
#include "camfirm/drivers/SENSOR/LpdpRegisters.h"
#include "camfirm/ffw64_rtxc/kernel/Rtxc.h"

using namespace SensorFamily;

namespace {

constexpr CImageSensorLpdp::Link kLink = {.auxWindow = 0x05E0, .auxPolls = 52, .auxPollWaits = true};
// MipiFreqConfigSet accepts an index into this table, so a new order would change the rate that an
// index selects.
constexpr std::uint16_t kLinkRates[] = {31050, 30050, 30500, 30800, 31350};

}  // namespace

CImageSensorIMXx05::CImageSensorIMXx05(const char* name, CObject* parent, CSMBusController* bus,
                                       const sSensorModuleDeviceData* deviceData, bool fake, const Chip& chip)
    : CImageSensorLpdp(name, parent, bus, deviceData, fake, chip.model, kLink), chip_(chip) {
  logsWrites_ = false;
  linkRates_ = kLinkRates;
  totalH_ = kArrayWidth;
  totalV_ = kArrayHeight;
  integrationMargin_ = 32;
  hdrRatioRequested_ = hdrRatioApplied_ = 8 * kUnity;
  syncParameter_ = 40;
}

int CImageSensorIMXx05::Reset() {
  // The link goes down before the reset, and the maker's registers are opened only after the reset
  // is released and the second wait is over.
  RegistersUpdate({{kLinkStart, 0}, {kLinkEnable, 0}, {kSoftwareReset, 1}});
  KS_delay(0, 2);
  RegOneByteUpdate(kSoftwareReset, 0);
  KS_delay(0, 2);
  MakerRegistersOpen();
  return 0;
}

int CImageSensorIMXx05::Standby(bool) {
  LinkStop();
  return 0;
}

void CImageSensorIMXx05::LinkStop() { RegistersUpdate({{kLinkPhyStop, 1}, {kLinkStart, 0}, {kLinkEnable, 0}}); }

// A slave's frames are released by its master's start.
int CImageSensorIMXx05::StreamingStart() {
  constexpr std::uint16_t kFollows = 0x0300, kLeads = 0x0201;
  std::ranges::fill(gainCodes_, kNoGainCode);
  const bool follows = syncMode_ == SENSOR_SYNC_SLAVE || syncMode_ == SENSOR_SYNC_EXTERNAL;
  OneWordUpdateQueue(kSyncWord, follows ? kFollows : syncMode_ == SENSOR_SYNC_MASTER ? kLeads : 0);
  bus_->TriggerNow();
  // A slave leaves with kModeSelect unwritten. A sensor on external sync gets the same kFollows
  // word but goes on to write it.
  if (syncMode_ == SENSOR_SYNC_SLAVE) return 0;
  RegOneByteUpdate(kModeSelect, 1);
  streaming_ = true;
  return 0;
}

int CImageSensorIMXx05::StreamingStart(std::uint32_t totalV, std::uint32_t exposure, std::uint32_t gain) {
  ExposureWithTotalVUpdate(totalV, exposure);
  return StreamingStartWith(gain);
}

int CImageSensorIMXx05::StreamingStartWith(std::uint32_t gain) {
  std::ranges::fill(gainCodes_, kNoGainCode);
  // A failed gain update does not prevent the start; its result is returned with streaming_
  // already true.
  const int result = AnalogGainUpdate(static_cast<std::uint16_t>(gain));
  RegOneByteUpdate(kModeSelect, 1);
  streaming_ = true;
  return result;
}

int CImageSensorIMXx05::StreamingStop() {
  RegOneByteUpdate(kModeSelect, 0);
  LinkStop();
  streaming_ = false;
  return 0;
}

void CImageSensorIMXx05::FrameSkipIntervalSet(std::uint32_t interval) {
  OneByteUpdateQueue(kFrameSkip, static_cast<std::uint8_t>(interval));
  TriggerInBlanking();
}

float CImageSensorIMXx05::SensorTemperatureReadGet() {
  return TemperatureRead({.reading = 0x012A, .restart = 0x0129, .bytes = 2, .fullScale = 2047, .atZero = -9});
}

void CImageSensorIMXx05::SifrSkipRatioSet(std::uint32_t ratio) {
  sifrSkipRatio_ = ratio;
  // A ratio of 0 turns the second image off even in modes 4 and 5.
  sifrOn_ = IsSifrOnGet(configIndex_) && ratio != 0;
}
