/*
 * Decides from each set of counts whether a light sensor needs another gain or integration time,
 * and remembers the decision. The owner calls calibrated() once the calibration is loaded and
 * restart() with the base time, then passes counts to adapt() and carries out the change it
 * returns. Gain is the first means: time is boosted once the gain is at its highest, and the boost
 * is taken back before the gain is lowered. Thresholds, a snapshot of earlier counts and a number
 * of refusals keep the settings from swinging to and fro.
 */
#include "sensfirm/XWQALSDrivers/ALSExposure.h"

#include <algorithm>

namespace {

constexpr char kAdapt[] = "updateDynamicIntegrationParameters";
constexpr std::uint16_t kHighThreshold = 58982;  // 90 % of the highest count

}  // namespace

void ALSExposure::calibrated() {
  constexpr float kLongest = 700;  // ms
  const float ratio = kLongest / static_cast<float>(calibration_.referenceTime());
  // The middle factor lies halfway between no boost and the longest time. A reference time of 100
  // ms gives a ratio of 7 and factors of 1, 4 and 7. The calibration must be loaded, as its
  // reference time is the divisor.
  factors_ = {1, 1 + (ratio - 1) / 2, ratio};
  referenceGain = calibration_.referenceGain();
}

void ALSExposure::restart(std::uint32_t baseTime) {
  baseTime_ = baseTime;
  boost_ = 0;
}

std::uint32_t ALSExposure::integrationTime(std::uint32_t boost) const {
  constexpr float kMost = 4e9f;
  // The limit keeps the product within 32 bits, since converting a larger float would be
  // undefined. A base of 100000 us with a factor of 7 gives 700000 us.
  return static_cast<std::uint32_t>(std::min(factors_[boost] * static_cast<float>(baseTime_), kMost));
}

void ALSExposure::updateThresholds() {
  constexpr std::uint32_t kStep = 160;
  constexpr std::uint32_t kMask = 0xffe0;
  constexpr std::uint32_t kLowest = 40;
  constexpr std::uint32_t kHighest = 1280;
  // Below the reference gain the threshold rises by 160 for each step: two steps below give 320,
  // and eight or more give 1280. At or above the reference it is 40. It depends on both gains, so
  // it has to be computed again when one changes.
  const std::uint32_t low = gain < referenceGain ? (referenceGain - gain) * kStep & kMask : kLowest;
  lowThreshold_ = static_cast<std::uint16_t>(std::min(low, kHighest));
  log_.note(__LINE__, "%s: high threshold=%d, low threshold=%d \n", "updateDynamicGainThresholds", kHighThreshold,
            lowThreshold_);
}

void ALSExposure::takeSnapshot(const ALSCounts& counts) {
  if (!wantsSnapshot_) return;
  snapshot_ = counts;
  wantsSnapshot_ = false;
}

// If several channels are equal, the darkest is the first of them and the brightest the last.
ALSExposure::Range ALSExposure::rangeOf(const ALSCounts& counts) {
  const auto [darkest, brightest] = std::ranges::minmax_element(counts);
  return {*darkest, *brightest, static_cast<std::uint32_t>(brightest - counts.begin()),
          static_cast<std::uint32_t>(darkest - counts.begin())};
}

ALSExposure::Change ALSExposure::adapt(const ALSCounts& counts, bool isSaturated) {
  if (isSaturated) return leaveSaturation();
  const Range range = rangeOf(counts);
  return boost_ ? adaptBoost(range) : adaptGain(counts, range);
}

// A boost is dropped as a whole, while gain goes down one step per saturated result. kNone says
// that nothing is left to lower, and takeResult() then reports the maximum.
ALSExposure::Change ALSExposure::leaveSaturation() {
  if (boost_) {
    log_.note(__LINE__, "%s: saturation - cancel integration time boost (%d -> %d us) \n", kAdapt, integrationTime(),
              integrationTime(0));
    return setBoost(0);
  }
  if (!gain) return Change::kNone;
  log_.note(__LINE__, "%s: saturation decrease gain (%d -> %d) \n", kAdapt, gain, gain - 1);
  return lowerGain();
}

ALSExposure::Change ALSExposure::adaptBoost(const Range& range) {
  constexpr float kMargin = 20;
  // With a threshold of 40 and a factor of 4, the darkest channel must exceed 180. That is still
  // 45 without the boost, above the threshold, so the boost isn't asked for again at once.
  if (factors_[boost_] * lowThreshold_ + kMargin < range.low || range.high > kHighThreshold) {
    log_.note(__LINE__, "%s: decrease integration time (%u -> %u) \n", kAdapt, integrationTime(),
              integrationTime(boost_ - 1));
    return setBoost(boost_ - 1);
  }
  if (range.low >= lowThreshold_ || boost_ >= boostSteps) return Change::kNone;
  // Counts grow with the time, so the brightest channel is projected first. Going from factor 4 to
  // 7 turns 20000 into 35000, which is allowed, but 40000 into 70000, which is refused.
  const float predicted = range.high * factors_[boost_ + 1] / factors_[boost_];
  if (predicted >= kHighThreshold) {
    log_.note(__LINE__, "%s: increase of integration time refused - could backfire (%d->%d) \n", kAdapt,
              integrationTime(), integrationTime(boost_ + 1));
    return Change::kNone;
  }
  log_.note(__LINE__, "%s: increase integration time (%u -> %u) \n", kAdapt, integrationTime(),
            integrationTime(boost_ + 1));
  return setBoost(boost_ + 1);
}

ALSExposure::Change ALSExposure::adaptGain(const ALSCounts& counts, const Range& range) {
  constexpr std::uint32_t kMargin = 80;
  if (range.high > kHighThreshold && gain) {
    log_.note(__LINE__, "%s: crossed high threshold - gain switched %d->%d \n", kAdapt, gain, gain - 1);
    return lowerGain();
  }
  // Above the gain of the current mode, the gain also goes down when even the darkest channel has
  // counts to spare. The margin of 80 keeps it from going down right at the threshold below which
  // it would be raised.
  if (calibration_.modeGain(mode) < gain && range.low > lowThreshold_ + kMargin) {
    log_.note(__LINE__, "%s: min channel > low threshold (%d > %d) -> decrease gain - %d->%d \n", kAdapt, range.low,
              lowThreshold_, gain, gain - 1);
    return lowerGain();
  }
  // Counts in range end the guard, so a later drop may raise the gain without delay.
  if (range.low >= lowThreshold_) {
    guards_ = false;
    refused_ = 0;
    return Change::kNone;
  }
  return gain < ALSCalibration::kHighestGain ? raiseGain(counts, range) : startBoost(range);
}

ALSExposure::Change ALSExposure::raiseGain(const ALSCounts& counts, const Range& range) {
  // The brightest channel's own step is used, in units of 2^-14. With a step of 32768, 30000
  // becomes 60000 and is refused, while 29000 becomes 58000 and passes. Two 16-bit factors can't
  // overflow the 32-bit product.
  const std::uint32_t predicted = std::uint32_t{range.high} * calibration_.gainStep(range.brightest, gain) >> 14;
  if (predicted > kHighThreshold) {
    log_.note(__LINE__, "%s: gain change refused - [%d] could cross threshold (%d->%d) \n", kAdapt, range.brightest,
              range.high, predicted);
    return Change::kNone;
  }
  if (isGuarded(counts, range)) return Change::kNone;
  log_.note(__LINE__, "%s: crossed low threshold - gain switched %d->%d (ch[%d]=%d < %d)", kAdapt, gain, gain + 1,
            range.darkest, range.low, lowThreshold_);
  ++gain;
  guards_ = false;
  refused_ = 0;
  return Change::kGain;
}

// After the gain was lowered, it is raised when it has become darker, or when that was refused often enough.
bool ALSExposure::isGuarded(const ALSCounts& counts, const Range& range) {
  constexpr std::uint32_t kMostRefusals = 4;
  constexpr std::uint32_t kPercent = 5;
  if (!guards_ || refused_ > kMostRefusals) return false;
  ++refused_;
  for (std::uint32_t i = 0; i < kALSChannels; ++i) {
    if (counts[i] * 100u >= snapshot_[i] * (100u - kPercent)) continue;
    log_.note(__LINE__, "%s: more than %d percent change (diff: %d) on channel %d -> allow gain to be switched", kAdapt,
              kPercent, snapshot_[i] - counts[i], i);
    return false;
  }
  log_.note(__LINE__,
            "%s: gain change (%d->%d) refused - (ch[%d]=%d < %d) could cause gain oscillation (num of skipped attempts "
            "= %d)",
            kAdapt, gain, gain + 1, range.darkest, range.low, lowThreshold_, refused_);
  return true;
}

// Reached without a boost and at the highest gain. The next factor is applied to the brightest
// channel before the change, and boostSteps of 0 rules out any boost.
ALSExposure::Change ALSExposure::startBoost(const Range& range) {
  if (boost_ >= boostSteps) return Change::kNone;
  const float predicted = range.high * factors_[boost_ + 1];
  if (predicted > kHighThreshold) {
    log_.note(__LINE__, "%s: integration time change refused - [%d] could cross threshold (%d->%d) \n", kAdapt,
              range.brightest, range.high, static_cast<std::int32_t>(std::min(predicted, 1e9f)));
    return Change::kNone;
  }
  log_.note(__LINE__, "%s: increase integration time (%u -> %u) \n", kAdapt, integrationTime(),
            integrationTime(boost_ + 1));
  return setBoost(boost_ + 1);
}

// Callers make sure that the gain is above 0, as the index would wrap otherwise. The snapshot is
// taken from the next counts in range, which belong to the new gain.
ALSExposure::Change ALSExposure::lowerGain() {
  --gain;
  guards_ = true;
  wantsSnapshot_ = true;
  return Change::kGain;
}

ALSExposure::Change ALSExposure::setBoost(std::uint32_t boost) {
  boost_ = boost;
  return Change::kTime;
}
