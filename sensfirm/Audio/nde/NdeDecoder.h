#pragma once

#include "sensfirm/Audio/nde/NdeMemory.h"
#include "sensfirm/Audio/nde/NdeModel.h"

// Follows the keyword through the network's scores with the Viterbi recursion. The keyword is a row of hidden-Markov
// states, each of which either stays or moves on to the next; before them is a filler state that stands for all other
// sound. Each state keeps the logarithm of its best path's likelihood, relative to the filler's, and the frame at which
// that path left the filler.
class NdeDecoder {
 public:
  struct Path {
    float score;
    std::uint32_t entryFrame;
  };

  // False when a model or one of its units doesn't exist.
  bool init(NdeReader models, const NdeDetectorParameters& parameters, float frameRate, std::uint32_t units,
            NdeScratch& scratch);
  void reset();

  Path step(std::span<const float> scores, std::uint32_t frame);  // the best path through the whole keyword

 private:
  static constexpr std::uint32_t kBestUnit = 0xffffffff;

  struct State {
    std::uint32_t unit;
    float logStay;
    float logMove;
    Path path;
  };
  static State makeState(std::uint32_t unit, double expectedFrames);

  std::span<State> states_;  // the filler first
};
