#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

#include "sensfirm/Motion/Shared/Math/QvmMath.h"
#include "sensfirm/Motion/Shared/Math/QvmStats.h"

inline constexpr std::size_t kQvmWindowSamples = 256;

// The newest accelerometer samples, in g, at one of three rates.
struct QvmSampleWindow {
  std::uint32_t rate;      // 100, 50 or 25 Hz
  std::uint64_t time = 0;  // of the newest
  QvmRunningStats3<kQvmWindowSamples> samples{};
};

// Magnitudes, with bin k at k * rate / 256 Hz; a sine of 1 g has 8. Bin 0 is left empty.
using QvmSpectrum = std::array<float, kQvmWindowSamples / 2>;

inline float QvmBinWidth(std::uint32_t rate) { return static_cast<float>(rate) / kQvmWindowSamples; }

// Of the bins from `first` to `last`, as far as they exist.
inline float QvmBandSum(const QvmSpectrum& spectrum, std::size_t first, std::size_t last) {
  last = std::min(last, spectrum.size() - 1);
  return first > last ? 0 : QvmSum(std::span(spectrum).subspan(first, last - first + 1));
}

struct QvmSpectra {
  std::array<QvmSpectrum, 3> axes;
  QvmSpectrum summed;
};

// Gets the spectra of the activity engine's windows, which are computed once for all who want them.
class QvmSpectrumConsumer {
 public:
  static inline QvmSpectrumConsumer* enlisted = nullptr;  // the list, which starts with the last to enlist
  void enlist() { nextConsumer = std::exchange(enlisted, this); }

  virtual bool accepts(std::uint32_t rate) const = 0;
  virtual void consume(const QvmSampleWindow& window, const QvmSpectra& spectra) = 0;
  virtual bool wantsWindowed(std::uint32_t) const { return false; }  // with a Hamming window, at this rate

  QvmSpectrumConsumer* nextConsumer = nullptr;
};
