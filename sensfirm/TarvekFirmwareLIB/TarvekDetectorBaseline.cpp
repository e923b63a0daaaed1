// How the detector finds the signal that is there without anything near, and follows it.

#include <algorithm>
#include <cmath>
#include <utility>

#include "sensfirm/TarvekFirmwareLIB/TarvekDetector.h"

namespace {
constexpr float kSignalThreshold = 200;
constexpr float kLessThanNear = 10;
}  // namespace

void TarvekDetector::startAdapting(std::uint64_t time) {
  record_.adaptation = 1;
  record_.baselineNoise = kUnknownNoise;
  isFast_ = true;
  fastTime_ = time;
  flag(kFast);
}

void TarvekDetector::adapt(const Scan& scan) {
  if (!scan.isTracked) return;
  if (std::exchange(isRestartRequested_, false)) {
    if (!record_.adaptation) startAdapting(scan.time);
    flag(kRequested);
  }
  flag(kAdaptation, record_.adaptation > 0);
  if (record_.adaptation)
    accumulate(scan);
  else
    track(scan);
  record_.baseline = std::max(record_.baseline, 0.0f);
  flag(kSingleChirp, wantsSingleChirp_);
}

void TarvekDetector::setBaseline(float baseline, float noise) {
  record_.baseline = baseline;
  record_.baselineNoise = noise;
  record_.signalThreshold = kSignalThreshold;
}

// Quickly down, slowly up.
void TarvekDetector::track(const Scan& scan) {
  constexpr float kStrongSignal = 600;
  constexpr float kRisePerSecond = 10;
  const float excess = scan.signal - record_.baseline;
  if (isDetected_ && (scan.isActive || record_.scale * excess >= kStrongSignal)) return;
  if (hasLowRatio_ && scan.hasLargeDrop) return;
  const float margin = hasLowRatio_ ? 4 * record_.noise : 0;
  if (excess < -margin) {
    setBaseline(record_.baseline + (excess + margin) / 2, record_.noise);
    record_.decayReference = nearDistance_ - kLessThanNear;
    flag(kLowered);
  } else if (excess > margin) {
    record_.baseline += kRisePerSecond * static_cast<float>(scan.elapsed) / 1e6f;
    flag(kRaised);
  }
}

void TarvekDetector::accumulate(const Scan& scan) {
  constexpr float kNoisy = 8;
  constexpr std::uint8_t kSingleChirpWanted = 23;
  isAdapting_ = true;
  const bool isNoisy = record_.noise / (scan.isEco ? 6.0f : 1.0f) >= kNoisy;
  if (hasLowRatio_ && (scan.hasLargeDrop || isNoisy)) wantsSingleChirp_ = true;
  if (!scan.allowsSingleChirp) wantsSingleChirp_ = false;  // it would wait for ever
  const bool waitsForChirp = wantsSingleChirp_ && !scan.isSingleChirp;
  if (waitsForChirp) events_.add({kSingleChirpWanted, 1});
  const bool isStalled = scan.isEco || waitsForChirp;
  bool hasJumped = false;
  if (!isStalled) {
    --record_.adaptation;
    hasJumped = jump(scan);
    if (!hasJumped) average(scan);
  }
  forgetConfirmation();
  record_.nearDistance = kNear;
  record_.holdDistance = kHold;
  record_.signalToNoise = kLeastSignalToNoise;
  if (!record_.adaptation) finishAdapting(hasJumped);
}

// Something came near meanwhile: what was found until then has to do.
bool TarvekDetector::jump(const Scan& scan) {
  const auto& [first, second] = record_.accumulators;
  bool hasJumped = false;
  if (scan.signal > first.mean + 4 * (first.noise + record_.noise)) {
    setBaseline(first.mean, first.noise);
    flag(kFirstJump);
    hasJumped = true;
  }
  if (second.noise < first.noise && scan.signal > second.mean + 4 * (second.noise + record_.noise)) {
    setBaseline(second.mean, second.noise);
    flag(kSecondJump);
    hasJumped = true;
  }
  return hasJumped;
}

void TarvekDetector::average(const Scan& scan) {
  constexpr float kStrongReference = 8000;
  if (!hasLowRatio_) return setBaseline(scan.signal, record_.noise);
  auto& [first, second] = record_.accumulators;
  const float weight = record_.noise > 0 ? 1 / (record_.noise * record_.noise) : 0;
  if (!wantsSingleChirp_) return add(first, scan.signal, weight);
  const TarvekDistanceModel::Values values = model_.evaluate(scan.level, scan.signal);
  const float kept = 1 - values.loss;
  record_.loss = values.loss;
  record_.level = values.level;
  add(second, values.signal, weight * kept * kept * (scan.reference > kStrongReference ? 0.25f : 1.0f));
}

void TarvekDetector::add(TarvekScanRecord::Accumulator& accumulator, float value, float weight) {
  accumulator.weightedSum += value * weight;
  accumulator.weightSum += weight;
  ++accumulator.count;
  if (accumulator.weightSum > 0) {
    accumulator.mean = accumulator.weightedSum / accumulator.weightSum;
    accumulator.noise = std::sqrt(1 / accumulator.weightSum);
  }
  record_.baseline = accumulator.mean;
  record_.baselineNoise = accumulator.noise;
  if (accumulator.noise > 1) ++record_.adaptation;
}

void TarvekDetector::forgetConfirmation() {
  record_.decay = 0;
  isConfirmed_ = isStrongSeen_ = isCloseSeen_ = false;
  history_ = {};
  slotStart_ = 0;
}

void TarvekDetector::finishAdapting(bool hasJumped) {
  constexpr std::uint8_t kByFirst = 28;  // and two more after a jump
  constexpr std::uint8_t kBySecond = 29;
  auto& [first, second] = record_.accumulators;
  if (first.count || second.count)
    events_.add({static_cast<std::uint8_t>((second.count ? kBySecond : kByFirst) + (hasJumped ? 2 : 0)),
                 static_cast<std::uint32_t>(first.count + second.count)});
  record_.decayReference =
      std::clamp(nearDistance_ - 4 * record_.baselineNoise, nearDistance_ / 2, nearDistance_ - kLessThanNear);
  for (auto& accumulator : record_.accumulators) accumulator = {.mean = accumulator.mean};
  isAdapting_ = false;
  wantsSingleChirp_ = false;
}
