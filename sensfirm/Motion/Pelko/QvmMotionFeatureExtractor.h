#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "sensfirm/Motion/Pelko/QvmSpectrumConsumer.h"

// Describes the last five seconds of motion in 25 numbers, for the classifier. Whoever changes one must fit the model
// anew: see QvmMotionModel.h.
class QvmMotionFeatureExtractor final : public QvmSpectrumConsumer {
 public:
  enum Feature : std::size_t {
    kHighBandEnergy,    // above 7 Hz, of the axis that has most
    kHighBandContrast,  // between that and the axis that has least
    kGaitBandEnergy,    // 0.5 to 5 Hz, of the axis that has most
    kNormDeviation,
    kVibrationEnergy,  // this and the others of its kind are of 8 to 50 Hz
    kPeakiness,
    kVibrationFrequency,
    kVibrationMagnitude,
    kVibrationProminence,
    kVibrationPeaks,
    kLowVibrationEnergy,
    kHighVibrationEnergy,
    kAngleDeviation,
    kVibrationCentroid,
    kPeakFrequencySum,
    kFirstPeak,  // five pairs of prominence and frequency
    kFeatures = kFirstPeak + 10
  };
  using Features = std::array<float, kFeatures>;

  bool accepts(std::uint32_t rate) const override { return rate == 50 || rate == 100; }
  bool wantsWindowed(std::uint32_t rate) const override { return rate == 50; }
  void consume(const QvmSampleWindow& window, const QvmSpectra& spectra) override;

  bool isReady() const { return ready_; }
  const Features& features() const { return features_; }

 private:
  void describeVibration(const QvmSampleWindow& window, const QvmSpectrum& summed);
  void describeBands(const QvmSpectra& spectra, std::uint32_t rate);
  void describeSamples(const QvmSampleWindow& window);
  void describePeaks(const QvmSpectrum& summed, std::uint32_t rate);

  QvmSpectrum previous_{};  // summed, at 100 Hz
  std::optional<std::uint64_t> previousTime_;
  Features features_{};
  bool ready_ = false;
};
