#include "sensfirm/Audio/nde/NdeDecoder.h"

#include <algorithm>
#include <cmath>

namespace {

// Empty when there is no such model.
std::span<const NdeKeywordState> findModel(NdeReader models, std::uint32_t index) {
  if (index >= models.read<std::uint32_t>()) return {};
  std::span<const NdeKeywordState> states;
  for (std::uint32_t i = 0; i <= index && models.isGood(); ++i)
    states = models.array<NdeKeywordState>(models.read<std::uint32_t>());
  return states;
}

}  // namespace

NdeDecoder::State NdeDecoder::makeState(std::uint32_t unit, double expectedFrames) {
  const auto stays = static_cast<float>(1 - 1 / expectedFrames);
  return {unit, std::log(stays), std::log(1 - stays), {}};
}

bool NdeDecoder::init(NdeReader models, const NdeDetectorParameters& parameters, float frameRate, std::uint32_t units,
                      NdeScratch& scratch) {
  std::uint32_t fillerUnit = kBestUnit;
  if (parameters.fillerModel >= 0) {
    const std::span filler = findModel(models, parameters.fillerModel);
    if (filler.empty() || filler[0].unit >= units) return false;
    fillerUnit = filler[0].unit;
  }
  const std::span keyword = findModel(models, parameters.keywordModel);
  states_ = scratch.nde_alloc<State>(keyword.size() + 1);
  if (keyword.empty() || states_.empty()) return false;

  states_[0] = makeState(fillerUnit, frameRate * static_cast<float>(parameters.fillerSeconds));
  for (std::size_t i = 0; i < keyword.size(); ++i) {
    if (keyword[i].unit >= units) return false;
    states_[i + 1] = makeState(keyword[i].unit, keyword[i].expectedFrames);
  }
  return true;
}

void NdeDecoder::reset() {
  for (State& state : states_) state.path = {std::numeric_limits<float>::lowest(), 0};
  states_[0].path.score = 0;
}

NdeDecoder::Path NdeDecoder::step(std::span<const float> scores, std::uint32_t frame) {
  // From the back, so that each state still sees its predecessor's path of the frame before. A tie moves on.
  for (std::size_t i = states_.size() - 1; i > 0; --i) {
    State& state = states_[i];
    const State& before = states_[i - 1];
    const Path moved{before.path.score + before.logMove, before.path.entryFrame};
    state.path.score += state.logStay;
    if (state.path.score <= moved.score) state.path = moved;
    state.path.score += scores[state.unit];
  }
  State& filler = states_.front();
  const float observed = filler.unit == kBestUnit ? std::ranges::max(scores) : scores[filler.unit];
  filler.path = {observed + (filler.path.score + filler.logStay), frame + 1};

  const State& last = states_.back();
  const float reference = filler.path.score + filler.logMove;
  const Path exit{last.path.score + last.logMove - reference, last.path.entryFrame};
  for (State& state : states_) state.path.score -= reference;
  return exit;
}
