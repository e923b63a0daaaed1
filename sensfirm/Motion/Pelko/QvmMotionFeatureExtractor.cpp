/*
 * Fills one feature vector from two kinds of window. Those at 100 Hz supply only the vibration
 * features, those at 50 Hz all the others, and both write to features_, each leaving the other's
 * part as it was. Only a 50 Hz window sets ready_, so the vibration part may still be zero when
 * isReady() first holds. The model was fitted to these exact figures, which makes each band edge,
 * scale and threshold part of its contract.
 */
#include "sensfirm/Motion/Pelko/QvmMotionFeatureExtractor.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "sensfirm/Motion/Pelko/QvmPeakLists.h"

namespace {

template <typename Measure>
float deviationOf(const QvmSampleWindow& window, Measure measure) {
  QvmRunningStats<kQvmWindowSamples> stats;
  for (std::size_t i = 0; i < window.samples.count(); ++i) stats.push(measure(window.samples.at(i)));
  return stats.deviation();
}

// How far the bins that stand out exceed the average.
float peakinessOf(const QvmSpectrum& spectrum) {
  // The three lowest bins are left out. If the rest average 2 and those more than one deviation
  // above that average 8, the result is 4. A flat or empty spectrum has no such bins and gives 0,
  // which also avoids dividing by a zero mean.
  QvmRunningStats<QvmSpectrum{}.size()> bins;
  for (const float value : std::span(spectrum).subspan(3)) bins.push(value);
  float sum = 0;
  int count = 0;
  for (const float value : bins.values()) {
    if (value <= bins.mean() + bins.deviation()) continue;
    sum += value;
    ++count;
  }
  return count ? sum / count / bins.mean() : 0;
}

}  // namespace

void QvmMotionFeatureExtractor::consume(const QvmSampleWindow& window, const QvmSpectra& spectra) {
  // Returns before ready_ is set, because vibration alone does not make a full description.
  if (window.rate == 100) return describeVibration(window, spectra.summed);
  describeBands(spectra, window.rate);
  describeSamples(window);
  describePeaks(spectra.summed, window.rate);
  ready_ = true;
}

// Two windows at 100 Hz span the time of one at 50 Hz. Energies enter by their roots, since an engine's hum and a
// runner's steps are orders of magnitude apart.
void QvmMotionFeatureExtractor::describeVibration(const QvmSampleWindow& window, const QvmSpectrum& summed) {
  constexpr std::uint64_t kOldest = 10'240 * kQvmMillisecond;
  constexpr QvmPeakLists::Search kSearch{.low = 8, .high = 50, .baseline = 0.05f};
  constexpr float kBandEdge = 25;  // Hz
  // With no recent predecessor the window is added to itself, so that the energies keep the scale
  // of two windows.
  QvmSpectrum both = previousTime_ && window.time - *previousTime_ < kOldest ? previous_ : summed;
  for (std::size_t k = 0; k < both.size(); ++k) both[k] += summed[k];
  // Keeps this window alone, not the sum, or older windows would pile up in the next one.
  previous_ = summed;
  previousTime_ = window.time;

  const float width = QvmBinWidth(window.rate);
  // A bin is 100 / 256, about 0.39 Hz, wide, so 8 Hz falls on bin 20 and 25 Hz on bin 64.
  const auto first = QvmRound<std::size_t>(kSearch.low / width);
  const auto middle = QvmRound<std::size_t>(kBandEdge / width);
  const float energy = QvmBandSum(both, first, both.size());
  float moment = 0;
  for (std::size_t k = first; k < both.size(); ++k) moment += both[k] * k * width;
  features_[kVibrationEnergy] = std::sqrt(energy);
  features_[kLowVibrationEnergy] = std::sqrt(QvmBandSum(both, first, middle - 1));
  features_[kHighVibrationEnergy] = std::sqrt(QvmBandSum(both, middle, both.size()));
  // The mean frequency in Hz, weighted by the spectrum. The test avoids 0 / 0 when there is no
  // vibration.
  features_[kVibrationCentroid] = energy > 0 ? moment / energy : 0;

  const QvmPeakList peaks = QvmPeakLists::findPeaks(both, window.rate, kSearch);
  features_[kVibrationFrequency] = peaks[0].frequency;
  features_[kVibrationMagnitude] = std::sqrt(peaks[0].magnitude);
  features_[kVibrationProminence] = peaks[0].prominence;
  features_[kVibrationPeaks] = std::ranges::count_if(peaks, [](const QvmPeak& peak) { return peak.prominence > 0.5f; });
}

void QvmMotionFeatureExtractor::describeBands(const QvmSpectra& spectra, std::uint32_t rate) {
  constexpr std::size_t kHighBand = 36;
  constexpr std::size_t kLastBin = 127;
  const auto highEnergy = [](const QvmSpectrum& axis) { return QvmBandSum(axis, kHighBand, kLastBin); };
  // The axes are ranked by their energy from bin 36 on, about 7 Hz at 50 Hz, so the result does
  // not depend on which axis of the device carries the motion.
  const auto [weakest, strongest] = std::ranges::minmax_element(spectra.axes, {}, highEnergy);
  features_[kHighBandEnergy] = highEnergy(*strongest);
  features_[kHighBandContrast] =
      QvmBandSum(*strongest, kHighBand, kLastBin - 1) - QvmBandSum(*weakest, kHighBand, kLastBin - 1);

  const auto binOf = [=](float hertz) { return QvmRound<std::size_t>(hertz / QvmBinWidth(rate)); };
  features_[kGaitBandEnergy] = 0;
  for (const QvmSpectrum& axis : spectra.axes)
    features_[kGaitBandEnergy] = std::max(features_[kGaitBandEnergy], QvmBandSum(axis, binOf(0.5f), binOf(5)));
  features_[kPeakiness] = peakinessOf(spectra.summed);
}

void QvmMotionFeatureExtractor::describeSamples(const QvmSampleWindow& window) {
  std::array<float, kQvmWindowSamples> norms;
  // Unlike deviationOf(), this reads all 256 places whatever the count, so the window has to be
  // full.
  for (std::size_t i = 0; i < norms.size(); ++i) norms[i] = QvmVector3::norm(window.samples.at(i)) / 8;
  const float mean = QvmMean(norms);
  features_[kNormDeviation] = 0;
  // A sum, not an average: if every norm is 0.08 off before the division by 8, the feature is 256
  // * 0.01 = 2.56.
  for (const float norm : norms) features_[kNormDeviation] += std::fabs(norm - mean);

  const auto azimuth = [](QvmVector3f v) { return std::atan2(v.y, v.x); };
  features_[kAngleDeviation] =
      (deviationOf(window, QvmVector3::tilt) + deviationOf(window, azimuth)) * kQvmDegreesPerRadian;
}

void QvmMotionFeatureExtractor::describePeaks(const QvmSpectrum& summed, std::uint32_t rate) {
  // Fewer than five peaks may follow, and the places left over must read 0 rather than hold peaks
  // of an earlier window.
  std::fill(features_.begin() + kPeakFrequencySum, features_.end(), 0.0f);
  std::size_t next = kFirstPeak;
  for (const QvmPeak& peak : QvmPeakLists::findPeaks(summed, rate, {.low = 0.5f, .high = 7, .baseline = 0.125f})) {
    // Each peak takes two of the ten places, so `next` meets kFeatures exactly after the fifth.
    // Peaks of 2 and 4 Hz with prominences 0.6 and 0.4 are stored as 0.6, 2, 0.4, 4, with a
    // frequency sum of 6.
    if (peak.prominence <= 0.3f || next == kFeatures) continue;
    features_[next++] = peak.prominence;
    features_[next++] = peak.frequency;
    features_[kPeakFrequencySum] += peak.frequency;
  }
}
