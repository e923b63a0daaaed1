#pragma once

#include <array>
#include <cstdint>

#include "sensfirm/Motion/Pelko/QvmSpectrumConsumer.h"

struct QvmPeak {
  float frequency = 0;  // Hz; 0: no peak
  float magnitude = 0;
  float prominence = 0;  // the share of the magnitude that stands above the peak's feet
};
using QvmPeakList = std::array<QvmPeak, 6>;  // the strongest first

// Finds the peaks of every spectrum between 0.4 and 12 Hz, for the pedometer.
class QvmPeakLists final : public QvmSpectrumConsumer {
 public:
  struct Search {
    float low;  // Hz
    float high;
    float baseline;  // no foot counts as lower
    float leastProminence = 0;
  };
  struct Lists {
    std::array<QvmPeakList, 3> axes;
    QvmPeakList summed;
  };

  static QvmPeakList findPeaks(const QvmSpectrum& spectrum, std::uint32_t rate, const Search& search);

  bool accepts(std::uint32_t) const override { return true; }
  void consume(const QvmSampleWindow& window, const QvmSpectra& spectra) override;

  Lists at100;
  Lists at50;
  Lists at25;
  // Of the summed spectrum at 50 Hz, below and above 3 Hz.
  float lowEnergy = 0;
  float highEnergy = 0;
};
