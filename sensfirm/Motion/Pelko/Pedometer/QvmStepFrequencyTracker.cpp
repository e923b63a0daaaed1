/*
 * Two summed spectra, of a long and a shorter window, are each reduced to a fundamental, a
 * harmonic and a strength, and one of the windows is chosen. Its strength and peaks give the
 * cadence, the cadence gives the frequency range, and within that range each axis offers one
 * candidate. The best axis is then taken or the present one kept, and its peak is tested for being
 * the rate of strides rather than steps. The order within update() matters, since each stage reads
 * members that the one before has set. The accessors that dereference the axis need hasAxis() to
 * be true.
 */
#include "sensfirm/Motion/Pelko/Pedometer/QvmStepFrequencyTracker.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {

using Tracker = QvmStepFrequencyTracker;

constexpr float kLowestFrequency = 0.4f;
constexpr float kProminent = 0.5f;
constexpr float kDistinct = 0.55f;
constexpr float kFastestWalkingStrides = 1.25f;
constexpr float kFastestSteps = 3.5f;

// When no peak passes, the result is an empty one, which callers recognise by its frequency of 0.
template <typename Test>
QvmPeak firstPeak(std::span<const QvmPeak> peaks, Test test) {
  const auto found = std::ranges::find_if(peaks, test);
  return found == peaks.end() ? QvmPeak{} : *found;
}

bool isNear(float a, float b, float tolerance) { return std::fabs(a - b) <= tolerance; }

// Only the first two peaks are considered, and a clear one may be fairly weak: with a prominence
// of 0.6 and a magnitude of 1 it passes beside a top magnitude of up to 5.25.
QvmPeak fundamentalOf(std::span<const QvmPeak> peaks, float topMagnitude) {
  return firstPeak(peaks.first(std::min<std::size_t>(peaks.size(), 2)), [=](const QvmPeak& peak) {
    return peak.prominence > kDistinct && 0.2f * topMagnitude < peak.magnitude * (peak.prominence + 0.45f);
  });
}

QvmPeak harmonicOf(std::span<const QvmPeak> peaks, const QvmPeak& fundamental) {
  return firstPeak(peaks, [&](const QvmPeak& peak) {
    return fundamental.frequency > 0 && peak.frequency > fundamental.frequency &&
           isNear(fundamental.frequency, peak.frequency / 2, Tracker::kBin);
  });
}

float strengthOf(std::span<const QvmPeak> ascending, const QvmPeak& top, float highest) {
  float sum = 0;
  int count = 0;
  float previous = 0;
  for (const QvmPeak& peak : ascending) {
    const bool isStride = top.prominence > kProminent && isNear(peak.frequency, top.frequency / 2, Tracker::kBin);
    const bool isInRange = peak.frequency >= 0.5f && peak.frequency <= highest && peak.frequency >= previous + 0.4f;
    if (count == 4 || !isInRange || !(peak.prominence > kProminent || isStride)) continue;
    sum += std::sqrt(peak.magnitude);
    ++count;
    previous = peak.frequency;
  }
  const bool isMereSway = count == 1 && ascending.front().frequency < 1.5f;
  return isMereSway ? 0 : sum;
}

float recentMagnitude(const QvmRingBuffer<QvmPeak, 2>& candidates) {
  const QvmPeak& older = candidates.oldest();
  const QvmPeak& newer = candidates.newest();
  return isNear(older.frequency, newer.frequency, Tracker::kTwoBins) ? (older.magnitude + newer.magnitude) / 2
                                                                     : newer.magnitude;
}

}  // namespace

void QvmPeakAnalysis::analyse(const QvmPeakList& list, float highest, float leastProminence) {
  QvmPeakList kept;
  std::size_t count = 0;
  for (const QvmPeak& peak : list) {
    if (peak.frequency < kLowestFrequency || peak.prominence < leastProminence) continue;
    std::size_t place = count++;
    for (; place && kept[place - 1].frequency > peak.frequency; --place) kept[place] = kept[place - 1];
    kept[place] = peak;
  }
  const auto ascending = std::span(kept).first(count);
  fundamental = fundamentalOf(ascending, list[0].magnitude);
  harmonic = harmonicOf(ascending, fundamental);
  const float now = strengthOf(ascending, list[0], highest);
  // A rise is taken over at once but a fall is damped: from 4 to 2 gives 0.6 + 2.8 = 3.4, so one
  // poor window doesn't end a walk.
  strength = now < strength ? 0.3f * now + 0.7f * strength : now;
}

void Tracker::reset() {
  axis_.reset();
  cadence_ = kWeak;
  strideRatio_ = 0;
  for (Candidates& each : candidates_) each.clear();
}

bool Tracker::update(const QvmPeakLists& peaks, bool isWalking) {
  const auto plausible = [](const QvmPeak& harmonic) {
    return harmonic.frequency > 4.6666665f ? 0 : harmonic.frequency;
  };
  analysis50_.analyse(peaks.at50.summed, 8, 0.5f);
  analysis25_.analyse(peaks.at25.summed, 2.4f, 0.6f);
  harmonics50_.push(plausible(analysis50_.harmonic));
  harmonics25_.push(plausible(analysis25_.harmonic));

  const bool isSlow = prefersSlowWindow();
  const QvmPeakAnalysis& analysis = isSlow ? analysis25_ : analysis50_;
  // This has to precede classifyCadence() and candidateOf(), which read the peaks from lists_,
  // while candidateOf() needs the new range as well.
  lists_ = isSlow ? peaks.at25 : peaks.at50;
  cadence_ = forceWalk ? kWalk : classifyCadence(analysis, isSlow, isWalking);
  range_ = rangeOf(cadence_, analysis.strength);

  for (std::size_t axis = 0; axis < 3; ++axis) {
    candidates_[axis].push(candidateOf(lists_.axes[axis]));
    // The first candidate is entered twice, because recentMagnitude() reads both places.
    if (!candidates_[axis].full()) candidates_[axis].push(candidates_[axis].oldest());
  }
  const auto merit = [](const Candidates& each) { return each.newest().magnitude * (each.newest().prominence + 0.5f); };
  const std::size_t best = std::ranges::max_element(candidates_, {}, merit) - candidates_.begin();
  // The axis, its peak and the stride ratio keep their earlier values here, though cadence and
  // range are already those of this window.
  if (candidates_[best].newest().frequency == 0) return false;
  if (!axis_ || isWorthSwitching(best)) axis_ = best;

  peak_ = fundamentalOf(axisPeaks(), axisPeaks()[0].magnitude);
  harmonic_ = harmonicOf(axisPeaks(), peak_);
  strideRatio_ = 0;
  if (cadence_ == kWeak) {
    evidence_ = kUntested;
  } else if (peak_.frequency > 1.2f * range_.stepRateLow) {
    evidence_ = kStepRate;
  } else {
    evidence_ = testHarmonics(axisPeaks());
    // The harmonic may lie on another axis than the peak, so the summed spectrum is asked before
    // the peak is accepted as the steps.
    if (evidence_ == kStepRate) evidence_ = testHarmonics(peaks.at50.summed);
  }
  return true;
}

// The window of ten seconds resolves a slow gait that the one of five doesn't.
bool Tracker::prefersSlowWindow() const {
  if (isPeriodic() || analysis25_.strength <= 2) return false;
  // When the slow window's harmonic is at half the other's, as 1.6 Hz beside 3.2 Hz, the shorter
  // window may have missed the lower one, so it needs a strength of 7.2 rather than 3.6 to stay in
  // use.
  const bool findsLowerHarmonic = isNear(analysis25_.harmonic.frequency, analysis50_.harmonic.frequency / 2, kBin);
  return analysis50_.strength < (findsLowerHarmonic ? 7.2f : 3.6f);
}

Tracker::Cadence Tracker::classifyCadence(const QvmPeakAnalysis& analysis, bool isSlow, bool isWalking) const {
  const QvmPeakList& summed = lists_.summed;
  const bool isBlurred = std::max(summed[0].prominence, summed[1].prominence) < (isWalking ? kProminent : kDistinct);
  const bool isMereVibration = analysis50_.fundamental.frequency > 2 && summed[1].frequency == 0;
  if (isBlurred || isMereVibration) return kWeak;

  const auto topMagnitude = [](const QvmPeakList& list) { return list[0].magnitude; };
  const QvmPeak top = (axis_ ? axisPeaks() : *std::ranges::max_element(lists_.axes, {}, topMagnitude))[0];
  if (top.magnitude > 7.25f && top.frequency > 2.72f) return kRun;
  if (top.magnitude > 5.75f) return kJog;
  if (analysis.strength > 2.8f) return kWalk;
  // At a strength of 2.5 a fundamental of 2.0 Hz can still be a stroll, but one of 2.2 Hz exceeds
  // 2.1 and is weak.
  const bool isTooFastForItsStrength = !isSlow && analysis.fundamental.frequency > analysis.strength - 0.4f;
  return analysis.strength > 2 && !isTooFastForItsStrength ? kStroll : kWeak;
}

// The range rises with the strength, from one cadence's anchor to the next.
Tracker::Range Tracker::rangeOf(Cadence cadence, float strength) {
  constexpr Range kAnchors[] = {{0.4f, 0.8f}, {0.5f, 1.2f}, {0.6f, 1.5f}, {0.85f, 2}};
  const auto blend = [&](std::size_t lower, float u) {
    const Range& from = kAnchors[lower];
    const Range& to = kAnchors[lower + 1];
    return Range{to.floor * u + from.floor * (1 - u), to.stepRateLow * u + from.stepRateLow * (1 - u)};
  };
  if (cadence == kRun) return kAnchors[3];
  if (cadence == kJog) return blend(2, std::min((strength - 7.2f) / 4.1f, 1.0f));
  // A strength of 5 is halfway between the anchors and gives a floor of 0.55 Hz and a stepRateLow
  // of 1.35 Hz.
  if (cadence == kWalk) return blend(1, std::min((strength - 2.8f) / 4.4f, 1.0f));
  return blend(0, std::min((strength - 2) / 0.8f, 0.8f));
}

// The limit gives way to a strongest peak above it, lest the strides be taken for the steps. In a walk that peak may
// also be the second harmonic of the steps, which then show in the summed spectrum.
QvmPeak Tracker::candidateOf(const QvmPeakList& list) const {
  // With stepRateLow at 1.2 Hz the limit is 2.4 Hz. A clear top at 2.8 Hz raises it to about 3 Hz,
  // unless the summed spectrum has a prominent peak near 1.4 Hz, of which the top would be the
  // harmonic.
  float limit = std::max(2 * range_.stepRateLow, range_.stepRateLow + 0.4f);
  const QvmPeak& top = list[0];
  const auto isWalkersStep = [&](const QvmPeak& peak) {
    return peak.prominence > kProminent && peak.frequency > kFastestWalkingStrides &&
           isNear(2 * peak.frequency, top.frequency, kTwoBins);
  };
  const bool isHarmonic = cadence_ <= kWalk && std::ranges::any_of(lists_.summed, isWalkersStep);
  if (top.prominence > kDistinct && top.frequency <= kFastestSteps && !isHarmonic)
    limit = std::max(limit, top.frequency + kBin);
  const QvmPeak found = firstPeak(list, [&](const QvmPeak& peak) {
    return peak.frequency > range_.floor && peak.frequency <= limit && peak.prominence > kProminent;
  });
  return found.frequency > 0 ? found : top;
}

// An axis with a higher frequency is favoured, since the lower one is likely that of the strides.
bool Tracker::isWorthSwitching(std::size_t axis) const {
  const Candidates& challenger = candidates_[axis];
  const Candidates& holder = candidates_[*axis_];
  const float difference = challenger.newest().frequency - holder.newest().frequency;
  // In the first test below, a higher frequency needs 1.08 times the holder's magnitude, a similar
  // one 1.35 times and a lower one 1.8 times. The second test asks for less, but of magnitudes
  // averaged over two windows when their frequencies agree.
  const float favour = difference > kTwoBins ? 1.25f : difference < -kTwoBins ? 0.75f : 1;
  return favour * challenger.newest().magnitude > 1.35f * holder.newest().magnitude ||
         favour * recentMagnitude(challenger) > 1.2f * recentMagnitude(holder);
}

// Peaks at odd halves of the frequency are the strides' harmonics, so the peak itself is the steps. Without them, a
// clear peak at twice the frequency may be the steps. At low frequencies a peak can be near both, and is taken for the
// latter.
Tracker::Evidence Tracker::testHarmonics(const QvmPeakList& list) {
  if (peak_.prominence < kDistinct) return kIndistinct;
  const auto magnitudeAt = [&](float multiple) {
    const auto isThere = [&](const QvmPeak& other) {
      return other.prominence > kProminent && isNear(other.frequency, multiple * peak_.frequency, kBin);
    };
    return firstPeak(list, isThere).magnitude;
  };
  const float own = std::max(magnitudeAt(1), peak_.magnitude);
  const float atOddHalf = std::max(magnitudeAt(1.5f), magnitudeAt(2.5f));
  const float atDouble = magnitudeAt(2);
  const float least = 0.3f * own;
  if (atOddHalf > least && atOddHalf > atDouble) return kSecondHarmonic;
  if (atDouble < least || !mayBeStrides()) return kStepRate;
  // The magnitude at double the frequency is at least 0.3 of the peak's own here, which keeps the
  // ratio below about 3.3.
  strideRatio_ = own / atDouble;
  return kStrideRate;
}

// Whether the peak is slow enough for a walker's strides, and nothing swings at half its frequency, as strides do
// beside the steps.
bool Tracker::mayBeStrides() const {
  // A jog or a run is exempt from this limit, as its strides may be quicker than a walker's.
  if (cadence_ <= kWalk && peak_.frequency > kFastestWalkingStrides) return false;
  return std::ranges::none_of(lists_.summed, [this](const QvmPeak& other) {
    return other.prominence > kProminent && isNear(2 * other.frequency, peak_.frequency, kBin);
  });
}

bool Tracker::harmonicsAgree() const {
  int agreeing = 0;
  for (std::size_t i = 0; i < harmonics50_.count(); ++i) {
    const float a = harmonics50_.at(i);
    const float b = harmonics25_.at(i);
    // A factor of two either way still agrees, as 3.4 Hz with 1.7 Hz, since one window may have
    // locked on to the other's harmonic. A harmonic recorded as 0 agrees with nothing.
    agreeing += a > 0 && b > 0 && (isNear(a, b, kTwoBins) || isNear(a, 2 * b, kTwoBins) || isNear(2 * a, b, kTwoBins));
  }
  return agreeing > 2;
}

bool Tracker::acceptEarlyWalk(const QvmPeakLists& peaks) {
  const auto showsWalk = [](const QvmPeakList& list) {
    const QvmPeak& top = list[0];
    // The clearer the peak, the less magnitude it needs: more than 1.8 at a prominence of 0.6, and
    // from 0.65 on the fixed least of 1.5 decides.
    return top.prominence > kProminent && top.magnitude >= 1.5f &&
           top.magnitude > 2.4f - 6 * (top.prominence - kProminent);
  };
  if (std::ranges::none_of(peaks.at100.axes, showsWalk)) return false;
  // This holds until the next update() classifies the cadence anew; the range stays as it was.
  cadence_ = kWalk;
  return true;
}
