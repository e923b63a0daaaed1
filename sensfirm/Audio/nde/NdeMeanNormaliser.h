#pragma once

#include "sensfirm/Audio/nde/NdeMemory.h"
#include "sensfirm/Audio/nde/NdeModel.h"

// Takes out of the features what the room and the microphone add to all of them: it subtracts the mean of a sliding
// window from the frame in the window's middle, and so delays the frames by half a window. The mean comes from a
// running sum, which a decay below 1 draws towards the present so that rounding errors don't stay for ever.
class NdeMeanNormaliser {
 public:
  bool init(const NdeNormalisationParameters& parameters, std::uint32_t featureSize, NdeScratch& scratch);
  void reset();
  void recomputeSum();

  std::span<const float> process(std::span<const float> features);  // empty until half a window has come

 private:
  std::span<float> frame(std::uint32_t index) const {
    return ring_.subspan(index % window_ * sum_.size(), sum_.size());
  }
  void addToSum(std::span<const float> features, float weight);

  std::uint32_t window_ = 0;
  float decay_ = 0;
  std::span<float> ring_;
  std::span<float> sum_;
  std::span<float> output_;
  std::uint32_t next_ = 0;  // where the ring is written
  std::uint32_t waiting_ = 0;
  std::uint32_t summed_ = 0;
};
