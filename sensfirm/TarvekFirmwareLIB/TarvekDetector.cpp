/*
 * Decides for each scan whether something is near, and how far away, from the signal's excess over
 * a baseline. process goes through noise, baseline, distance, detection and confirmation in that
 * order, as the steps read what earlier ones left in the shared record_. Thresholds, filters and
 * history carry over to the next scan. processForClient instead uses a baseline and hysteresis of
 * its own, and processFast only looks for motion. All three call begin first, since it clears the
 * flags.
 */
#include "sensfirm/TarvekFirmwareLIB/TarvekDetector.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr float kFarAway = 300;
constexpr float kMostSignalToNoise = 88;

// What a signal of the noise's size is worth at a distance.
float signalScale(float distance) {
  static constexpr struct {
    float distance, scale;
  } kScales[] = {{10, 132.539f}, {15, 65.164f}, {20, 35.725f}, {25, 25.511f}, {30, 17.742f}, {35, 12.997f},
                 {40, 9.894f},   {45, 8.201f},  {50, 6.451f},  {55, 5.460f},  {60, 4.561f},  {65, 3.834f},
                 {70, 3.392f},   {75, 2.956f},  {80, 2.549f},  {85, 2.204f},  {90, 2.005f},  {95, 1.771f},
                 {100, 1.602f},  {110, 1.251f}, {120, 1.064f}, {130, 0.883f}, {140, 0.734f}, {150, 0.615f},
                 {160, 0.494f},  {170, 0.418f}, {180, 0.368f}, {190, 0.301f}, {200, 0.264f}};
  // The table has to stay in ascending order for this search. Distances up to 10 get the first
  // scale, and those beyond 200, such as kFarAway, the last.
  const auto* next = std::ranges::find_if(kScales, [=](const auto& each) { return each.distance >= distance; });
  if (next == std::begin(kScales)) return next->scale;
  const auto* previous = next - 1;
  if (next == std::end(kScales)) return previous->scale;
  // Interpolates linearly: 12.5 lies halfway between 10 and 15 and gives about 98.85.
  const float part = (distance - previous->distance) / (next->distance - previous->distance);
  return previous->scale + part * (next->scale - previous->scale);
}

}  // namespace

// Returns the median of the last three inputs, or the input itself until there are three. Clamping
// the oldest between the two newer ones finds it: 5, 9, 6 gives 6.
float TarvekDetector::Filter::feed(float input) {
  inputs_ = {input, inputs_[0], inputs_[1]};
  if (count_ < inputs_.size()) ++count_;
  if (count_ < inputs_.size()) return input;
  const auto [low, high] = std::minmax(inputs_[0], inputs_[1]);
  return std::clamp(inputs_[2], low, high);
}

// Adds up the upward steps among the last three inputs and ignores the downward ones, so 100, 140,
// 130 is a rise of 40.
float TarvekDetector::Filter::rise() const {
  if (count_ < inputs_.size()) return 0;
  return std::max(inputs_[0] - inputs_[1], 0.0f) + std::max(inputs_[1] - inputs_[2], 0.0f);
}

// The level before the first upward step: 100 for the inputs 100, 140, 130, but 90 for 100, 90,
// 150.
float TarvekDetector::Filter::riseStart() const { return inputs_[1] > inputs_[2] ? inputs_[2] : inputs_[1]; }

void TarvekDetector::setUp(const TarvekDetection& detection, std::uint64_t time) {
  constexpr float kRange = 130;
  constexpr float kLimit = 29;
  signals_ = {};
  distances_ = {};
  forgetConfirmation();
  model_.setUp(detection);
  record_.modelParameter = model_.parameter() * 1e9f;

  const float low = detection.lowReference;
  const float high = detection.highReference;
  // Stretches the span between the two references to 130. Equal references would divide by zero.
  record_.scale = high == low ? 1 : kRange / (high - low);
  baselineDistance_ = detection.baselineDistance;
  // The default references give a scale of about 1.14 and a distance of about 110, which makes the
  // decay reference about 100.
  nearDistance_ = std::clamp(record_.scale * (detection.nearReference - low) * 1.75f - 120, 90.0f, 260.0f);
  // isBelow compares this limit with an unscaled excess, so the scale is divided out.
  signalLimit_ = record_.scale > 0 ? kLimit / record_.scale : kLimit;
  record_.decayReference = nearDistance_ - 10;
  if (!record_.adaptation) startAdapting(time);
}

void TarvekDetector::clearModes() {
  isDetected_ = isFast_ = isStrong_ = false;
  clearClient();
  record_.distance = kFarAway;
}

TarvekDetector::Events TarvekDetector::takeEvents() { return std::exchange(events_, {}); }

void TarvekDetector::begin(const Scan& scan) {
  record_.flags = 0;
  record_.temperature = scan.temperature;
  const float chirps = scan.chirps;
  const float sum = (chirps + 1) * (scan.reference * 2 / 3) + scan.signal;
  // Chirps, temperature and duration must not be zero, as they form the divisor.
  record_.noise = std::sqrt((chirps + 1) * sum * 1000 / (scan.temperature * scan.duration * chirps));
  const float ratio = scan.reference > 0 ? scan.signal / scan.reference : scan.signal;
  // Between 0.5 and 1 the earlier verdict stands, so a ratio of 0.7 stays low after 0.4.
  if (ratio < 0.5f) hasLowRatio_ = true;
  if (ratio > 1) hasLowRatio_ = false;
  flag(kLowRatio, hasLowRatio_);
  flag(kLargeDrop, scan.hasLargeDrop);
}

void TarvekDetector::process(const Scan& scan) {
  begin(scan);
  adapt(scan);
  const float excess = scan.signal - record_.baseline;
  // The median isn't needed here; updateHistory reads the rise from the filter's inputs.
  signals_.feed(scan.signal);
  record_.excess = excess * record_.scale;
  const bool below = isBelow(scan, excess);
  estimateDistance(scan, excess, below);
  detect(scan, below);
  // Comes after detect, so the new distance limits first apply to the next scan, while
  // updateHistory uses the new signal-to-noise ratio at once.
  setThresholds();
  const bool isGood = updateHistory(scan);
  confirm(scan, isGood);
  restartDecayed(scan, isGood);
  updateClientBaseline(scan);
  publish(scan);
}

void TarvekDetector::processForClient(const Scan& scan) {
  begin(scan);
  updateClientBaseline(scan);
  applyClientHysteresis(scan);
  // Set last, so updateClientBaseline sees the detection of the scan before and notices a
  // departure one scan later.
  isDetected_ = isNearClient();
}

void TarvekDetector::processFast(const Scan& scan) {
  constexpr float kMoving = 200;
  begin(scan);
  if (scan.reference > kMoving) {
    isFast_ = true;
    fastTime_ = scan.time;
  }
  // Keeps publish from ending the fast state, which it otherwise judges by time and adaptation.
  flag(kFastOnly);
  publish(scan);
}

bool TarvekDetector::isBelow(const Scan& scan, float excess) {
  const float noise = record_.noise + record_.baselineNoise;
  record_.threshold = 4 * noise;
  bool below = excess < record_.threshold || excess < signalFloor_;
  if (scan.isEco) {
    isStrong_ = excess > 3 * noise;
    // A strong eco signal needs 20 times the noise to count as present. With a noise of 10, an
    // excess of 100 is strong and still below.
    if (isStrong_) below = excess < 5 * record_.threshold;
  } else if (below) {
    // Outside eco scans the mark is only cleared, so it lasts until the signal falls below.
    isStrong_ = false;
  }
  flag(kBelow, below);
  return below;
}

void TarvekDetector::estimateDistance(const Scan& scan, float excess, bool below) {
  const bool isKnown = !below && excess > 0;
  const float baseline = record_.baseline * baselineDistance_;
  // Treats the measured distance as a mean weighted by signal and takes the baseline's share out.
  // A signal of 500 at 40 over a baseline of 300 at 20 gives (20000 - 6000) / 200 = 70. Unknown
  // distances enter the median as far away.
  const float median = distances_.feed(isKnown ? (scan.signal * scan.distance - baseline) / excess : kFarAway);
  record_.distance = isKnown ? median : kFarAway;
}

void TarvekDetector::detect(const Scan& scan, bool below) {
  if (!isDetected_) {
    isDetected_ = record_.distance <= record_.nearDistance && record_.excess > record_.signalThreshold;
  } else if (!below) {
    // Leaving takes more than entering: the wider hold distance applies, and a confirmed detection
    // ignores distance altogether.
    isDetected_ = isConfirmed_ || record_.distance <= record_.holdDistance;
  } else {
    // confirm runs later in the scan, so isConfirmed_ still describes the detection that ends
    // here.
    isDetected_ = false;
    if (!record_.adaptation && isConfirmed_) {  // whatever was near has become part of the baseline
      startAdapting(scan.time);
      adapt(scan);
    }
  }
  flag(kDetected, isDetected_);
}

void TarvekDetector::setThresholds() {
  constexpr float kMoreHold = 10;
  constexpr float kHighBaseline = 150;
  const float noise = 4 * record_.scale * record_.baselineNoise;
  record_.signalToNoise =
      std::clamp((record_.excess - noise) / signalScale(record_.distance), kLeastSignalToNoise, kMostSignalToNoise);
  record_.nearDistance = kNear;
  // The hold distance grows with the signal-to-noise ratio, by 5 at 44 and by 10 at the most, 88.
  record_.holdDistance = kHold + kMoreHold * record_.signalToNoise / kMostSignalToNoise;
  if (record_.baseline * record_.scale <= kHighBaseline) return;
  record_.nearDistance = 30;
  record_.holdDistance = 80;
  flag(kAlternative);
}

// True: something came near lately, or was hardly there before.
bool TarvekDetector::updateHistory(const Scan& scan) {
  constexpr std::uint64_t kSlot = 1'000'000;
  constexpr float kRiseLimit = 53;
  constexpr float kStartLimit = 1000;
  constexpr float kLow = 20;
  constexpr int kLatest = 2;
  constexpr int kEarlier = 5;
  History& h = history_;
  const int slots = static_cast<int>(h.slots.size());
  if (signals_.rise() > kRiseLimit && signals_.riseStart() < kStartLimit) {
    h.marked = h.current;
    flag(kRise);
  }
  // A slot collects a sum for one second and becomes a mean when it closes. The scan that opens
  // the next slot isn't counted in either.
  if (scan.time - slotStart_ < kSlot) {
    h.slots[h.current] += record_.signalToNoise;
    ++h.count;
  } else {
    if (h.count) h.slots[h.current] /= static_cast<float>(h.count);
    h.current = (h.current + 1) % slots;
    h.slots[h.current] = 0;
    h.count = 0;
    slotStart_ = scan.time;
    // The ring has come round to the marked slot, whose rise is now too old.
    if (h.marked == h.current) h.marked = -1;
  }
  // Adding the number of slots keeps the age positive across the ring's end: with 8 slots, a mark
  // in 7 is 2 old when the current slot is 1.
  bool isGood = h.marked >= 0 && (h.current - h.marked + slots) % slots <= kLatest;
  // The slots after the current one are the oldest, as they are overwritten next. One low mean
  // among them is enough.
  for (int i = 1; i <= kEarlier; ++i) isGood |= h.slots[(h.current + i) % slots] < kLow;
  flag(kBadHistory, !isGood);
  return isGood;
}

// A confirmed detection holds until it has decayed, the longer the stronger the signal is.
void TarvekDetector::confirm(const Scan& scan, bool isGood) {
  constexpr float kStrongExcess = 1000;
  constexpr float kClose = 15;
  const float full = isGood ? 1200 : 2000;
  const float fastest = isGood ? 200 : 500;
  const float reference = isGood ? record_.decayReference : 250;
  if (record_.excess > kStrongExcess) isStrongSeen_ = true;
  if (record_.distance < kClose) isCloseSeen_ = true;
  if (!isConfirmed_) {
    // The strong and the close signal may come from different scans, but within one detection,
    // because both marks are cleared when it ends.
    isConfirmed_ = isStrongSeen_ && isCloseSeen_;
    if (isConfirmed_) record_.decay = full;
  } else if (isDetected_ && record_.excess > reference) {
    record_.decay = full;
  } else if (isDetected_) {
    const float weight = std::clamp(record_.excess / reference, 0.0f, 1.0f);
    const float milliseconds = static_cast<float>(scan.elapsed) / 1000;
    // At no excess a good history decays from 1200 in about 200 ms, at the full reference in about
    // 1200 ms. A scan after 100 ms takes off about 598 or 101.
    record_.decay -= full * milliseconds / (fastest + 1 + (full - fastest) * weight) + 1;
  }
  if (!isDetected_) isConfirmed_ = isStrongSeen_ = isCloseSeen_ = false;
  flag(kConfirmed, isConfirmed_);
  flag(kStrongSeen, isStrongSeen_);
  flag(kCloseSeen, isCloseSeen_);
}

void TarvekDetector::restartDecayed(const Scan& scan, bool isGood) {
  constexpr std::uint8_t kDecayedGood = 21;
  constexpr std::uint8_t kDecayedBad = 22;
  // The floor set below therefore serves just the next scan's isBelow.
  signalFloor_ = 0;
  if (!scan.isActive || record_.decay >= 0) return;
  events_.add({isGood ? kDecayedGood : kDecayedBad, 1});
  // The event is reported even during an adaptation, but that isn't started over.
  if (record_.adaptation) return;
  startAdapting(scan.time);
  flag(kDecayed);
  adapt(scan);
  signalFloor_ = signalLimit_;
}

void TarvekDetector::updateClientBaseline(const Scan& scan) {
  if (std::exchange(isClientRestartRequested_, false)) record_.clientBaseline = kUnknownNoise;
  const float quiet = scan.signal + 4 * record_.noise;
  const bool hasLeft = scan.isActive && wasDetected_ && !isDetected_;
  // The baseline follows the quietest scan down, and is raised here only when something has just
  // left. A large drop would pull it too low.
  if (!scan.hasLargeDrop && (hasLeft || quiet < record_.clientBaseline)) record_.clientBaseline = quiet;
  // An inactive scan clears this, so the next active one can't take the gap for a departure.
  wasDetected_ = scan.isActive && isDetected_;
}

void TarvekDetector::applyClientHysteresis(const Scan& scan) {
  constexpr float kOn = 1500;
  constexpr float kOff = 1000;
  const float excess = scan.signal - record_.clientBaseline;
  record_.excess = excess * record_.scale;
  if (excess > kOn) record_.clientFlag = 1;
  // Tested second, so a large drop clears the flag even above 1500. An excess of 1200 leaves it as
  // it was.
  if (excess < kOff || scan.hasLargeDrop) record_.clientFlag = 0;
}

void TarvekDetector::publish(const Scan& scan) {
  constexpr std::uint64_t kFastTime = 500'000;
  // The fast state outlives its last sign by up to 500 ms, and only while an adaptation runs.
  if (!(record_.flags & kFastOnly)) isFast_ = isFast_ && record_.adaptation && scan.time <= fastTime_ + kFastTime;
  flag(kAdapting, isAdapting_);
  flag(kStrong, isStrong_);
  flag(kFast, isFast_);
}
