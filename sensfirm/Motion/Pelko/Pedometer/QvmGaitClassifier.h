#pragma once

#include <cstdint>

#include "sensfirm/Motion/Pelko/QvmSpectrumConsumer.h"

// Tells from the shares of three bands how the device is carried, and from that how long a stride is. The classes are
// those of a trained logistic model, of which there is one for calm and one for vigorous gaits.
class QvmGaitClassifier final : public QvmSpectrumConsumer {
 public:
  struct Motion {
    float amplitude;  // the mean fourth root of the step detector's threshold
    float roughness;  // four times the root mean square of the acceleration's excess over 1 g
    float meanNorm;   // g
  };

  bool accepts(std::uint32_t rate) const override { return rate == 100; }
  void consume(const QvmSampleWindow& window, const QvmSpectra& spectra) override;

  float stride(float height, const Motion& motion) const;  // both in cm

  // From the pedometer's last window.
  float cadence = 0;  // steps/s
  QvmVector3f meanAcceleration{};

  std::uint32_t gaitClass = kUndecided;
  bool highEnergy = false;

 private:
  static constexpr std::uint32_t kUndecided = 3;
};

// The energy in the band of steps, from 0.8 to 8 Hz.
class QvmBandEnergyMeter final : public QvmSpectrumConsumer {
 public:
  bool accepts(std::uint32_t rate) const override { return rate == 100; }
  void consume(const QvmSampleWindow& window, const QvmSpectra& spectra) override;

  float energy = 0;
};
