#include "sensfirm/Audio/nde/NdeMeanNormaliser.h"

#include <algorithm>

bool NdeMeanNormaliser::init(const NdeNormalisationParameters& parameters, std::uint32_t featureSize,
                             NdeScratch& scratch) {
  window_ = parameters.windowFrames;
  decay_ = parameters.decay;
  ring_ = scratch.nde_alloc<float>(std::uint64_t{window_} * featureSize);
  sum_ = scratch.nde_alloc<float>(featureSize);
  output_ = scratch.nde_alloc<float>(featureSize);
  return window_ && scratch.isGood();
}

void NdeMeanNormaliser::reset() {
  std::ranges::fill(sum_, 0);
  next_ = waiting_ = summed_ = 0;
}

void NdeMeanNormaliser::recomputeSum() {
  std::ranges::fill(sum_, 0);
  for (std::uint32_t age = 1; age <= summed_; ++age) addToSum(frame(next_ + window_ - age), 1);
}

void NdeMeanNormaliser::addToSum(std::span<const float> features, float weight) {
  for (std::size_t i = 0; i < sum_.size(); ++i) sum_[i] += weight * features[i];
}

std::span<const float> NdeMeanNormaliser::process(std::span<const float> features) {
  std::ranges::copy(features, frame(next_).begin());
  next_ = (next_ + 1) % window_;
  addToSum(features, 1);
  ++summed_;
  if (waiting_ < window_ / 2) {
    ++waiting_;
    return {};
  }

  const std::span<const float> middle = frame(next_ + window_ / 2);
  const auto count = static_cast<float>(summed_);
  for (std::size_t i = 0; i < sum_.size(); ++i) output_[i] = middle[i] - sum_[i] / count;
  if (summed_ == window_) {
    if (decay_ < 1) addToSum(output_, (1 - decay_) * count);
    addToSum(frame(next_), -1);
    --summed_;
  }
  return output_;
}
