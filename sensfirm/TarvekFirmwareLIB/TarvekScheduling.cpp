#include "sensfirm/TarvekFirmwareLIB/TarvekService.h"
#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr char kSource[] = "TarvekService";

// Of the states whose time is counted.
std::uint32_t residencyOf(TarvekMode mode, bool isEco) {
  switch (mode) {
    case TarvekMode::kActive:
      return isEco ? 1 : 2;
    case TarvekMode::kLow:
      return isEco ? 3 : 4;
    case TarvekMode::kClient:
      return isEco ? 5 : 6;
    case TarvekMode::kMonitor:
      return isEco ? 7 : 8;
    case TarvekMode::kTriggered:
      return 9;
    case TarvekMode::kHighFrequency:
      return 10;
    default:
      return 0;
  }
}

}  // namespace

void TarvekService::onScanTimer() {
  if (scanState_ == kMeasuring) return;
  bool isAsked;
  {
    const ScopedLock guard(&stateLock_);
    isAsked = hasPendingMode_ || haveClientsChanged_;
  }
  if (isAsked) return scheduleNextScan();
  if (scanState_ == kWaiting) startScan();
}

void TarvekService::startScan() {
  scanState_ = kStarting;
  if (!isScanning(currentMode_)) return;
  scanStart_ = Vnx_get_current_timestamp();
  ++scans_;
  tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Tarvek scan %u start = %llu", scans_,
             static_cast<unsigned long long>(scanStart_));
  scanState_ = kMeasuring;
  if (chip_.startMeasurement(chip_.scanParameter()) == VNX_ST_OK) return;
  scanState_ = kWaiting;  // for another attempt
  scanTimer_.start(scanPeriod(currentMode_, hasClients_), 0);
}

void TarvekService::onScanComplete(bool, std::uint64_t time) {
  scanState_ = kProcessing;
  tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Tarvek scan %lu finish = %llu", static_cast<unsigned long>(scans_),
             static_cast<unsigned long long>(time));
  scheduleNextScan();
}

void TarvekService::scheduleNextScan() {
  scanState_ = kScheduling;
  const TarvekMode mode = takeMode();
  if (mode != currentMode_) changeMode(mode);
  if (mode != TarvekMode::kOff) applyUpdates();
  accountMode();
  planScan();
}

TarvekMode TarvekService::takeMode() {
  const ScopedLock guard(&stateLock_);
  if (hasPendingMode_) configuredMode_ = pendingMode_;
  hasPendingMode_ = false;
  haveClientsChanged_ = false;
  hasClients_ = clients_.stateSubscribers();
  return hasClients_ && !isScanning(configuredMode_) ? TarvekMode::kClient : configuredMode_;
}

void TarvekService::changeMode(TarvekMode mode) {
  if (currentMode_ == TarvekMode::kOff) wakeChip();
  if (mode == TarvekMode::kOff) powerChipDown();
  if (!isScanning(mode)) scanStart_ = 0;
  currentMode_ = mode;
}

void TarvekService::wakeChip() {
  const VnxStatus status = chip_.setPower(false);
  if (status != VNX_ST_OK)
    return status_.set(status == VNX_ST_NO_DEVICE ? TarvekStatus::kNotFound : TarvekStatus::kNotReady);
  prepareChip();
  const ScopedLock guard(&stateLock_);
  updates_ |= VL62L0::kBlock | VL62L0::kChirps | VL62L0::kOverride;  // the chip has forgotten them
}

void TarvekService::prepareChip() {
  chip_.configure();
  if (chip_.searchGain() == VNX_ST_OK) lastGainSearch_ = Vnx_get_current_timestamp();
}

void TarvekService::powerChipDown() {
  if (chip_.setPower(true) != VNX_ST_OK) status_.set(TarvekStatus::kPowerDownFailed);
}

void TarvekService::applyUpdates() {
  const ScopedLock guard(&stateLock_);
  const std::uint16_t updates = updates_;
  updates_ = 0;
  const bool isActive = isScanning(currentMode_);
  if (isActive) chip_.update(VL62L0::kScanParameter, choosePaths());
  if (updates & VL62L0::kBlock)
    chip_.update(VL62L0::kBlock,
                 settings_.channelMode == TarvekSettings::kHostBlock ? VL62L0::kHostBlock : VL62L0::kChipBlock);
  if (updates & VL62L0::kChirps) chip_.update(VL62L0::kChirps, settings_.chirpMode == 1 ? 1 : 8);
  if (updates & VL62L0::kOverride)
    chip_.update(VL62L0::kOverride, (settings_.overrideEnable ? 0x100u : 0u) | settings_.overrideByte);
  if (!isActive) {
    updates_ = updates & VL62L0::kChannel;
    return;
  }
  if (updates & VL62L0::kChannel) chip_.update(VL62L0::kChannel, settings_.channel);
  adjustChip(updates & VL62L0::kChannel);
  chooseRate();
}

std::uint8_t TarvekService::choosePaths() {
  constexpr std::uint8_t kAll = 255;
  switch (settings_.channelMode) {
    case TarvekSettings::kBudget:
      return paths_.withinBudget(settings_.channelParameter);
    case TarvekSettings::kAdaptive:
      return paths_.adaptiveMask();
    case TarvekSettings::kFixed:
      return settings_.channelParameter;
    case TarvekSettings::kFirstPaths:
      return paths_.firstWithinBudget(settings_.channelParameter);
    default:
      return kAll;
  }
}

// Gain and frequency drift with the temperature.
void TarvekService::adjustChip(bool channelChanged) {
  constexpr std::uint64_t kGainInterval = 5'000'000;
  constexpr std::uint64_t kTrimInterval = 10'000'000;
  const std::uint64_t now = Vnx_get_current_timestamp();
  if (settings_.gainSearchEnabled && now - lastGainSearch_ >= kGainInterval && chip_.searchGain() == VNX_ST_OK)
    lastGainSearch_ = Vnx_get_current_timestamp();
  if (!settings_.trimEnabled || (!channelChanged && now - lastTrim_ < kTrimInterval)) return;
  chip_.trimOscillator();
  lastTrim_ = Vnx_get_current_timestamp();
}

void TarvekService::chooseRate() {
  const bool isForClients = hasClients_ && currentMode_ != TarvekMode::kContinuous;
  isEco_ = settings_.ecoAllowed && !isForClients && currentMode_ != TarvekMode::kClient;
  chip_.update(VL62L0::kRate, isEco_ ? settings_.rateEco : settings_.rateFull);
}

void TarvekService::accountMode() {
  const ScopedLock guard(&residencyLock_);
  residency_.enterState(residencyOf(currentMode_, isEco_));
}

void TarvekService::planScan() {
  if (!isScanning(currentMode_)) {
    scanState_ = kIdle;
    return;
  }
  const std::uint64_t next = scanStart_ + scanPeriod(currentMode_, hasClients_);
  const std::uint64_t now = Vnx_get_current_timestamp();
  if (now >= next) return startScan();
  scanState_ = kWaiting;
  scanTimer_.start(next - now, 0);
}
