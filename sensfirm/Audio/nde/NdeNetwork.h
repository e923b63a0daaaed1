#pragma once

#include "sensfirm/Audio/nde/NdeLayer.h"

// Scores each frame: it gives, for every unit of sound that the model knows, how likely the frame is to be that unit,
// as a logarithm. With context it waits until the frames after the scored one have come.
class NdeNetwork {
 public:
  bool init(NdeReader section, std::uint32_t featureSize, NdeScratch& scratch);
  void resetStates();

  std::span<const float> addContext(std::span<const float> features);  // empty while it waits
  std::span<const float> forward(std::span<const float> input);        // of what addContext has returned

  std::uint32_t outputSize() const { return output_.size(); }

 private:
  std::span<NdeLayer> layers_;
  std::span<float> output_;
  NdeSplicer context_;
  std::span<float> spliced_;  // empty without context
};
