// Decides when the next scan begins and in which mode, and gives the chip its new settings in between.

#include <utility>

#include "sensfirm/TarvekFirmwareLIB/TarvekService.h"
#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr char kSource[] = "TarvekService";
constexpr std::uint64_t kLongestScan = 2'000'000;  // microseconds, at any rate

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

bool needsNewBaseline(TarvekMode from, TarvekMode to) {
  const bool isRare = from == TarvekMode::kLow || from == TarvekMode::kClient;
  const bool isActive = from == TarvekMode::kActive || from == TarvekMode::kTriggered;
  if (!isScanning(to)) return false;
  if (!isScanning(from)) return true;
  switch (to) {
    case TarvekMode::kMonitor:
      return isActive || isRare;
    case TarvekMode::kActive:
    case TarvekMode::kContinuous:
      return isRare;
    case TarvekMode::kTriggered:
    case TarvekMode::kHighFrequency:
      return from == TarvekMode::kClient;
    case TarvekMode::kLow:
      return isActive || from == TarvekMode::kMonitor || from == TarvekMode::kClient;
    default:
      return false;
  }
}

TarvekStatus::Flag powerFailure(VnxStatus status, TarvekStatus::Flag other) {
  if (status == VNX_ST_NO_DEVICE) return TarvekStatus::kNotFound;
  return status == VL62L0::kChipNotReady ? TarvekStatus::kNotReady : other;
}

}  // namespace

void TarvekService::onScanTimer() {
  if (!isReady_) return;
  if (scanState_ == kMeasuring) return checkMeasurement();
  bool isAsked;
  {
    const ScopedLock guard(&stateLock_);
    isAsked = hasPendingMode_ || haveClientsChanged_;
  }
  if (isAsked) return scheduleNextScan();
  if (scanState_ == kWaiting) startScan();
}

// A chip that lost its power never finishes, and a new mode would wait for it. After a sleep a scan only looks long.
void TarvekService::checkMeasurement() {
  const std::uint64_t now = Vnx_get_current_timestamp();
  if (now - scanStart_ < kLongestScan || chip_.hasResult()) return;
  chip_.abandonMeasurement();
  onScanComplete(false, now);
}

void TarvekService::startScan() {
  scanState_ = kStarting;
  if (!isScanning(currentMode_)) return;
  scanStart_ = Vnx_get_current_timestamp();
  ++scans_;
  tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Tarvek scan %u start = %llu", scans_,
             static_cast<unsigned long long>(scanStart_));
  scanState_ = kMeasuring;
  if (chip_.startMeasurement(chip_.scanParameter()) == VNX_ST_OK) return scanTimer_.start(kLongestScan, 0);
  scanState_ = kWaiting;  // for another attempt
  scanTimer_.start(scanPeriod(currentMode_, hasClients_), 0);
}

void TarvekService::scheduleNextScan() {
  constexpr std::uint32_t kExcess = 26;
  scanState_ = kScheduling;
  if (std::exchange(hasPendingExcess_, false)) statistics_.push(kExcess, pendingExcess_);
  const TarvekMode mode = takeMode();
  if (mode != currentMode_) changeMode(mode);
  if (mode == TarvekMode::kTriggered) limitScans();
  if (mode != TarvekMode::kOff) applyUpdates();
  accountMode();
  planScan();
}

TarvekMode TarvekService::takeMode() {
  const ScopedLock guard(&stateLock_);
  if (hasPendingMode_ && pendingMode_ == TarvekMode::kClient) owesReport_ = true;
  configuredMode_ = hasPendingMode_ ? pendingMode_ : chooseMode();
  hasPendingMode_ = false;
  haveClientsChanged_ = false;
  scanTimer_.clearPending();  // or a scan would start too early
  hasClients_ = clients_.stateSubscribers();
  return hasClients_ && !isScanning(configuredMode_) ? TarvekMode::kClient : configuredMode_;
}

// What the detector makes of the host's choice.
TarvekMode TarvekService::chooseMode() const {
  const TarvekMode mode = currentMode_;
  if (mode < TarvekMode::kActive || mode > TarvekMode::kLow) return configuredMode_;
  if (detector_.isFast()) return TarvekMode::kHighFrequency;
  const bool isDetected = detector_.isDetected();
  if (mode == TarvekMode::kHighFrequency) return isDetected ? TarvekMode::kTriggered : previousMode_;
  if (mode == TarvekMode::kTriggered && !isDetected) return previousMode_;
  if (mode == TarvekMode::kActive && isDetected) return TarvekMode::kTriggered;
  return configuredMode_;
}

void TarvekService::changeMode(TarvekMode mode) {
  const TarvekMode from = currentMode_;
  if (from == TarvekMode::kOff) wakeChip();
  if (mode == TarvekMode::kOff) powerChipDown();
  if (from == TarvekMode::kTriggered) fastLimiter_ = kUnlimited;
  if (mode == TarvekMode::kTriggered) limiterTime_ = 0;
  if (from != TarvekMode::kTriggered && from != TarvekMode::kHighFrequency) previousMode_ = from;
  if (mode == TarvekMode::kClient) detector_.clearClient();
  if (needsNewBaseline(from, mode)) detector_.restart();
  timeTrigger(from, mode);
  if (!isScanning(mode)) endScans(mode);
  currentMode_ = mode;
}

void TarvekService::endScans(TarvekMode next) {
  detector_.clearModes();
  if (next == TarvekMode::kOff) reportEnd();
  scanStart_ = processedStart_ = 0;
}

// How long it takes until something comes near.
void TarvekService::timeTrigger(TarvekMode from, TarvekMode to) {
  constexpr std::uint32_t kTimeToTrigger = 25;
  const std::uint64_t now = Vnx_get_current_timestamp();
  if (to == TarvekMode::kActive) {
    if (!isScanning(from) || from == TarvekMode::kLow || from == TarvekMode::kClient) activeStart_ = now;
  } else if (to != TarvekMode::kHighFrequency) {
    const std::uint64_t start = std::exchange(activeStart_, 0);
    if (start && to == TarvekMode::kTriggered) statistics_.push(kTimeToTrigger, static_cast<float>(now - start) / 1000);
  }
}

// While something is near, only some scans are processed in full.
void TarvekService::limitScans() {
  constexpr std::uint64_t kInterval = 100'000;
  if (scanStart_ - limiterTime_ <= kInterval) {
    if (fastLimiter_ == kFullScan) fastLimiter_ = kFastScan;
    return;
  }
  limiterTime_ = scanStart_;
  fastLimiter_ = kFullScan;
}

void TarvekService::wakeChip() {
  if (const VnxStatus status = chip_.setPower(false)) return status_.set(powerFailure(status, TarvekStatus::kNotReady));
  prepareChip();
  const ScopedLock guard(&stateLock_);
  updates_ |= VL62L0::kBlock | VL62L0::kChirps | VL62L0::kOverride;  // the chip has forgotten them
}

void TarvekService::prepareChip() {
  chip_.configure();
  if (chip_.searchGain() == VNX_ST_OK) lastGainSearch_ = Vnx_get_current_timestamp();
}

void TarvekService::powerChipDown() {
  if (const VnxStatus status = chip_.setPower(true)) status_.set(powerFailure(status, TarvekStatus::kPowerDownFailed));
}

// The detector asks for single chirps, which only a calibrated chip can do.
void TarvekService::switchChirps() {
  const bool isWanted = settings_.calibrationEnabled && detector_.wantsSingleChirp();
  if (isWanted == usesSingleChirp_) return;
  if (usesSingleChirp_) paths_.restart();
  usesSingleChirp_ = isWanted;
  updates_ |= VL62L0::kChirps | VL62L0::kOverride;
}

std::uint16_t TarvekService::chooseOverride() const {
  constexpr std::uint16_t kOn = 0x100;
  const bool isCalibrated = settings_.calibrationEnabled && calibration_.hasOverride();
  const bool isOn = isCalibrated ? usesSingleChirp_ : settings_.overrideEnable;
  return static_cast<std::uint16_t>((isOn ? kOn : 0) |
                                    (isCalibrated ? calibration_.overrideByte : settings_.overrideByte));
}

void TarvekService::applyUpdates() {
  const ScopedLock guard(&stateLock_);
  switchChirps();
  const std::uint16_t updates = updates_;
  updates_ = 0;
  const bool isActive = isScanning(currentMode_);
  if (isActive) chip_.update(VL62L0::kScanParameter, choosePaths());
  if (updates & VL62L0::kBlock)
    chip_.update(VL62L0::kBlock,
                 settings_.channelMode == TarvekSettings::kHostBlock ? VL62L0::kHostBlock : VL62L0::kChipBlock);
  if (updates & VL62L0::kChirps) chip_.update(VL62L0::kChirps, usesSingleChirp_ || settings_.chirpMode == 1 ? 1 : 8);
  if (updates & VL62L0::kOverride) chip_.update(VL62L0::kOverride, chooseOverride());
  if (!isActive) {
    updates_ = updates & VL62L0::kChannel;
    return;
  }
  if (updates & VL62L0::kChannel) {
    chip_.update(VL62L0::kChannel, settings_.channel);
    gainFactor_ = calibration_.detection.factors[settings_.channel];
  }
  adjustChip(updates & VL62L0::kChannel);
  chooseRate();
}

std::uint8_t TarvekService::choosePaths() {
  constexpr std::uint8_t kAll = 255;
  switch (settings_.channelMode) {
    case TarvekSettings::kBudget:
      return paths_.withinBudget(settings_.channelParameter);
    case TarvekSettings::kAdaptive:
      return paths_.adapt(3 * measurement_.signals[2] + measurement_.signals[3]);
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
  enum Activity : std::uint8_t { kGainSearched = 1, kTrimmed = 2 };
  const std::uint64_t now = Vnx_get_current_timestamp();
  if (settings_.gainSearchEnabled && !detector_.isFast() && now - lastGainSearch_ >= kGainInterval) {
    if (chip_.searchGain() == VNX_ST_OK) lastGainSearch_ = Vnx_get_current_timestamp();
    activity_ |= kGainSearched;
  }
  if (!settings_.trimEnabled || (!channelChanged && now - lastTrim_ < kTrimInterval)) return;
  chip_.trimOscillator();
  lastTrim_ = Vnx_get_current_timestamp();
  activity_ |= kTrimmed;
}

void TarvekService::chooseRate() {
  const bool isForClients = hasClients_ && currentMode_ != TarvekMode::kContinuous;
  const bool needsAll = (detector_.isHolding() || detector_.isRestartPending()) && fastLimiter_ != kFastScan;
  isEco_ = settings_.ecoAllowed && !isForClients && !needsAll && currentMode_ != TarvekMode::kClient;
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
  const std::uint64_t period = scanPeriod(currentMode_, hasClients_);
  if (coex_.isSessionOn()) {
    MVK_timer_cancel(&scanTimer_.timer);  // the source stays enabled for new modes
    scanState_ = kWaiting;
    return coex_.schedule(period, chip_.duration());
  }
  const std::uint64_t next = scanStart_ + period;
  const std::uint64_t now = Vnx_get_current_timestamp();
  if (now >= next) return startScan();
  scanState_ = kWaiting;
  scanTimer_.start(next - now, 0);
}
