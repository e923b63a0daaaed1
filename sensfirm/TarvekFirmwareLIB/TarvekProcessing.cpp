// From the end of a scan to its reports: the result is measured and judged, and the host and other services hear of it.

#include <cstring>
#include <utility>

#include "sensfirm/TarvekFirmwareLIB/TarvekReports.h"
#include "sensfirm/TarvekFirmwareLIB/TarvekService.h"
#include "sensfirm/TarvekFirmwareLIB/tarvek_log.h"
#include "sensfirm/Vnx/radar/ProximitySubscription.h"
#include "sensfirm/Vnx/service/Vnx_subscribe.h"
#include "sensfirm/Vnx/util/Vnx_time.h"

namespace {

constexpr char kSource[] = "TarvekService";

bool awaitsDetection(TarvekMode mode) { return mode >= TarvekMode::kActive && mode <= TarvekMode::kHighFrequency; }

}  // namespace

void TarvekService::onScanComplete(bool isValid, std::uint64_t time) {
  scanState_ = kProcessing;
  tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Tarvek scan %lu finish = %llu", static_cast<unsigned long>(scans_),
             static_cast<unsigned long long>(time));
  // Everything is measured against the temperature.
  if (coex_.accepts(scanStart_, time) && isValid && chip_.result().temperatureValue() > 0) processScan();
  const TarvekDetector::Events events = detector_.takeEvents();
  for (std::uint32_t i = 0; i < events.count; ++i) pushEvent(events.list[i]);
  scheduleNextScan();
}

void TarvekService::pushEvent(const TarvekDetector::Event& event) const {
  constexpr std::uint8_t kFirstDistribution = 24;
  if (event.id < kFirstDistribution) return statistics_.count(event.id);
  statistics_.push(event.id, static_cast<float>(event.value));
}

void TarvekService::processScan() {
  constexpr std::uint32_t kRateDeviation = 27;
  {
    const ScopedLock guard(&stateLock_);
    measure();
  }
  if (calibration_.referenceRate > 0)
    statistics_.push(kRateDeviation, measurement_.rate / calibration_.referenceRate * 100 - 100);
  const TarvekDetector::Scan scan = describeScan();
  detect(scan);
  const bool isForClients = hasClients_ && !isEco_;
  if (isForClients) detector_.applyClientHysteresis(scan);
  const std::uint32_t word = statusWord();
  reportState(word);
  sendDetails(word);
  if (isForClients) dispatchState(word);
  ++reportCounter_;
}

void TarvekService::measure() {
  const bool isCalibrated = !(status_.flags() & TarvekStatus::kUncalibrated);
  measurement_ = TarvekMeasurement::from(chip_);
  if (settings_.gainCompensation) measurement_.compensateGain(chip_.gainCode(), calibration_);
  measurement_.setDistance(isCalibrated ? calibration_.distanceOffset : chip_.info().scale, gainFactor_,
                           settings_.option80, calibration_);
}

TarvekDetector::Scan TarvekService::describeScan() {
  constexpr float kLargeDrop = 20'000;
  const std::uint64_t previous = std::exchange(processedStart_, scanStart_);
  return {.time = scanStart_,
          .elapsed = previous ? scanStart_ - previous : 0,
          .temperature = measurement_.temperature,
          .duration = measurement_.duration,
          .chirps = chip_.chirps(),
          .isEco = isEco_,
          .isSingleChirp = usesSingleChirp_,
          .allowsSingleChirp = settings_.calibrationEnabled != 0,
          .isTracked = settings_.detectorOption != 0,
          .isActive = awaitsDetection(currentMode_),
          .hasLargeDrop = measurement_.sum - measurement_.signals[2] > kLargeDrop,
          .signal = measurement_.signal(),
          .reference = measurement_.reference(),
          .level = measurement_.level(),
          .distance = measurement_.distance};
}

void TarvekService::detect(const TarvekDetector::Scan& scan) {
  constexpr std::uint32_t kClientSignal = 24;
  if (configuredMode_ == TarvekMode::kClient) {
    if (owesReport_) statistics_.push(kClientSignal, scan.signal);
    return detector_.processForClient(scan);
  }
  if (fastLimiter_ == kFastScan) return detector_.processFast(scan);
  detector_.process(scan);
}

std::uint32_t TarvekService::statusWord() {
  const TarvekStatus::Counters counters = status_.counters();
  const TarvekSettings& s = settings_;
  if (s.statusWordMode) return (counters.badStatus & 0xffu) | (counters.readFailures & 0xffu) << 8;
  const bool bits[] = {s.calibrationEnabled != 0, s.gainSearchEnabled != 0, s.gainCompensation != 0, s.option80 != 0,
                       s.ecoAllowed != 0,         s.trimEnabled != 0,       s.overrideEnable != 0};
  std::uint32_t flags = 0;
  for (std::uint32_t i = 0; i < std::size(bits); ++i) flags |= static_cast<std::uint32_t>(bits[i]) << i;
  const std::uint32_t activity = std::exchange(activity_, 0);
  return static_cast<std::uint32_t>(currentMode_.load()) | chip_.result().status << 8 | flags << 16 | activity << 24;
}

std::uint16_t TarvekService::overridden(std::uint16_t state) const {
  return settings_.stateOverride & 0xff ? settings_.stateOverride >> 8 : state;
}

TarvekReports::State TarvekService::describeState(std::uint32_t word, std::uint16_t state) const {
  const TarvekScanRecord& record = detector_.record();
  return {.header = {TarvekReports::kState, reportCounter_, 0, word, scanStart_},
          .state = state,
          .distance = static_cast<std::uint16_t>(toUnsigned(record.distance, 0xffff)),
          .signal = measurement_.signals[2],
          .baseline = record.baseline,
          .filteredDistance = record.distance,
          .mean = record.accumulators[0].mean,
          .clientBaseline = record.clientBaseline,
          .flags = record.flags,
          .mode = currentMode_,
          .zero = {}};
}

template <typename Report>
void TarvekService::post(const Report& report) {
  Vnx_service_post_wake_hint(record(), 0, scanStart_, &report, sizeof report);
}

void TarvekService::reportState(std::uint32_t word) {
  const bool isDetected = detector_.isDetected() && currentMode_ != TarvekMode::kHighFrequency;
  const std::uint16_t state = overridden(isDetected ? detectionValue(configuredMode_) : 0);
  const bool hasChanged = std::exchange(reportedState_, state) != state;
  const bool isOwed = std::exchange(owesReport_, false);
  if (hasChanged) tarvek_log(TARVEK_LOG_DETAIL, kSource, __LINE__, "Detection state change = 0x%X", state);
  if ((hasChanged || isOwed || settings_.alwaysReport) && (settings_.reportMask & 1)) post(describeState(word, state));
}

void TarvekService::dispatchState(std::uint32_t word) {
  const std::uint16_t state = overridden(detector_.isNearClient() ? ProximityState::kNear : 0);
  const TarvekReports::Event event{ProximitySubscription::kState, describeState(word, state)};
  clients_.dispatchState(state, {reinterpret_cast<const std::uint8_t*>(&event), sizeof event});
}

// What only the host's tools want to know.
void TarvekService::sendDetails(std::uint32_t word) {
  if (fastLimiter_ == kFastScan && settings_.suppressInFastMode) return;
  const auto isWanted = [&](TarvekReports::Id id) { return settings_.reportMask >> (id - TarvekReports::kState) & 1; };
  const auto header = [&](TarvekReports::Id id) {
    return TarvekReports::Header{id, reportCounter_, 0, word, scanStart_};
  };
  if (isWanted(TarvekReports::kValues)) postValues(header(TarvekReports::kValues));
  if (isWanted(TarvekReports::kRecord)) post(TarvekReports::Record{header(TarvekReports::kRecord), detector_.record()});
  if (isWanted(TarvekReports::kSignals)) postSignals(header(TarvekReports::kSignals));
  if (!isWanted(TarvekReports::kPaths)) return;
  const TarvekPathSelection::Adaptive& a = paths_.adaptive();
  post(TarvekReports::Paths{header(TarvekReports::kPaths), 1, paths_.adaptiveMask(), a.index, a.isChanging,
                            a.upperBound, a.lowerBound, a.reference, a.factor, a.isStable});
}

void TarvekService::postValues(const TarvekReports::Header& header) {
  constexpr std::uint32_t kSampleRate = 130 << 9;
  const TarvekMeasurement& m = measurement_;
  const VL62L0::Result& result = chip_.result();
  const TarvekDistanceModel::Values model = detector_.model().evaluate(m.level(), m.signal());
  const float distance =
      settings_.option80 & TarvekSettings::kFilteredDistance ? detector_.record().distance : m.distance;
  post(TarvekReports::Values{
      .header = header,
      .distance = toUnsigned(distance),
      .range = m.range,
      .signals = {m.signals[0], m.signals[1], m.signals[2], m.signals[3]},
      .sum = m.sum,
      .temperature = {result.temperature[1], result.temperature[0]},
      .scanParameter = chip_.scanParameter(),
      .gainCode = chip_.gainCode(),
      .sampleRate = kSampleRate,
      .duration = m.duration,
      .frequency = static_cast<std::uint16_t>(chip_.info().frequencies[chip_.channel()] * 100 + 0.5f),
      .sums = {result.sums[0], result.sums[1], result.sums[2]},
      .chirps = chip_.chirps(),
      .channelTrim = chip_.channelTrim(),
      .phase = m.phase,
      .zero = 0,
      .modelSignal = model.signal,
      .rate = toUnsigned(m.rate),
      .modelLoss = model.loss,
      .faceModule = coex_.snapshot(),
      .hasClients = hasClients_,
  });
}

void TarvekService::postSignals(const TarvekReports::Header& header) {
  const TarvekMeasurement& m = measurement_;
  const TarvekDistanceModel::Values model = detector_.model().evaluate(m.level(), m.signal());
  const float kept = 1 - model.loss;
  post(TarvekReports::Signals{header, m.signal(), m.reference(), m.level(), model.signal, m.reference() / kept,
                              m.level() / kept, model.loss, model.level, chip_.result().temperature[1]});
}

// The host must not believe for ever that something is near.
void TarvekService::reportEnd() {
  if (!std::exchange(reportedState_, 0)) return;
  if (settings_.reportMask & 1) post(describeState(statusWord(), 0));
}

VnxStatus TarvekService::loadCalibration(const std::uint8_t* data) {
  TarvekCalibration loaded;
  std::memcpy(&loaded, data, sizeof loaded);
  if (!loaded.isKnown() || !loaded.hasGoodSum()) {
    status_.set(TarvekStatus::kBadCalibration);
    if (loaded.isKnown()) status_.set(TarvekStatus::kBadChecksum);
    return VNX_ST_ERROR;
  }
  calibration_ = loaded;
  detector_.setUp(calibration_.detection, Vnx_get_current_timestamp());
  status_.clear(TarvekStatus::kBadCalibration | TarvekStatus::kUncalibrated | TarvekStatus::kBadChecksum);
  return VNX_ST_OK;
}

TarvekReports::Output TarvekService::latestOutput() const {
  const TarvekScanRecord& r = detector_.record();
  return {scanStart_,
          detector_.isDetected(),
          detector_.isHolding(),
          detector_.wantsSingleChirp(),
          detector_.isFast(),
          detector_.isNearClient(),
          reportedState_,
          r.distance,
          measurement_.distance,
          measurement_.signal(),
          measurement_.reference(),
          r.excess,
          r.baseline,
          r.baselineNoise,
          r.noise,
          r.signalThreshold,
          r.nearDistance,
          r.holdDistance,
          r.signalToNoise};
}
