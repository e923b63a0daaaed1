#pragma once

#include "sensfirm/Audio/nde/NdeMemory.h"
#include "sensfirm/Audio/nde/NdeModel.h"

// Turns samples into mel-frequency cepstral coefficients, one vector for each frame. A frame is pre-emphasised and
// windowed; triangular filters that are evenly spaced on the mel scale sum its spectrum; and a cosine transform of the
// logarithms of those sums, with a lifter that evens out their sizes, gives the coefficients.
class NdeFrontEnd {
 public:
  // False for parameters that are not supported, among them windows that don't need exactly a 512-point FFT.
  bool init(const NdeFrontEndParameters& parameters, std::uint32_t sampleRate, NdeScratch& scratch);

  // Takes at most frameShift() samples. Returns the features if they have completed a frame, and nothing otherwise.
  std::span<const float> frontEndProcess(std::span<const std::int16_t> samples);

  std::uint32_t frameShift() const { return frameShift_; }  // samples
  std::uint32_t featureSize() const { return features_.size(); }

 private:
  static constexpr std::uint32_t kFftSize = 512;
  static constexpr std::int32_t kBins = kFftSize / 2 + 1;

  struct Filter {
    const float* weights;
    std::uint32_t firstBin;
    std::uint32_t bins;
  };

  void makeWindow();
  bool makeFilters(float nyquist, NdeScratch& scratch);
  static bool makeFilter(Filter* filter, float left, float centre, float right, NdeScratch& scratch);
  void makeCosineTransform();
  void computeSpectrum();
  void computeFeatures();

  NdeFrontEndParameters parameters_;
  std::uint32_t frameShift_ = 0;
  std::span<float> window_;
  std::span<Filter> filters_;
  std::span<float> cosines_;  // a row for each coefficient
  std::span<float> lifter_;

  std::span<std::int16_t> history_;  // a frame, and one sample more for the pre-emphasis
  std::uint32_t held_ = 0;
  std::uint32_t toSkip_ = 0;  // between frames that don't touch

  std::span<float> frame_;      // the emphasised samples, and later the spectrum's bins
  std::span<float> transform_;  // the samples, and later their transform
  std::span<float> energies_;
  std::span<float> features_;
};
