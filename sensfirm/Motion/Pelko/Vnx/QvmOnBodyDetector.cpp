/*
 * Judges from spectra and samples whether the device is worn. For each window the features reduce
 * the data to two band energies and a steadiness, the model turns the energies into a probability,
 * and a vote over recent windows smooths the result. The features refer to the detector's own
 * parameters, so a new set from the host reaches both.
 */
#include "sensfirm/Motion/Pelko/Vnx/QvmOnBodyDetector.h"

#include <algorithm>
#include <cmath>

void QvmOnBodyFeatures::consume(const QvmSampleWindow& window, const QvmSpectra& spectra) {
  constexpr std::uint8_t kProfileWithoutY = 19;
  const auto energyOf = [&](QvmOnBodyParameters::Band band) {
    const std::size_t first = std::min<std::size_t>(band.firstBin, spectra.summed.size() - 1);
    // Profile 19 leaves out the y axis by subtracting its share from the sum of the axes.
    const float ignored =
        parameters_.profile == kProfileWithoutY ? QvmBandSum(spectra.axes[1], first, band.lastBin) : 0;
    return 0.125f * (QvmBandSum(spectra.summed, first, band.lastBin) - ignored);
  };
  bandA = energyOf(parameters_.bandA);
  bandB = energyOf(parameters_.bandB);

  QvmRunningStats<kQvmWindowSamples> elevations;
  for (std::size_t i = 0; i < window.samples.count(); ++i) {
    const auto [x, y, z] = window.samples.at(i);
    // The angle between the x axis and the yz plane: 0 when x reads nothing, π/2 when it takes all
    // of the acceleration.
    elevations.push(std::atan2(x, std::sqrt(y * y + z * z)));
  }
  steadiness = elevations.deviation() / std::fabs(elevations.mean());
}

void QvmOnBodyDetector::start(RunLoop* runLoop, QvmVnxService*) {
  window_.attach<&QvmOnBodyDetector::onWindow>(runLoop, this);
  window_.setDemanding();
  newParameters_.attach<&QvmOnBodyDetector::onParameters>(runLoop, this);
  newParameters_.setDemanding();
  features_.enlist();
}

void QvmOnBodyDetector::onParameters() {
  const QvmOnBodyParameters given = newParameters_.read();
  // Profile 0 turns the detector off and leaves the earlier parameters and votes untouched.
  enabled_ = given.profile;
  if (!enabled_) return;
  parameters_ = given;
  // decide() drops the oldest vote only when the count equals the window exactly, so old votes
  // must not outnumber a smaller new window.
  votes_.clear();
  // A window outside 1 to 29 is ignored and the previous one stays, which is 30 at the start.
  if (given.voteWindow >= 1 && given.voteWindow < kMostVotes) voteWindow_ = given.voteWindow;
}

float QvmOnBodyDetector::probability() const {
  constexpr std::uint8_t kProfilesWithLimitOfE[] = {8, 9, 10, 11, 12, 13, 14, 16, 17, 21, 22, 23, 24, 25, 29, 31};
  const QvmOnBodyParameters& p = parameters_;
  // The limits on bandA come first, so an energy below the low limit gives 0 even if bandB exceeds
  // its own.
  if (features_.bandA > p.highLimit) return 1;
  if (features_.bandA < p.lowLimit) return 0;
  if (features_.bandB > p.eLimit && std::ranges::count(kProfilesWithLimitOfE, p.profile)) return 1;
  const float b = 100 * features_.bandA;
  const float e = 100 * features_.bandB;
  // Energies of 0.02 and 0.01 become b = 2 and e = 1, and the sigmoid gets intercept + 2 perB +
  // perE + 2 perBE + 4 perBB + perEE.
  return QvmSigmoid(p.intercept + p.perB * b + p.perE * e + p.perBE * e * b + p.perBB * b * b + p.perEE * e * e);
}

QvmOnBodyState QvmOnBodyDetector::decide() {
  if (!enabled_) return {QvmOnBodyState::kUndecided, false};
  const float onBody = probability();
  if (parameters_.useSteadiness) steadiness_.push(features_.steadiness);
  if (votes_.count() == voteWindow_) votes_.dropOldest();
  votes_.push(onBody > parameters_.voteThreshold);
  // From a fresh start with a window of 5, the first five results are undecided and the sixth is
  // the first verdict.
  if (warmUpCount_ < votes_.count()) {
    ++warmUpCount_;
    return {QvmOnBodyState::kUndecided, onBody > parameters_.outputThreshold};
  }

  std::size_t inFavour = 0;
  for (const bool vote : votes_) inFavour += vote;
  // Half the votes are enough: 15 of 30, or 3 of 5. With anyVote a single one will do.
  if (inFavour < (parameters_.anyVote ? 1 : (votes_.count() + 1) / 2))
    return {QvmOnBodyState::kOffBody, 1 - onBody > parameters_.outputThreshold};
  // Overrules the vote when the elevation has varied too much on average.
  if (parameters_.useSteadiness && steadiness_.mean() > parameters_.steadinessLimit)
    return {QvmOnBodyState::kOffBody, true};
  return {QvmOnBodyState::kOnBody, votes_.newest() && onBody > parameters_.outputThreshold};
}
