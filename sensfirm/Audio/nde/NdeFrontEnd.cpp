#include "sensfirm/Audio/nde/NdeFrontEnd.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "sensfirm/Audio/dsp/vdsp.h"

namespace {

constexpr double kPi = 3.14159;  // as models are trained with it

float mel(float hertz) { return 2595 * std::log10(1 + hertz / 700); }
float hertz(float mels) { return 700 * (std::pow(10.0f, mels / 2595) - 1); }

std::uint32_t samplesIn(float tenthsOfMicroseconds, std::uint32_t sampleRate) {
  return nde_to_unsigned(tenthsOfMicroseconds * static_cast<float>(sampleRate) / 10'000'000);
}

}  // namespace

bool NdeFrontEnd::init(const NdeFrontEndParameters& parameters, std::uint32_t sampleRate, NdeScratch& scratch) {
  parameters_ = parameters;
  const std::uint32_t windowSamples = samplesIn(parameters.windowLength, sampleRate);
  const std::uint64_t coefficients = std::uint64_t{parameters.coefficients} + (parameters.addsCoefficient0 != 0);
  frameShift_ = samplesIn(parameters.frameShift, sampleRate);
  if (parameters.mustBeZero || parameters.derivativeOrder || !parameters.filters || !frameShift_) return false;
  if (windowSamples <= kFftSize / 2 || windowSamples > kFftSize) return false;

  window_ = scratch.nde_alloc<float>(windowSamples);
  history_ = scratch.nde_alloc<std::int16_t>(windowSamples + 1);
  frame_ = scratch.nde_alloc<float>(kFftSize);
  transform_ = scratch.nde_alloc<float>(kFftSize + 1);
  filters_ = scratch.nde_alloc<Filter>(parameters.filters);
  features_ = energies_ = scratch.nde_alloc<float>(parameters.filters);
  if (!parameters.outputsEnergies) {
    features_ = scratch.nde_alloc<float>(coefficients);
    lifter_ = scratch.nde_alloc<float>(coefficients);
    cosines_ = scratch.nde_alloc<float>(lifter_.size() * filters_.size());
  }
  if (!scratch.isGood() || features_.empty()) return false;

  makeWindow();
  makeCosineTransform();
  return makeFilters(static_cast<float>(sampleRate / 2), scratch);
}

void NdeFrontEnd::makeWindow() {
  for (std::uint32_t i = 0; i < window_.size(); ++i) {
    const auto phase = static_cast<float>(2 * kPi * i / (window_.size() - 1));
    window_[i] = parameters_.usesHammingWindow ? static_cast<float>(0.54 - 0.46 * std::cos(phase)) : 1;
  }
}

// Each filter reaches from its left neighbour's centre to its right neighbour's.
bool NdeFrontEnd::makeFilters(float nyquist, NdeScratch& scratch) {
  const float lower = parameters_.lowerEdge;
  const float upper = parameters_.upperEdge < 0 ? nyquist : parameters_.upperEdge;
  if (!(upper <= nyquist + 1 && upper > lower)) return false;
  const float lowestMel = lower < 0 ? 0 : mel(lower);
  const auto step = static_cast<float>(double{mel(std::min(upper, nyquist)) - lowestMel} / (filters_.size() + 1));
  const auto bin = [&](std::uint32_t point) {
    return parameters_.frequencyScale * hertz(lowestMel + step * static_cast<float>(point)) / nyquist * kBins;
  };

  const float leastHalfWidth = parameters_.leastHalfWidth / nyquist * kBins;
  for (std::uint32_t i = 0; i < filters_.size(); ++i) {
    const float centre = bin(i + 1);
    const float left = std::min(bin(i), centre - leastHalfWidth);
    const float right = std::max(bin(i + 2), centre + leastHalfWidth);
    if (!makeFilter(&filters_[i], left, centre, right, scratch)) return false;
  }
  return true;
}

bool NdeFrontEnd::makeFilter(Filter* filter, float left, float centre, float right, NdeScratch& scratch) {
  if (!std::isfinite(left) || !std::isfinite(centre) || !std::isfinite(right)) return false;
  const auto nearestBin = [](float place) {
    return static_cast<std::int32_t>(std::lrint(std::clamp<float>(place, -1, kBins)));
  };
  const std::int32_t first = std::max(nearestBin(left), 0);
  const std::int32_t end = std::min(nearestBin(right) + 1, kBins);
  const std::span<float> weights = scratch.nde_alloc<float>(std::max(end - first, 0));
  for (std::uint32_t i = 0; i < weights.size(); ++i) {
    const auto place = static_cast<float>(first + i);
    weights[i] = std::max(0.0f, place < centre ? (place - left) / (centre - left) : (right - place) / (right - centre));
  }
  *filter = {weights.data(), static_cast<std::uint32_t>(first), static_cast<std::uint32_t>(weights.size())};
  return scratch.isGood();
}

void NdeFrontEnd::makeCosineTransform() {
  const std::uint32_t filters = filters_.size();
  const auto lifter = static_cast<float>(parameters_.lifter);
  const float scale = std::sqrt(2.0f / static_cast<float>(filters));
  for (std::uint32_t row = 0; row < lifter_.size(); ++row) {
    const float frequency = static_cast<float>(kPi / filters) * static_cast<float>(row);
    for (std::uint32_t i = 0; i < filters; ++i)
      cosines_[row * filters + i] = scale * std::cos(static_cast<float>(frequency * (i + 0.5)));
    lifter_[row] = lifter ? 1 + lifter / 2 * std::sin(static_cast<float>(kPi * row / lifter)) : 1;
  }
  if (!lifter_.empty()) lifter_[0] = static_cast<float>(1.4144271226587684 / std::sqrt(2.0f));
}

std::span<const float> NdeFrontEnd::frontEndProcess(std::span<const std::int16_t> samples) {
  bool hasFrame = false;
  for (const std::int16_t sample : samples) {
    if (toSkip_) {
      --toSkip_;
      continue;
    }
    history_[held_++] = sample;
    if (held_ < history_.size()) continue;

    computeSpectrum();
    computeFeatures();
    hasFrame = true;
    const std::uint32_t dropped = std::min(frameShift_, held_);
    std::copy(history_.begin() + dropped, history_.end(), history_.begin());
    held_ -= dropped;
    toSkip_ = frameShift_ - dropped;
  }
  return hasFrame ? features_ : std::span<float>{};
}

// Every bin has 1 added, so that silence has a logarithm.
void NdeFrontEnd::computeSpectrum() {
  constexpr float kOne = 1;
  constexpr float kTransformGainSquaredInverse = 0.25f;
  float* const frame = frame_.data();
  const std::size_t length = window_.size();
  const float negatedEmphasis = -parameters_.preEmphasis;
  const float* const samples = transform_.data();
  dsp_int16_to_float(history_.data(), 1, transform_.data(), 1, length + 1);
  dsp_weighted_sum(samples + 1, 1, &kOne, samples, 1, &negatedEmphasis, frame, 1, length);
  if (parameters_.removesMean) {
    float mean = 0;
    dsp_mean(frame, 1, &mean, length);
    mean = -mean;
    dsp_add_scalar(frame, 1, &mean, frame, 1, length);
  }
  dsp_mul(frame, 1, window_.data(), 1, frame, 1, length);
  std::ranges::fill(frame_.subspan(length), 0);

  dsp_rfft512(frame, transform_.data());
  const float atNyquist = std::exchange(transform_[1], 0);
  dsp_complex_magnitude_squared(transform_.data(), 2, frame, 1, kBins - 1);
  frame[kBins - 1] = atNyquist * atNyquist;
  dsp_scale_add(frame, 1, &kTransformGainSquaredInverse, &kOne, frame, 1, kBins);
  if (!parameters_.usesPower) dsp_sqrt(frame, frame, &kBins);
}

void NdeFrontEnd::computeFeatures() {
  const auto filters = static_cast<std::int32_t>(filters_.size());
  const float floor = parameters_.logFloorFactors[0] * parameters_.logFloorFactors[1];
  for (std::int32_t i = 0; i < filters; ++i)
    dsp_dot(&frame_[filters_[i].firstBin], 1, filters_[i].weights, 1, &energies_[i], filters_[i].bins);
  dsp_add_scalar(energies_.data(), 1, &floor, energies_.data(), 1, filters);
  dsp_log(energies_.data(), energies_.data(), &filters);
  if (parameters_.outputsEnergies) return;

  for (std::uint32_t row = 0; row < features_.size(); ++row)
    dsp_dot(energies_.data(), 1, &cosines_[row * filters], 1, &features_[row], filters);
  dsp_mul(features_.data(), 1, lifter_.data(), 1, features_.data(), 1, features_.size());
  if (parameters_.addsCoefficient0 && !parameters_.keepsCoefficient0First)
    std::ranges::rotate(features_, features_.begin() + 1);
}
